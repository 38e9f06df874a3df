/*
 * Creates the tables behind S/MIME: stored certificates, trusted roots, revocation results and a
 * record of fetched revocation lists. The whole schema is written so that it can run again on an
 * existing database without touching its rows. Certificates and revocation results are related by
 * `fingerprint` alone, with no foreign key, so deleting a certificate leaves its revocation row
 * behind.
 */
import type { Connection } from '#main/database/connection.ts'
import { addColumnsIfMissing } from '#main/schema/addColumnsIfMissing.ts'

/** Certificates, the roots they may end in, and what is known of their revocation. Times are epoch seconds. */
export function createSmimeTables(db: Connection): void {
  // The unique index on `(fingerprint, is_private)` lets one certificate be stored twice, once
  // with `is_private` 0 and once with 1; a second row with the same pair is refused even if it
  // belongs to another account. A row whose `mail_account_id` is NULL belongs to no account, so no
  // account deletion removes it. `updated_at` gets its default on insert only: whoever updates a
  // row has to set it.
  db.exec(`
    CREATE TABLE IF NOT EXISTS smime_certificates (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      mail_account_id INTEGER REFERENCES mail_accounts (id) ON DELETE CASCADE,
      email TEXT,
      emails_json TEXT, -- every address the certificate names
      fingerprint TEXT NOT NULL,
      serial_number TEXT,
      subject_dn TEXT,
      subject_cn TEXT,
      issuer_dn TEXT,
      cert_pem TEXT NOT NULL,
      intermediates_json TEXT,
      encrypted_private_key BLOB,
      encrypted_passphrase BLOB,
      passphrase_stored INTEGER DEFAULT 0,
      passphrase_hint TEXT,
      is_private INTEGER DEFAULT 0,
      is_primary_signing INTEGER DEFAULT 0,
      is_primary_encryption INTEGER DEFAULT 0,
      key_usage_json TEXT,
      ext_key_usage_json TEXT,
      signature_algorithm TEXT,
      key_algorithm TEXT,
      key_bits INTEGER,
      key_curve TEXT,
      not_before INTEGER,
      not_after INTEGER,
      is_revoked INTEGER DEFAULT 0,
      is_weak INTEGER DEFAULT 0,
      validation_warnings TEXT,
      trust_status TEXT DEFAULT 'pending', -- or 'auto-collected', 'trusted', 'rejected'
      source TEXT,
      source_mail_pid INTEGER,
      label TEXT,
      created_at INTEGER DEFAULT (unixepoch()),
      updated_at INTEGER DEFAULT (unixepoch())
    );
    CREATE INDEX IF NOT EXISTS idx_smime_certs_account ON smime_certificates (mail_account_id);
    CREATE INDEX IF NOT EXISTS idx_smime_certs_email ON smime_certificates (email);
    CREATE UNIQUE INDEX IF NOT EXISTS idx_smime_certs_fingerprint_isprivate
      ON smime_certificates (fingerprint, is_private);

    CREATE TABLE IF NOT EXISTS smime_trusted_cas (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      fingerprint TEXT NOT NULL UNIQUE,
      subject_dn TEXT NOT NULL,
      subject_cn TEXT,
      cert_pem TEXT NOT NULL,
      not_after INTEGER,
      source TEXT,
      is_enabled INTEGER DEFAULT 1,
      created_at INTEGER DEFAULT (unixepoch()),
      distrust_after INTEGER -- certificates that begin later are not trusted through this root
    );
    CREATE INDEX IF NOT EXISTS idx_smime_trusted_cas_enabled ON smime_trusted_cas (is_enabled);

    CREATE TABLE IF NOT EXISTS smime_cert_revocation (
      fingerprint TEXT PRIMARY KEY,
      status TEXT NOT NULL, -- 'good', 'unknown' or 'revoked'
      revoked_at INTEGER,
      reason TEXT,
      invalid_since INTEGER,
      revoked_cert TEXT,
      problem TEXT,
      checked_at INTEGER NOT NULL
    );

    -- The lists themselves are files.
    CREATE TABLE IF NOT EXISTS smime_crl_cache (
      url TEXT PRIMARY KEY,
      file TEXT,
      this_update INTEGER,
      next_update INTEGER,
      fetched_at INTEGER,
      failed_at INTEGER,
      failure TEXT
    );
  `)
  // `CREATE TABLE IF NOT EXISTS` leaves an existing table as it is, so a database from before
  // `distrust_after` gets the column here. Its roots then hold NULL, which sets no date.
  addColumnsIfMissing(db, 'smime_trusted_cas', [{ name: 'distrust_after', def: 'INTEGER' }])
}
