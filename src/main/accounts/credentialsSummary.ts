/*
 * Builds the summary of an account's credentials from the stored entry with its secrets or,
 * failing that, from the database row. Passwords and tokens are reduced to yes or no.
 * `sameCredentials` asks for the same server on both sides, while `sharesPassword` is content with
 * two servers of one company. Both count two missing passwords as equal, so they say nothing about
 * whether a password exists; `hasIncomingPassword` and `hasOutgoingPassword` do.
 */
import { isSameCompany } from '#main/foundation/addresses/organization.ts'
import {
  type MailAccountCredentials,
  starttlsFromRow,
} from '#main/foundation/records/MailAccountCredentials.ts'
import {
  getCredentialRowForMailAccount,
  getStoredCredentialsForMailAccount,
} from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import type { CredentialsSummary } from './channels.ts'

/**
 * What a page may know of an account's credentials; nothing for Local Folders. Without the secrets it
 * still tells the servers, so that signing in again starts from a filled form.
 */
export function getCredentialsSummaryForMailAccount(accountId: unknown): CredentialsSummary | undefined {
  // Nothing is converted before this check: the text `'7'` yields undefined, just as 0, -1 and 1.5
  // do.
  if (!Number.isInteger(accountId) || Number(accountId) <= 0) return undefined
  const id = Number(accountId)
  const stored = getStoredCredentialsForMailAccount(id)
  // Whether `stored` was found decides more than the source: it also sets `credentialsMissing` and
  // the user names below.
  const credentials = stored ?? getCredentialRowForMailAccount(id)
  if (!credentials) return undefined

  // Field by field: a field added to the record must not reach a page by accident.
  const { incoming_password, outgoing_password, oauth_access_token, oauth_refresh_token } = credentials
  // Only a row without its stored entry gets the address as user name, to fill the form. With a
  // stored entry an empty user name stays empty, so the page sees what was saved.
  const incoming = sideOf(credentials, 'incoming', stored ? '' : credentials.email_address)
  const outgoing = sideOf(credentials, 'outgoing', stored ? '' : credentials.email_address)
  return {
    mail_account_id: id,
    email_address: credentials.email_address ?? '',
    provider: credentials.provider ?? '',
    incoming_server: incoming.server,
    incoming_port: incoming.port,
    incoming_secure: incoming.secure,
    incoming_starttls: incoming.starttls,
    incoming_username: incoming.username,
    outgoing_server: outgoing.server,
    outgoing_port: outgoing.port,
    outgoing_secure: outgoing.secure,
    outgoing_starttls: outgoing.starttls,
    outgoing_username: outgoing.username,
    hasIncomingPassword: Boolean(incoming_password),
    hasOutgoingPassword: Boolean(outgoing_password),
    sameCredentials:
      incoming.username === outgoing.username &&
      incoming.server === outgoing.server &&
      (incoming_password ?? '') === (outgoing_password ?? ''),
    sharesPassword:
      incoming.username === outgoing.username &&
      isSameCompany(incoming.server, outgoing.server) &&
      (incoming_password ?? '') === (outgoing_password ?? ''),
    usesOAuth: Boolean(oauth_access_token || oauth_refresh_token),
    credentialsMissing: !stored,
    bridgeCertSha256: credentials.bridge_cert_sha256,
    bridgeCertPinnedAt: credentials.bridge_cert_pinned_at,
  }
}

function sideOf(
  credentials: MailAccountCredentials,
  side: 'incoming' | 'outgoing',
  userNameFallback: string,
) {
  // A port that is missing or not a number becomes 0. The user name is chosen with `||`, so that
  // an empty one also gives way to the fallback, while an empty server name stays as it is.
  return {
    server: credentials[`${side}_server`] ?? '',
    port: Number(credentials[`${side}_port`]) || 0,
    secure: Boolean(credentials[`${side}_secure`]),
    starttls: starttlsFromRow(credentials, side),
    username: credentials[`${side}_username`] || userNameFallback || '',
  }
}
