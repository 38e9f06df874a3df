import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/schema/schemaProbes.ts'

/** The signature can be checked again: the content is readable, or the account has a key that opens it unasked. */
const IS_RECHECKABLE = `(pgp_status = 'signed' OR pgp_status = 'decrypted' AND EXISTS (
  SELECT 1 FROM pgp_keys key WHERE key.mail_account_id = mails.mail_account_id AND key.is_private = 1
    AND (ifnull(key.is_passphrase_protected, 0) = 0 OR key.passphrase_stored = 1)
))`

const FROM_BEFORE_STATES = `pgp_status = 'decrypted' AND pgp_signature_state IS NULL`

/** Verdicts from before verdict states: checked again where possible; a bad one that cannot be becomes an error. */
export function updateLegacyPgpVerdicts(db: Connection): void {
  const updated = runAll(db, [
    `UPDATE mails SET pgp_signature_state = 'pending'
     WHERE ${FROM_BEFORE_STATES} AND pgp_signature_valid IS NOT NULL AND ${IS_RECHECKABLE}`,
    `UPDATE mails SET pgp_signature_state = 'error', pgp_signature_valid = NULL
     WHERE ${FROM_BEFORE_STATES} AND pgp_signature_valid IS NOT NULL AND pgp_signature_valid = 0`,
  ])
  if (updated > 0) {
    console.info(`[DB Migration] ${updated} PGP signature verdicts from before verdict states updated`)
  }
}

/** A good verdict once counted for every sender of a mail, though the signer is only one of them. */
export function recheckMultiSenderPgpVerdicts(db: Connection): void {
  const isGoodForSeveral = `pgp_signature_state IN ('valid', 'valid-unconfirmed') AND pgp_signed_by != ''
    AND json_valid(mail_from) AND json_type(mail_from) = 'array' AND json_array_length(mail_from) > 1`
  const updated = runAll(db, [
    `UPDATE mails SET pgp_signature_state = 'pending' WHERE ${isGoodForSeveral} AND ${IS_RECHECKABLE}`,
    `UPDATE mails SET pgp_signature_state = 'error', pgp_signature_valid = NULL, pgp_error = NULL
     WHERE ${isGoodForSeveral}`,
  ])
  if (updated > 0) {
    console.info(
      `[DB Migration] ${updated} PGP signature verdicts of mail with several senders set back for a new check`,
    )
  }
}

function runAll(db: Connection, updates: string[]): number {
  return updates.reduce((sum, update) => sum + changesOf(db.prepare(update).run()), 0)
}
