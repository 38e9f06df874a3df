import type { Connection } from '#main/database/connection.ts'
import { settings } from '#main/foundation/settings.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { sealIntegrationSecrets } from '#main/schema/migrations/sealIntegrationSecrets.ts'

/** The settings of integrations and the accounts for online meetings; secrets in them are sealed. */
export function setupIntegrationTables(
  db: Connection,
  log: MigrationLog,
  { encrypted }: { encrypted: boolean },
): void {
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
  const noteOldValues = () => {
    // In a plain file they linger in free pages until the file is written again.
    if (!encrypted) settings().set('dbMaintenance.integrationSecretsScrubPending', true)
  }
  sealIntegrationSecrets(db, noteOldValues, log)
}
