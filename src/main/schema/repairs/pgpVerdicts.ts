/*
 * Runs fixed lists of SQL statements over stored PGP signature verdicts and logs the number of
 * changed rows, if there are any. Errors are not caught here and reach the caller.
 */
import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/database/schemaProbes.ts'
import {
  LEGACY_PGP_VERDICT_STATEMENTS,
  MULTI_SENDER_PGP_VERDICT_STATEMENTS,
} from '#main/openpgp/PgpRecheckSql.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'

/**
 * With the default `{}` there is no `info`, so the update runs silently.
 */
export function updateLegacyPgpVerdicts(db: Connection, log: MigrationLog = {}): void {
  const updated = runAll(db, LEGACY_PGP_VERDICT_STATEMENTS)
  if (updated > 0) log.info?.(`${updated} PGP signature verdicts from before verdict states updated`)
}

export function recheckMultiSenderPgpVerdicts(db: Connection, log: MigrationLog = {}): void {
  const updated = runAll(db, MULTI_SENDER_PGP_VERDICT_STATEMENTS)
  if (updated > 0) {
    log.info?.(`${updated} PGP signature verdicts of mail with several senders set back for a new check`)
  }
}

/**
 * Adds up the changes of each statement, so a row changed by two of them counts twice.
 */
function runAll(db: Connection, updates: readonly string[]): number {
  return updates.reduce((sum, update) => sum + changesOf(db.prepare(update).run()), 0)
}
