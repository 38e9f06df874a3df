import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'

/** What a token request of either provider answers. */
export type TokenRefreshResult =
  | { ok: true; access_token: string; expires_at?: number; refresh_token?: string }
  /**
   * "transport": the stored token may still be good. `isRefused`: not because the provider was out of reach, but because
   * it wants something else, so that waiting does not help.
   */
  | { ok: false; kind: 'invalid-grant' | 'transport'; isRefused?: boolean; error?: unknown }

/** The certificate of a local mail bridge, pinned on first contact. */
export interface BridgeCertificate {
  pem: string
  /** As the TLS layer writes it: upper-case byte pairs with colons between them. */
  sha256: string
}

/** What connections need of the accounts, and how providers are told apart. */
export interface AccountServices {
  /** Server settings and secrets; nothing for a local account or one without stored secrets. */
  getStoredCredentialsForMailAccount(accountId: number): MailAccountCredentials | null | undefined
  /** The server settings alone, which outlive the secrets. */
  getCredentialRowForMailAccount(accountId: number): MailAccountCredentials | undefined
  /** Keeps the tokens only while the stored refresh token is still `usedRefreshToken`. */
  storeRefreshedOAuthTokens(
    accountId: number,
    usedRefreshToken: string,
    tokens: { access_token: string; expires_at?: number; refresh_token?: string },
  ): 'stored' | 'superseded' | 'failed'
  /** Asks the provider where the user signed in. */
  requestNewTokens(credentials: MailAccountCredentials): Promise<TokenRefreshResult>
  getBridgeCertForMailAccount(
    accountId: number,
  ): (BridgeCertificate & { pinnedAt?: number | null }) | null | undefined
  /** True when it was written. */
  setBridgeCertForMailAccount(
    accountId: number,
    certificate: BridgeCertificate,
    options?: { onlyIfUnpinned?: boolean },
  ): boolean
  findAllAccounts(): { id: number; account_type: string }[]
  /** Its server has not been reached for days. */
  mayBeClosed(accountId: number): boolean
  detectGmail(credentials: Partial<MailAccountCredentials>): boolean
  gmailSavesSentCopy(credentials: Partial<MailAccountCredentials>): boolean
}

let provided: AccountServices | null = null

export function provideAccountServices(services: AccountServices): void {
  provided = services
}

/** Throws while none have been provided. */
export function accountServices(): AccountServices {
  if (!provided) throw new Error('The account services have not been provided yet')
  return provided
}
