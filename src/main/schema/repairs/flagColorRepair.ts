import type { Connection } from '#main/database/connection.ts'
import { flagColorFromFlags, MAIL_FLAG_BIT_TAG_NAMES } from '#main/foundation/flags/flagColors.ts'
import { parseRowFlagsArray } from '#main/foundation/rowShaping.ts'
import { pidsWithPendingFlagActionsAllAccounts } from '#main/localCopy/queue/PendingFlagActions.ts'
import { migrationLog, repairRows } from '#main/schema/migrationLog.ts'
import { COLOR_WITHOUT_FLAG, HAS_COLOR } from '#main/schema/tables/mailIndexes.ts'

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
export function normalizeLegacyFlagColors(db: Connection): void {
  const update = `
    UPDATE mails SET flag_color = 'gray'
    WHERE ${HAS_COLOR} AND flag_color IN (${COLORS_IN_USE} WHERE lower(trim(name)) IN ('grey', 'silver'))`
  repairRows(
    'Failed to normalize legacy grey flag colours',
    () => db.prepare(update).run().changes,
    count => `Normalized ${count} mail(s) with a non-canonical grey flag colour to 'gray'`,
  )
}

/** Takes the colour off mails whose flag was removed on the server. */
export function repairUnflaggedFlagColors(db: Connection): void {
  // Left to itself, SQLite would go through all mails of an account.
  const stale = `
    SELECT pid FROM mails INDEXED BY idx_mails_color_without_flag
    WHERE ${COLOR_WITHOUT_FLAG} AND ${IS_ON_SERVER}`
  repairRows(
    'Repair of flag colours on unflagged mails failed',
    () => {
      const pids = withoutQueued(db, db.prepare<[], { pid: number }>(stale).all()).map(({ pid }) => pid)
      const clear = 'UPDATE mails SET flag_color = NULL WHERE pid IN (SELECT value FROM json_each(?))'
      return pids.length > 0 ? db.prepare(clear).run(JSON.stringify(pids)).changes : 0
    },
    count => `Cleared the flag colour of ${count} mail(s) no longer flagged on the server`,
  )
}

/** Gives flagged mails without a colour the one their flags spell. */
export function repairFlaggedWithoutColor(db: Connection): void {
  const mails = db
    .prepare<[], { pid: number; flags: unknown }>(`
      SELECT pid, flags FROM mails
      WHERE flag_color IS NULL AND instr(lower(flags), '"flagged"') > 0 AND ${IS_ON_SERVER}
    `)
    .all()
  const free = withoutQueued(db, mails)
  const update = db.prepare('UPDATE mails SET flag_color = ? WHERE pid = ?')
  db.transaction(() => {
    for (const { pid, flags } of free) update.run(flagColorFromFlags(parseRowFlagsArray(flags)), pid)
  })()
  if (free.length > 0) migrationLog.info(`Gave ${free.length} flagged mail(s) the colour their flags spell`)
}

function withoutQueued<Mail extends { pid: number }>(db: Connection, mails: Mail[]): Mail[] {
  if (mails.length === 0) return mails
  const queued = pidsWithPendingFlagActionsAllAccounts(db)
  return mails.filter(({ pid }) => !queued.has(pid))
}

/** Removes the tags that reading a colour's bit keywords as tags once made. */
export function removeFlagBitTags(db: Connection): void {
  const remove = db.prepare('DELETE FROM tags WHERE lower(name) IN (SELECT value FROM json_each(?))')
  repairRows(
    'Failed to remove flag-colour-bit tags',
    () => remove.run(JSON.stringify(MAIL_FLAG_BIT_TAG_NAMES)).changes,
    count => `Removed ${count} tag(s) created from Apple Mail flag colour bits`,
  )
}
