/**
 * A signed-in account of a meeting provider. Its tokens are open here and sealed
 * in the table; no copy for a page may carry them.
 */
export class Integration {
  id?: number
  /** "teams" or "zoom". */
  provider: string
  display_name: string
  account_email: string | null = null
  account_id: string | null = null
  /** The Microsoft tenant of a Teams account. */
  tenant_id: string | null = null
  oauth_access_token: string | null = null
  oauth_refresh_token: string | null = null
  /** Epoch milliseconds. */
  oauth_expiry: number | null = null
  oauth_scopes: string | null = null
  linked_mail_account_id: number | null = null
  /** 1 for the default account of its provider. */
  is_provider_default: 0 | 1 = 0
  created_at?: number
  updated_at?: number

  constructor(provider: string, display_name: string) {
    this.provider = provider
    this.display_name = display_name
  }

  static fromDbRow(source: object): Integration {
    const row = source as Integration
    const integration = new Integration(row.provider, row.display_name)
    integration.id = row.id
    integration.account_email = row.account_email ?? null
    integration.account_id = row.account_id ?? null
    integration.tenant_id = row.tenant_id ?? null
    integration.oauth_access_token = row.oauth_access_token ?? null
    integration.oauth_refresh_token = row.oauth_refresh_token ?? null
    integration.oauth_expiry = row.oauth_expiry ?? null
    integration.oauth_scopes = row.oauth_scopes ?? null
    integration.linked_mail_account_id = row.linked_mail_account_id ?? null
    integration.is_provider_default = row.is_provider_default ? 1 : 0
    integration.created_at = row.created_at
    integration.updated_at = row.updated_at
    return integration
  }

  /** A new account has neither id nor times yet: the table gives them. */
  static fromObject(object: object): Integration {
    return Integration.fromDbRow(object)
  }
}
