/*
 * Three repairs of stored PGP data, which `setUpSchema` runs among its row repairs. Two hand a
 * fixed list of SQL statements to `runAll` and report the summed row count; the third works on the
 * own keys and Autocrypt peers in one transaction. The verdict update runs at each start that gets
 * as far as the row repairs, the other two until their marker in the settings is set.
 */
import type { Connection } from '#main/database/connection.ts'
import { OWN_TWIN_INSERT_SQL, OWN_TWIN_NORMALIZE_SQL } from '#main/openpgp/PgpOwnKeyTwinSql.ts'
import {
  LEGACY_PGP_VERDICT_STATEMENTS,
  MULTI_SENDER_PGP_VERDICT_STATEMENTS,
  RESET_BY_FINGERPRINT,
} from '#main/openpgp/PgpRecheckSql.ts'
import { migrationLog, repairRows } from '#main/schema/migrationLog.ts'

export function updateLegacyPgpVerdicts(db: Connection): void {
  repairRows(
    'Updating PGP signature verdicts from before verdict states failed',
    () => runAll(db, LEGACY_PGP_VERDICT_STATEMENTS),
    count => `${count} PGP signature verdicts from before verdict states updated`,
  )
}

/**
 * Errors go up to `once`, which then does not reach the line that sets its marker, so the next
 * start tries again.
 */
export function recheckMultiSenderPgpVerdicts(db: Connection): void {
  const count = runAll(db, MULTI_SENDER_PGP_VERDICT_STATEMENTS)
  if (count > 0)
    migrationLog.info(`${count} PGP signature verdicts of mail with several senders set back for a new check`)
}

/**
 * Runs the statements in list order. A row that two of them change counts twice in the sum, and no
 * transaction is opened here.
 */
function runAll(db: Connection, updates: readonly string[]): number {
  return updates.reduce((sum, update) => sum + db.prepare(update).run().changes, 0)
}

/** Own addresses, which never have an Autocrypt peer state. */
const OWN_PEERS = `
  DELETE FROM autocrypt_peers WHERE lower(trim(email)) IN (
    SELECT lower(trim(email_address)) FROM mail_accounts WHERE ifnull(nullif(account_type, ''), 'imap') <> 'local'
    UNION
    SELECT lower(trim(email_address)) FROM mail_account_aliases
  )`

/** Makes the public part of every own key match its private part. Verdicts that rest on a changed one are judged again. */
export function repairOwnPgpKeyTwins(db: Connection): void {
  const params = { id: null, now: Math.floor(Date.now() / 1000) }
  // The verdicts are reset before the commit: if a reset fails, the corrected keys roll back with
  // it, and the next run finds them to correct again.
  db.transaction(() => {
    const created = db.prepare(OWN_TWIN_INSERT_SQL).run(params).changes
    const corrected = db.prepare<[object], { fingerprint: string }>(OWN_TWIN_NORMALIZE_SQL).all(params)
    const removed = db.prepare(OWN_PEERS).run().changes
    for (const { fingerprint } of corrected) db.prepare(RESET_BY_FINGERPRINT).run(fingerprint)
    if (created + corrected.length + removed > 0) {
      migrationLog.info(
        `Own PGP keys: created ${created} and corrected ${corrected.length} public part(s), ` +
          `removed ${removed} Autocrypt peer(s) under an own address`,
      )
    }
  }).immediate()
}
