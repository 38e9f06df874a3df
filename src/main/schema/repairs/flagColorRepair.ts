import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/database/schemaProbes.ts'
import { flagColorFromFlags, MAIL_FLAG_BIT_TAG_NAMES } from '#main/foundation/flags/flagColors.ts'
import { parseRowFlagsArray } from '#main/foundation/rowShaping.ts'
import { pidsWithPendingFlagActionsAllAccounts } from '#main/localCopy/queue/PendingFlagActions.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'
import { COLOR_WITHOUT_FLAG, HAS_COLOR } from '#main/schema/tables/mailIndexes.ts'
import { countRepaired } from '../countRepaired.ts'

// The colour of a mail on a server agrees with its flags, but for a change that still waits in the queue. In
// Local Folders the colour stands for itself.
const IS_ON_SERVER = `uid > 0 AND mail_account_id IN (
  SELECT id FROM mail_accounts WHERE account_type IS NOT 'local'
)`

/** Every colour that some mail has, by one look into the index for each: going through all entries takes longer. */
const COLORS_IN_USE = `
  WITH RECURSIVE color (name) AS (
    SELECT (SELECT MIN(flag_color) FROM mails WHERE ${HAS_COLOR})
    UNION ALL
    SELECT (SELECT MIN(flag_color) FROM mails WHERE ${HAS_COLOR} AND flag_color > name) FROM color
    WHERE name IS NOT NULL
  )
  SELECT name FROM color`

/** Earlier versions stored "grey" and "silver" for the colour whose name is "gray". */
export function normalizeLegacyFlagColors(db: Connection, log: MigrationLog = {}): number {
  return countRepaired(log, 'Failed to normalize legacy grey flag colours', () => {
    const update = db.prepare(`
      UPDATE mails SET flag_color = 'gray'
      WHERE ${HAS_COLOR} AND flag_color IN (${COLORS_IN_USE} WHERE lower(trim(name)) IN ('grey', 'silver'))
    `)
    const changed = changesOf(update.run())
    if (changed > 0)
      log.info?.(`Normalized ${changed} mail(s) with a non-canonical grey flag colour to 'gray'`)
    return changed
  })
}

/** Takes the colour off mails whose flag was removed on the server. */
export function repairUnflaggedFlagColors(db: Connection, log: MigrationLog = {}): number {
  return countRepaired(log, 'Repair of flag colours on unflagged mails failed', () => {
    // Left to itself, SQLite would go through all mails of an account.
    const stale = db
      .prepare(`
        SELECT pid FROM mails INDEXED BY idx_mails_color_without_flag
        WHERE ${COLOR_WITHOUT_FLAG} AND ${IS_ON_SERVER}
      `)
      .pluck()
    const pids = withoutQueued(db, stale.all() as number[])
    if (pids.length === 0) return 0
    const clear = db.prepare(
      'UPDATE mails SET flag_color = NULL WHERE pid IN (SELECT value FROM json_each(?))',
    )
    const cleared = changesOf(clear.run(JSON.stringify(pids)))
    log.info?.(`Cleared the flag colour of ${cleared} mail(s) no longer flagged on the server`)
    return cleared
  })
}

/** Gives flagged mails without a colour the one their flags spell. False when it failed and is to run again. */
export function repairFlaggedWithoutColor(db: Connection, log: MigrationLog = {}): boolean {
  try {
    const mails = db
      .prepare(`
        SELECT pid, flags FROM mails
        WHERE flag_color IS NULL AND instr(lower(flags), '"flagged"') > 0 AND ${IS_ON_SERVER}
      `)
      .all() as { pid: number; flags: unknown }[]
    const free = new Set(
      withoutQueued(
        db,
        mails.map(mail => mail.pid),
      ),
    )
    const update = db.prepare('UPDATE mails SET flag_color = ? WHERE pid = ? AND flag_color IS NULL')
    let colored = 0
    db.transaction(() => {
      for (const { pid, flags } of mails) {
        const color = free.has(pid) && flagColorFromFlags(parseRowFlagsArray(flags))
        if (color) colored += changesOf(update.run(color, pid))
      }
    })()
    if (colored > 0) log.info?.(`Gave ${colored} flagged mail(s) the colour their flags spell`)
    return true
  } catch (error) {
    log.error?.('Repair of flagged mails without a colour failed', error)
    return false
  }
}

function withoutQueued(db: Connection, pids: number[]): number[] {
  if (pids.length === 0) return pids
  const queued = pidsWithPendingFlagActionsAllAccounts(db)
  return pids.filter(pid => !queued.has(pid))
}

/** Removes the tags that reading a colour's bit keywords as tags once made. */
export function removeFlagBitTags(db: Connection, log: MigrationLog = {}): number {
  return countRepaired(log, 'Failed to remove flag-colour-bit tags', () => {
    const remove = db.prepare('DELETE FROM tags WHERE lower(name) IN (SELECT value FROM json_each(?))')
    const removed = changesOf(remove.run(JSON.stringify(MAIL_FLAG_BIT_TAG_NAMES)))
    if (removed > 0) log.info?.(`Removed ${removed} tag(s) created from Apple Mail flag colour bits`)
    return removed
  })
}
