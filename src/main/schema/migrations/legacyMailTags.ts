import type { Connection } from '#main/database/connection.ts'
import { rebuildTable, tableExists } from '#main/database/schemaProbes.ts'
import { migrationLog } from '#main/schema/migrationLog.ts'
import { HAS_USABLE_IDENTITY } from '#main/schema/tables/mails.ts'

const RESCUE = `
  INSERT OR IGNORE INTO mail_tag_metadata (tag_id, mail_account_id, identity)
  SELECT tag.id, mail.mail_account_id, mail.mail_identity FROM mail_tags assignment
  JOIN mails mail ON mail.pid = assignment.mail_pid
  JOIN tags tag ON tag.id = assignment.tag_id
  WHERE ${HAS_USABLE_IDENTITY}`

const COUNT_UNUSABLE = `
  SELECT COUNT(*) FROM mail_tags assignment JOIN mails mail ON mail.pid = assignment.mail_pid
  WHERE ${HAS_USABLE_IDENTITY} IS NOT TRUE`

/**
 * Older databases tied a tag to one stored row. Moves these assignments onto the messages and drops their table, with
 * what interrupted repairs of it left behind.
 */
export function moveLegacyTagAssignments(db: Connection): void {
  if (!tableExists(db, 'mail_tags')) return
  // Some versions left the table with foreign keys that name tables long gone.
  rebuildTable(db, () => {
    const rescued = db.prepare(RESCUE).run().changes
    const unusable = db.prepare(COUNT_UNUSABLE).pluck().get() as number
    if (unusable > 0) {
      migrationLog.warn(
        `${unusable} legacy tag assignment(s) have no usable mail identity and cannot be kept when mail_tags is removed`,
      )
    }
    db.exec(`
      DROP TABLE IF EXISTS mail_tags_broken;
      DROP TABLE IF EXISTS mail_tags_nocascade;
      DROP TABLE mail_tags;
    `)
    migrationLog.info(
      `Moved ${rescued} tag assignment(s) from the legacy mail_tags table to mail_tag_metadata`,
    )
  })
}
