/*
 * Turns a migration endpoint, either an account of the app or a typed-in login, into a connected
 * IMAP client, and into the names and error texts shown for it. `connectMigrationClient` gathers
 * the credentials, waits for the trust anchors, dials, and hands the client over to its caller.
 * `validateConnection` uses the same path for a trial sign-in, but closes its client itself and
 * returns failures as values.
 */
import type { ImapFlow } from 'imapflow'
import { prepareCredentials } from '#main/connections/imapClientBuilder.ts'
import {
  describeImapError,
  imapConnectionGoneError,
  isCredentialRejection,
  isImapConnectionClosed,
} from '#main/connections/imapErrors.ts'
import { closeQuietly, closeWithGrace, logClientErrors } from '#main/connections/imapOwnedClient.ts'
import { ownPrefixOf } from '#main/connections/namespaces.ts'
import { loginOptions, newImapFlow } from '#main/connections/newImapFlow.ts'
import { ensureBridgeCertPinned } from '#main/connections/trust/BridgeCertPin.ts'
import { mailTrustAnchorsSettled } from '#main/connections/trust/MailTrustAnchors.ts'
import { codeOf, guarded } from '#main/foundation/failures.ts'
import { hasMailFlag } from '#main/foundation/flags/flagLists.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { t } from '#main/i18n/mainI18n.ts'
import {
  getCredentialRowForMailAccount,
  getStoredCredentialsForMailAccount,
} from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { listMailboxes } from '#main/localCopy/folders/MailboxListRoles.ts'
import type { ListedFolders, MigrationEndpoint, ServerRefusal } from './imapModel.ts'

/**
 * Five minutes of silence are allowed on an open connection, but just 30 seconds for setting one
 * up.
 */
const MIGRATION_SOCKET_TIMEOUT_MS = 300_000
const MIGRATION_CONNECTION_TIMEOUT_MS = 30_000

/** Counts as a refused sign-in, so that nobody dials again. */
const reauthRequiredError = () =>
  Object.assign(new Error(t('imapMigration.errors.reauthRequired')), { authenticationFailed: true })

export const describeMigrationError = (error: unknown) =>
  codeOf(error) === 'NoConnection'
    ? t('imapMigration.errors.connectionDropped')
    : describeImapError(error, t('imapMigration.errors.unknownError'))

/** User and host: the two sides often have one of them in common. */
export function describeMigrationEndpoint({ mode, accountId, username, host }: MigrationEndpoint): string {
  const isAccount = mode === 'existing' && accountId
  const stored = isAccount
    ? guarded('[ImapMigration] No name for an account:', () => getStoredCredentialsForMailAccount(accountId))
    : null
  const [user, server] = isAccount ? [stored?.incoming_username, stored?.incoming_server] : [username, host]
  // Falls back step by step: `user (server)`, then whichever of the two is known, then `#7` for an
  // account 7 without a readable name, and `?` when there is nothing at all.
  return user && server ? `${user} (${server})` : user || server || (accountId ? `#${accountId}` : '?')
}

/** The same for an account of the app and for one that was typed in. */
export function loginOf({ mode, accountId, host, port, username }: MigrationEndpoint) {
  return mode === 'existing' && accountId
    ? getCredentialRowForMailAccount(accountId)
    : { incoming_server: host, incoming_port: port, incoming_username: username }
}

async function credentialsOf(endpoint: MigrationEndpoint): Promise<Partial<MailAccountCredentials>> {
  const { mode, accountId, host, port, username, password, secure = true, starttls = false } = endpoint
  if (mode === 'manual') {
    // An empty string or port 0 counts as missing too, so an incomplete login fails here, before
    // any dial.
    if (!host || !port || !username || !password)
      throw new Error(t('imapMigration.errors.incompleteCredentials'))
    return {
      incoming_server: host,
      incoming_port: port,
      incoming_username: username,
      incoming_password: password,
      incoming_secure: secure,
      incoming_starttls: starttls,
    }
  }
  if (mode !== 'existing' || !accountId) throw new Error(t('imapMigration.errors.invalidEndpoint'))
  const stored = getStoredCredentialsForMailAccount(accountId)
  if (!stored) throw new Error(t('imapMigration.errors.noCredentials'))
  // Stored credentials may need a refresh first. When that fails, the error thrown is marked as a
  // failed authentication, and no connection is tried with the old ones.
  const { credentials, refreshFailure } = await prepareCredentials(accountId, stored)
  if (refreshFailure) throw reauthRequiredError()
  await ensureBridgeCertPinned(credentials)
  return credentials
}

/** A connected client outside the pool; the caller must close it. */
export async function connectMigrationClient(endpoint: MigrationEndpoint): Promise<ImapFlow> {
  // Both run side by side, but the client is not built before both are done. If either rejects,
  // there is no client yet to close.
  const [credentials] = await Promise.all([credentialsOf(endpoint), mailTrustAnchorsSettled()])
  const client = newImapFlow({
    ...loginOptions(credentials),
    disableCompression: credentials.provider?.toLowerCase() === 'gmail',
    socketTimeout: MIGRATION_SOCKET_TIMEOUT_MS,
    connectionTimeout: MIGRATION_CONNECTION_TIMEOUT_MS,
    logger: false,
  })
  // Attached before the dial, so that errors the client emits while connecting are covered as
  // well.
  logClientErrors(client, `ImapMigration ${credentials.incoming_server}`)
  try {
    await client.connect()
    // The line can drop just as `connect` resolves; without this check the caller would get a dead
    // client and notice at its first command.
    if (isImapConnectionClosed(client)) throw imapConnectionGoneError()
    return client
  } catch (error) {
    // The caller gets no client when this throws, so nobody else could close it.
    closeQuietly(client)
    throw error
  }
}

/** Signs in and lists the folders that can hold mail. Never rejects. */
export async function validateConnection(
  endpoint: MigrationEndpoint,
): Promise<({ ok: true } & ListedFolders) | ServerRefusal> {
  // Stays undefined when the dial fails, in which case the `finally` has nothing to close.
  let client: ImapFlow | undefined
  try {
    client = await connectMigrationClient(endpoint)
    const listed = await listMailboxes(client, { statusQuery: { messages: true } })
    // Folders flagged `noselect` cannot be opened and exist just as parents of others, so they are
    // not offered.
    const folders = listed
      .filter(({ flags }) => !hasMailFlag([...flags], 'noselect'))
      .map(({ path, specialUse, flags, status, delimiter }) => ({
        path,
        // The IMAP library does not count this one among the roles.
        specialUse: specialUse ?? (hasMailFlag([...flags], 'important') ? '\\Important' : ''),
        messageCount: status?.messages ?? 0,
        delimiter: delimiter || '/',
      }))
    return { ok: true, folders, prefix: ownPrefixOf(client) }
  } catch (error) {
    // Tells the caller that the typed-in login was refused; for an account of the app it stays
    // false, as nothing was typed there.
    const isOfPassword = endpoint.mode !== 'existing' && isCredentialRejection(error)
    return { ok: false, error: describeMigrationError(error), isOfPassword }
  } finally {
    if (client) await closeWithGrace(client)
  }
}
