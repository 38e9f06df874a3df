import type { Connection } from '#main/database/connection.ts'
import { changesOf, rebuildTable, tableExists } from '#main/database/schemaProbes.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { HAS_USABLE_IDENTITY } from '#main/schema/tables/mails.ts'

/**
 * Older databases tied a tag to one stored row. Moves these assignments onto the messages and drops their table,
 * all or nothing. Without the table there is nothing to do.
 */
export function moveLegacyTagAssignments(db: Connection, log: MigrationLog = {}): void {
  if (!tableExists(db, 'mail_tags')) return
  // Some versions left the table with foreign keys that name tables long gone.
  rebuildTable(db, () => {
    rescueLegacyTagAssignments(db, log)
    dropLegacyMailTagsTable(db)
  })
  log.info?.('Dropped the legacy mail_tags table; tags live in mail_tag_metadata')
}

function rescueLegacyTagAssignments(db: Connection, log: MigrationLog): void {
  const rescue = db.prepare(`
    INSERT OR IGNORE INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind)
    SELECT tag.id, mail.mail_account_id, mail.mail_identity, 'message-id' FROM mail_tags assignment
    JOIN mails mail ON mail.pid = assignment.mail_pid
    JOIN tags tag ON tag.id = assignment.tag_id
    WHERE ${HAS_USABLE_IDENTITY}
  `)
  const countUnusable = db.prepare(`
    SELECT COUNT(*) FROM mail_tags assignment JOIN mails mail ON mail.pid = assignment.mail_pid
    WHERE ${HAS_USABLE_IDENTITY} IS NOT TRUE
  `)
  const rescued = changesOf(rescue.run())
  const unusable = countUnusable.pluck().get() as number
  if (rescued > 0) {
    log.info?.(
      `Recovered ${rescued} tag assignment(s) from mail_tags that the earlier backfill had not moved`,
    )
  }
  if (unusable > 0) {
    log.warn?.(
      `${unusable} legacy tag assignment(s) have no usable mail identity and cannot be kept when mail_tags is removed`,
    )
  }
}

/** With what interrupted repairs of the table left behind. */
function dropLegacyMailTagsTable(db: Connection): void {
  db.exec(`
    DROP TABLE IF EXISTS mail_tags_broken;
    DROP TABLE IF EXISTS mail_tags_nocascade;
    DROP TABLE mail_tags;
  `)
}
