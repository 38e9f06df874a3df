import type { Connection } from '#main/database/connection.ts'
import { migrationLog, repairRows, tryStep } from '#main/schema/migrationLog.ts'

/** Parent ids are compared with `message_id`, which has no angle brackets. */
export function stripReactionParentBrackets(db: Connection): void {
  const update = `
    UPDATE mails SET reaction_parent_message_id = replace(replace(reaction_parent_message_id, '<', ''), '>', '')
    WHERE is_reaction = 1 AND instr(reaction_parent_message_id, '<') > 0`
  repairRows(
    'Error sanitizing reaction_parent_message_id',
    () => db.prepare(update).run().changes,
    count => `Sanitized ${count} reaction_parent_message_id rows`,
  )
}

// Texts sort behind all numbers, so the index on `date` finds them at once.
const HAS_TEXT_DATE = `date >= '' AND typeof(date) = 'text'`

/** Dates are epoch milliseconds; earlier versions stored some as ISO text. */
export function repairTextMailDates(db: Connection): void {
  const update = `
    UPDATE mails SET date = CAST(round((julianday(date) - 2440587.5) * 86400000) AS INTEGER)
    WHERE ${HAS_TEXT_DATE} AND julianday(date) IS NOT NULL`
  repairRows(
    'Failed to repair mail dates stored as text',
    () => db.prepare(update).run().changes,
    count => `Repaired ${count} mail(s) whose date was stored as text`,
  )
  tryStep('Failed to repair mail dates stored as text', () => {
    const left = db.prepare(`SELECT COUNT(*) FROM mails WHERE ${HAS_TEXT_DATE}`).pluck().get() as number
    if (left > 0) migrationLog.warn(`${left} mail(s) keep a text date that is no ISO date`)
  })
}

const IS_ENCRYPTED = `(pgp_status IN ('decrypted', 'encrypted-locked', 'encrypted-key-missing', 'error')
  OR smime_status IN ('encrypted', 'signed+encrypted', 'encrypted-locked', 'encrypted-key-missing'))`

// The two parts of a PGP/MIME envelope, which older versions listed as files of the mail.
const IS_ENVELOPE_PART = `draft_local = 0 AND (
  part_id = '1' AND mime_type LIKE 'application/pgp-encrypted%'
  OR ifnull(part_id, '') IN ('', '2') AND lower(filename) IN ('encrypted.asc', 'msg.asc')
)`

/**
 * Hands the encrypted mails of earlier versions to the pass that opens their content, and takes the parts of the
 * envelope off their files.
 */
export function markEncryptedMailsForContentPass(db: Connection): void {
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
  const { changes: marked } = mark.run(pids)
  db.prepare(`
    DELETE FROM attachments WHERE mail_pid IN (SELECT value FROM json_each(?)) AND ${IS_ENVELOPE_PART}
  `).run(pids)
  if (marked > 0 || enveloped.length > 0) {
    migrationLog.info(
      `${marked} encrypted mails handed to the follow-up pass, envelope rows removed from ${enveloped.length}`,
    )
  }
}
