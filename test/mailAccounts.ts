/*
 * Keeps mail accounts in a map and gives the connection code its account services from that map,
 * so that a test decides which credentials a connection gets. The service callbacks read the map,
 * and `save` as well as the callbacks for tokens and certificates write to it. A test first calls
 * `provideTestAccounts`, then `save`, and only then asks for a connection, for instance through
 * `leaseFailure`.
 */
import { noteConnectionCredentials } from '#main/connections/AccountConnectionRevision.ts'
import { type AccountServices, provideAccountServices } from '#main/connections/accountServices.ts'
import {
  cleanupImapConnectionForAccount,
  leaseImapClientResult,
  startImapPool,
} from '#main/connections/useImapflow.ts'
import { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'

interface TestAccounts {
  readonly stored: Map<number, MailAccountCredentials>
  /** Adds an account, or changes the one that is there; its open connections are then replaced. */
  save(accountId: number, settings: Partial<MailAccountCredentials>): void
}

/**
 * Belongs to the module, not to one call: each call provides new services, but the pool is started
 * once.
 */
let started = false

/**
 * Accounts in memory for tests that reach a mail server through the connections. Without other
 * settings an account is alice@example.test with "secret", over a line without TLS.
 */
export function provideTestAccounts(services: Partial<AccountServices> = {}): TestAccounts {
  const stored = new Map<number, MailAccountCredentials>()
  const user = 'alice@example.test'
  const unexpected = (): never => {
    throw new Error('No token is renewed in this test')
  }
  provideAccountServices({
    getStoredCredentialsForMailAccount: accountId => {
      const credentials = stored.get(accountId)
      // A shallow copy with the class's prototype: its methods still work, and a later `save`
      // doesn't change the fields of credentials already handed out.
      return credentials && Object.assign(Object.create(MailAccountCredentials.prototype), credentials)
    },
    getCredentialRowForMailAccount: () => undefined,
    storeRefreshedOAuthTokens: (accountId, used, { access_token, expires_at, refresh_token }) => {
      const credentials = stored.get(accountId)
      // Only the holder of the current refresh token may store new ones. If "r1" is stored and
      // renewed to "r2", a second renewal that used "r1" gets 'superseded' and changes nothing.
      if (credentials?.oauth_refresh_token !== used) return 'superseded'
      credentials.oauth_access_token = access_token
      credentials.oauth_expiry = expires_at
      // A renewal may bring no new refresh token; the old one then stays in use.
      if (refresh_token) credentials.oauth_refresh_token = refresh_token
      return 'stored'
    },
    requestNewTokens: unexpected,
    getBridgeCertForMailAccount: accountId => {
      const { bridge_cert_pem: pem, bridge_cert_sha256: sha256 } = stored.get(accountId) ?? {}
      return pem && sha256 ? { pem, sha256 } : null
    },
    setBridgeCertForMailAccount: (accountId, { pem, sha256 }, { onlyIfUnpinned = false } = {}) => {
      const credentials = stored.get(accountId)
      // With `onlyIfUnpinned`, the first certificate stored wins; without it a new one replaces
      // the old.
      if (!credentials || (onlyIfUnpinned && credentials.bridge_cert_pem)) return false
      Object.assign(credentials, { bridge_cert_pem: pem, bridge_cert_sha256: sha256 })
      return true
    },
    findAllAccounts: () => [...stored.keys()].map(id => ({ id, account_type: 'imap' })),
    mayBeClosed: () => false,
    detectGmail: ({ provider }) => provider === 'gmail',
    gmailSavesSentCopy: ({ provider }) => provider === 'gmail',
    ...services,
  })
  if (!started) startImapPool()
  started = true
  return {
    stored,
    save: (accountId, settings) => {
      const credentials =
        stored.get(accountId) ??
        new MailAccountCredentials(
          accountId,
          accountId,
          user,
          'imap',
          '127.0.0.1',
          0,
          false,
          user,
          'secret',
          '',
          0,
          false,
          '',
          '',
        )
      // The settings come last and so win over the default. A later `save` changes the same record
      // and keeps its other fields, but `incoming_starttls` falls back to false unless it is named
      // again.
      stored.set(accountId, Object.assign(credentials, { incoming_starttls: false }, settings))
      noteConnectionCredentials(accountId, credentials)
    },
  }
}

/** Connects anew and returns why that failed. */
export async function leaseFailure(id: number): Promise<string | undefined> {
  const result = await leaseImapClientResult(id)
  // Also after a success, so that no open connection is left for the next call to reuse.
  await cleanupImapConnectionForAccount(id)
  return result.client ? undefined : result.cause
}
