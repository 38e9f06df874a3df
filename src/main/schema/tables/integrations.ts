/*
 * Creates the tables for integration settings and meeting accounts, then seals secrets that still
 * lie in them unsealed. Both tables are read in full first, and the changed rows are written back
 * in a single transaction. One shared counter decides which rows need writing, whether a clean-up
 * has to be requested, and what number is reported.
 */
import type { Connection } from '#main/database/connection.ts'
import { sealSecret } from '#main/database/encryption/sealedSecrets.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { settings } from '#main/foundation/settings.ts'
import { mapIntegrationSecrets } from '#main/integrations/secretFields.ts'
import { repairRows } from '#main/schema/migrationLog.ts'

/** The settings of integrations and the accounts for online meetings; secrets in them are sealed. */
export function setupIntegrationTables(db: Connection, { encrypted }: { encrypted: boolean }): void {
  // The unique index skips rows without an account_id, so a provider may have several of those but
  // only one row for each known account. The default times are epoch ms.
  db.exec(`
    CREATE TABLE IF NOT EXISTS integration_configs (
      id TEXT PRIMARY KEY,
      enabled INTEGER NOT NULL DEFAULT 0,
      settings_json TEXT DEFAULT '{}',
      created_at INTEGER NOT NULL DEFAULT (unixepoch() * 1000),
      updated_at INTEGER NOT NULL DEFAULT (unixepoch() * 1000)
    );

    CREATE TABLE IF NOT EXISTS conferencing_integrations (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      provider TEXT NOT NULL, -- 'teams' or 'zoom'
      display_name TEXT NOT NULL,
      account_email TEXT,
      account_id TEXT,
      tenant_id TEXT,
      oauth_access_token TEXT, -- sealed
      oauth_refresh_token TEXT, -- sealed
      oauth_expiry INTEGER,
      oauth_scopes TEXT,
      linked_mail_account_id INTEGER,
      is_provider_default INTEGER NOT NULL DEFAULT 0,
      created_at INTEGER NOT NULL DEFAULT (unixepoch() * 1000),
      updated_at INTEGER NOT NULL DEFAULT (unixepoch() * 1000)
    );
    CREATE INDEX IF NOT EXISTS idx_conferencing_integrations_provider ON conferencing_integrations (provider);
    CREATE UNIQUE INDEX IF NOT EXISTS idx_conferencing_integrations_provider_account
      ON conferencing_integrations (provider, account_id) WHERE account_id IS NOT NULL;
  `)
  repairRows(
    '[Migration] Sealing integration secrets failed, they stay as they were',
    () => sealSecrets(db, encrypted),
    count => `[Migration] Sealed ${count} integration secret(s)`,
  )
}

/**
 * The columns that sealSecrets reads from a meeting account; either token may be missing.
 */
interface ConferencingTokens {
  id: number
  oauth_access_token: string | null
  oauth_refresh_token: string | null
}

/** Those that earlier versions stored as they were. Returns how many. */
function sealSecrets(db: Connection, encrypted: boolean): number {
  let sealed = 0
  // A secret counts as sealed only if sealSecret gave back something different. One that comes
  // back unchanged adds nothing, so repeated runs do not rewrite its row.
  const seal = (secret: string) => {
    const value = sealSecret(secret)
    if (value !== secret) sealed++
    return value
  }
  const configs = db
    .prepare<[], { id: string; settings_json: unknown }>('SELECT id, settings_json FROM integration_configs')
    .all()
  const accounts = db
    .prepare<[], ConferencingTokens>(
      'SELECT id, oauth_access_token, oauth_refresh_token FROM conferencing_integrations',
    )
    .all()
  const storeSettings = db.prepare('UPDATE integration_configs SET settings_json = ? WHERE id = ?')
  const storeTokens = db.prepare(`
    UPDATE conferencing_integrations SET oauth_access_token = ?, oauth_refresh_token = ? WHERE id = ?
  `)
  // If anything in here throws, setting the flag at the end included, the updates of both tables
  // are rolled back together.
  db.transaction(() => {
    for (const { id, settings_json } of configs) {
      // Comparing the counter before and after shows whether this row changed. If it goes from 2
      // to 3, the row is written; if it stays at 2, the stored JSON keeps its exact text.
      const before = sealed
      const withSealed = mapIntegrationSecrets(id, parseRowJsonObject(settings_json), seal)
      if (sealed > before) storeSettings.run(JSON.stringify(withSealed), id)
    }
    for (const { id, oauth_access_token, oauth_refresh_token } of accounts) {
      const before = sealed
      // A null or empty token passes through without being sealed. The array keeps the order of
      // the two placeholders in storeTokens, so the access token must stay first.
      const tokens = [oauth_access_token, oauth_refresh_token].map(token => token && seal(token))
      if (sealed > before) storeTokens.run(...tokens, id)
    }
    // Before the commit, as the app may end after it: in a plain file the old values linger in free pages until the file
    // is written again.
    if (sealed > 0 && !encrypted) settings().set('dbMaintenance.integrationSecretsScrubPending', true)
  })()
  // Counts single secrets, not rows: an account with both tokens newly sealed adds 2.
  return sealed
}
