/*
 * Plays a revoked grant through to a repaired account, with a local Dovecot as the mailbox and a
 * local sign-in server in place of Microsoft. The environment and the database settings are
 * prepared at module level, before the test starts. The test then works on one stored account, and
 * each step relies on the credentials the step before it left behind.
 */
import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, mock, test } from 'node:test'
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { mailTrustAnchorsSettled } from '#main/connections/trust/MailTrustAnchors.ts'
import { provideAccountNotices } from '#main/foundation/addresses/accountNotices.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { opener } from '#platform/opener.ts'
import { openTestDatabase } from '#test/database.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startSignInServer } from '#test/servers/signIn.ts'
import { saveAccountFromSetup } from '../AccountSetup.ts'
import { provideAccountsToConnections } from '../accountConnections.ts'
import { createOrUpdate } from '../saveCredentials.ts'
import { reauthMicrosoftAccount } from './MicrosoftReauth.ts'
import { refreshMsTokensIfNeeded } from './tokenRefresh.ts'

const alice = 'alice@example.test'
const bob = 'bob@example.test'
const database = openTestDatabase()
const imap = await startDovecot({ users: { [alice]: 'secret', [bob]: 'secret' } })
const microsoft = await startSignInServer()
// Access tokens come from the IMAP server itself, so a sign-in as one user yields a token for that
// user's mailbox and not for the other's.
microsoft.newAccessToken = user => imap.accessToken(user)
process.env.ZV_SIGN_IN_SERVER = microsoft.url
database.settings.set('ms_oauth_client_id', 'app')
provideAccountsToConnections()
provideAccountNotices({ translate: (key: string) => key, readRows: () => [] })

/**
 * The process id keeps test runs in parallel from overwriting or deleting each other's file.
 */
const rootsFile = join(tmpdir(), `pendravell-roots-${process.pid}.pem`)
writeFileSync(rootsFile, imap.ca)
process.env.SSL_CERT_FILE = rootsFile
process.env.SSL_CERT_DIR = ''
await mailTrustAnchorsSettled()
after(async () => {
  rmSync(rootsFile)
  microsoft.stop()
  await imap.stop()
  await database.close()
})

// A plain request stands in for the browser and follows the redirect to the loopback server. It
// isn't awaited, because the sign-in waits for the callback and not for the opener.
mock.method(opener, 'openExternal', async (url: string) => {
  void fetch(url)
})

test('an account whose grant was revoked is paused, and only its own user can sign it in again', async () => {
  const { accountId } = saveAccountFromSetup({
    account: { name: 'Alice', email_address: alice, internal_name: null, hide_from_compose: false },
    credentials: {
      provider: 'outlook',
      incoming_server: 'localhost',
      incoming_port: imap.tlsPort,
      incoming_secure: true,
      incoming_username: alice,
      oauth_access_token: 'expired',
      oauth_refresh_token: 'revoked',
      oauth_expiry: 1,
      oauth_client_id: 'app',
    },
  }) as { accountId: number }
  // Deliberately not awaited: the refresh starts with the `revoked` token, and a newer one is
  // stored while it is under way. Its refusal then concerns a grant that is no longer the stored
  // one.
  const lateRefusal = refreshMsTokensIfNeeded()
  const old = getStoredCredentialsForMailAccount(accountId)!
  createOrUpdate({ ...old, oauth_refresh_token: 'newer sign-in' })
  await lateRefusal
  assert.equal(isSignInPaused(accountId), false, 'the old grant says nothing of a newer sign-in')
  // With the old grant stored again, the same refusal now applies and pauses the account.
  createOrUpdate({ ...old })
  await refreshMsTokensIfNeeded()
  assert.equal(isSignInPaused(accountId), true)

  // Bob's sign-in itself succeeds, but his token can't open Alice's mailbox, so the flow stops
  // before anything is stored.
  microsoft.user = bob
  assert.deepEqual(await reauthMicrosoftAccount(accountId, ''), { ok: false, error: 'wrong-account' })
  assert.equal(getStoredCredentialsForMailAccount(accountId)?.oauth_refresh_token, 'revoked')
  assert.equal(isSignInPaused(accountId), true)

  microsoft.user = alice
  assert.deepEqual(await reauthMicrosoftAccount(accountId, ''), { ok: true })
  assert.equal(isSignInPaused(accountId), false)
  const { oauth_refresh_token: signedIn, ...renewed } = getStoredCredentialsForMailAccount(accountId)!
  assert.ok(signedIn && signedIn !== 'revoked' && renewed.oauth_expiry! > Date.now())

  // The wrong port makes the mailbox test fail without a verdict on the token, hence
  // `sign-in-failed` and not `wrong-account`.
  createOrUpdate({ ...old, incoming_port: 1 })
  assert.deepEqual(await reauthMicrosoftAccount(accountId, ''), { ok: false, error: 'sign-in-failed' })
})
