/*
 * Tests account removal against a test database and a local sign-in server, with a fake window
 * that records what is sent to the pages. Helpers create accounts, fill tables with their rows and
 * list the tables that still mention an account. The first two tests run both ways of removing,
 * all in one transaction and in steps, because they must agree on the result. The others cover
 * keys of other people, the choice of accounts that may take keys, and a sign-in server that
 * refuses to end the access. They share one database, so rows left by an earlier test stay visible
 * to later ones.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { accountKeySummary } from '#main/accounts/AccountKeyTransfer.ts'
import { saveAccountFromSetup } from '#main/accounts/AccountSetup.ts'
import type { DeleteAccountProgress } from '#main/accounts/channels.ts'
import { replaceAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { unfinishedWorkOf } from '#main/owed/removals.ts'
import { addToOutbox } from '#main/sending/outbox/OutboxDAO.ts'
import type { AppWindow } from '#platform/types.ts'
import { windows } from '#platform/windows.ts'
import { openTestDatabase } from '#test/database.ts'
import { eventually } from '#test/pages/hands.ts'
import { testRule } from '#test/rules.ts'
import { startSignInServer } from '#test/servers/signIn.ts'
import { removeMailAccount, removeMailAccountInSteps } from './AccountRemoval.ts'

const database = openTestDatabase()
const google = await startSignInServer()
// Imports have been evaluated by now, so the variable reaches code that reads it later, not while
// its module loads.
process.env.ZV_SIGN_IN_SERVER = google.url
const events: [channel: string, payload: unknown][] = []
/**
 * Each send lands in `events` as a pair of channel and payload. The object is kept in a constant
 * because the last test swaps its `send`, and windows.all hands out this same object.
 */
const page = { isDestroyed: () => false, send: (...event: [string, unknown]) => events.push(event) }
mock.method(windows, 'all', () => [{ isDestroyed: () => false, page }] as unknown as AppWindow[])
after(() => {
  google.stop()
  return database.close()
})

/**
 * The accounts share one address and differ in server, which also serves as the name. That is why
 * a removed account's name can be checked below by its server.
 */
function addAccount(server: string): number {
  const address = 'alice@example.test'
  const answer = saveAccountFromSetup({
    account: { name: server, email_address: address, internal_name: null, hide_from_compose: false },
    credentials: { provider: 'gmail', incoming_server: server, oauth_refresh_token: `grant of ${server}` },
  })
  return (answer as { accountId: number }).accountId
}

/** Something in every table in which an account leaves traces of its own. */
function fillAccount(accountId: number, mails: number): void {
  const threadId = `thread of ${accountId}`
  const insert = (table: string, values: object) => {
    const names = Object.keys(values)
    const row = db
      .prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map(name => `@${name}`)})`)
      .run(values)
    return Number(row.lastInsertRowid)
  }
  const account = { mail_account_id: accountId }
  // Parents come before what points at them: the folder before its mails, the thread and the mail
  // before the rows that link the two.
  insert('mailboxes', { ...account, id: `${accountId}-INBOX`, path: 'INBOX' })
  insert('mailbox_state', { ...account, id: `${accountId}-INBOX`, mailbox_path: 'INBOX' })
  insert('threads', { ...account, thread_id: threadId, created_at: 1 })
  for (let uid = 1; uid <= mails; uid++) {
    const mail_pid = insert('mails', { ...account, mailbox_id: `${accountId}-INBOX`, uid })
    insert('thread_messages', { thread_id: threadId, mail_pid })
    insert('thread_events', { thread_id: threadId, mail_pid, event_type: 'read', occurred_at: 1 })
  }
  insert('follow_up_reminders', {
    ...account,
    thread_id: threadId,
    tracked_message_id: '<a@b>',
    tracked_recipients: '[]',
    remind_at: 1,
    created_at: 1,
  })
  insert('snoozed_mails', { ...account, original_mailbox_path: 'INBOX', wake_at: 1, created_at: 1 })
  insert('newsletters', { ...account, sender_email: 'news@example.test', created_at: 1, updated_at: 1 })
  const view = { id: threadId, name: '', criteria_json: '{}', created_at: 1, updated_at: 1 }
  insert('saved_searches', { ...account, ...view, folder_type: 'smart_folder' })
  insert('pgp_keys', { ...account, fingerprint: `key of ${accountId}`, is_private: 1, is_primary: 1 })
}

/**
 * Asks the schema which tables have a mail_account_id column instead of keeping a list. A new
 * table of that kind is looked at without a change here, but shows up as a trace only if
 * fillAccount puts a row in it.
 */
function tracesOf(accountId: number): string[] {
  const tables = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all() as string[]
  return tables.filter(table => {
    const columns = db.pragma(`table_info(${table})`) as { name: string }[]
    if (!columns.some(({ name }) => name === 'mail_account_id')) return false
    return db.prepare(`SELECT 1 FROM ${table} WHERE mail_account_id = ?`).get(accountId) !== undefined
  })
}

for (const remove of [removeMailAccount, removeMailAccountInSteps]) {
  test(`${remove.name}: nothing of the account is left, and its keys go where the user says`, async () => {
    // The removed account is created and filled first, so its key has the lower id; the ordered
    // key check below counts on that.
    const [removed, heir] = [addAccount(`${remove.name}.example.test`), addAccount('heir.example.test')]
    // 1100 mails are two full chunks of 500 and a rest of 100, while the heir needs just one mail
    // to have a trace in the same tables.
    fillAccount(removed, 1100)
    fillAccount(heir, 1)
    database.settings.set('appSettings.dock.badgeAccountIds', [removed, heir])
    const traces = tracesOf(heir)

    // 999 is no account that may take the keys, so the removal has to end before it deletes
    // anything.
    assert.equal(await remove(removed, { transferKeysTo: 999 }), false)
    assert.equal(tracesOf(removed).length, traces.length)

    // The rule files into a folder of the account that goes, so its name has to turn up in the
    // report on orphaned references.
    const filing = testRule([], [['move_to_mailbox', `${removed}-INBOX`]], { name: 'Bills' })
    replaceAutomationRules([filing])
    // Drops what the setup and the refused attempt sent, so that the events read below belong to
    // this removal.
    events.length = 0
    // Passing the current counts of unfinished work stands for a user who has agreed to lose
    // exactly that.
    assert.equal(
      await remove(removed, { transferKeysTo: heir, dropUnfinished: unfinishedWorkOf(removed) }),
      true,
    )
    assert.partialDeepStrictEqual(
      events.find(([channel]) => channel === 'mailbox-references-orphaned')?.[1],
      { accountName: `${remove.name}.example.test`, folders: ['INBOX'], rules: ['Bills'] },
    )
    assert.deepEqual(tracesOf(removed), [])
    assert.deepEqual(tracesOf(heir), traces)
    assert.deepEqual(db.prepare('SELECT mail_account_id FROM saved_searches').pluck().all(), [heir])
    assert.equal(getStoredCredentialsForMailAccount(removed), undefined)
    assert.deepEqual(database.settings.get('appSettings.dock.badgeAccountIds'), [heir])
    const keys = db.prepare(
      'SELECT fingerprint, is_primary FROM pgp_keys WHERE mail_account_id = ? ORDER BY id',
    )
    // The key that moved over loses its primary mark, and the heir's own key stays the primary
    // one.
    assert.deepEqual(keys.raw().all(heir), [
      [`key of ${removed}`, 0],
      [`key of ${heir}`, 1],
    ])

    const progress = events.flatMap(([channel, payload]) =>
      channel === 'delete-account-progress' ? [payload as DeleteAccountProgress] : [],
    )
    const mails = progress.filter(({ step }) => step.includes('emails')).map(({ current }) => current)
    // Only the stepwise removal reports progress on mails: the start, then 500, 1000, and the last
    // chunk capped at 1100.
    assert.deepEqual(mails, remove === removeMailAccount ? [] : [0, 500, 1000, 1100])
    // Nothing of the account waits any more, and the outbox hears of it.
    for (const kind of ['offline-queue', 'outbox', 'sent-sync', 'draft-sync']) {
      // These messages may arrive after the removal has answered, hence the waiting.
      await eventually(() => events.some(([channel]) => channel === `${kind}:changed`), kind)
    }
    // The saved_searches check above has no account filter, so the heir of the first round must be
    // gone before the second begins.
    await removeMailAccount(heir, { dropUnfinished: unfinishedWorkOf(heir) })
  })
}

test('an account takes no more mail from the start of its removal, and goes on when that fails', async () => {
  const accountId = addAccount('kept.example.test')
  const send = () =>
    addToOutbox({ mail_account_id: accountId, from: '', to: [], subject: 'Late', mail_body: '' })
  const heir = addAccount('heir.example.test')
  db.exec(`INSERT INTO pgp_keys (mail_account_id, fingerprint, is_private) VALUES (${accountId}, 'own', 1)`)
  // Makes deleting the account's row fail, late in the transaction, when the keys have already
  // been handed over.
  db.exec(`CREATE TRIGGER full_disk BEFORE DELETE ON mail_accounts BEGIN SELECT raise(ABORT, 'full'); END`)
  for (const remove of [removeMailAccount, removeMailAccountInSteps]) {
    const removal = remove(accountId, { transferKeysTo: heir })
    // The promise is not awaited yet on purpose: the removal marks the account before its first
    // await, so adding to the outbox must throw at once.
    assert.throws(send)
    assert.equal(await removal, false)
    // The count is back at 1 because the handover was rolled back with the rest.
    assert.equal(accountKeySummary(accountId).pgpPrivate, 1, 'it has its keys')
  }
  assert.ok(send())
  db.exec('DROP TRIGGER full_disk')
  // The counts are taken with one mail in the outbox, then a second is added. Removal is refused
  // because 2 exceeds the agreed 1, and goes through once the agreement says 2.
  const dropUnfinished = unfinishedWorkOf(accountId)
  assert.ok(send())
  assert.equal(await removeMailAccount(accountId, { dropUnfinished }), false, 'the user knows of one mail')
  assert.equal(await removeMailAccount(accountId, { dropUnfinished: { ...dropUnfinished, outbox: 2 } }), true)
})

test('what the user knows of other people’s keys outlives the account that brought them', async () => {
  const accountId = addAccount('short.example.test')
  const stores = { pgp_keys: 'armored_key', smime_certificates: 'cert_pem' }
  // Each store gets a key of somebody else and both halves of an own pair, which share the
  // fingerprint 'own'.
  for (const [table, material] of Object.entries(stores))
    for (const row of [`'friend', 0, 'rejected'`, `'own', 0, 'trusted'`, `'own', 1, 'trusted'`])
      db.exec(`INSERT INTO ${table} (mail_account_id, fingerprint, is_private, trust_status, ${material})
        VALUES (${accountId}, ${row}, 'x')`)
  assert.equal(await removeMailAccount(accountId), true)
  // The public half of the own pair has to go along with the private one; only the friend's row
  // stays, with its 'rejected' kept.
  for (const table of Object.keys(stores))
    assert.deepEqual(db.prepare(`SELECT fingerprint, trust_status FROM ${table}`).raw().all(), [
      ['friend', 'rejected'],
    ])
})

test('the keys of a removed account can go to another one that they name', () => {
  const [leaving, staying] = ['leaving', 'staying'].map(name => addAccount(`${name}.example.test`))
  // The key names the other account's address in lower case while the account has a capital
  // letter, so the match must ignore case.
  db.exec(`
    UPDATE mail_accounts SET email_address = 'Other@example.test' WHERE id = ${staying};
    INSERT INTO pgp_keys (mail_account_id, fingerprint, is_private, more_emails_json)
    VALUES (${leaving}, 'both', 1, '["alice@example.test","other@example.test"]')`)
  const heirsOf = (accountId: number) => accountKeySummary(accountId).transferTargets.map(({ id }) => id)
  assert.ok(heirsOf(leaving!).includes(staying!))
  // It does not work the other way round: the staying account has no key that names the leaving
  // one, and their addresses differ.
  assert.ok(!heirsOf(staying!).includes(leaving!))
})

test('the user hears when Google does not confirm that the access has ended', async () => {
  const accountId = addAccount('imap.gmail.com')
  google.refusal = { error: 'temporarily_unavailable' }
  // The toast may come after the removal has answered, so the test waits for a promise that the
  // swapped `send` resolves.
  const told = Promise.withResolvers<{ message: string }>()
  mock.method(page, 'send', (channel: string, payload: { message: string }) => {
    if (channel === 'show-toast') told.resolve(payload)
  })
  // A refusal by the sign-in server does not undo the removal: the answer is still true, and the
  // toast names the address.
  assert.equal(await removeMailAccount(accountId, { revokeAtProvider: true }), true)
  assert.match((await told.promise).message, /alice@example\.test/)
})
