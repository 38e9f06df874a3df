import type { Connection } from '#main/database/connection.ts'
import { rebuildTable, storedSql } from '#main/database/schemaProbes.ts'
import { addColumnsIfMissing, columnsSql } from '#main/schema/addColumnsIfMissing.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import {
  addPgpKeyValidationColumns,
  PGP_KEY_ADDRESS_COLUMNS,
  PGP_KEY_TRUST_TIMESTAMP_COLUMNS,
  PGP_KEY_VALIDATION_COLUMNS,
} from '#main/schema/migrations/pgpKeyColumns.ts'
import { sharedColumns } from '#main/schema/sharedColumns.ts'

// All times are epoch seconds.

/** Earlier versions stored a key whose name is the bare address under no address, so that nothing was encrypted to it. */
const NAME_ADDRESSES = `
  UPDATE pgp_keys SET email = lower(trim(label))
  WHERE ifnull(email, '') = '' AND trim(label) LIKE '_%@_%' AND trim(label) NOT GLOB '*[ <>]*'`

/**
 * OpenPGP keys. An own key has two rows with one fingerprint: the private one with the sealed secrets, and
 * its public twin. A correspondent's key has a public row only.
 */
export function setupPgpKeys(db: Connection, log?: MigrationLog): void {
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
  ${columnsSql([...PGP_KEY_VALIDATION_COLUMNS, ...PGP_KEY_TRUST_TIMESTAMP_COLUMNS, ...PGP_KEY_ADDRESS_COLUMNS])}
);
CREATE INDEX IF NOT EXISTS idx_pgp_keys_account ON pgp_keys (mail_account_id);
CREATE INDEX IF NOT EXISTS idx_pgp_keys_email ON pgp_keys (email);
CREATE UNIQUE INDEX IF NOT EXISTS idx_pgp_keys_fingerprint_isprivate ON pgp_keys (fingerprint, is_private)`)
  addPgpKeyValidationColumns(db, log)
  addPgpKeyTrustTimestamps(db, log)
  addColumnsIfMissing(db, 'pgp_keys', PGP_KEY_ADDRESS_COLUMNS, log)
  db.exec(`CREATE INDEX IF NOT EXISTS idx_pgp_keys_more_emails
    ON pgp_keys (more_emails_json) WHERE more_emails_json IS NOT NULL`)
  db.exec(NAME_ADDRESSES)
}

const FIRST_TRUST_TIMESTAMPS: Record<string, string> = {
  trusted_at: `UPDATE pgp_keys SET trusted_at = updated_at
    WHERE is_private = 0 AND ifnull(trust_status, 'trusted') = 'trusted'`,
  last_seen_at: 'UPDATE pgp_keys SET last_seen_at = updated_at WHERE is_private = 0',
}

/** Adds the columns together with their first values: without these, confirmed keys would look unconfirmed. */
function addPgpKeyTrustTimestamps(db: Connection, log: MigrationLog = {}): void {
  try {
    db.transaction(() => {
      for (const column of addColumnsIfMissing(db, 'pgp_keys', PGP_KEY_TRUST_TIMESTAMP_COLUMNS, log)) {
        db.exec(FIRST_TRUST_TIMESTAMPS[column]!)
      }
    }).immediate()
  } catch (error) {
    log.error?.('Failed to add the trust timestamps to pgp_keys', error)
  }
}

/**
 * What Autocrypt knows of each correspondent, in two halves: their own headers, and gossip in encrypted
 * group mail. A peer known from gossip alone has neither a direct key nor an Autocrypt time.
 */
export function setupAutocryptPeers(db: Connection, log: MigrationLog = {}): void {
  createAutocryptPeers(db)
  makeAutocryptPeerKeyNullable(db, log)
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

function makeAutocryptPeerKeyNullable(db: Connection, log: MigrationLog): void {
  const sql = storedSql(db, 'autocrypt_peers')
  if (!/\b(pgp_key_id|autocrypt_timestamp)\s+INTEGER\s+NOT\s+NULL/i.test(sql)) return

  log.info?.('Making autocrypt_peers.pgp_key_id and autocrypt_timestamp nullable (gossip-only peers)...')
  try {
    rebuildTable(db, () => {
      db.exec('ALTER TABLE autocrypt_peers RENAME TO autocrypt_peers_notnull')
      createAutocryptPeers(db)
      const columns = sharedColumns(db, 'autocrypt_peers', 'autocrypt_peers_notnull')
      db.exec(`
        INSERT INTO autocrypt_peers (${columns}) SELECT ${columns} FROM autocrypt_peers_notnull;
        DROP TABLE autocrypt_peers_notnull;
      `)
    })
    log.info?.('autocrypt_peers now accepts gossip-only peers')
  } catch (error) {
    log.error?.('Failed to relax autocrypt_peers constraints', error)
  }
}
