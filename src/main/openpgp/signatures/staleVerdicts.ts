import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { keyIdsOf } from '../keys/PGPManager.ts'
import { RESET_BY_FINGERPRINT, RESET_BY_JUDGED_FINGERPRINT, resetVerdictsSql } from '../PgpRecheckSql.ts'

// Verdicts that a change of keys could decide differently go back to "pending", and are checked when next opened.

export interface KeyChange {
  fingerprint: string
  key_id: string | null
  armored_key: string | null
}

const RESET_UNKNOWN_SIGNER = resetVerdictsSql(
  `pgp_signature_state = 'unknown-key' AND pgp_signed_by IN (SELECT value FROM json_each(?))`,
)
const RESET_UNCHECKED_DECRYPTED = resetVerdictsSql(
  `pgp_status = 'decrypted' AND pgp_signature_state = 'error' AND pgp_error IS NOT 'source-unavailable'`,
)

/** Returns at once, and never fails the write of the key. */
export function onPgpKeyChanged({ fingerprint, key_id, armored_key }: KeyChange, isJudged = false): void {
  void guarded('[PgpSignatureStaleness] marking stale verdicts failed:', async () => {
    const ofMaterial = armored_key ? await keyIdsOf(armored_key).catch(() => []) : []
    const keyIds = [...new Set([...(key_id ? [key_id.toUpperCase()] : []), ...ofMaterial])]
    // Also for a key that is new to the store: a mail may have been judged by the copy that it carries.
    const count =
      db.prepare(RESET_UNKNOWN_SIGNER).run(JSON.stringify(keyIds)).changes +
      db.prepare(isJudged ? RESET_BY_JUDGED_FINGERPRINT : RESET_BY_FINGERPRINT).run(fingerprint).changes
    if (count === 0) return
    console.info(`[PgpSignatureStaleness] ${count} signature verdicts marked for a new check`)
    broadcast('pgp-signature-verdicts-stale', { fingerprint, keyIds })
  })
}

/** A private key or a passphrase came: decrypted mail whose signature could not be checked again now can be. */
export function recheckUncheckedDecrypted(): void {
  void guarded('[PgpSignatureStaleness] marking unchecked decrypted mail failed:', async () => {
    const count = (await dbAsync.run(RESET_UNCHECKED_DECRYPTED)).changes
    if (count === 0) return
    console.info(
      `[PgpSignatureStaleness] ${count} unchecked signature verdicts of decrypted mail marked for a new check`,
    )
    broadcast('pgp-signature-verdicts-stale', { fingerprint: '', keyIds: [], uncheckedDecrypted: true })
  })
}
