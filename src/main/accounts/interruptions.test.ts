/*
 * Checks that changing, adding or removing an account survives being cut off at its writes. While
 * the work runs, the profile is copied around each write to the settings and after each database
 * batch. The program's start is then repeated on every copy, including the sweep of leftover
 * credentials, and the accounts found are written as text. Read in order, these texts must show
 * the old state, then switch once to the finished one.
 */
import assert from 'node:assert/strict'
import { cpSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, mock, test } from 'node:test'
import { removeMailAccount, removeMailAccountInSteps } from '#main/app/AccountRemoval.ts'
import { dbAsync, shutdownDBWorker } from '#main/database/dbWorkerPool.ts'
import { closeDB, db, initDB } from '#main/database/sqliteDatabase.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { openTestDatabase, type TestDatabase } from '#test/database.ts'
import { createMemorySettings, createTestProfile } from '#test/profile.ts'
import { saveAccountFromSetup } from './AccountSetup.ts'
import { sweepOrphanedStoredCredentials } from './credentialsUpkeep.ts'
import { createOrUpdate } from './saveCredentials.ts'

/** What a process leaves that is killed on the way. */
interface Remains {
  folder: string
  /**
   * Kept apart from the folder because the test's settings live in memory and a copy of the files
   * would miss them.
   */
  settings: Record<string, unknown>
}

before(() => {
  for (const level of ['info', 'warn', 'error'] as const) mock.method(console, level, () => {})
})

const OLD = {
  email_address: 'alice@example.test',
  provider: 'imap',
  incoming_server: 'old.example.test',
  incoming_username: 'alice',
  incoming_password: 'old secret',
}
/**
 * Differs from `OLD` in both server and password, so a mixture of the two records is visible.
 */
const NEW = { ...OLD, incoming_server: 'new.example.test', incoming_password: 'new secret' }

/** Runs the work and keeps the profile as it stood before and after each of its writes. */
async function killedAtEveryWrite(database: TestDatabase, work: () => unknown): Promise<Remains[]> {
  const remains: Remains[] = []
  const keep = () => {
    const folder = mkdtempSync(join(tmpdir(), 'pendravell-killed-'))
    after(() => createTestProfile({ folder }).remove())
    cpSync(database.folder, folder, { recursive: true })
    remains.push({ folder, settings: { mailCredentials: database.settings.get('mailCredentials') } })
  }
  // Taken before the method is replaced; the replacement would otherwise call itself.
  const { set } = database.settings
  const settingsWrites = mock.method(database.settings, 'set', (key: string, value: unknown) => {
    keep()
    set(key, value)
    keep()
  })
  const { batch } = dbAsync
  // The copy is made after the batch is done and before the work goes on, which is where a kill
  // would leave it.
  const databaseWrites = mock.method(dbAsync, 'batch', async (...args: Parameters<typeof batch>) => {
    const result = await batch.apply(dbAsync, args)
    keep()
    return result
  })
  keep()
  await work()
  keep()
  settingsWrites.mock.restore()
  databaseWrites.mock.restore()
  return remains
}

/** Starts on what is left, and returns the accounts with their secrets. */
function startOn({ folder, settings }: Remains): string[] {
  const profile = createTestProfile({ folder, settings: createMemorySettings(settings) })
  initDB()
  // Belongs to the start being tested: a leftover may lie in a copy as long as this puts it right
  // before the accounts are read.
  sweepOrphanedStoredCredentials()
  const accountIds = db.prepare('SELECT id FROM mail_accounts').pluck().all() as number[]
  const accounts = accountIds.map(accountId => {
    const { incoming_server, incoming_password } = getStoredCredentialsForMailAccount(accountId) ?? {}
    const folders = db
      .prepare('SELECT count(*) FROM mailboxes WHERE mail_account_id = ?')
      .pluck()
      .get(accountId)
    // Half-done work shows up here, for example as `new.example.test, old secret, 1 folders`,
    // which equals neither expected state.
    return `${incoming_server}, ${incoming_password}, ${folders} folders`
  })
  // Opens the sealed text directly, because asking account by account would not reveal a secret
  // whose account is gone.
  const sealed = Buffer.from(String(profile.settings.get('mailCredentials')), 'base64').map(
    byte => byte ^ 0x5a,
  )
  const secrets = sealed.toString().match(/(old|new) secret/g) ?? []
  closeDB()
  assert.equal(secrets.length, accounts.length, 'no secret without its account')
  return accounts
}

/**
 * The one folder is the INBOX that each test inserts; an account added by the work has none and
 * shows 0.
 */
const old = 'old.example.test, old secret, 1 folders'
const cases: { name: string; work: (accountId: number) => unknown; before: string[]; after: string[] }[] = [
  {
    name: 'a changed account',
    work: accountId => createOrUpdate({ ...NEW, mail_account_id: accountId }),
    before: [old],
    after: ['new.example.test, new secret, 1 folders'],
  },
  {
    name: 'a new account',
    work: () => saveAccountFromSetup(setupOf(NEW)),
    before: [old],
    after: [old, 'new.example.test, new secret, 0 folders'],
  },
  { name: 'a removal', work: accountId => removeMailAccount(accountId), before: [old], after: [] },
  {
    name: 'a removal in steps',
    work: accountId => removeMailAccountInSteps(accountId),
    before: [old],
    after: [],
  },
]

function setupOf(credentials: object) {
  const account = { name: 'Alice', email_address: OLD.email_address }
  return { account, credentials } as Parameters<typeof saveAccountFromSetup>[0]
}

for (const [index, { name, work, before: whole, after: done }] of cases.entries()) {
  test(`${name} that is cut off is either done or not begun`, async () => {
    const database = openTestDatabase()
    // An id is never given out twice, so this process may know it as removed.
    db.prepare("INSERT INTO sqlite_sequence (name, seq) VALUES ('mail_accounts', ?)").run(index * 10)
    // The row above sets the counter to 0, 10, 20 or 30, so this account gets id 1, 11, 21 or 31,
    // and no case meets an id that an earlier one removed.
    const { accountId } = saveAccountFromSetup(setupOf(OLD)) as { accountId: number }
    db.prepare('INSERT INTO mailboxes (id, path, mail_account_id) VALUES (?, ?, ?)').run(
      'f',
      'INBOX',
      accountId,
    )
    db.prepare('INSERT INTO mails (mail_account_id, mailbox_id, uid) VALUES (?, ?, 1)').run(accountId, 'f')

    const remains = await killedAtEveryWrite(database, () => work(accountId))
    await shutdownDBWorker()
    // The database is a single shared connection, so it must be closed before `startOn` opens the
    // copies one after another.
    closeDB()
    database.remove()
    const states = remains.map(startOn).map(accounts => accounts.join('; '))
    const changed = states.findIndex(state => state !== whole.join('; '))
    // An index of 0 would mean that the state was wrong before the work began, and -1 that the
    // work changed nothing.
    assert.ok(changed > 0, states.join('\n'))
    // From the first change on, every state must be the finished one. For a removal the states may
    // read old, old, empty, empty: `changed` is 2 and the rest collapses to one empty text. A
    // mixture or a step back would add a second member to the set.
    assert.deepEqual(new Set(states.slice(changed)), new Set([done.join('; ')]))
  })
}
