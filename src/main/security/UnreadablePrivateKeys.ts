import type { Connection } from '#main/database/connection.ts'

type SealedValueTest = (sealed: Uint8Array) => boolean

/** Own private keys that do not open on this device, as after restoring a backup of another one. */
export function countUnreadablePrivateKeys(
  conn: Connection,
  isUnreadable: SealedValueTest,
): { pgp: number; smime: number } {
  return {
    pgp: countIn(conn, 'pgp_keys', isUnreadable),
    smime: countIn(conn, 'smime_certificates', isUnreadable),
  }
}

/** A restored database may be older than the table. */
function countIn(
  conn: Connection,
  table: 'pgp_keys' | 'smime_certificates',
  isUnreadable: SealedValueTest,
): number {
  let values: unknown[]
  try {
    values = conn
      .prepare(
        `SELECT encrypted_private_key FROM ${table}
         WHERE is_private = 1 AND encrypted_private_key IS NOT NULL`,
      )
      .pluck()
      .all()
  } catch {
    return 0
  }
  return values.filter(value => value instanceof Uint8Array && value.length > 0 && isUnreadable(value)).length
}
