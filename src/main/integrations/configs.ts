import type { CalDAVAccount } from '#main/calendar/channels.ts'
import { isSecureStorageAvailable } from '#main/database/encryption/SecureStorage.ts'
import { openSecret, sealSecret } from '#main/database/encryption/sealedSecrets.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import type { IntegrationId, TaskServiceId, VisibleSettings } from './channels.ts'
import { mapIntegrationSecrets } from './secretFields.ts'

/**
 * The stored configuration of each integration. Reading and saving are synchronous, so a change
 * is safe as long as nothing is awaited between the two.
 */

export interface Grant {
  token: string
  refreshToken: string
  tokenExpiresAt: number
  /** Tells one sign-in from the next; a refresh keeps it. */
  connectionId: string
}

type AllSettings = { [Id in TaskServiceId]: VisibleSettings[Id] & Grant } & Pick<
  VisibleSettings,
  'webhooks' | 'script_runner'
> & { caldav: { accounts: CalDAVAccount[] } }

/** With its secrets open. */
export type StoredSettings<Id extends IntegrationId> = Partial<AllSettings[Id]>

interface IntegrationConfig<Id extends IntegrationId> {
  enabled: boolean
  settings: StoredSettings<Id>
  updatedAt: number
}

const UPSERT = `
  INSERT INTO integration_configs (id, enabled, settings_json, created_at, updated_at)
  VALUES (@id, @enabled, @settings, @now, @now)
  ON CONFLICT (id) DO UPDATE SET enabled = @enabled, settings_json = @settings, updated_at = @now`

const reportedUnreadable = new Set<string>()

/**
 * For whoever saves changes: secrets are still sealed, so that those which do not open now, as while the keyring is
 * away, are saved as they were.
 */
export function readStoredConfig<Id extends IntegrationId>(id: Id): IntegrationConfig<Id> {
  const row = prepared<{ enabled: number; settings_json: unknown; updated_at: number }>(
    db,
    'SELECT enabled, settings_json, updated_at FROM integration_configs WHERE id = ?',
  ).get(id)
  return {
    enabled: row?.enabled === 1,
    settings: parseRowJsonObject(row?.settings_json) as StoredSettings<Id>,
    updatedAt: row?.updated_at ?? Date.now(),
  }
}

/** Throws when it cannot be read: whoever takes that for an integration that is off gives work up. */
export function getConfig<Id extends IntegrationId>(id: Id): IntegrationConfig<Id> {
  const stored = readStoredConfig(id)
  const settings = mapIntegrationSecrets(
    id,
    stored.settings,
    (secret, path) => openSecret(secret) ?? reportUnreadable(`${id} ${path}`),
  )
  return { ...stored, settings: settings as StoredSettings<Id> }
}

/**
 * Whether the secrets wait for the keyring, which may come only after the app has started. One that was entered without
 * it opens all the same.
 */
export function areSecretsLocked(id: IntegrationId): boolean {
  if (isSecureStorageAvailable()) return false
  const opened: boolean[] = []
  mapIntegrationSecrets(id, readStoredConfig(id).settings, secret => {
    opened.push(openSecret(secret) !== null)
    return secret
  })
  return opened.length > 0 && !opened.includes(true)
}

function reportUnreadable(field: string): '' {
  if (!reportedUnreadable.has(field))
    console.warn(`[integrations] Stored ${field} cannot be decrypted on this device; reconnect needed`)
  reportedUnreadable.add(field)
  return ''
}

/** Throws when the database refuses. */
export function saveConfig(id: IntegrationId, enabled: boolean, settings: Record<string, unknown>): void {
  prepared(db, UPSERT).run({
    id,
    enabled: enabled ? 1 : 0,
    settings: JSON.stringify(mapIntegrationSecrets(id, settings, sealSecret)),
    now: Date.now(),
  })
}

/** Lays changes over what is stored now; an undefined value removes its key. */
export function patchSettings<Id extends IntegrationId>(id: Id, changes: StoredSettings<Id>): void {
  const { enabled, settings } = readStoredConfig(id)
  saveConfig(id, enabled, { ...settings, ...changes })
}
