import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/database/schemaProbes.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'

const IS_ENCRYPTED = `(pgp_status IN ('decrypted', 'encrypted-locked', 'encrypted-key-missing', 'error')
  OR smime_status IN ('encrypted', 'signed+encrypted', 'encrypted-locked', 'encrypted-key-missing'))`

// The two parts of a PGP/MIME envelope, which older versions listed as files of the mail.
const IS_ENVELOPE_PART = `draft_local = 0 AND (
  part_id = '1' AND mime_type LIKE 'application/pgp-encrypted%'
  OR ifnull(part_id, '') IN ('', '2') AND lower(filename) IN ('encrypted.asc', 'msg.asc')
)`

/**
 * Hands the encrypted mails of earlier versions to the pass that opens their content, and takes the parts of the
 * envelope off their files. Returns how many it marked; throws on a database error.
 */
export function markEncryptedMailsForContentPass(db: Connection, log: MigrationLog = {}): number {
  // A body of one blank could not be read; with an envelope among the files it was an encrypted one.
  const enveloped = db
    .prepare(`
      SELECT pid FROM mails
      WHERE pid IN (SELECT mail_pid FROM attachments WHERE ${IS_ENVELOPE_PART}) AND (${IS_ENCRYPTED} OR mail_body = ' ')
    `)
    .pluck()
    .all()
  const pids = JSON.stringify(enveloped)
  const mark = db.prepare(`
    UPDATE mails SET crypto_content_status = 'pending'
    WHERE crypto_content_status IS NULL AND (${IS_ENCRYPTED} OR pid IN (SELECT value FROM json_each(?)))
  `)
  const marked = changesOf(mark.run(pids))
  db.prepare(`
    DELETE FROM attachments WHERE mail_pid IN (SELECT value FROM json_each(?)) AND ${IS_ENVELOPE_PART}
  `).run(pids)
  if (marked > 0 || enveloped.length > 0) {
    log.info?.(
      `${marked} encrypted mails handed to the follow-up pass, envelope rows removed from ${enveloped.length}`,
    )
  }
  return marked
}
