import type { Connection } from '#main/database/connection.ts'
import { rebuildTable, tableExists } from '#main/schema/schemaProbes.ts'

const HAS_USABLE_IDENTITY = `mail.mail_identity LIKE '%@%'
  AND mail.mail_account_id IN (SELECT id FROM mail_accounts)`

/**
 * Older databases tied a tag to one stored row. Moves these assignments onto the messages and drops their table
 * with what interrupted repairs of it left behind, all or nothing. Without the table there is nothing to do.
 */
export function moveLegacyTagAssignments(db: Connection): void {
  if (!tableExists(db, 'mail_tags')) return
  let copied = 0
  let unusable = 0
  // Some versions left the table with foreign keys that name tables long gone.
  rebuildTable(db, () => {
    copied = db
      .prepare(`
        INSERT OR IGNORE INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind)
        SELECT tag.id, mail.mail_account_id, mail.mail_identity, 'message-id' FROM mail_tags assignment
        JOIN mails mail ON mail.pid = assignment.mail_pid
        JOIN tags tag ON tag.id = assignment.tag_id
        WHERE ${HAS_USABLE_IDENTITY}
      `)
      .run().changes
    unusable = db
      .prepare(`
        SELECT COUNT(*) FROM mail_tags assignment JOIN mails mail ON mail.pid = assignment.mail_pid
        WHERE (${HAS_USABLE_IDENTITY}) IS NOT TRUE
      `)
      .pluck()
      .get() as number
    db.exec(`
      DROP TABLE IF EXISTS mail_tags_broken;
      DROP TABLE IF EXISTS mail_tags_nocascade;
      DROP TABLE mail_tags;
    `)
  })
  if (copied > 0) {
    console.info(
      `[DB Migration] Recovered ${copied} tag assignment(s) from mail_tags that the earlier backfill had not moved`,
    )
  }
  if (unusable > 0) {
    console.warn(
      `[DB Migration] ${unusable} legacy tag assignment(s) have no usable mail identity and cannot be kept when mail_tags is removed`,
    )
  }
  console.info('[DB Migration] Dropped the legacy mail_tags table; tags live in mail_tag_metadata')
}
