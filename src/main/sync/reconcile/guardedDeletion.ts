import { activeMoves, noteKeptFromSync } from '#main/actions/move/activeMoves.ts'
import { IS_ONLY_HERE, releaseDraftsOnlyHere } from '#main/compose/upload/draftsOnlyHere.ts'
import { tellOfChangeElsewhere } from '#main/compose/windows/draftsElsewhere.ts'
import { isShuttingDown } from '#main/connections/SyncState.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isSqliteBusyError } from '#main/database/sqliteTransactions.ts'
import type { Statement } from '#main/database/workers/tasks.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { bodyStateSql } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { FLAGS_WITH_TAGS_SQL, haveOtherTextsSql, noteLeavingMailsSql } from '#main/identity/knownMails.ts'
import { WAS_DECRYPTED } from '#main/localCopy/columns/decryptedSql.ts'
import { deleteMailsWithTracesSql } from '#main/localCopy/mails/deletions.ts'
import { partition } from '#main/localCopy/mails/mailPlaces.ts'
import {
  type DeletionTarget,
  eligibleRowsSql,
  normalizeReconcileTargets,
  type Place,
} from '#main/localCopy/mails/ReconcileDeleteGuard.ts'
import { HAND_SNOOZE_OVER_SQL } from '#main/localCopy/mails/snoozeRows.ts'
import { announceThreadCounts, settleThreadsAsync } from '#main/localCopy/mails/ThreadSettle.ts'
import { replayPendingMailDeletionsCore } from '#main/localCopy/queue/PendingMailDeletions.ts'
import { mailsInUse } from '#main/owed/removals.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { FLOOD } from './emptiedAccount.ts'
import { fileLastCopies, findLastCopies } from './restoredMails.ts'

/**
 * The one way in which the sync deletes rows. Tags, notes and pins hang off a mail's identity and
 * need nothing here; its snooze and its history hang off the row. They go to a surviving copy, or stay while the
 * mail may turn up elsewhere.
 */

const DELETE_BATCH_SIZE = 200

export interface DeletionOrder extends Place {
  mailboxPath: string
  targets: readonly DeletionTarget[]
  /** Not all other folders have been looked at: mails that another program has moved are still to turn up there. */
  mayHaveMoved?: boolean
  /**
   * All folders are looked at soon. Until then stay a decrypted text, whose mail may turn up without the key, what a backup
   * was restored for, and a flood.
   */
  awaitsWholeSync?: boolean
  /** A folder that could not be read just then may have the mail of a decrypted text, which stays until it is read. */
  awaitsFolder?: boolean
  /** The server has them, and they come again as new rows. */
  areFetchedAgain?: boolean
}

/** Pids; one that exists nowhere any more is in no list. */
interface DeletionResult {
  deleted: number[]
  /** No longer at the place that the target names. */
  keptElsewhere: number[]
  keptMoving: number[]
  /** This device still needs them: a move, a draft or a sent mail that the server lacks. */
  keptOwed: number[]
  keptDecrypted: number[]
  /** Last copies and floods, until all folders have been looked at. */
  keptUntilCompared: number[]
}

interface MigrationPair {
  ghost: number
  survivor: number
  /** After a restore: it only looks like the mail, as the next report of a device does. */
  hasOtherText: 0 | 1
}

/** The rows that are going just now, in any account: none is a copy that another mail may count on. */
const leaving = new Set<number>()

/**
 * Writes on the worker: the caller must hold neither `transactionLock` nor a transaction. Rejects when the database
 * can't be used just then; the mails then stay for the next sync.
 */
export async function deleteMissingMessagesAsync(order: DeletionOrder): Promise<DeletionResult> {
  const { mailAccountId, mailboxId } = order
  const targets = normalizeReconcileTargets(order.targets)
  const result: DeletionResult = {
    deleted: [],
    keptElsewhere: [],
    keptMoving: [],
    keptOwed: [],
    keptDecrypted: [],
    keptUntilCompared: [],
  }
  if (targets.length === 0) return result
  if (order.awaitsWholeSync && targets.length >= FLOOD)
    return { ...result, keptUntilCompared: targets.map(({ pid }) => pid) }
  const doomed = new Set(targets.map(({ pid }) => pid))
  const threadIds = new Set<string>()

  for (const chunk of chunkArray(targets, DELETE_BATCH_SIZE)) {
    const pairs = await findSurvivors({ mailAccountId, mailboxId }, chunk, doomed)
    const isCopied = (pid: number) =>
      pairs.some(pair => pair.ghost === pid && !pair.hasOtherText && !leaving.has(pair.survivor))
    const alone = chunk.filter(({ pid }) => !isCopied(pid))
    // From the question on, so that of two copies that go at the same moment one counts as the last.
    for (const { pid } of chunk) leaving.add(pid)
    try {
      const lastCopies = order.areFetchedAgain ? new Set() : await findLastCopies(order, alone, leaving)
      const [last, others] = partition(chunk, ({ pid }) => lastCopies.has(pid))
      for (const { pid } of last) leaving.delete(pid)
      // Asked for each chunk and right before its write: the user goes on moving mails meanwhile.
      const toKeep = withoutRowsInUse(last, result, order).map(({ pid }) => pid)
      if (order.awaitsWholeSync) result.keptUntilCompared.push(...toKeep)
      else if (toKeep.length > 0) result.keptElsewhere.push(...(await fileLastCopies(order, toKeep)))
      const free = withoutRowsInUse(others, result, order)
      if (free.length === 0) continue
      const { existing, removed } = await deleteChunk(order, free, pairs)
      for (const { pid, thread_id } of removed) {
        result.deleted.push(pid)
        tellOfChangeElsewhere(pid)
        if (thread_id) threadIds.add(thread_id)
      }
      result.keptElsewhere.push(...existing.filter(pid => !removed.some(row => row.pid === pid)))
      releaseDraftsOnlyHere(mailboxId, free)
    } finally {
      for (const { pid } of chunk) leaving.delete(pid)
    }
  }
  noteKeptFromSync(result.keptMoving, mailAccountId)

  await guarded('[sync] Settling the thread counts after the reconcile delete failed:', async () =>
    announceThreadCounts(await settleThreadsAsync(dbAsync, threadIds)),
  )
  logKeptReconcileRows(order.mailboxPath, result)
  console.info(`Removed ${result.deleted.length} messages from ${maskName(order.mailboxPath)}`)
  return result
}

/** Not the drafts: the user must hear at once that another device has changed or sent one. */
const DECRYPTED = `
  SELECT m.pid FROM json_each(?) AS wanted CROSS JOIN mails AS m ON m.pid = wanted.value
  LEFT JOIN mailboxes AS folder ON folder.id = m.mailbox_id
  WHERE ${WAS_DECRYPTED} AND folder.special_use IS NOT 'drafts'`

function withoutRowsInUse(
  targets: DeletionTarget[],
  result: DeletionResult,
  { awaitsWholeSync, awaitsFolder }: DeletionOrder,
): DeletionTarget[] {
  const pids = targets.map(({ pid }) => pid)
  const mayTurnUp = awaitsWholeSync || awaitsFolder
  const decrypted = mayTurnUp
    ? prepared<{ pid: number }>(db, DECRYPTED)
        .all(JSON.stringify(pids))
        .map(({ pid }) => pid)
    : []
  const inUse = guarded(
    '[sync] could not tell which mails are still needed, none is deleted:',
    () => mailsInUse(pids),
    new Set(pids),
  )
  return targets.filter(({ pid }) => {
    if (inUse.has(pid)) result.keptOwed.push(pid)
    else if (activeMoves.has(pid)) result.keptMoving.push(pid)
    else if (decrypted.includes(pid)) result.keptDecrypted.push(pid)
    else return true
    return false
  })
}

/** For each row another copy of its message in the account: one with a body first, then the oldest. */
async function findSurvivors(
  place: Place,
  targets: DeletionTarget[],
  doomed: ReadonlySet<number>,
): Promise<MigrationPair[]> {
  const eligible = eligibleRowsSql(place, targets)
  // Mails under a made-up id have no identity: different mails share such an id.
  const copies = await dbAsync.all<MigrationPair>(
    `SELECT gone.pid AS ghost, copy.pid AS survivor, iif(gone.size = copy.size AND copy.pid <= (
       SELECT newest_pid FROM restored_folders WHERE mailbox_id = gone.mailbox_id), ${haveOtherTextsSql('gone', 'copy')}, 0) AS hasOtherText
     FROM mails AS gone CROSS JOIN mails AS copy
       ON copy.mail_identity = gone.mail_identity AND copy.mail_account_id = gone.mail_account_id
     WHERE gone.pid IN (${eligible.sql}) AND instr(gone.mail_identity, '@') > 0 AND copy.pid <> gone.pid
     ORDER BY hasOtherText, ${bodyStateSql('copy.mail_body')} <> 'present', copy.pid`,
    [eligible.params],
  )
  const usable = copies.filter(copy => !doomed.has(copy.survivor))
  return [...Map.groupBy(usable, ({ ghost }) => ghost).values()].map(([best]) => best!)
}

async function deleteChunk(order: DeletionOrder, targets: DeletionTarget[], pairs: MigrationPair[]) {
  const { mailAccountId, mailboxId } = order
  const { sql, params } = eligibleRowsSql({ mailAccountId, mailboxId }, targets)
  const eligible = `${sql} AND NOT ${IS_ONLY_HERE}
    AND NOT EXISTS (SELECT 1 FROM mail_accounts WHERE id = @mailAccountId AND account_type = 'local')`
  const statement = (text: string, more?: object): Statement => ({
    sql: text,
    params: [{ ...params, ...more }],
  })
  const mayMigrate = `mail_pid = @ghost AND mail_pid IN (${eligible})
    AND EXISTS (SELECT 1 FROM mails WHERE pid = @survivor)`
  const migrations = targets.flatMap(target => {
    const pair = pairs.find(({ ghost }) => ghost === target.pid)
    if (!pair) return []
    const own = { ...pair, targets: JSON.stringify([target]) }
    return [
      `${HAND_SNOOZE_OVER_SQL} AND ${mayMigrate}`,
      `UPDATE thread_events SET mail_pid = @survivor WHERE ${mayMigrate} AND (event_type <> 'reaction'
       OR NOT EXISTS (SELECT 1 FROM thread_events WHERE mail_pid = @survivor AND event_type = 'reaction'))`,
    ].map(text => statement(text, own))
  })
  const reads = [
    `SELECT pid FROM mails WHERE pid IN (SELECT value ->> 'pid' FROM json_each(@targets))`,
    `SELECT pid, thread_id FROM mails WHERE pid IN (${eligible})`,
  ].map((text): Statement => ({ ...statement(text), method: 'all' }))
  const deletes = [
    // Another program may have moved them, and they turn up elsewhere.
    noteLeavingMailsSql(eligible, order.areFetchedAgain ? undefined : FLAGS_WITH_TAGS_SQL),
    ...deleteMailsWithTracesSql(eligible, 'stay', order.mayHaveMoved ? 'stay' : 'go'),
  ].map(text => statement(text))

  type Results = [{ pid: number }[], { pid: number; thread_id: string | null }[]]
  const [existing, removed] = await dbAsync
    .batch<Results>([...reads, ...migrations, ...deletes])
    .catch(error => {
      if (migrations.length === 0 || isSqliteBusyError(error)) throw error
      console.error('[sync] Child migration before reconcile delete failed, deleting without it:', error)
      return dbAsync.batch<Results>([...reads, ...deletes])
    })
  return { existing: existing.map(({ pid }) => pid), removed }
}

function logKeptReconcileRows(mailboxPath: string, result: DeletionResult): void {
  const moved = result.keptElsewhere.length
  const moving = result.keptMoving.length
  const owed = result.keptOwed.length
  const decrypted = result.keptDecrypted.length
  const waiting = result.keptUntilCompared.length
  const kept = moved + moving + owed + decrypted + waiting
  if (kept === 0) return
  console.info(
    `[sync] reconcile kept ${kept} row(s) of ${maskName(mailboxPath)}: moved ${moved}, moving ${moving}, owed ${owed}, decrypted ${decrypted}, waiting ${waiting}`,
  )
}

/** Carries out the deletions that an interrupted sync recorded; without an account, those of all. */
export async function replayPendingMailDeletions(accountId?: number): Promise<number> {
  const completed = await replayPendingMailDeletionsCore(
    {
      deleteMissing: ({ mailAccountId, mailboxPath, targets }) =>
        deleteMissingMessagesAsync({
          mailAccountId,
          mailboxId: formatMailboxId(mailboxPath, mailAccountId),
          mailboxPath,
          targets,
          mayHaveMoved: true,
          awaitsWholeSync: true,
        }),
      shouldAbort: isShuttingDown,
    },
    accountId,
  )
  if (completed > 0) {
    console.info(`[sync] Replayed ${completed} pending mail deletion(s) from a previous run`)
    broadcast('refresh-all-mail-data-from-db')
  }
  return completed
}
