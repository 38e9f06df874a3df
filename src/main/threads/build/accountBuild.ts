import { setTimeout as sleep } from 'node:timers/promises'
import {
  accountNeedsThreadRebuild,
  isAccountBatchSyncing,
  isAccountDeleted,
  markAccountHasNewMails,
  takeThreadRebuild,
  threadRebuildDone,
} from '#main/connections/SyncState.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  announceThreadCounts,
  settleThreadsAsync,
  watchThreadSettles,
} from '#main/localCopy/mails/ThreadSettle.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { flushDeferredMailEvents } from '../ThreadEventDAO.ts'
import { loadBuildJob } from './buildInput.ts'
import { buildThreadsInWorker } from './threadBuilderPool.ts'
import { statementsOfChunk } from './threadDiff.ts'

/** Between two transactions, for other writers. */
const PAUSE_MS = 10

/** Mails may arrive without end; the account then stays due, and its next sync builds it. */
const MAX_ROUNDS = 3

const lastBuildOf = new Map<number, Promise<unknown>>()

/**
 * Rebuilds the conversations of one account from all its mails and writes what changed. When it fails, what was
 * written stays and the account is due again. The caller asks the windows to reload.
 */
export function buildThreadsForAccount(accountId: number): Promise<void> {
  // Two builds of one account would each write their differences from a state that the other is changing.
  const build = Promise.resolve(lastBuildOf.get(accountId)).then(() => buildUntilSettled(accountId))
  lastBuildOf.set(accountId, Promise.allSettled([build]))
  return build
}

/**
 * A mail that arrives during a build joins others where they are at that moment, and stays behind when the build
 * then moves them. So the build runs again; for a sync that is still storing mails, another one follows anyway.
 */
async function buildUntilSettled(accountId: number): Promise<void> {
  for (let round = 0; round < MAX_ROUNDS; round++) {
    await runBuild(accountId)
    flushDeferredMailEvents()
    if (!accountNeedsThreadRebuild(accountId) || isAccountBatchSyncing(accountId)) return
  }
}

async function runBuild(accountId: number): Promise<void> {
  if (isAccountDeleted(accountId)) {
    console.info(`[ThreadBuilder] Skipping account ${accountId} — marked as deleted`)
    return
  }
  takeThreadRebuild(accountId)
  const watch = watchThreadSettles()
  const toSettle = new Set<string>()
  try {
    await buildAndWriteThreads(accountId, toSettle)
  } catch (error) {
    if (!isAccountDeleted(accountId)) markAccountHasNewMails(accountId)
    throw error
  } finally {
    threadRebuildDone(accountId)
    const threadIds = [...watch.stop(), ...toSettle]
    if (!isAccountDeleted(accountId) && !isLeaving()) {
      await guarded(
        `[ThreadBuilder] Account ${accountId}: settling the threads counted meanwhile failed:`,
        async () => announceThreadCounts(await settleThreadsAsync(dbAsync, threadIds)),
      )
    }
  }
}

async function buildAndWriteThreads(accountId: number, toSettle: Set<string>): Promise<void> {
  const job = await loadBuildJob(accountId)
  if (!job) return
  const plan = await buildThreadsInWorker(job)
  for (const threadId of plan.toSettle) toSettle.add(threadId)

  let written = 0
  for (const chunk of plan.chunks) {
    if (written > 0) await sleep(PAUSE_MS)
    if (isAccountDeleted(accountId)) {
      console.info(`[ThreadBuilder] Aborting account ${accountId} after ${written} ops — account was deleted`)
      return
    }
    if (isLeaving()) throw new Error('Thread builder shut down')
    written += (await dbAsync.batch(statementsOfChunk(chunk))).length
  }
  console.info(`[ThreadBuilder] Diff-based update for account ${accountId}: ${written} DB ops`, plan.stats)
}
