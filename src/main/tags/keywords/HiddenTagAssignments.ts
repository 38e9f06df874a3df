import type { Connection } from '#main/database/connection.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { labelTagAccountIds } from '#main/localCopy/accounts/GmailAccount.ts'

/**
 * The messages that a hidden tag was on. Mails in Local Folders have no server to learn that from again, and other
 * servers may have refused the keyword. Gmail has all labels.
 */

const KEEP = `
  INSERT OR IGNORE INTO hidden_tag_assignments (hidden_group, mail_account_id, identity, identity_kind)
  SELECT @group, mail_account_id, identity, identity_kind FROM mail_tag_metadata WHERE tag_id = @tagId`

const RESTORE = `
  INSERT OR IGNORE INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind)
  SELECT @tagId, h.mail_account_id, h.identity, h.identity_kind
  FROM hidden_tag_assignments h
  WHERE h.hidden_group = @group AND h.mail_account_id NOT IN (SELECT value FROM json_each(@withLabels))
    AND EXISTS (SELECT 1 FROM mails m WHERE m.mail_account_id = h.mail_account_id AND m.mail_identity = h.identity)`

const FORGET = `
  DELETE FROM hidden_tag_assignments
  WHERE (mail_account_id, identity) IN (SELECT mail_account_id, mail_identity FROM mails WHERE pid = @pid)
    AND hidden_group IN (
      SELECT hidden_group FROM ignored_tag_keywords
      WHERE kind = 'keyword' AND value IN (SELECT value FROM json_each(@keywords)))`

export function keepHiddenAssignments(tagId: number, group: string): void {
  db.prepare(KEEP).run({ group, tagId })
}

/** Another device has taken the keywords off the mail. */
export function forgetHiddenAssignments(pid: number, keywords: readonly string[]): void {
  if (keywords.length > 0) db.prepare(FORGET).run({ pid, keywords: JSON.stringify(keywords) })
}

/** Returns how many came back; the group keeps none afterwards. */
export function restoreHiddenAssignments(group: string, tagId: number): number {
  const withLabels = JSON.stringify(labelTagAccountIds(db))
  const restored = db.prepare(RESTORE).run({ group, tagId, withLabels }).changes
  db.prepare('DELETE FROM hidden_tag_assignments WHERE hidden_group = ?').run(group)
  return restored
}

/** Those that nothing can show again: their group is no longer hidden, or their account is gone. */
export function dropOrphanedHiddenAssignments(db: Connection): void {
  db.exec(`
    DELETE FROM hidden_tag_assignments
    WHERE hidden_group NOT IN (SELECT hidden_group FROM ignored_tag_keywords WHERE hidden_group IS NOT NULL)
      OR mail_account_id NOT IN (SELECT id FROM mail_accounts)`)
}
