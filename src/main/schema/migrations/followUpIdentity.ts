/*
 * Gives follow-up reminders an identity derived from their tracked Message-ID, and an index to
 * look it up by account. The columns are added first, since the backfill and the index both name
 * them. The backfill touches rows whose identity is NULL, so a repeated run leaves filled ones
 * alone. Errors in the backfill or the index are logged and not passed on.
 */
import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/database/schemaProbes.ts'
import { addColumnsIfMissing } from '#main/schema/addColumnsIfMissing.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'

const IDENTITY_COLUMNS = [
  { name: 'identity', def: 'TEXT' },
  { name: 'identity_kind', def: 'TEXT' },
]

/** The Message-ID as it was tracked, without angle brackets and the spaces around it. */
const BARE_ID = `trim(CASE WHEN instr(tracked_message_id, '<') > 0
  THEN replace(replace(tracked_message_id, '<', ''), '>', '') ELSE tracked_message_id END)`

/** Cut before a duplicate marker, which is one only when nothing but digits follows it. */
const WITHOUT_DUP_MARKER = `CASE
  WHEN instr(bare, '__dup_uid') > 0
    AND substr(bare, instr(bare, '__dup_uid') + 9) GLOB '[0-9]*'
    AND substr(bare, instr(bare, '__dup_uid') + 9) NOT GLOB '*[^0-9]*'
  THEN substr(bare, 1, instr(bare, '__dup_uid') - 1) ELSE bare END`

/** Lets reminders find their mail by its identity. Never throws. */
export function addFollowUpIdentityColumns(db: Connection, log: MigrationLog = {}): void {
  addColumnsIfMissing(db, 'follow_up_reminders', IDENTITY_COLUMNS, log)
  try {
    // For '<a@b>__dup_uid12' the bare form is 'a@b__dup_uid12' and the identity 'a@b'; with
    // '__dup_uid1x' the tail is not all digits and stays. A result without '@' is not stored, so
    // that row keeps NULL and is tried again on the next run.
    const filled = changesOf(
      db
        .prepare(`
        UPDATE follow_up_reminders SET identity = tracked.identity, identity_kind = 'message-id'
        FROM (
          SELECT id, ${WITHOUT_DUP_MARKER} AS identity
          FROM (SELECT id, ${BARE_ID} AS bare FROM follow_up_reminders WHERE identity IS NULL)
        ) AS tracked
        WHERE tracked.id = follow_up_reminders.id AND instr(tracked.identity, '@') > 0
      `)
        .run(),
    )
    if (filled > 0) log.info?.(`Backfilled identity for ${filled} follow_up_reminders row(s)`)

    // Counts what the update passed over, such as rows whose tracked id is NULL or has no '@'.
    const without = db
      .prepare('SELECT count(*) FROM follow_up_reminders WHERE identity IS NULL')
      .pluck()
      .get()
    if (Number(without) > 0) {
      log.warn?.(`${without} follow_up_reminders row(s) have no usable identity; they stay pid-keyed`)
    }
  } catch (error) {
    log.error?.('Failed to backfill follow_up_reminders identity', error)
    // After a failed backfill the index is not attempted.
    return
  }
  try {
    createFollowUpIdentityIndex(db)
  } catch (error) {
    log.error?.('Failed to create idx_followup_identity', error)
  }
}

/**
 * Needs the identity column to exist; a repeated call does nothing.
 */
export function createFollowUpIdentityIndex(db: Connection): void {
  db.exec(
    'CREATE INDEX IF NOT EXISTS idx_followup_identity ON follow_up_reminders (mail_account_id, identity)',
  )
}
