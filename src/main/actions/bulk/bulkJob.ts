import { setTimeout as sleep, setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { guarded } from '#main/foundation/failures.ts'
import { checkBatchSignIn } from '#main/localCopy/accounts/BatchSignInCheck.ts'
import { asOneChange, pidsByFolder } from '#main/queue/begunChanges.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type {
  BulkJobAnswer,
  BulkJobResult,
  BulkOrigin,
  BulkScopeProgress,
  BulkSkip,
  CustomBulkAction,
} from '#main/triage/channels.ts'
import type { LocalTransferSkip } from '../channels.ts'
import { noteRunningMove, trackActiveMovePids } from '../move/activeMoves.ts'
import { addLocalTransferSkip } from '../shared/localFolderTransfer.ts'
import {
  type BuiltInWork,
  type BulkJobGroup,
  buildGroups,
  type ChunkCounts,
  type ChunkOutcome,
  type ChunkWork,
  chunksOf,
  groupsBy,
  mailsToChange,
} from './bulkWork.ts'
import type { ScopeMailRef } from './scopeRefs.ts'

/**
 * The one runner of long jobs over many mails: in chunks, with progress and cancel. No mail is in two jobs at once, and
 * none waits for a server that it does not need.
 */

/** The server's EXPUNGE for a moved mail may reach the live sync a little after the move. */
const MOVING_MARK_GRACE_MS = 3_000
const BUSY_POLL_MS = 500
const BUSY_GIVE_UP_MS = 10 * 60_000

/** The chunk work of a caller whose action is not built in. */
interface BulkCustomWork {
  chunkSize: number
  run: ChunkWork
  /** Check each account's sign-in first; `probeAccountIds` are targets, checked before the mails' own accounts. */
  probe?: boolean
  probeAccountIds?: readonly number[]
  tracksMoves?: boolean
  /** False spares the windows the reload at the end. */
  reloadsList?: boolean
  /** Read at the end, into the result. */
  report?(): Pick<BulkJobResult, 'extra' | 'skipped' | 'localLeftOut'>
}

type BulkJob = {
  jobId: string
  origin?: BulkOrigin
  /** Called once the job has its turn, so that it works on the mails as they are then. */
  collect(): Promise<ScopeMailRef[]>
} & ((BuiltInWork & { custom?: undefined }) | { action: CustomBulkAction; custom: BulkCustomWork })

interface Run {
  job: BulkJob
  label: string
  cancel: AbortController
  /** The mails that it has not come to yet, or is busy with. */
  claimed: Set<number>
  state: Exclude<BulkScopeProgress['state'], 'running'>
  stoppedOffline: boolean
  counts: Record<
    'total' | 'done' | 'failed' | 'queued' | 'passedOver' | 'keptInPlace' | 'deleted' | 'groups',
    number
  >
  skipped: BulkSkip[]
  localSkips: LocalTransferSkip[]
  releaseMovingMark?: () => void
  endMove?: () => void
}

/** By the job's id. */
const running = new Map<string, Run>()
let endedJobs = 0

/** The chunks in progress finish, and what is done stays done. */
export function cancelBulkScopeAction(jobId: string): { ok: boolean } {
  const run = running.get(jobId)
  run?.cancel.abort()
  return { ok: run !== undefined }
}

/** Returns when the job has ended; never rejects. */
export async function runBulkRefsJob(job: BulkJob): Promise<BulkJobAnswer> {
  const { jobId } = job
  if (!jobId) return { jobId, error: 'invalid' }
  if (running.has(jobId)) return { jobId, error: 'busy' }
  if (!networkMonitor.isOnline) return { jobId, error: 'offline' }

  const run: Run = {
    job,
    label: `bulk-scope-action ${jobId}`,
    cancel: new AbortController(),
    claimed: new Set(),
    state: 'done',
    stoppedOffline: false,
    counts: { total: 0, done: 0, failed: 0, queued: 0, passedOver: 0, keptInPlace: 0, deleted: 0, groups: 0 },
    skipped: [],
    localSkips: [],
  }
  running.set(jobId, run)
  let hasCrashed = false
  try {
    const refs = await claimMails(run)
    if (!refs) {
      running.delete(jobId)
      return { jobId, error: 'busy' }
    }
    const carryOut = async () => work(run, await prepare(run, refs))
    await (job.custom ? carryOut() : asOneChange('job', restOf(job, refs), carryOut, run.cancel.signal))
  } catch (error) {
    console.error(`${run.label}: failed`, error)
    run.state = 'error'
    hasCrashed = true
  }

  // Before the last event: who reacts to it may start the next job at once.
  running.delete(jobId)
  endedJobs++
  run.endMove?.()
  if (run.releaseMovingMark) setTimeout(run.releaseMovingMark, MOVING_MARK_GRACE_MS).unref()
  if (job.custom?.reloadsList !== false) {
    broadcast('refresh-all-mail-data-from-db', { reloadMailList: true })
    broadcast('sidebar-counts-changed')
  }
  reportProgress(run, run.state)
  return hasCrashed && handledCount(run) === 0 ? { jobId, error: 'failed' } : resultOf(run)
}

/** What the next start needs, should the app end before the job does. */
function restOf(job: BuiltInWork, refs: ScopeMailRef[]) {
  const { action, target, origin, deleteInTrash, markAsReadFirst } = job
  const mails = pidsByFolder(refs.map(ref => ({ pid: ref.pid, mailboxId: ref.mailbox_id })))
  return { mails, action, target, origin, deleteInTrash, markAsReadFirst }
}

/**
 * The mails as they are when the job has its turn. What others have in hand is left to them. Null when
 * that is everything, or anything of a rule's or of work in the background, which must not pass over a mail.
 */
async function claimMails({ job, claimed, counts }: Run): Promise<ScopeMailRef[] | null> {
  for (;;) {
    const endedBefore = endedJobs
    const collected = await job.collect()
    await yieldToEventLoop()
    const { refs, keptInPlace } = job.custom
      ? { refs: collected, keptInPlace: 0 }
      : await mailsToChange(job, collected)
    // It may have changed some of them while they were read.
    if (endedBefore !== endedJobs) continue
    const others = [...running.values()]
    const free = refs.filter(ref => !others.some(other => other.claimed.has(ref.pid)))
    if (free.length < refs.length && (free.length === 0 || job.origin)) return null
    for (const { pid } of free) claimed.add(pid)
    counts.passedOver = refs.length - free.length
    counts.keptInPlace = keptInPlace
    return free
  }
}

/**
 * For work in the background, which waits where a user's request is refused. `attempt` is called again when another job
 * that had some of its mails has ended; null from it means that there was nothing to do.
 */
export async function whenMailsAreFree(
  jobId: string,
  attempt: () => Promise<BulkJobAnswer | null>,
): Promise<BulkJobAnswer | null> {
  const deadline = performance.now() + BUSY_GIVE_UP_MS
  while (performance.now() < deadline) {
    const endedBefore = endedJobs
    const answer = await attempt()
    if (!answer || !('error' in answer) || answer.error !== 'busy') return answer
    while (endedBefore === endedJobs && performance.now() < deadline) await sleep(BUSY_POLL_MS)
  }
  return { jobId, error: 'busy' }
}

/** Each step walks all the mails, so the event loop gets a turn between them. */
async function prepare(run: Run, refs: ScopeMailRef[]): Promise<BulkJobGroup[]> {
  const { job, counts } = run
  await yieldToEventLoop()
  counts.total = refs.length
  counts.groups = new Set(refs.flatMap(ref => ref.group_key || [])).size
  reportProgress(run, 'running')

  const movesMails = job.custom ? job.custom.tracksMoves : job.action !== 'seen' && job.action !== 'unseen'
  if (movesMails) {
    const pids = refs.map(ref => ref.pid)
    run.releaseMovingMark = trackActiveMovePids(pids)
    run.endMove = noteRunningMove(pids, targetOf(job))
  }
  await yieldToEventLoop()
  if (!job.custom) return buildGroups(job, refs)
  return groupsBy('mail_account_id', refs, { chunkSize: job.custom.chunkSize, run: job.custom.run })
}

/** Each account at its own pace. */
async function work(run: Run, groups: BulkJobGroup[]): Promise<void> {
  const ofAccounts = Map.groupBy(groups, group => group.accountId)
  await Promise.all(Array.from(ofAccounts, ([accountId, own]) => workOnAccount(run, accountId, own)))
  if (run.cancel.signal.aborted && handledCount(run) < run.counts.total) run.state = 'cancelled'
}

async function workOnAccount(run: Run, accountId: number, groups: BulkJobGroup[]): Promise<void> {
  const { job, label } = run
  const { signal } = run.cancel
  const signIn =
    job.custom && !job.custom.probe
      ? null
      : await checkBatchSignIn(targetAccountIds(job), [accountId], {
          label,
          isCancelled: () => signal.aborted,
          isOnline: () => networkMonitor.isOnline,
        })
  const blocked = signIn?.blocked.get(signIn.blockedTarget ?? accountId)
  for (const group of groups) {
    if (signal.aborted) return
    if (blocked) {
      addSkip(run.skipped, { ...blocked, count: group.refs.length })
      run.counts.failed += group.refs.length
      reportProgress(run, 'running')
      continue
    }
    for (const chunk of chunksOf(group)) {
      if (signal.aborted) return
      if (!networkMonitor.isOnline) {
        run.state = 'error'
        run.stoppedOffline = true
        return
      }
      const outcome = await guarded(`${label}: chunk failed`, () => group.run(chunk, { signal }), false)
      countChunk(run, group, chunk.length, outcome)
      for (const { pid } of chunk) run.claimed.delete(pid)
      reportProgress(run, 'running')
      await yieldToEventLoop()
    }
  }
}

function targetAccountIds(job: BulkJob): readonly number[] {
  if (job.custom) return job.custom.probeAccountIds ?? []
  return job.action === 'move' && job.target ? [job.target.toMailAccountId] : []
}

function targetOf(job: BulkJob) {
  const target = job.custom ? null : job.target
  return target ? { accountId: target.toMailAccountId, path: target.toMailboxPath } : undefined
}

/** Mails that were not run are counted nowhere. */
function countChunk(
  { counts, localSkips }: Run,
  group: BulkJobGroup,
  size: number,
  outcome: ChunkOutcome,
): void {
  const chunk: ChunkCounts = typeof outcome === 'boolean' ? { failed: outcome ? 0 : size } : outcome
  const { notRun, queued, failed } = chunk
  for (const { reason, count, accountName } of chunk.localSkips ?? [])
    addLocalTransferSkip(localSkips, reason, count, accountName)
  let done = size
  const take = (count = 0) => {
    const taken = Math.min(Math.max(Math.floor(count) || 0, 0), done)
    done -= taken
    return taken
  }
  take(notRun)
  counts.queued += take(queued)
  counts.failed += take(failed)
  counts.done += done
  if (group.deletes) counts.deleted += done
}

function handledCount({ counts }: Run): number {
  return counts.done + counts.failed + counts.queued
}

function addSkip(skipped: BulkSkip[], skip: BulkSkip): void {
  const earlier = skipped.find(({ accountId }) => accountId === skip.accountId)
  if (earlier) earlier.count += skip.count
  else skipped.push({ ...skip })
}

function reportProgress(
  { job: { jobId, action, origin }, counts: { total, done, failed } }: Run,
  state: BulkScopeProgress['state'],
): void {
  broadcast('bulk-scope-action-progress', {
    jobId,
    action,
    total,
    done,
    failed,
    state,
    ...(origin && { origin }),
  })
}

function resultOf({ job, counts, state, stoppedOffline, skipped, localSkips }: Run): BulkJobResult {
  const { total, done, failed, ...optionalCounts } = counts
  const leftOut = { count: localSkips.reduce((sum, { count }) => sum + count, 0), skipped: localSkips }
  const { extra = {}, skipped: others = [], localLeftOut = leftOut } = job.custom?.report?.() ?? {}
  for (const skip of others) addSkip(skipped, skip)
  return {
    jobId: job.jobId,
    total,
    done,
    failed,
    cancelled: state === 'cancelled',
    ...Object.fromEntries(Object.entries(optionalCounts).filter(([, count]) => count > 0)),
    ...(skipped.length > 0 && { skipped }),
    ...(stoppedOffline && { stoppedOffline }),
    ...(Object.keys(extra).length > 0 && { extra }),
    ...(localLeftOut.count > 0 && { localLeftOut }),
  }
}
