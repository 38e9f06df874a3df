import type { MailAccount } from './MailAccount.ts'

/**
 * The secret fields. They travel only inside the sealed credentials blob, are no
 * columns of any table, and every copy for a page has them cleared.
 */
export const CREDENTIAL_SECRET_KEYS = [
  'incoming_password',
  'outgoing_password',
  'oauth_access_token',
  'oauth_refresh_token',
  'oauth_client_id',
  'oauth_client_secret',
] as const

const accounts = new WeakMap<object, MailAccount>()

/** An account's server settings and, only while they are loaded, its secrets. */
export class MailAccountCredentials {
  id: number | null | undefined
  mail_account_id: number
  email_address: string
  provider: string
  incoming_server: string
  incoming_port: number
  /** Implicit TLS; 0 or 1 in a record read from a row. */
  incoming_secure: boolean | number
  incoming_username: string
  incoming_password: string | undefined
  outgoing_server: string
  outgoing_port: number
  outgoing_secure: boolean | number
  outgoing_username: string
  outgoing_password: string | undefined
  /** Absent when it was never stored: `starttlsFromRow` decides then. */
  incoming_starttls: boolean | undefined
  outgoing_starttls: boolean | undefined
  oauth_access_token: string | undefined
  oauth_refresh_token: string | undefined
  /** Epoch milliseconds. */
  oauth_expiry: number | undefined
  oauth_client_id: string | undefined
  oauth_client_secret: string | undefined
  /** The pinned certificate of a local mail bridge. */
  bridge_cert_pem: string | undefined
  bridge_cert_sha256: string | undefined
  bridge_cert_pinned_at: number | undefined

  constructor(
    id: number | null | undefined,
    mail_account_id: number,
    email_address: string,
    provider: string,
    incoming_server: string,
    incoming_port: number,
    incoming_secure: boolean | number,
    incoming_username: string,
    incoming_password: string | undefined,
    outgoing_server: string,
    outgoing_port: number,
    outgoing_secure: boolean | number,
    outgoing_username: string,
    outgoing_password: string | undefined,
  ) {
    this.id = id
    this.mail_account_id = mail_account_id
    this.email_address = email_address
    this.provider = provider
    this.incoming_server = incoming_server
    this.incoming_port = incoming_port
    this.incoming_secure = incoming_secure
    this.incoming_username = incoming_username
    this.incoming_password = incoming_password
    this.outgoing_server = outgoing_server
    this.outgoing_port = outgoing_port
    this.outgoing_secure = outgoing_secure
    this.outgoing_username = outgoing_username
    this.outgoing_password = outgoing_password
  }

  /** The account these belong to. Not serialised with the record. */
  get mailAccount(): MailAccount | undefined {
    return accounts.get(this)
  }

  set mailAccount(account: MailAccount | null | undefined) {
    if (account) accounts.set(this, account)
    else accounts.delete(this)
  }

  /** From a row of `mail_account_credentials`, which holds none of the secrets. */
  static fromDbRow(source: object): MailAccountCredentials {
    const row = source as MailAccountCredentials & Record<'incoming_starttls' | 'outgoing_starttls', unknown>
    const credentials = new MailAccountCredentials(
      row.id,
      row.mail_account_id,
      row.email_address,
      row.provider,
      row.incoming_server,
      row.incoming_port,
      row.incoming_secure,
      row.incoming_username,
      row.incoming_password,
      row.outgoing_server,
      row.outgoing_port,
      row.outgoing_secure,
      row.outgoing_username,
      row.outgoing_password,
    )
    credentials.bridge_cert_pem = row.bridge_cert_pem || undefined
    credentials.bridge_cert_sha256 = row.bridge_cert_sha256 || undefined
    credentials.bridge_cert_pinned_at = Number(row.bridge_cert_pinned_at) || undefined
    credentials.incoming_starttls = storedFlag(row.incoming_starttls)
    credentials.outgoing_starttls = storedFlag(row.outgoing_starttls)
    return credentials
  }
}

/**
 * Whether one side of a record read from a row starts TLS with STARTTLS. A side
 * without implicit TLS and without a stored choice does, so that a server which
 * lacks it fails the connection test instead of getting the password in clear.
 */
export function starttlsFromRow(
  credentials: Partial<
    Pick<
      MailAccountCredentials,
      'incoming_starttls' | 'outgoing_starttls' | 'incoming_secure' | 'outgoing_secure'
    >
  >,
  side: 'incoming' | 'outgoing',
): boolean {
  const stored = credentials[`${side}_starttls`]
  return typeof stored === 'boolean' ? stored : !credentials[`${side}_secure`]
}

function storedFlag(value: unknown): boolean | undefined {
  return value === null || value === undefined ? undefined : Boolean(value)
}
