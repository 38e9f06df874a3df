/*
 * Checks that an account's server settings in the database and its secrets in the sealed store
 * stay in step through saves, failures, token refreshes and a store that does not open. The tests
 * share one database and one settings store and run in order, so each adds accounts under names of
 * its own. Some leave an unreadable store behind, which later tests must not mind.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { saveAccountFromSetup } from '#main/accounts/AccountSetup.ts'
import { provideAccountsToConnections } from '#main/accounts/accountConnections.ts'
import { createOrUpdate } from '#main/accounts/saveCredentials.ts'
import { clearGmailDetectionCache, isGmailAccount } from '#main/connections/providerProfile.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { openTestDatabase } from '#test/database.ts'
import { useTestSecureStorage } from '#test/profile.ts'
import {
  getBridgeCertForMailAccount,
  getStoredCredentialsForMailAccount,
  setBridgeCertForMailAccount,
  storeRefreshedOAuthTokens,
  withStoredSecrets,
} from './MailAccountCredentialsDAO.ts'
import { takeBackUnreadableCredentials, UNREADABLE_CREDENTIALS_KEY } from './sealedCredentials.ts'

const database = openTestDatabase()
after(() => database.close())

/** A new account through the set-up window; each address has its own mail server. */
function addAccount(name: string): { accountId: number; login: object } {
  // Holds no passwords, so a test can spread it into a save that leaves the secrets out.
  const login = {
    email_address: `${name}@example.test`,
    provider: 'imap',
    incoming_server: `${name}.example.test`,
    incoming_port: 993,
    incoming_secure: true,
    incoming_username: name,
    outgoing_server: `${name}.example.test`,
    outgoing_port: 465,
    outgoing_secure: true,
    outgoing_username: name,
  }
  const answer = saveAccountFromSetup({
    account: { name, email_address: login.email_address },
    credentials: { ...login, incoming_password: 'secret in', outgoing_password: 'secret out' },
  } as Parameters<typeof saveAccountFromSetup>[0])
  // An address that already has an account would get another answer, so each name may be used only
  // once.
  assert.equal(answer.status, 'created')
  return { accountId: (answer as { accountId: number }).accountId, login }
}

test('the secrets are in the sealed store alone, and a save without them keeps them', () => {
  const { accountId, login } = addAccount('keeper')
  // One password is sent empty and the other not at all; both must mean "keep what is stored",
  // while the port changes from 993 to 143.
  createOrUpdate({ ...login, mail_account_id: accountId, incoming_port: 143, incoming_password: '' })

  const stored = getStoredCredentialsForMailAccount(accountId)
  assert.equal(stored?.incoming_port, 143)
  assert.equal(stored?.incoming_password, 'secret in')
  assert.equal(stored?.outgoing_password, 'secret out')
  // Looks at the raw row and the raw setting, past the code that opens them. Both passwords
  // contain the word "secret", so one pattern finds either.
  const rows = JSON.stringify(db.prepare('SELECT * FROM mail_account_credentials').all())
  assert.doesNotMatch(rows + JSON.stringify(database.settings.get('mailCredentials')), /secret/)
})

test('a stored password is not filled in for another server or user', () => {
  const { accountId, login } = addAccount('careful')
  // Sends no passwords, so one that comes back was filled in from the store.
  const filledIn = (changes: object) =>
    withStoredSecrets({ ...login, mail_account_id: accountId, ...changes } as {
      incoming_password?: string
      outgoing_password?: string
    })
  // Spaces around a server name and its case make no difference, so this is still the login that
  // the password belongs to.
  assert.equal(filledIn({ incoming_server: ' CAREFUL.example.test' }).incoming_password, 'secret in')
  assert.equal(filledIn({ incoming_server: 'evil.example' }).incoming_password, undefined)
  // Each side is compared by itself: a changed outgoing user costs the outgoing password.
  assert.equal(filledIn({ outgoing_username: 'eve' }).outgoing_password, undefined)
})

test('a mailbox that has an account is not added twice', () => {
  const { accountId, login } = addAccount('once')
  // The capitals show that the address is matched without regard to case.
  const again = { account: { name: 'Again', email_address: 'ONCE@example.test' }, credentials: login }
  const answer = saveAccountFromSetup(again as Parameters<typeof saveAccountFromSetup>[0])
  assert.equal(answer.status, 'needs-confirmation')
  const confirmed = { ...again, updateAccountId: accountId }
  assert.deepEqual(saveAccountFromSetup(confirmed as Parameters<typeof saveAccountFromSetup>[0]), {
    status: 'updated',
    accountId,
  })
})

test('a bridge that is set up again may have a new certificate', () => {
  const { accountId, login } = addAccount('bridge')
  setBridgeCertForMailAccount(accountId, { pem: 'old', sha256: 'AA:AA' })
  const again = { account: { name: '', email_address: 'bridge@example.test' }, credentials: login }
  const save = (updateAccountId?: number) =>
    saveAccountFromSetup({ ...again, updateAccountId } as Parameters<typeof saveAccountFromSetup>[0])
  // Without the account's id this only asks for confirmation, so the pin has to survive it.
  save()
  assert.equal(getBridgeCertForMailAccount(accountId)?.sha256, 'AA:AA', 'not before the user agrees')
  save(accountId)
  assert.equal(getBridgeCertForMailAccount(accountId), undefined)

  // With its table renamed the query fails. An answer of undefined would read as "no pin yet" and
  // let a new certificate in, so the error must reach the caller. The name is put back for the
  // tests that follow.
  db.exec('ALTER TABLE mail_account_credentials RENAME TO unreadable')
  assert.throws(() => getBridgeCertForMailAccount(accountId), 'unreadable is not unpinned')
  db.exec('ALTER TABLE unreadable RENAME TO mail_account_credentials')
})

test('a save that fails or is cut off leaves servers and secrets of one save', () => {
  const { accountId, login } = addAccount('cut')
  // Server and password change together, so a mix of old and new would show in the pair that
  // `logins` reads.
  const change = {
    ...login,
    mail_account_id: accountId,
    incoming_server: 'new.example.test',
    incoming_password: 'new secret',
  }
  const logins = () => {
    const stored = getStoredCredentialsForMailAccount(accountId)
    return [stored?.incoming_server, stored?.incoming_password]
  }
  // Taken before the mock replaces it, since the second mock still lets one real write through.
  const { set } = database.settings

  // The secrets can't be written: the row must not change either.
  const full = mock.method(database.settings, 'set', () => {
    throw new Error('No space left')
  })
  assert.throws(() => createOrUpdate(change), /No space left/)
  assert.deepEqual(logins(), ['cut.example.test', 'secret in'])

  // The power goes after the row is committed, before the old secrets are dropped.
  let writes = 0
  full.mock.mockImplementation((key: string, value: unknown) => {
    // The first write succeeds and each later one throws. The save itself must not throw, for the
    // new login is complete by then.
    if (++writes > 1) throw new Error('No power')
    set(key, value)
  })
  createOrUpdate(change)
  // This mock belongs to the module and not to one test, so it would stay in place for the later
  // tests.
  full.mock.restore()
  // Proves that the second write was tried; otherwise nothing would have been cut off.
  assert.ok(writes > 1)
  assert.deepEqual(logins(), ['new.example.test', 'new secret'])
})

test('refreshed tokens never replace those of a newer sign-in', () => {
  const { accountId, login } = addAccount('token')
  createOrUpdate({ ...login, mail_account_id: accountId, oauth_refresh_token: 'second sign-in' })
  // The refresh used a token that is no longer the stored one, so its answer is dropped. The next
  // call names the stored token and gets through.
  assert.equal(storeRefreshedOAuthTokens(accountId, 'first sign-in', { access_token: 'old' }), 'superseded')
  assert.equal(storeRefreshedOAuthTokens(accountId, 'second sign-in', { access_token: 'new' }), 'stored')
  assert.equal(getStoredCredentialsForMailAccount(accountId)?.oauth_access_token, 'new')
})

/**
 * Proper Base64, but never sealed by this computer's storage, so the store can be made unreadable
 * at will.
 */
const SEALED_ELSEWHERE = btoa('sealed on another computer')

test('secrets that do not open here are kept aside before new ones are written', () => {
  const { accountId, login } = addAccount('moved')
  // Replaces the whole store, so the accounts of earlier tests lose their secrets too.
  database.settings.set('mailCredentials', SEALED_ELSEWHERE)
  assert.equal(getStoredCredentialsForMailAccount(accountId), undefined)
  createOrUpdate({ ...login, mail_account_id: accountId, incoming_password: 'typed again' })
  assert.equal(getStoredCredentialsForMailAccount(accountId)?.incoming_password, 'typed again')
  // The old content has moved to its own key unchanged, where the new save can't overwrite it.
  assert.equal(database.settings.get(UNREADABLE_CREDENTIALS_KEY), SEALED_ELSEWHERE)
})

test('secrets that a locked keyring held back return with it, except where new ones were typed', t => {
  // Something is already kept aside, so the secrets set aside during the lock must not push it
  // out.
  database.settings.set(UNREADABLE_CREDENTIALS_KEY, SEALED_ELSEWHERE)
  const [first, second] = [addAccount('first'), addAccount('second')]
  // From here the store can't be opened, though its content is intact. The `after` hook unlocks it
  // even if an assertion fails.
  useTestSecureStorage(false)
  t.after(() => useTestSecureStorage(true))
  createOrUpdate({ ...first.login, mail_account_id: first.accountId, incoming_password: 'typed again' })
  assert.equal(getStoredCredentialsForMailAccount(second.accountId)?.incoming_password, undefined)

  useTestSecureStorage(true)
  takeBackUnreadableCredentials()
  const passwordOf = (accountId: number) => getStoredCredentialsForMailAccount(accountId)?.incoming_password
  // The first account keeps what was typed during the lock, and the second gets its old password
  // back.
  assert.deepEqual([passwordOf(first.accountId), passwordOf(second.accountId)], ['typed again', 'secret in'])
  // What still doesn't open stays kept aside.
  assert.equal(database.settings.get(UNREADABLE_CREDENTIALS_KEY), SEALED_ELSEWHERE)
})

test('whether an account is on Gmail outlives its secrets', () => {
  provideAccountsToConnections()
  const { accountId, login } = addAccount('labels')
  // The server is not one of Gmail's, so only the stored provider can make this a Gmail account.
  createOrUpdate({ ...login, mail_account_id: accountId, provider: 'gmail' })
  database.settings.set('mailCredentials', SEALED_ELSEWHERE)
  // Otherwise an answer remembered from before the secrets were lost could pass the test.
  clearGmailDetectionCache()
  assert.equal(getStoredCredentialsForMailAccount(accountId), undefined)
  assert.equal(isGmailAccount(accountId), true)
})
