import type { Connection } from '#main/database/connection.ts'
import { ensureTriggers } from '#main/database/schemaProbes.ts'
import {
  DECIDED_LATER,
  decideRowsSql,
  inlineRuleForRowSql,
  recountFilesSql,
} from '#main/mime/InlineAttachmentRule.ts'
import { addColumnsIfMissing, type ColumnSpec, columnsSql } from '#main/schema/addColumnsIfMissing.ts'
import { tryStep } from '#main/schema/migrationLog.ts'

const LATER_COLUMNS: readonly ColumnSpec[] = [
  { name: 'cid', def: 'TEXT' }, // Content-ID as received
  { name: 'cached_path', def: 'TEXT' },
  { name: 'cached_at', def: 'INTEGER' },
  { name: 'cache_size', def: 'INTEGER' },
  { name: 'charset', def: 'TEXT' },
  { name: 'draft_local', def: 'INTEGER NOT NULL DEFAULT 0' }, // a file the user attached to a draft
  { name: 'disposition', def: 'TEXT' },
  { name: 'is_inline', def: 'INTEGER' }, // NULL while undecided
]

export function createAttachments(db: Connection): void {
  // `filepath` is '' for a part that lives on the server; `part_id` is its IMAP part number, or begins with
  // "ENC:" or "TNEF:" for a file taken out of an encrypted mail or a winmail.dat.
  db.exec(`CREATE TABLE IF NOT EXISTS attachments (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  mail_pid INTEGER NOT NULL REFERENCES mails (pid) ON DELETE CASCADE,
  filename TEXT NOT NULL,
  filepath TEXT NOT NULL DEFAULT '',
  size INTEGER NOT NULL,
  mime_type TEXT,
  hash TEXT UNIQUE,
  part_id TEXT,
  ${columnsSql(LATER_COLUMNS)}
)`)
  addColumnsIfMissing(db, 'attachments', LATER_COLUMNS)
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_attachments_mail_pid ON attachments (mail_pid);
    CREATE INDEX IF NOT EXISTS idx_attachments_mail_pid_part ON attachments (mail_pid, part_id);
    CREATE INDEX IF NOT EXISTS idx_attachments_cid ON attachments (cid);
    CREATE INDEX IF NOT EXISTS idx_attachments_cached ON attachments (cached_at, cache_size)
      WHERE cached_path IS NOT NULL;
  `)
  setupAttachmentInlineRule(db)
}

const DECIDE_NEW_ROW = `UPDATE attachments SET is_inline = ${inlineRuleForRowSql('attachments')} WHERE id = NEW.id;`

/** By name, each as it goes on behind it. */
const TRIGGERS = {
  attachment_inline_ai: `AFTER INSERT ON attachments WHEN NEW.is_inline IS NOT ${DECIDED_LATER} BEGIN
  ${DECIDE_NEW_ROW}
  ${recountFilesSql('NEW.mail_pid')};
END`,
  attachment_inline_ad: `AFTER DELETE ON attachments BEGIN
  ${recountFilesSql('OLD.mail_pid')};
END`,
  attachment_inline_au: `AFTER UPDATE OF cid, mime_type, disposition, mail_pid ON attachments BEGIN
  ${DECIDE_NEW_ROW}
  ${recountFilesSql('NEW.mail_pid')};
  ${recountFilesSql('OLD.mail_pid')};
END`,
  mail_body_inline_au: `AFTER UPDATE OF mail_body ON mails
WHEN NEW.mail_body IS NOT OLD.mail_body
  AND EXISTS (SELECT 1 FROM attachments WHERE mail_pid = NEW.pid AND cid != '')
BEGIN
  ${decideRowsSql('NEW.pid', "cid != ''", 'NEW.mail_body')};
  ${recountFilesSql('NEW.pid')};
END`,
}

/**
 * The triggers that decide for every writer which parts are pictures of the text (`is_inline`) and keep
 * `mails.amount_attachments`.
 */
export function setupAttachmentInlineRule(db: Connection): void {
  tryStep('attachment inline rule setup failed', () => ensureTriggers(db, TRIGGERS))
}
