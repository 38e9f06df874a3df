import type { Connection } from '#main/database/connection.ts'
import { tableExists } from '#main/database/schemaProbes.ts'

/** The messages that a hidden tag was on. Mails in Local Folders have no server to learn that from again. */

const KEEP = `
  INSERT OR IGNORE INTO hidden_tag_assignments (hidden_group, mail_account_id, identity, identity_kind)
  SELECT @group, mail_account_id, identity, identity_kind FROM mail_tag_metadata WHERE tag_id = @tagId`

const RESTORE = `
  INSERT OR IGNORE INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind)
  SELECT @tagId, h.mail_account_id, h.identity, h.identity_kind
  FROM hidden_tag_assignments h JOIN mail_accounts a ON a.id = h.mail_account_id
  WHERE h.hidden_group = @group AND a.account_type = 'local'
    AND EXISTS (SELECT 1 FROM mails m WHERE m.mail_account_id = h.mail_account_id AND m.mail_identity = h.identity)`

export function keepHiddenAssignments(db: Connection, tagId: number, group: string): number {
  return tableExists(db, 'hidden_tag_assignments') ? db.prepare(KEEP).run({ group, tagId }).changes : 0
}

/** Returns how many came back; the group keeps none afterwards. */
export function restoreHiddenAssignments(db: Connection, group: string, tagId: number): number {
  if (!tableExists(db, 'hidden_tag_assignments')) return 0
  const restored = db.prepare(RESTORE).run({ group, tagId }).changes
  db.prepare('DELETE FROM hidden_tag_assignments WHERE hidden_group = ?').run(group)
  return restored
}

/** Those that nothing can show again: their group is no longer hidden, or their account is gone. */
export function dropOrphanedHiddenAssignments(db: Connection): void {
  if (!tableExists(db, 'hidden_tag_assignments') || !tableExists(db, 'ignored_tag_keywords')) return
  db.exec(`
    DELETE FROM hidden_tag_assignments
    WHERE hidden_group NOT IN (SELECT hidden_group FROM ignored_tag_keywords WHERE hidden_group IS NOT NULL)`)
  if (!tableExists(db, 'mail_accounts')) return
  db.exec('DELETE FROM hidden_tag_assignments WHERE mail_account_id NOT IN (SELECT id FROM mail_accounts)')
}
