/**
 * The fields of account credentials that pages may send. Stored secrets never come
 * back to a page: it sends an empty password for an unchanged one, and the main
 * process fills in its own.
 */
const CREDENTIAL_FIELDS = [
  'id',
  'mail_account_id',
  'email_address',
  'provider',
  'incoming_server',
  'incoming_port',
  'incoming_secure',
  'incoming_username',
  'incoming_password',
  'outgoing_server',
  'outgoing_port',
  'outgoing_secure',
  'outgoing_username',
  'outgoing_password',
  'incoming_starttls',
  'outgoing_starttls',
  'oauth_access_token',
  'oauth_refresh_token',
  'oauth_expiry',
  'oauth_client_id',
] as const

export type CredentialField = (typeof CREDENTIAL_FIELDS)[number]

/** Takes only the known fields along, whatever else the page's object carries. */
export function serializeCredentials<T extends object>(credentials: T): Pick<T, CredentialField & keyof T> {
  const record = credentials as Record<string, unknown>
  return Object.fromEntries(CREDENTIAL_FIELDS.map(field => [field, record[field]])) as never
}
