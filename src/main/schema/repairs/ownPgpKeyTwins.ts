import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/database/schemaProbes.ts'
import { OWN_TWIN_INSERT_SQL, OWN_TWIN_NORMALIZE_SQL } from '#main/openpgp/PgpOwnKeyTwinSql.ts'
import { RESET_BY_FINGERPRINT } from '#main/openpgp/PgpRecheckSql.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'

interface KeyChange {
  fingerprint: string
  key_id: string | null
  armored_key: string | null
}

/** Own addresses, which never have an Autocrypt peer state. */
const OWN_PEERS = `
  DELETE FROM autocrypt_peers WHERE lower(trim(email)) IN (
    SELECT lower(trim(email_address)) FROM mail_accounts WHERE ifnull(nullif(account_type, ''), 'imap') <> 'local'
    UNION
    SELECT lower(trim(email_address)) FROM mail_account_aliases
  )`

/**
 * Makes the public part of every own key match its private part. Returns the keys that changed, whose
 * signature verdicts are set back to be judged again; null when the repair failed.
 */
export function repairOwnPgpKeyTwins(db: Connection, log: MigrationLog = {}): KeyChange[] | null {
  const params = { id: null, now: Math.floor(Date.now() / 1000) }
  try {
    const { created, corrected, removed } = db
      .transaction(() => ({
        created: changesOf(db.prepare(OWN_TWIN_INSERT_SQL).run(params)),
        corrected: db.prepare(OWN_TWIN_NORMALIZE_SQL).all(params) as KeyChange[],
        removed: changesOf(db.prepare(OWN_PEERS).run()),
      }))
      .immediate()
    for (const { fingerprint } of corrected) db.prepare(RESET_BY_FINGERPRINT).run(fingerprint)
    if (created + corrected.length + removed > 0) {
      log.info?.(
        `Own PGP keys: created ${created} and corrected ${corrected.length} public part(s), ` +
          `removed ${removed} Autocrypt peer(s) under an own address`,
      )
    }
    return corrected
  } catch (error) {
    log.error?.('Repair of own PGP keys failed', error)
    return null
  }
}
