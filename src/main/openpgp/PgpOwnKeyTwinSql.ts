// Every own key has a public twin beside its private row. Both statements take `id` (one private row, or NULL
// for all) and `now` (epoch seconds).

const MIRRORED_COLUMNS = [
  'mail_account_id',
  'email',
  'more_emails_json',
  'key_id',
  'label',
  'armored_key',
  'expiration_time',
  'algorithm',
  'key_bits',
  'key_curve',
  'is_revoked',
  'is_weak',
  'validation_warnings',
]

const TRUST_OF_OWN = `CASE WHEN own.trust_status = 'rejected' THEN 'rejected' ELSE 'trusted' END`

/** Creates the missing twins. */
export const OWN_TWIN_INSERT_SQL = `
  INSERT INTO pgp_keys (fingerprint, is_private, trust_status, created_at, updated_at, ${MIRRORED_COLUMNS.join(', ')})
  SELECT own.fingerprint, 0, ${TRUST_OF_OWN}, @now, @now, ${MIRRORED_COLUMNS.map(name => `own.${name}`).join(', ')}
  FROM pgp_keys AS own
  WHERE own.is_private = 1 AND (@id IS NULL OR own.id = @id) AND NOT EXISTS (
    SELECT 1 FROM pgp_keys AS twin WHERE twin.fingerprint = own.fingerprint AND twin.is_private = 0
  )`

/** Corrects the twins that differ from their private row and returns the key of each. */
export const OWN_TWIN_NORMALIZE_SQL = `
  UPDATE pgp_keys AS twin SET
    ${MIRRORED_COLUMNS.map(name => `${name} = own.${name}`).join(', ')},
    trust_status = ${TRUST_OF_OWN}, source_mail_pid = NULL, updated_at = @now
  FROM pgp_keys AS own
  WHERE own.is_private = 1 AND (@id IS NULL OR own.id = @id)
    AND twin.is_private = 0 AND twin.fingerprint = own.fingerprint
    AND (twin.source_mail_pid IS NOT NULL OR twin.trust_status IS NOT ${TRUST_OF_OWN}
      OR ${MIRRORED_COLUMNS.map(name => `twin.${name} IS NOT own.${name}`).join(' OR ')})
  RETURNING fingerprint, key_id, armored_key`
