/*
 * Runs contact requests, mail syncs and account removals against one encrypted test database and
 * checks what is stored and listed afterwards. Accounts 1 and 2 are stored once, while contacts
 * and mails are cleared before each test. A typical test stores mails, awaits a sync and reads the
 * names back, so the place of each sync among the steps is part of what it proves. The tests per
 * mode end with the auto-create setting at 'all', since later ones expect contacts from senders
 * and recipients alike.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { after, beforeEach, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import type { ContactLink } from '#main/foundation/contactLinks.ts'
import { writeSetting } from '#main/foundation/settings.ts'
import { detectNewsletter } from '#main/intake/kinds/MailKindColumns.ts'
import { newsletterEntryOf, recordNewsletterMail } from '#main/intake/kinds/NewsletterArrival.ts'
import { askContacts as ask, clearContacts } from '#test/contacts.ts'
import { openTestDatabase } from '#test/database.ts'
import { insert, storeAccount, storeMail } from '#test/mail/storedMails.ts'
import { isEmailBlocked } from './blockedCache.ts'
import type { ContactPageRequest } from './channels.ts'
import { syncContacts } from './contactSync.ts'
import { deleteContactsExclusiveToAccount } from './exclusiveContacts.ts'
import { updateAllContactEmailCounts } from './mailCounts.ts'
import { cleanupOrphanedProfileImages } from './photos.ts'
import { contactSettings } from './settings.ts'
import { contactLinkHref } from './shared/links.ts'
import { avatarColorsOf } from './store/avatarColors.ts'
import { createContact, getContactByEmail } from './store/ContactDAO.ts'

const database = openTestDatabase({ encrypted: true })
after(() => database.close())
storeAccount(1)
storeAccount(2)
beforeEach(() => {
  clearContacts()
  db.exec('DELETE FROM mails')
})

/** People are written "address" or "address Name". */
function mail(pid: number, from: string, to: string[] = [], more: Record<string, unknown> = {}): void {
  const entry = (person: string) => ({
    address: person.split(' ')[0],
    name: person.split(' ').slice(1).join(' '),
  })
  // The sync looks up senders by these columns and not in the JSON. `more` is spread last, so a
  // test can replace any of the values, such as the folder or the date.
  const first = { sender_email: entry(from).address, first_recipient_email: to[0]?.split(' ')[0] ?? null }
  storeMail(pid, { mail_from: [entry(from)], mail_to: to.map(entry), ...first, ...more })
}

/**
 * A contact without a name shows up as its address, which is how the tests below tell that a name
 * was withheld.
 */
const listed = async (request?: ContactPageRequest) =>
  (await ask('contacts:list-paged', request)).map(({ name, email }) => name || email)
const flagged = () =>
  db.prepare('SELECT pid FROM mails WHERE is_from_blocked_sender ORDER BY pid').pluck().all()
const other = (email: string) => [{ email, type: 'other' as const }]

test('a contact keeps one primary address, and an address one contact', async () => {
  const lookup_email = 'ada@a.org'
  createContact({
    email: ' Ada@A.org ',
    additional_emails: [...other('second@a.org'), ...other('third@a.org')],
  })
  createContact({ email: 'bob@b.org' })
  // Null means refused: the address is Bob's already, whatever its case; Ada cannot make an
  // address her primary one that she does not hold; and Bob cannot lose his only address.
  assert.equal(await ask('contacts:add-email', { lookup_email, new_email: 'BOB@b.org' }), null)
  assert.equal(await ask('contacts:set-primary-email', { lookup_email, new_primary: 'bob@b.org' }), null)
  assert.equal(
    await ask('contacts:remove-email', { lookup_email: 'bob@b.org', remove_email: 'bob@b.org' }),
    null,
  )
  // When the primary address goes, the first of the others takes its place.
  assert.equal(
    (await ask('contacts:remove-email', { lookup_email, remove_email: lookup_email }))?.email,
    'second@a.org',
  )
  assert.deepEqual(avatarColorsOf('a'), { background_color_hex: '7bd742', font_color_hex: '000000' })
})

test('a deleted contact that is created again starts from scratch under its id', async () => {
  const { id } = createContact({
    email: 'ada@a.org',
    name: 'Ada',
    company: 'Mill',
    phone_mobile: '1',
    additional_emails: other('old@a.org'),
  })!
  // While the contact lives, its second address is as much taken as its primary one.
  assert.equal((await ask('contacts:create', { email: 'old@a.org' })).ok, false)
  assert.equal(await ask('contacts:delete-many', ['ada@a.org']), 1)
  // Deleting keeps the row and its id but empties what the user had entered.
  const left = db.prepare('SELECT name, phone_mobile FROM contacts WHERE id = ?').get(id)
  assert.deepEqual(left, { name: '', phone_mobile: null })
  await ask('contacts:create', { email: 'old@a.org' })
  // The contact is found again by what was only its second address. It keeps the id, but neither
  // the company nor the other address returns.
  const again = getContactByEmail('old@a.org')!
  assert.deepEqual([again.id, again.name, again.company, again.emails.length], [id, '', null, 1])
})

test('an address of a deleted contact can be given to another one, and mail brings nobody back', async () => {
  createContact({ email: 'ada@a.org', name: 'Ada' })
  createContact({ email: 'new@a.org', name: 'A', additional_emails: other('old@a.org') })
  await ask('contacts:delete-many', ['new@a.org'])
  for (const new_email of ['new@a.org', 'old@a.org'])
    await ask('contacts:add-email', { lookup_email: 'ada@a.org', new_email })
  // Both addresses are Ada's by now, so the names in this mail must neither rename her nor revive
  // the deleted contact.
  mail(1, 'new@a.org Family', ['old@a.org A'])
  await syncContacts()
  assert.deepEqual(await listed(), ['Ada'])
  const { emails } = getContactByEmail('ada@a.org')!
  assert.deepEqual(
    emails.map(({ email }) => email),
    ['ada@a.org', 'new@a.org', 'old@a.org'],
  )
  // Once both of its addresses have moved to Ada, not even the row of the deleted contact is left.
  assert.equal(db.prepare('SELECT count(*) FROM contacts').pluck().get(), 1)
})

test('contacts follow their company when it is renamed or deleted', async () => {
  // Company names are matched without regard to case, also beyond ASCII: "Ölmühle" and "ölmühle"
  // share one id. For the same reason the rename to "TAKEN" is refused.
  const { company_id: id } = createContact({ email: 'a@a.org', company: 'Ölmühle' })!
  assert.equal(createContact({ email: 'b@a.org', company: 'ölmühle' })!.company_id, id)
  await ask('companies:create', { name: 'Taken' })
  assert.equal(await ask('companies:update', { id: id!, name: 'TAKEN' }), null)
  assert.equal((await ask('companies:update', { id: id!, name: 'Mill' }))?.usage_count, 2)
  assert.equal(getContactByEmail('b@a.org')!.company, 'Mill')
  // Deleting a company takes it from its contacts but leaves the contacts themselves.
  await ask('companies:delete', { id: id! })
  assert.equal(getContactByEmail('b@a.org')!.company, null)
})

test('the table searches, filters and sorts, and shows a change at once', async () => {
  createContact({ email: 'z@z.org', name: 'Zander', company: 'Mill', phone_mobile: '+49 151 234-5678' })
  createContact({ email: 'o@o.org', name: 'Ölmann', links: [{ kind: 'signal', value: '+4915123456' }] })
  createContact({ email: 'b@b.org', company: 'Bakery' })
  mail(1, 'xb@b.org', ['me1@example.org', 'O@o.org'], { date: 5_000 })
  // Nameless contacts sort by address, and those without a company come last in descending order.
  // Each word of a search must match somewhere: "mill" in the company, "and" inside "Zander". A
  // phone number is found with its national zero though it is stored with +49. Signs such as % and
  // quotes are plain text, a filter on an unknown field is passed over, and `activeSince` includes
  // the moment itself.
  const cases: [ContactPageRequest, string[]][] = [
    [{}, ['b@b.org', 'Ölmann', 'Zander']],
    [{ offset: 1, limit: 1 }, ['Ölmann']],
    [{ sortBy: 'company', sortDir: 'DESC' }, ['Zander', 'b@b.org', 'Ölmann']],
    [{ sortBy: 'created_at', limit: 1 }, ['Zander']],
    [{ q: 'ÖLM' }, ['Ölmann']],
    [{ q: 'mill, and' }, ['Zander']],
    [{ q: '0151 2345678' }, ['Zander']],
    [{ q: '%' }, []],
    [{ q: '"or* (' }, []],
    [{ filters: [{ field: 'company', op: 'not_equals', value: 'mill' }] }, ['b@b.org', 'Ölmann']],
    [{ filters: [{ field: 'messengers', op: 'is_not_empty' }, { field: '1; --' }] }, ['Ölmann']],
    [{ activeSince: 5_000 }, ['Ölmann']],
    [{ activeSince: 5_001 }, []],
  ]
  for (const [request, names] of cases)
    assert.deepEqual(await listed(request), names, JSON.stringify(request))
  assert.deepEqual(
    (await ask('search-contacts', 'b')).map(({ email }) => email),
    ['b@b.org'],
  )
  // Asked once before the change, so that an answer kept from this request would show up as stale
  // in the next one.
  await listed()
  await ask('contacts:update', { email: 'z@z.org', name: 'Adam' })
  assert.deepEqual(await listed(), ['Adam', 'b@b.org', 'Ölmann'])
  assert.deepEqual(await listed({ q: 'adam' }), ['Adam'])
})

test('a search finds every form of the i, however it is typed', async () => {
  const names = ['Yilmaz', 'Yılmaz', 'YİLMAZ', 'Yi\u0307lmaz']
  // The four names differ in a dotted, a dotless and a capital dotted i, and an i with a combining
  // dot. The fifth has a diaeresis and must stay out, so each search counts 4 of 5.
  for (const [n, name] of [...names, 'Yïlmaz'].entries()) createContact({ email: `${n}@a.org`, name })
  for (const q of names) assert.equal(await ask('contacts:count', { q }), names.length, q)
})

test('a block covers every address of a contact, and a pattern outlasts it', async () => {
  createContact({ email: 'a@spam.org', additional_emails: other('a@home.org') })
  // The mails get the pids 1 to 4 in this order, which is what `flagged` returns.
  for (const [at, from] of ['a@spam.org', 'a@home.org', 'b@sub.spam.org', 'c@home.org'].entries())
    mail(at + 1, from)
  await ask('contacts:set-blocked', { email: 'A@home.org', blocked: true })
  assert.deepEqual(flagged(), [1, 2])
  // An address added to a blocked contact is blocked as well, and its stored mail 4 is flagged at
  // once.
  await ask('contacts:add-email', { lookup_email: 'a@home.org', new_email: 'c@home.org' })
  assert.deepEqual(flagged(), [1, 2, 4])
  const pattern = await ask('blocked-patterns:add', { pattern: 'SPAM.org', match_type: 'domain' })
  // The underscore has to match itself. Taken as an SQL wildcard it would flag all four mails.
  await ask('blocked-patterns:add', { pattern: '_', match_type: 'contains' })
  // With the contact goes the block on both home.org addresses. Mail 1 stays flagged through the
  // domain pattern, which covers spam.org but not sub.spam.org.
  await ask('contacts:delete-many', ['a@spam.org'])
  assert.deepEqual(flagged(), [1])
  assert.deepEqual(['x@spam.org', 'x_y@a.org', 'a@home.org', 'b@sub.spam.org'].map(isEmailBlocked), [
    true,
    true,
    false,
    false,
  ])
  await ask('blocked-patterns:remove', pattern!.id)
  assert.deepEqual(flagged(), [])
})

test('nobody blocks his own address: not by name, by a rule, or with a contact that has others too', async () => {
  const own = 'me@own.example'
  // Stored with a capital, while the mails and requests use other spellings, so the comparison
  // with the user's own addresses must ignore case.
  const { lastInsertRowid: id } = db
    .prepare('INSERT INTO mail_accounts (email_address) VALUES (?)')
    .run('Me@own.example')
  mail(1, own)
  mail(2, 'a@own.example')
  mail(3, 'me@work.example')
  assert.equal(await ask('contacts:set-blocked', { email: own, blocked: true }), null)
  assert.equal(await ask('blocked-patterns:own-address', { pattern: 'ME@own.example' }), own)
  assert.equal(await ask('blocked-patterns:add', { pattern: own }), null)
  // Here the block is accepted, but it reaches only the other address: mail 3 is flagged and mail
  // 1, from the user himself, is not.
  createContact({ email: 'me@work.example', additional_emails: other(own) })
  await ask('contacts:set-blocked', { email: 'me@work.example', blocked: true })
  assert.deepEqual(flagged(), [3])
  // A provider's domain, where the user has an address, too.
  const domain = { pattern: 'OWN.example', match_type: 'domain' } as const
  // A domain is no single address, so the rule is allowed although the user has an address there.
  // His own mail 1 is exempt and mail 2 from the same domain is not.
  assert.equal(await ask('blocked-patterns:own-address', domain), null)
  assert.ok(await ask('blocked-patterns:add', domain))
  assert.deepEqual([own, 'a@own.example', 'me@work.example'].map(isEmailBlocked), [false, true, true])
  assert.deepEqual(flagged(), [2, 3])
  // This account was added for this test alone, and left behind it would exempt its address in
  // later ones.
  db.prepare('DELETE FROM mail_accounts WHERE id = ?').run(id)
})

for (const [mode, names] of Object.entries({
  all: ['Ada Byron', 'Bob'],
  senders: ['Ada Byron'],
  recipients: ['Bob'],
  off: [],
})) {
  test(`contacts grow out of mail, each mail once and never the deleted: ${mode}`, async () => {
    writeSetting(contactSettings.autoCreate, mode)
    createContact({ email: 'gone@x.org', is_deleted: true })
    // Bob has no name yet and gets one from the next mail, which "Robert" in the third does not
    // replace. The missing_mailbox entry must not become a contact in any mode.
    mail(1, 'ada@a.org Ada', ['bob@b.org', 'gone@x.org Gone', 'missing_mailbox@missing_domain Friends'])
    mail(2, 'ADA@a.org Ada Byron', ['bob@b.org Bob'])
    // The copy field holds text that is no address list, and the rest of the mail must be read all
    // the same.
    mail(3, 'gone@x.org Gone', ['bob@b.org Robert'], { mail_cc: 'no list' })
    await syncContacts()
    assert.deepEqual(await listed(), names)
    // With the contacts gone for good and the mode at 'all', a mail that was read again would
    // bring people back. The empty list shows that each was marked before, also under 'off'.
    await ask('contacts:delete-all-hard')
    writeSetting(contactSettings.autoCreate, 'all')
    await syncContacts()
    assert.deepEqual(await listed(), [])
  })
}

test('whom a draft names becomes a contact once it is sent', async () => {
  insert('mailboxes', { id: '1-Drafts', mail_account_id: 1, path: 'Drafts', special_use: 'drafts' })
  // "bo" is an address half typed. The first sync must leave the draft unmarked, or the second
  // would no longer read it after it is sent.
  mail(1, 'me1@example.org', ['ada@a.org Ada', 'bo'], { mailbox_id: '1-Drafts' })
  await syncContacts()
  assert.deepEqual(await listed(), [])
  db.exec(`UPDATE mails SET mailbox_id = '1-Sent', mail_to = '[{"address":"ada@a.org","name":"Ada"}]'`)
  await syncContacts()
  assert.equal(getContactByEmail('ada@a.org')?.name, 'Ada')
})

test('who sends junk becomes a contact when the mail is taken out of it, and not when it is deleted', async () => {
  // Neither the sender nor Vic may appear while mail 1 is in Junk, and moving it to Trash does not
  // help them. Only in Archive are both read. Mail 3 stays in Junk throughout, so "Parcels" never
  // replaces "Ada Byron".
  mail(1, 'x@spam.org Ada', ['victim@v.org Vic'], { mailbox_id: '1-Junk' })
  mail(2, 'ada@a.org Ada Byron')
  mail(3, 'ada@a.org Parcels', [], { mailbox_id: '1-Junk' })
  for (const [folder, names] of [
    ['Junk', ['Ada Byron']],
    ['Trash', ['Ada Byron']],
    ['Archive', ['Ada', 'Ada Byron', 'Vic']],
  ] as const) {
    db.prepare('UPDATE mails SET mailbox_id = ? WHERE pid = 1').run(`1-${folder}`)
    await syncContacts()
    assert.deepEqual(await listed(), names, folder)
  }
})

test('what junk has told goes when it is known as junk, and nobody else goes with it', async () => {
  createContact({ email: 'old@o.org', name: 'Old friend' })
  // Dated before the start of Unix time, so that the old friend predates the mails.
  db.exec("UPDATE contacts SET created_at = '1969-01-01 00:00:00'")
  const junk = ['x@spam.org Ada', 'ada@a.org Parcels', 'eve@e.org Eve', 'old@o.org', 'joe@j.org Joe']
  for (const [at, from] of junk.entries()) mail(at + 10, from)
  mail(1, 'ada@a.org Ada Byron')
  mail(3, 'ada@a.org Ada Byron', [], { mailbox_id: '1-Trash' })
  mail(2, 'me1@example.org Me', ['bob@b.org Bob', 'eve@e.org Eve'], { mailbox_id: '1-Sent' })
  await syncContacts()
  await ask('contacts:update', { email: 'joe@j.org', phone_mobile: '1' })
  // The contact's address now differs in case from the one in the mails, and Ada must still be
  // recognised as the sender of mail 1.
  db.exec("UPDATE contact_emails SET email = 'Ada@A.org' WHERE email = 'ada@a.org'")
  assert.deepEqual(await listed(), ['Ada', 'Bob', 'Eve', 'Joe', 'Me', 'Old friend', 'Parcels'])
  db.exec("UPDATE mails SET mailbox_id = '1-Junk' WHERE pid >= 10")
  await syncContacts()
  // Ada stays, but "Parcels" came from junk, so her name falls back to that of mail 1.
  assert.deepEqual(await listed(), ['Ada Byron', 'Bob', 'Eve', 'Joe', 'Me', 'Old friend'])
  // The contact had not been deleted by the user, so it may come back when its mail leaves Junk.
  db.exec("UPDATE mails SET mailbox_id = '1-INBOX' WHERE pid = 10")
  await syncContacts()
  assert.ok(getContactByEmail('x@spam.org'))
  // As another device moves it.
  db.exec('DELETE FROM mails WHERE pid = 10')
  // The move shows up as a vanished row and a new one with another pid, already in Junk. The
  // contact has to go although no stored mail changed its folder.
  mail(99, 'x@spam.org Ada', [], { mailbox_id: '1-Junk' })
  await syncContacts()
  assert.equal(getContactByEmail('x@spam.org'), null)
})

test('a contact bears the name of its latest mail, in whatever order the mails are stored', async () => {
  // The higher pid has the earlier date, so going by the order of storing would give "Ada Byron".
  // Mail 3 checks the same across two syncs, and mail 4 shows that a later date does rename.
  mail(1, 'ada@a.org Ada King', [], { date: 30 })
  mail(2, 'ada@a.org Ada Byron', [], { date: 20 })
  await syncContacts()
  assert.deepEqual(await listed(), ['Ada King'])
  mail(3, 'ada@a.org Ada', [], { date: 10 })
  await syncContacts()
  assert.deepEqual(await listed(), ['Ada King'])
  mail(4, 'ada@a.org Ada Lovelace', [], { date: 40 })
  await syncContacts()
  assert.deepEqual(await listed(), ['Ada Lovelace'])
})

test('an address that sends in the names of many people bears none of them', async () => {
  // These two mails are not marked as newsletters, so both addresses first become contacts named
  // Eve and have to lose that name afterwards.
  const [list, site] = ['devel@lists.org', 'notifications@host.org']
  // As earlier versions have stored them.
  for (const [at, address] of [list, site].entries()) mail(at + 1, `${address} Eve`)
  await syncContacts()
  // The site sends under three names and ends with none. Joe's two names still pass for one
  // person's, and the later one wins. The list takes "devel" from Joe's mails to it, not from the
  // posts that it sends.
  const posts = [
    [`${list} Ada via devel`, 'bob@b.org Bob'],
    [`${list} Eve via devel`, list],
    ...['Ada', 'Eve', 'Joe', 'Joe'].map(name => [`${site} ${name}`, 'mill@host.org mill']),
    ['joe@j.org Joe', `${list} devel`],
    ['joe@j.org Joe Doe', `${list} devel`],
  ] as const
  for (const [at, [from, to]] of posts.entries()) mail(at + 3, from, [to], { is_newsletter: 1 })
  await syncContacts()
  assert.deepEqual(await listed(), ['Bob', 'devel', 'Joe Doe', 'mill', site])
  // What others call the list is its own name, also when the next post does not mention it.
  mail(20, `${list} Joe via devel`, [list], { is_newsletter: 1 })
  await syncContacts()
  assert.ok((await listed()).includes('devel'))
})

test('who writes through a list that sends under its own address becomes a contact', async () => {
  const list = 'devel@lists.org'
  // Besides the author, the answers go to the list itself and to a help address. Neither may be
  // taken for the author, and "Help" becomes no contact.
  const others = [{ address: 'help@lists.org', name: 'Help' }, { address: list }]
  for (const [at, name] of ["'Ada Byron'", 'Eve'].entries())
    mail(at + 1, `${list} ${name} via devel`, [list], {
      mail_replyto: [{ address: `author${at}@a.org` }, ...others],
      is_newsletter: 1,
    })
  await syncContacts()
  // The quotes and "via devel" are gone from the author's name, and the list bears no name.
  assert.deepEqual(await listed(), ['Ada Byron', list, 'Eve'])
})

test('a list that is known as one only later gives up the name of who posted last', async () => {
  const site = 'notifications@host.org'
  // Marks a stored mail as a newsletter after the fact, by way of a List-Id header.
  const isList = (pid: number) => {
    const found = detectNewsletter({ headers: [{ key: 'List-Id', value: 'x' }] }, {})!
    recordNewsletterMail(
      pid,
      newsletterEntryOf(found, { from: [{ address: site }], isSeen: true }, { id: 1 }, []),
    )
  }
  for (const [at, name] of ['Ada', 'Eve', 'Joe'].entries())
    mail(at + 1, `${site} ${name}`, [], { date: at + 1 })
  await syncContacts()
  assert.deepEqual(await listed(), ['Joe'])
  // The mails were synced as ordinary ones before. With each round one more of them is known as a
  // newsletter, so these bear one, two and then three names, and only the outcome after the third
  // is checked.
  for (const pid of [3, 2, 1]) {
    isList(pid)
    await syncContacts()
  }
  assert.deepEqual(await listed(), [site])
})

test('a web form bears none of the names of those who filled it in, and a person keeps hers wherever the answers go', async () => {
  // Three senders whose answers are directed: the form has three names and three foreign
  // addresses, so it bears none. Ada's answers go elsewhere too, but under a single name. Bo has
  // three names, yet his answers come back to his own address, once case is ignored, so the latest
  // name holds.
  const answersTo = (address: string) => ({ mail_replyto: [{ address, name: '' }] })
  for (const [at, name] of ['Ann', 'Jane', 'Tom'].entries())
    mail(at + 1, `form@shop.org ${name}`, ['info@shop.org'], answersTo(`${name}@home.org`))
  for (const pid of [4, 5, 6]) mail(pid, 'ada@work.org Ada', ['info@shop.org'], answersTo('ada@home.org'))
  for (const [at, name] of ['Bo', 'Bo B.', 'Bo at work'].entries())
    mail(at + 7, `bo@b.org ${name}`, [], answersTo('BO@b.org'))
  await syncContacts()
  assert.deepEqual(await listed(), ['Ada', 'Bo at work', 'form@shop.org', 'info@shop.org'])
})

test('no mail takes back the name that the user gave a contact', async () => {
  mail(1, 'ada@a.org Ada')
  await syncContacts()
  // From here on the name is the user's, so even a later mail with a fuller one leaves it alone.
  await ask('contacts:update', { email: 'ada@a.org', name: 'Mum' })
  mail(2, 'ada@a.org Ada Byron')
  await syncContacts()
  assert.deepEqual(await listed(), ['Mum'])
})

test('the recount counts rows for the contact, and sent messages for the address', async () => {
  createContact({ email: 'ada@a.org', additional_emails: other('ada@home.org') })
  mail(1, 'ada@home.org')
  // One message stored in two folders: two rows for the contact, but one sent message for the
  // address.
  for (const [at, folder] of ['Sent', 'Archive'].entries())
    mail(at + 2, 'me1@example.org', ['ada@a.org'], { mailbox_id: `1-${folder}`, message_id: 'same@x' })
  mail(4, 'me1@example.org', ['ada@a.org'], { mailbox_id: '1-Trash' })
  await updateAllContactEmailCounts()
  const { email_count_from, email_count_to, last_email_date, emails } = getContactByEmail('ada@a.org')!
  // Of the mails to Ada, 2, 3 and 4 count as rows. The one in Trash adds nothing to `sent_count`,
  // which stays at 1.
  assert.deepEqual([email_count_from, email_count_to, last_email_date, emails[0]!.sent_count], [1, 3, 4, 1])
})

test('only the contacts that no other account knows go with an account', async () => {
  for (const name of ['only', 'copied', 'unseen', 'both']) createContact({ email: `${name}@a.org`, name })
  mail(1, 'only@a.org', ['both@a.org', 'Copied@a.org', 'xunseen@a.org'])
  mail(2, 'x@x.org', ['y@x.org', 'both@a.org'], { mailbox_id: '2-INBOX' })
  // Account 1 knows only, copied and both; account 2 knows both. The difference leaves two to
  // delete, and "unseen" stays because no mail names it.
  assert.equal(await deleteContactsExclusiveToAccount(1), 2)
  assert.deepEqual(await listed(), ['both', 'unseen'])
})

test('whom the user has entered, sorted or blocked stays when the account goes', async () => {
  // Each entry is a single thing that the user adds to a contact made by mail, and each alone must
  // be enough to keep it.
  const made = [
    { name: 'Ada' },
    { phone_mobile: '1' },
    { contact_group: 'Choir' },
    { is_blocked: true },
    { profile_image: 'ada.png' },
    { additional_emails: other('ada@home.org') },
  ]
  for (const [at, form] of made.entries()) {
    mail(at + 1, `${at}@a.org`)
    await syncContacts()
    await ask('contacts:update', { email: `${at}@a.org`, ...form })
  }
  await ask('contacts:create', { email: 'entered@a.org' })
  mail(8, 'entered@a.org')
  mail(9, 'unknown@a.org')
  await syncContacts()
  assert.equal(await deleteContactsExclusiveToAccount(1), 1)
  assert.equal((await listed()).length, made.length + 1)
  assert.ok(isEmailBlocked('3@a.org'))
})

test('a photo is sealed, and lives as long as a dialog or a contact holds it', async () => {
  const bytes = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex')
  const photo = (await ask('contacts:store-profile-image', { bytes, name: 'a.png' }))!
  // No contact has the photo yet, only the dialog that stored it, and the cleanup must leave it in
  // place.
  cleanupOrphanedProfileImages()
  assert.ok(!readFileSync(photo).includes(bytes))
  await ask('contacts:create', { email: 'ada@a.org', profile_image: photo })
  assert.equal(
    await ask('contacts:image-dataurl', photo),
    `data:image/png;base64,${bytes.toString('base64')}`,
  )
  // Ada was the last to hold the photo, so its file goes with her.
  await ask('contacts:delete-many', ['ada@a.org'])
  assert.ok(!existsSync(photo))
})

test('a link opens a web address or nothing', () => {
  // A missing scheme becomes https, and other schemes give null. In the second GitHub-like address
  // the host is what follows the @, so it is no GitHub link. WhatsApp needs the country code: 0049
  // is turned into 49, but 0151 does not tell the country and gives null.
  const cases: [ContactLink['kind'], string, string | null][] = [
    ['website', 'example.org/a', 'https://example.org/a'],
    ['website', 'javascript:alert(1)', null],
    ['github', 'https://github.com@evil.org/x', null],
    ['instagram', '@john.doe', 'https://instagram.com/john.doe'],
    ['whatsapp', '0049 (151) 234-56', 'https://wa.me/4915123456'],
    ['whatsapp', '0151 23456', null],
  ]
  for (const [kind, value, href] of cases) assert.equal(contactLinkHref({ kind, value }), href)
})
