// Conditions and updates over rows of `mails`: which signature verdicts can be checked again without asking the user.

/** The content is readable, or there is a private key that may open it unasked. */
const PGP_RECHECKABLE_SQL = `(pgp_status = 'signed' OR pgp_status = 'decrypted' AND EXISTS (
  SELECT 1 FROM pgp_keys key WHERE key.is_private = 1
    AND (ifnull(key.is_passphrase_protected, 0) = 0 OR key.passphrase_stored = 1)
))`

// As the condition of `idx_mails_pgp_legacy_verdict`, by which SQLite finds these rows.
const FROM_BEFORE_STATES = `pgp_status = 'decrypted' AND pgp_signature_state IS NULL AND pgp_signature_valid IS NOT NULL`

/** For verdicts from before verdict states, in this order: a bad one that cannot be checked becomes an error. */
export const LEGACY_PGP_VERDICT_STATEMENTS = [
  `UPDATE mails SET pgp_signature_state = 'pending' WHERE ${FROM_BEFORE_STATES} AND ${PGP_RECHECKABLE_SQL}`,
  `UPDATE mails SET pgp_signature_state = 'error', pgp_signature_valid = NULL
   WHERE ${FROM_BEFORE_STATES} AND pgp_signature_valid = 0`,
]

/** A good verdict once counted for every sender of a mail, though the signer is only one of them. */
const GOOD_VERDICT_WITH_SEVERAL_SENDERS = `pgp_signature_state IN ('valid', 'valid-unconfirmed')
  AND pgp_signed_by != '' AND json_valid(mail_from) AND json_type(mail_from) = 'array'
  AND json_array_length(mail_from) > 1`

/** Takes such verdicts back, in this order. */
export const MULTI_SENDER_PGP_VERDICT_STATEMENTS = [
  `UPDATE mails SET pgp_signature_state = 'pending'
   WHERE ${GOOD_VERDICT_WITH_SEVERAL_SENDERS} AND ${PGP_RECHECKABLE_SQL}`,
  `UPDATE mails SET pgp_signature_state = 'error', pgp_signature_valid = NULL, pgp_error = NULL
   WHERE ${GOOD_VERDICT_WITH_SEVERAL_SENDERS}`,
]

/** Sets the verdicts that meet a condition back to "pending", where they can be checked again. */
export const resetVerdictsSql = (condition: string) =>
  `UPDATE mails SET pgp_signature_state = 'pending' WHERE ${condition} AND ${PGP_RECHECKABLE_SQL}`

const BY_FINGERPRINT = `pgp_signature_state IN ('valid', 'valid-unconfirmed', 'mismatch', 'invalid') AND pgp_signed_by = ?`

/** Takes the fingerprint of a key that changed. */
export const RESET_BY_FINGERPRINT = resetVerdictsSql(BY_FINGERPRINT)

/** The same of a key that the user has judged. An old verdict would deny that, so a mail rather asks for its passphrase. */
export const RESET_BY_JUDGED_FINGERPRINT = `UPDATE mails SET pgp_signature_state = 'pending' WHERE ${BY_FINGERPRINT}`
