/*
 * Runs the suggestions against a test database in which over 600 contacts match one short word, so
 * that the SQL shortlist has to choose before the ranking does. A table of queries then checks
 * accents, word order, taken addresses and whole typed addresses. The groups are stored last, so
 * the earlier checks see people alone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { suggestRecipients } from './recipientSuggestions.ts'

test('the best suggestions are found among more matches than are ranked', async t => {
  const database = openTestDatabase()
  t.after(() => database.close())
  let last = 0
  const store = (
    name: string,
    addresses: string[],
    sentCount: number,
    more: { blocked?: 1; deleted?: 1 } = {},
  ) => {
    db.prepare(
      `INSERT INTO contacts (id, name, email_search_text, is_blocked, is_deleted) VALUES (?, ?, ?, ?, ?)`,
    ).run(++last, name, addresses.join(' '), more.blocked ?? 0, more.deleted ?? 0)
    for (const [at, address] of addresses.entries())
      db.prepare(
        `INSERT INTO contact_emails (contact_id, email, is_primary, sent_count) VALUES (?, ?, ?, ?)`,
      ).run(last, address, at === 0 ? 1 : 0, sentCount)
  }
  db.transaction(() => {
    // All 600 contain "ann", far more than the 128 that the shortlist holds, but in Joanna it
    // stands inside a word and must rank lower.
    for (let n = 0; n < 300; n++) {
      store(`Joanna ${n}`, [`inside${n}@x.org`], 50)
      store(`Anna ${n}`, [`start${n}@x.org`], n)
    }
    // Never written to: by counts alone the Annas would push it out of the shortlist, so it shows
    // that an exact name goes first.
    store('Ann', ['exact@x.org'], 0)
    store('Ann', ['blocked@x.org'], 999, { blocked: 1 })
    store('Ann', ['deleted@x.org'], 999, { deleted: 1 })
    // This one and the next pass the SQL and, with an exact name and 999 mails, head the
    // shortlist; the filters on its rows must remove them.
    store('Ann', ['ann@spam.org'], 999)
    store('Ann', ['No-Reply@x.org'], 999)
    db.exec("INSERT INTO blocked_patterns (pattern, match_type) VALUES ('spam.org', 'domain')")
    store('Übel, Žofie', ['Zofie@x.org', 'zofie@home.org'], 1)
    store('Łucja Žižková', ['lz@x.org'], 1)
    store("O'Brien", ['ob@x.org'], 1)
    store('nameless@x.org', ['nameless@x.org'], 1)
    store('Jane', ['jane@firm.com'], 9)
  })()
  const best = async (query: string, taken: string[] = []) =>
    (await suggestRecipients(query, taken)).map(({ name, address }) => `${name} ${address}`)

  const anns = ['Ann exact@x.org', 'Anna 298 start298@x.org', 'Anna 297 start297@x.org']
  assert.deepEqual((await best('ANN', ['Start299@x.org'])).slice(0, 3), anns)
  for (const [query, expected, taken] of [
    ['ŽOF', ['Übel, Žofie zofie@home.org', 'Übel, Žofie Zofie@x.org']],
    ['žofie übel home', ['Übel, Žofie zofie@home.org']],
    ['zofie', ['Übel, Žofie zofie@home.org'], ['zofie@X.org']],
    ['lucja zizkova', ['Łucja Žižková lz@x.org']],
    ['Žiž', ['Łucja Žižková lz@x.org']],
    ['brien', ["O'Brien ob@x.org"]],
    ['nameless', [' nameless@x.org']],
    ['jane@firm.c', ['Jane jane@firm.com']],
    ['jane@firm.co', [' jane@firm.co', 'Jane jane@firm.com']],
    ['Jane@Firm.com', ['Jane jane@firm.com']],
    ['kim@firm.co', []],
    ["' OR 1", []],
    [' ', []],
  ] as [string, string[], string[]?][])
    assert.deepEqual(await best(query, taken), expected, query)

  db.exec(`INSERT INTO contact_groups (id, name) VALUES (1, 'Book Club'), (2, 'Announcements');
    UPDATE contacts SET contact_group_id = 1, contact_group = 'Book Club' WHERE name IN ('Übel, Žofie', 'O''Brien');
    UPDATE contacts SET contact_group_id = 2, contact_group = 'Announcements' WHERE name = 'Jane'`)
  // "clu" begins the second word of the group's name. O'Brien is taken, so one member remains, and
  // the two people are both addresses of the other contact.
  for (const typed of ['book club', 'clu']) {
    const [group, ...people] = await suggestRecipients(typed, ['ob@x.org'])
    assert.deepEqual(
      [group!.name, group!.members?.map(({ address }) => address), people.length],
      ['Book Club', ['Zofie@x.org'], 2],
      typed,
    )
  }
  // Announcements begins with "ann" too, and must not displace the exact name.
  assert.equal((await best('ann'))[0], 'Ann exact@x.org')
})
