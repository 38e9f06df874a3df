import type { Connection } from '#main/database/connection.ts'
import { rebuildTable, storedSql } from '#main/database/schemaProbes.ts'
import {
  addColumnsIfMissing,
  addFilledColumn,
  type ColumnSpec,
  columnsSql,
} from '#main/schema/addColumnsIfMissing.ts'
import { migrationLog, tryStep } from '#main/schema/migrationLog.ts'
import { sharedColumns } from '#main/schema/sharedColumns.ts'

// All times are epoch seconds.

const LATER_KEY_COLUMNS: readonly ColumnSpec[] = [
  { name: 'expiration_time', def: 'INTEGER' },
  { name: 'algorithm', def: 'TEXT' },
  { name: 'key_bits', def: 'INTEGER' },
  { name: 'key_curve', def: 'TEXT' },
  { name: 'is_revoked', def: 'INTEGER DEFAULT 0' },
  { name: 'is_weak', def: 'INTEGER DEFAULT 0' },
  { name: 'validation_warnings', def: 'TEXT' },
  // What a key serves beside its `email`: all addresses that an own key names, and of another those that the user confirmed.
  { name: 'more_emails_json', def: 'TEXT' },
]

/** A table of an earlier version gets them with their first values: without these, confirmed keys would look unconfirmed. */
const TRUST_TIMES = [
  {
    column: { name: 'trusted_at', def: 'INTEGER' },
    first: `UPDATE pgp_keys SET trusted_at = updated_at
      WHERE is_private = 0 AND ifnull(trust_status, 'trusted') = 'trusted'`,
  },
  {
    column: { name: 'last_seen_at', def: 'INTEGER' },
    first: 'UPDATE pgp_keys SET last_seen_at = updated_at WHERE is_private = 0',
  },
]

/**
 * OpenPGP keys. An own key has two rows with one fingerprint: the private one with the sealed secrets, and
 * its public twin. A correspondent's key has a public row only.
 */
export function setupPgpKeys(db: Connection): void {
  db.exec(`
CREATE TABLE IF NOT EXISTS pgp_keys (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  mail_account_id INTEGER REFERENCES mail_accounts (id) ON DELETE CASCADE,
  email TEXT,
  fingerprint TEXT,
  key_id TEXT,
  is_private INTEGER DEFAULT 0,
  is_primary INTEGER DEFAULT 0,
  label TEXT,
  is_passphrase_protected INTEGER DEFAULT 0,
  armored_key TEXT, -- the public key
  encrypted_private_key BLOB,
  encrypted_passphrase BLOB,
  passphrase_stored INTEGER DEFAULT 0,
  passphrase_hint TEXT,
  trust_status TEXT DEFAULT 'trusted', -- or 'pending', 'autocrypt', 'rejected'; none counts as trusted
  source_mail_pid INTEGER,
  created_at INTEGER DEFAULT (unixepoch()),
  updated_at INTEGER DEFAULT (unixepoch()),
  ${columnsSql([...LATER_KEY_COLUMNS, ...TRUST_TIMES.map(({ column }) => column)])}
);
CREATE INDEX IF NOT EXISTS idx_pgp_keys_account ON pgp_keys (mail_account_id);
CREATE INDEX IF NOT EXISTS idx_pgp_keys_email ON pgp_keys (email);
CREATE UNIQUE INDEX IF NOT EXISTS idx_pgp_keys_fingerprint_isprivate ON pgp_keys (fingerprint, is_private)`)
  addColumnsIfMissing(db, 'pgp_keys', LATER_KEY_COLUMNS)
  for (const { column, first } of TRUST_TIMES)
    addFilledColumn(db, 'pgp_keys', column, () => db.exec(first), 'Failed to date the trust in the keys')
  db.exec(`CREATE INDEX IF NOT EXISTS idx_pgp_keys_more_emails
    ON pgp_keys (more_emails_json) WHERE more_emails_json IS NOT NULL`)
}

/**
 * What Autocrypt knows of each correspondent, in two halves: their own headers, and gossip in encrypted
 * group mail. A peer known from gossip alone has neither a direct key nor an Autocrypt time.
 */
export function setupAutocryptPeers(db: Connection): void {
  createAutocryptPeers(db)
  makeAutocryptPeerKeyNullable(db)
  db.exec(`
    CREATE UNIQUE INDEX IF NOT EXISTS idx_autocrypt_peers_account_email
      ON autocrypt_peers (mail_account_id, email);
    CREATE INDEX IF NOT EXISTS idx_autocrypt_peers_key ON autocrypt_peers (pgp_key_id);
    CREATE INDEX IF NOT EXISTS idx_autocrypt_peers_gossip_key ON autocrypt_peers (gossip_key_id);
  `)
}

function createAutocryptPeers(db: Connection): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS autocrypt_peers (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      mail_account_id INTEGER NOT NULL REFERENCES mail_accounts (id) ON DELETE CASCADE,
      email TEXT NOT NULL, -- lower case, trimmed
      last_seen INTEGER NOT NULL,
      autocrypt_timestamp INTEGER,
      prefer_encrypt TEXT DEFAULT 'nopreference', -- or 'mutual'
      pgp_key_id INTEGER REFERENCES pgp_keys (id) ON DELETE CASCADE,
      gossip_timestamp INTEGER,
      gossip_key_id INTEGER REFERENCES pgp_keys (id) ON DELETE SET NULL,
      created_at INTEGER DEFAULT (unixepoch()),
      updated_at INTEGER DEFAULT (unixepoch())
    )
  `)
}

function makeAutocryptPeerKeyNullable(db: Connection): void {
  const sql = storedSql(db, 'autocrypt_peers')
  if (!/\b(pgp_key_id|autocrypt_timestamp)\s+INTEGER\s+NOT\s+NULL/i.test(sql)) return
  tryStep('Failed to relax autocrypt_peers constraints', () => {
    rebuildTable(db, () => {
      db.exec('ALTER TABLE autocrypt_peers RENAME TO autocrypt_peers_notnull')
      createAutocryptPeers(db)
      const columns = sharedColumns(db, 'autocrypt_peers', 'autocrypt_peers_notnull')
      db.exec(`
        INSERT INTO autocrypt_peers (${columns}) SELECT ${columns} FROM autocrypt_peers_notnull;
        DROP TABLE autocrypt_peers_notnull;
      `)
    })
    migrationLog.info('autocrypt_peers now accepts gossip-only peers')
  })
}
