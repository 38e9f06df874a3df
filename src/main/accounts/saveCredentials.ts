import { noteConnectionCredentials } from '#main/connections/AccountConnectionRevision.ts'
import { forgetSignInGate } from '#main/connections/AccountSignInGate.ts'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { clearGmailDetectionCache } from '#main/connections/providerProfile.ts'
import { isAccountDeleted } from '#main/connections/SyncState.ts'
import {
  hasForeignBridgeHost,
  PROTON_BRIDGE_HOST_NOT_LOOPBACK,
} from '#main/connections/trust/BridgeCertPin.ts'
import { isSecureStorageAvailable } from '#main/database/encryption/SecureStorage.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { addAccountMonitor } from '#main/live/monitors/ImapLiveSync.ts'
import { canonicalMailProvider } from '#main/localCopy/accounts/GmailAccount.ts'
import {
  accountType,
  type Credentials,
  getStoredCredentialsForMailAccount,
  isSameLogin,
  newestRow,
  noteCredentialsPresent,
  type Side,
  withStoredSecrets,
} from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { entryOf, saveRowWithEntry } from '#main/localCopy/accounts/sealedCredentials.ts'
import { appEnv } from '#main/security/AppEnvironment.ts'
import { noteMailboxIdentity } from './MailboxSwitch.ts'

// The pin of a local bridge has no place here: a save can neither set nor clear it.
const SAVE_ROW = `
  INSERT INTO mail_account_credentials (
    id, mail_account_id, email_address, provider,
    incoming_server, incoming_port, incoming_secure, incoming_username, incoming_starttls,
    outgoing_server, outgoing_port, outgoing_secure, outgoing_username, outgoing_starttls
  ) VALUES (
    @id, @mail_account_id, @email_address, @provider,
    @incoming_server, @incoming_port, @incoming_secure, @incoming_username, @incoming_starttls,
    @outgoing_server, @outgoing_port, @outgoing_secure, @outgoing_username, @outgoing_starttls
  )
  ON CONFLICT (id) DO UPDATE SET
    mail_account_id = excluded.mail_account_id, email_address = excluded.email_address,
    provider = excluded.provider,
    incoming_server = excluded.incoming_server, incoming_port = excluded.incoming_port,
    incoming_secure = excluded.incoming_secure, incoming_username = excluded.incoming_username,
    incoming_starttls = excluded.incoming_starttls,
    outgoing_server = excluded.outgoing_server, outgoing_port = excluded.outgoing_port,
    outgoing_secure = excluded.outgoing_secure, outgoing_username = excluded.outgoing_username,
    outgoing_starttls = excluded.outgoing_starttls
  RETURNING *`

/**
 * Saves an account's servers and secrets, all or nothing, and has its connections begin again with
 * them. An empty password keeps the stored one. Returns the saved record with its secrets. Throws
 * for an account that does not exist or is being removed, for a local bridge on a foreign host, and
 * when nothing could be written.
 */
export function createOrUpdate(credentials: Credentials): MailAccountCredentials {
  return createOrUpdateWith(() => credentials)
}

/** `prepare` may write the account's own row first: both are saved or neither is. */
export function createOrUpdateWith(prepare: () => Credentials): MailAccountCredentials {
  let saved!: MailAccountCredentials
  let isChange = false
  saveRowWithEntry(() => {
    const credentials = prepare()
    isChange = newestRow(Number(credentials.mail_account_id)) !== undefined
    saved = writeRow(credentials)
    return { accountId: saved.mail_account_id, entry: entryOf(saved) }
  })
  console.info(
    isSecureStorageAvailable()
      ? 'Credentials stored securely.'
      : 'Credentials stored readable: there is no secure storage.',
  )
  // Changed settings restart the monitor by themselves.
  if (!followSavedCredentials(saved.mail_account_id)) addAccountMonitor(saved.mail_account_id)
  // The set-up has a new account synced itself.
  if (isChange) {
    BackoffManager.clearBackoff(saved.mail_account_id)
    requestAccountSync(saved.mail_account_id)
  }
  return saved
}

function writeRow(credentials: Credentials): MailAccountCredentials {
  if (hasForeignBridgeHost(credentials)) throw new Error(PROTON_BRIDGE_HOST_NOT_LOOPBACK)
  const accountId = Number(credentials.mail_account_id)
  if (accountType(accountId) === undefined || isAccountDeleted(accountId)) {
    throw new Error(`Mail account ${accountId} does not exist or is being removed`)
  }
  const present = newestRow(accountId)
  if (present) withStoredSecrets(credentials)
  const row = db.prepare(SAVE_ROW).get({
    id: present?.id ?? null,
    mail_account_id: accountId,
    email_address: credentials.email_address ?? null,
    provider: canonicalMailProvider(keptProvider(credentials, present), credentials.incoming_server),
    ...sideColumns(credentials, 'incoming'),
    ...sideColumns(credentials, 'outgoing'),
  })
  return Object.assign(MailAccountCredentials.fromDbRow(row as object), {
    incoming_password: credentials.incoming_password,
    outgoing_password: credentials.outgoing_password,
    oauth_access_token: credentials.oauth_access_token,
    oauth_refresh_token: credentials.oauth_refresh_token,
    oauth_expiry: credentials.oauth_expiry,
    oauth_client_id: credentials.oauth_client_id,
    oauth_client_secret: credentials.oauth_access_token ? appEnv('GOOGLE_OAUTH_CLIENT_SECRET') : undefined,
  })
}

function sideColumns(credentials: Credentials, side: Side): Record<string, unknown> {
  return {
    [`${side}_server`]: credentials[`${side}_server`] ?? null,
    [`${side}_port`]: credentials[`${side}_port`] ?? null,
    [`${side}_secure`]: credentials[`${side}_secure`] ? 1 : 0,
    [`${side}_username`]: credentials[`${side}_username`] ?? null,
    [`${side}_starttls`]: credentials[`${side}_starttls`] ? 1 : 0,
  }
}

/** A form that does not know the provider sends "imap"; that must not make a plain account of a Gmail one. */
function keptProvider(submitted: Credentials, row: Credentials | undefined): string {
  const sent = submitted.provider ?? ''
  if (!row?.provider || !['', 'imap'].includes(sent.toLowerCase())) return sent
  return isSameLogin(submitted, row, 'incoming') ? row.provider : sent
}

/**
 * Runs in the same turn as the save, so that no connection is built in between: forgets that a server
 * refused the old credentials, and has open connections replaced when the IMAP settings changed.
 * Returns whether they did.
 */
function followSavedCredentials(accountId: number): boolean {
  noteCredentialsPresent(accountId)
  clearGmailDetectionCache(accountId)
  forgetSignInGate(accountId)
  const stored = getStoredCredentialsForMailAccount(accountId)
  noteMailboxIdentity(accountId, stored)
  return noteConnectionCredentials(accountId, stored)
}
