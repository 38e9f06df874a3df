import type { Connection } from '#main/database/connection.ts'
import { changesOf, hasColumn } from '#main/schema/schemaProbes.ts'

// Mails may outlive their account for a while; a pin cannot hang off an account that is gone.
const HAS_USABLE_IDENTITY = `mail_identity LIKE '%@%' AND mail_account_id IN (SELECT id FROM mail_accounts)`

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
  const row = db
    .prepare(`
      SELECT COUNT(*) AS n FROM mails
      WHERE pinned_at IS NOT NULL AND (${HAS_USABLE_IDENTITY}) IS NOT TRUE
    `)
    .get()
  return (row as { n: number }).n
}
