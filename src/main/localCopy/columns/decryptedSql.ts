/** For `m`, a row of `mails`. Its text outlasts the key that opened it, and nothing else may bring it back. */
export const WAS_DECRYPTED = `(m.pgp_status IS 'decrypted' OR ifnull(m.smime_status, '') IN ('encrypted', 'signed+encrypted'))`

/** The columns of `mails` that tell what OpenPGP and S/MIME found in a mail. */
export const VERDICT_COLUMNS = [
  'pgp_status',
  'pgp_signature_state',
  'pgp_signature_valid',
  'pgp_signed_by',
  'pgp_error',
  'smime_status',
  'smime_signed_by',
  'smime_signature_valid',
  'smime_error',
] as const
