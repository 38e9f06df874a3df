import type { Connection } from '#main/database/connection.ts'
import { addColumnsIfMissing, type ColumnSpec } from '#main/schema/addColumnsIfMissing.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'

export const PGP_KEY_VALIDATION_COLUMNS: readonly ColumnSpec[] = [
  { name: 'expiration_time', def: 'INTEGER' },
  { name: 'algorithm', def: 'TEXT' },
  { name: 'key_bits', def: 'INTEGER' },
  { name: 'key_curve', def: 'TEXT' },
  { name: 'is_revoked', def: 'INTEGER DEFAULT 0' },
  { name: 'is_weak', def: 'INTEGER DEFAULT 0' },
  { name: 'validation_warnings', def: 'TEXT' },
]

/** Epoch seconds, like the other times of `pgp_keys`. */
export const PGP_KEY_TRUST_TIMESTAMP_COLUMNS: readonly ColumnSpec[] = [
  { name: 'trusted_at', def: 'INTEGER' },
  { name: 'last_seen_at', def: 'INTEGER' },
]

/** What a key serves beside its `email`: all addresses that an own key names, and of another those that the user confirmed. */
export const PGP_KEY_ADDRESS_COLUMNS: readonly ColumnSpec[] = [{ name: 'more_emails_json', def: 'TEXT' }]

export function addPgpKeyValidationColumns(db: Connection, log?: MigrationLog): string[] {
  return addColumnsIfMissing(db, 'pgp_keys', PGP_KEY_VALIDATION_COLUMNS, log)
}
