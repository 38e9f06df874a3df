/*
 * Replaces readable secrets in integration_configs and conferencing_integrations by their sealed
 * form, both tables in one immediate transaction. Each table has its own pass, which reads the
 * rows, puts the secrets of a row through a fresh counting wrapper around sealSecret and writes
 * back just the rows where a value changed. The sum of both passes decides whether beforeCommit
 * runs, and it is what the caller gets back.
 */
import type { Connection } from '#main/database/connection.ts'
import { sealSecret } from '#main/database/encryption/sealedSecrets.ts'
import { mapIntegrationSecrets } from '#main/integrations/secretFields.ts'
import { jsonObject } from '#main/schema/jsonObject.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { countRepaired } from '../countRepaired.ts'

interface ConferencingTokens {
  id: number
  oauth_access_token: string | null
  oauth_refresh_token: string | null
}

/**
 * Seals the secrets that earlier versions stored as they were and returns how many. `beforeCommit` is called when
 * there are any, so that a process that ends in between has not forgotten them. Never throws.
 */
export function sealIntegrationSecrets(
  db: Connection,
  beforeCommit: () => void,
  log: MigrationLog = {},
): number {
  const failure = '[Migration] Sealing integration secrets failed, they stay as they were'
  return countRepaired(log, failure, () => {
    const sealAll = db.transaction(() => {
      const count = sealSettings(db) + sealConferencingTokens(db)
      // Runs inside the transaction, after the updates: if it throws, both tables roll back
      // together.
      if (count > 0) beforeCommit()
      return count
    })
    const sealed = sealAll.immediate()
    if (sealed > 0) log.info?.(`[Migration] Sealed ${sealed} integration secret(s)`)
    return sealed
  })
}

function sealSettings(db: Connection): number {
  const rows = db.prepare('SELECT id, settings_json FROM integration_configs').all()
  const store = db.prepare('UPDATE integration_configs SET settings_json = ? WHERE id = ?')
  let total = 0
  for (const { id, settings_json } of rows as { id: string; settings_json: unknown }[]) {
    const stored = jsonObject(settings_json)
    if (!stored) continue
    const seal = countingSeal()
    const settings = mapIntegrationSecrets(id, stored, seal.secret)
    // Nothing changed in this row, so its JSON text is not written anew either.
    if (seal.count === 0) continue
    store.run(JSON.stringify(settings), id)
    total += seal.count
  }
  return total
}

function sealConferencingTokens(db: Connection): number {
  const rows = db
    .prepare('SELECT id, oauth_access_token, oauth_refresh_token FROM conferencing_integrations')
    .all() as ConferencingTokens[]
  const store = db.prepare(`
    UPDATE conferencing_integrations SET oauth_access_token = @access, oauth_refresh_token = @refresh
    WHERE id = @id
  `)
  let total = 0
  for (const { id, oauth_access_token, oauth_refresh_token } of rows) {
    const seal = countingSeal()
    // A null or empty token passes through uncounted. With an access token newly sealed and a null
    // refresh token, count is 1 and the update writes NULL back for the second.
    const [access, refresh] = [oauth_access_token, oauth_refresh_token].map(
      token => token && seal.secret(token),
    )
    if (seal.count === 0) continue
    store.run({ id, access, refresh })
    total += seal.count
  }
  return total
}

function countingSeal() {
  // The closure counts on this object, so secret can be handed over as a bare function. Read count
  // from the object after the mapping; a copy taken earlier would stay 0.
  const seal = {
    count: 0,
    secret: (value: string) => {
      const sealed = sealSecret(value)
      if (sealed !== value) seal.count++
      return sealed
    },
  }
  return seal
}
