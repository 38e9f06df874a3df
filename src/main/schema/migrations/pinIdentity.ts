import type { Connection } from '#main/database/connection.ts'
import { changesOf, hasColumn } from '#main/database/schemaProbes.ts'
import { HAS_USABLE_IDENTITY } from '#main/schema/tables/mails.ts'

/** Whether `mails` still holds the pins of a database from before pins hung off the message. */
export function hasLegacyPinnedAtColumn(db: Connection): boolean {
  return hasColumn(db, 'mails', 'pinned_at')
}

/**
 * Copies the pins of single rows onto their messages and returns how many it inserted. Of several folder
 * copies the newest pin counts; a pin that the message has already is never overwritten.
 */
export function copyLegacyPinsToMetadata(db: Connection): number {
  if (!hasLegacyPinnedAtColumn(db)) return 0
  return changesOf(
    db
      .prepare(`
        INSERT OR IGNORE INTO mail_pin_metadata (mail_account_id, identity, identity_kind, pinned_at)
        SELECT mail_account_id, mail_identity, 'message-id', pinned_at FROM mails
        WHERE pinned_at IS NOT NULL AND ${HAS_USABLE_IDENTITY}
        ORDER BY pinned_at DESC, pid DESC
      `)
      .run(),
  )
}

/** Pinned mails without an identity to hang the pin off. Only to be asked while the legacy column exists. */
export function countUnmigratablePins(db: Connection): number {
  return db
    .prepare(`SELECT COUNT(*) FROM mails WHERE pinned_at IS NOT NULL AND ${HAS_USABLE_IDENTITY} IS NOT TRUE`)
    .pluck()
    .get() as number
}
