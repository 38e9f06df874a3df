import { setImmediate as nextTurn } from 'node:timers/promises'
import { isFolderOperationRunning } from '#main/connections/FolderOperationHold.ts'
import { closeQuietly } from '#main/connections/imapOwnedClient.ts'
import {
  hydratingAccounts,
  isAccountDeleted,
  isBackgroundHydrationRunning,
  isEmailSyncActive,
  isShuttingDown,
} from '#main/connections/SyncState.ts'
import { cleanupImapConnectionForAccount } from '#main/connections/useImapflow.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { noteBodyArrivals } from '../bodyArrivals.ts'
import type { HydrationStatus } from '../channels.ts'
import { hydrationProfiler } from '../SyncProfiler.ts'
import { runHydrationPass } from './hydrationPass.ts'
import {
  degradedToSingleConnection,
  type FolderEntry,
  folderNameOf,
  type HydrationPass,
  queuedUidCount,
} from './hydrationState.ts'
import { BODYLESS } from './placeholderQueries.ts'
import { textsRestMs } from './textBudget.ts'

// Many rows are written before their body is known. The hydration fetches those bodies while nothing else is
// going on. This module holds the queues and decides when an account's pass starts and stops.

/** For one folder. The rest is found in the database when the queue is empty. */
const MAX_BACKGROUND_HYDRATION_QUEUE_SIZE = 50_000
/** After a run that emptied the queue; a few mails do not wait for it. */
const HYDRATION_COOLDOWN_MS = 60_000
const HYDRATION_COOLDOWN_BYPASS_THRESHOLD = 100
const FOLDER_OPERATION_RETRY_MS = 5_000
const FOLLOW_UP_MS = 10_000
const YIELD_WAIT_MS = 100_000
const HYDRATION_STOP_WAIT_MS = 3_000

const queues = new Map<number, Map<string, FolderEntry>>()
const running = new Map<number, { pass: HydrationPass; ended: Promise<void> }>()
const lastCompletionAt = new Map<number, number>()
const triggerTimers = new Map<number, NodeJS.Timeout>()

/** Starts no pass: the caller triggers one, or leaves that to the end of the sync cycle. */
export function enqueueBackgroundHydration(
  accountId: number,
  mailboxId: string,
  mailboxPath: string,
  uids: Iterable<number>,
): void {
  const wanted = [...uids].filter(uid => uid > 0)
  if (!accountId || !mailboxId || !mailboxPath || wanted.length === 0 || isAccountDeleted(accountId)) return
  const queue = queues.get(accountId) ?? new Map<string, FolderEntry>()
  const entry = queue.get(mailboxId) ?? { mailboxId, mailboxPath, pendingUids: new Set<number>() }
  queues.set(accountId, queue.set(mailboxId, entry))
  for (let index = 0; index < wanted.length; index++) {
    if (entry.pendingUids.size >= MAX_BACKGROUND_HYDRATION_QUEUE_SIZE) {
      console.warn(
        `[Background Hydration] Queue of ${maskName(mailboxPath)} is full, dropping ${wanted.length - index} UIDs`,
      )
      return
    }
    entry.pendingUids.add(wanted[index]!)
  }
}

/** Starts a pass of the account now, later, or not at all. A running sync triggers again when it ends. */
export function triggerBackgroundHydrationIfIdle(accountId: number): void {
  if (isAccountDeleted(accountId)) queues.delete(accountId)
  const queue = queues.get(accountId)
  const queued = queuedUidCount(queue)
  if (!queue || queued === 0 || isShuttingDown() || isEmailSyncActive(accountId)) return
  const current = running.get(accountId)
  if (current?.pass.largePhase) current.pass.isOutdated = true
  if (current) return
  if (isFolderOperationRunning(accountId)) return triggerLater(accountId, FOLDER_OPERATION_RETRY_MS)
  const restMs = textsRestMs(accountId)
  if (restMs > 0) return triggerLater(accountId, restMs)
  const cooldownLeft = HYDRATION_COOLDOWN_MS - wallAgeMs(lastCompletionAt.get(accountId) ?? 0)
  if (queued >= HYDRATION_COOLDOWN_BYPASS_THRESHOLD && cooldownLeft > 0)
    return triggerLater(accountId, cooldownLeft)

  hydrationProfiler.begin()
  const pass: HydrationPass = {
    accountId,
    queue,
    counts: { appliedSelective: 0, appliedSource: 0, unfetchable: 0, skipped: 0, unmatched: 0 },
    stopped: false,
    isOutdated: false,
    announced: false,
    extraClient: null,
    largePhase: null,
  }
  hydratingAccounts.add(accountId)
  running.set(accountId, { pass, ended: processBackgroundHydration(pass) })
}

function triggerLater(accountId: number, delayMs: number): void {
  clearTimeout(triggerTimers.get(accountId))
  triggerTimers.set(accountId, setTimeout(triggerBackgroundHydrationIfIdle, delayMs, accountId).unref())
}

async function processBackgroundHydration(pass: HydrationPass): Promise<void> {
  const { accountId, counts } = pass
  const startedAt = performance.now()
  await nextTurn()
  await guarded(`processBackgroundHydration error for account ${accountId}`, () => runHydrationPass(pass))

  running.delete(accountId)
  hydratingAccounts.delete(accountId)
  noteBodyArrivals()
  hydrationProfiler.record(`account${accountId}:pass`, performance.now() - startedAt, { ...counts })
  hydrationProfiler.end()
  if (isAccountDeleted(accountId)) return forgetAccount(accountId)

  const remaining = queuedUidCount(queues.get(accountId))
  if (pass.announced)
    console.info(`[Background Hydration] Pass of account ${accountId} ended:`, { ...counts, remaining })
  if (remaining > 0) return triggerLater(accountId, FOLLOW_UP_MS)
  queues.delete(accountId)
  if (!pass.stopped) lastCompletionAt.set(accountId, Date.now())
  if (pass.announced) broadcast('imap-sync-done', { accountId, isBackgroundHydration: true })
}

/**
 * Returns when the account's pass no longer uses the shared connection. Once the caller has marked its own work as
 * running, that is within one batch; a large mail on a connection of its own goes on beside that work: cut off by each
 * sync, it would never arrive over a slow line. Never rejects.
 */
export async function waitForHydrationToYield(accountId: number): Promise<void> {
  if (!running.get(accountId)?.pass.largePhase?.isApart) await waitForEndOfPass(accountId)
}

/** A pass that hangs is cut off by closing its connections. */
async function waitForEndOfPass(accountId: number): Promise<void> {
  const current = running.get(accountId)
  if (!current) return
  await withTimeout(current.ended, YIELD_WAIT_MS, async () => {
    console.warn(`[sync] Timed out waiting for hydration to yield for account ${accountId} (100s)`)
    if (current.pass.extraClient) closeQuietly(current.pass.extraClient)
    await guarded('[sync] Closing the connection of the hydration failed:', async () =>
      cleanupImapConnectionForAccount(accountId),
    )
  })
}

/** Before folders are renamed or deleted; the ids are those that they have now. */
export async function holdBackgroundHydrationForFolders(
  accountId: number,
  mailboxIds: Iterable<string>,
): Promise<void> {
  const held = new Set(mailboxIds)
  for (const mailboxId of held) queues.get(accountId)?.delete(mailboxId)
  const { largePhase, extraClient } = running.get(accountId)?.pass ?? {}
  if (!largePhase?.isApart || !held.has(largePhase.mailboxId)) return waitForHydrationToYield(accountId)
  // It may take minutes, and would end up in a folder that is no longer there.
  if (extraClient) closeQuietly(extraClient)
  await waitForEndOfPass(accountId)
}

/** Forgets the account's queue and waits at most `waitMs` for its pass to end. */
export async function stopBackgroundHydrationForAccount(
  accountId: number,
  { waitMs = HYDRATION_STOP_WAIT_MS } = {},
): Promise<void> {
  forgetAccount(accountId)
  const current = running.get(accountId)
  if (!current) return
  current.pass.stopped = true
  // The pool does not know this connection, so nobody else closes it.
  if (current.pass.extraClient) closeQuietly(current.pass.extraClient)
  if (waitMs <= 0) return
  await withTimeout(current.ended, waitMs, () =>
    console.warn(`[Background Hydration] Pass of account ${accountId} did not yield within ${waitMs}ms`),
  )
}

function forgetAccount(accountId: number): void {
  clearTimeout(triggerTimers.get(accountId))
  for (const state of [triggerTimers, queues, lastCompletionAt, degradedToSingleConnection])
    state.delete(accountId)
}

export async function getBackgroundHydrationStatus(): Promise<HydrationStatus> {
  const count = async (rows: string) =>
    (await dbAsync.get<{ count: number }>(`SELECT count(*) AS count FROM ${rows}`))!.count
  const totalPendingInDB = await count(`mails WHERE ${BODYLESS} AND mailbox_id NOT IN (
    SELECT folder.id FROM mailboxes AS folder JOIN mail_accounts AS account ON account.id = folder.mail_account_id
    WHERE account.account_type = 'local')`)
  const totalMailCount = await count('mails')
  return {
    isRunning: isBackgroundHydrationRunning(),
    totalMailCount,
    totalPendingInDB,
    accountDetails: [...queues].map(([accountId, queue]) => ({
      accountId,
      isRunning: running.has(accountId),
      queuedInMemory: queuedUidCount(queue),
    })),
    largeEmailPhases: [...running].flatMap(([accountId, { pass }]) => {
      if (!pass.largePhase) return []
      const { mailboxPath, processed, total } = pass.largePhase
      return [{ accountId, mailboxName: folderNameOf(mailboxPath), processed, total }]
    }),
  }
}
