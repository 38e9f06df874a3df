import type { Connection } from '#main/database/connection.ts'
import { parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { mapIntegrationSecrets } from './secretFields.ts'

/** Settings that came from elsewhere run no program until the user has agreed again. Returns whether scripts were on. */
export function switchScriptsOff(db: Connection): boolean {
  const off = db.prepare(
    "UPDATE integration_configs SET enabled = 0 WHERE id = 'script_runner' AND enabled <> 0",
  )
  return off.run().changes > 0
}

/** For a restored database. Returns the sorted names of the integrations that have to be connected again. */
export function clearIntegrationSecrets(db: Connection): string[] {
  const cleared = new Set<string>()
  const rows = db
    .prepare<[], { id: string; settings_json: unknown }>('SELECT id, settings_json FROM integration_configs')
    .all()
  for (const { id, settings_json } of rows) {
    const emptied = mapIntegrationSecrets(id, parseRowJsonObject(settings_json), () => {
      cleared.add(id)
      return ''
    })
    if (cleared.has(id))
      db.prepare('UPDATE integration_configs SET settings_json = ? WHERE id = ?').run(
        JSON.stringify(emptied),
        id,
      )
  }

  const providers = db
    .prepare<[], string>(`
      SELECT DISTINCT provider FROM conferencing_integrations
      WHERE oauth_access_token <> '' OR oauth_refresh_token <> ''
    `)
    .pluck()
    .all()
  if (providers.length > 0)
    db.exec(
      'UPDATE conferencing_integrations SET oauth_access_token = NULL, oauth_refresh_token = NULL, oauth_expiry = NULL',
    )
  return [...cleared, ...providers].sort()
}
