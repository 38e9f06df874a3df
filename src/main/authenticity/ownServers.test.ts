/*
 * Runs whole syncs against a test mail server to see which Authentication-Results fields are
 * believed. Each case fills an inbox, syncs, lets one more mail arrive, syncs again and reads the
 * DMARC result stored for that last mail. A verdict of null means that the field was not believed.
 */
import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { after, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { startMailWorld } from '#test/syncedAccount.ts'

const DAY_MS = 86_400_000
const world = await startMailWorld()
after(() => world.close())

const receivedBy = (server: string) =>
  `Received: from a.example (a.example [192.0.2.1]) by ${server} with ESMTPS\r\n`
const results = (server: string, result = 'pass') =>
  `Authentication-Results: ${server}; dmarc=${result} header.from=bank.example\r\n`
/**
 * Puts the field beneath the Received line, where a sender could have written it too. A different
 * name lets it claim another server than the one that took the mail in.
 */
const below = (server: string, name = server) => receivedBy(server) + results(name)

/** The headers of the inbox, oldest first: several days with so many mails each. */
const days = (count: number, ...ofDay: string[]) => Array.from({ length: count }, () => ofDay)
const plain = receivedBy('mx.example.test')
const marked = below('mx.example.test')
const hosted = below('mx7.hosting.example')

/**
 * Eight marked days are more than the five that learning asks for. The 40 mails of one flood count
 * as a single day, so they prove nothing.
 */
const CASES: Record<string, [inbox: string[][], arriving: string, verdict: string | null]> = {
  'above the line of the delivering server': [[], results('mx.example.test') + plain, 'pass'],
  'below it, in an empty inbox': [[], marked, null],
  'without any such line': [[], results('mx.example.test'), null],
  'a failure that the own server seems to have found': [
    [],
    plain + results('mx.example.test', 'fail'),
    'fail',
  ],
  'where no other mail has a field': [days(8, plain), marked, null],
  'where every mail has one': [days(8, marked), marked, 'pass'],
  'the name of a hosting service': [days(8, hosted), hosted, 'pass'],
  'another name than that of every mail': [
    days(8, hosted),
    below('mx7.hosting.example', 'mx.example.test'),
    null,
  ],
  'a flood of one day': [[[plain], ...days(1, ...Array.from({ length: 40 }, () => marked))], marked, null],
  // So many that chance hardly ever picks the flood alone.
  'a flood of many days beside honest mail': [days(20, marked, marked, plain), marked, null],
  'an invented name in every mail': [
    days(8, below('mx.example.test', 'x.invented.example')),
    below('mx.example.test', 'x.invented.example'),
    null,
  ],
}

for (const [name, [inbox, arriving, verdict]] of Object.entries(CASES))
  test(`whose field it is: ${name}`, async () => {
    // An account of its own keeps the mails and whatever was learned from them apart from the
    // other cases.
    const { id, append, sync } = await world.addAccount()
    // A random From domain keeps the mail from counting as one between the server's own users,
    // which the sampling leaves out.
    const put = (header: string, receivedAt: Date) =>
      append(
        'INBOX',
        `${header}From: <a@${randomUUID()}.example>\r\nMessage-ID: <${randomUUID()}@x>\r\n\r\nx`,
        [],
        receivedAt,
      )
    // With eight days, index 0 is dated eight days back and index 7 one day back.
    for (const [index, ofDay] of inbox.entries())
      for (const header of ofDay) await put(header, new Date(Date.now() - (inbox.length - index) * DAY_MS))
    // The inbox has to be synced before the judged mail is there, so that mail can't vouch for
    // itself.
    await sync()
    await put(arriving, new Date())
    await sync()
    const verdicts = db
      .prepare('SELECT auth_dmarc_result FROM mails WHERE mail_account_id = ? ORDER BY uid')
      .pluck()
      .all(id)
    // Ordered by uid, the mail put in last comes last.
    assert.equal(verdicts.at(-1), verdict)
  })
