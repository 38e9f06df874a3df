import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { ScopeMailRef } from '#main/actions/bulk/scopeRefs.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isAccountBatchSyncing, isShuttingDown } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { onePassPerServer } from '#main/foundation/onePassAtATime.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { checkBatchSignIn } from '#main/localCopy/accounts/BatchSignInCheck.ts'
import { finishBeforeExit } from '#main/runtime/exitState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { ExecutableAction } from '#main/search/conditions/RuleEvaluator.ts'
import { canRepeat, effectOf, targetsFolder } from '#main/search/shared/catalogue.ts'
import type { RuleAction } from '#main/search/shared/ruleTypes.ts'
import { type Clause, withHeirOfTag } from '#main/search/shared/tagClauses.ts'
import { keepDeferredActions, readDeferredActions } from '../store/deferredActionRows.ts'
import { executeAutomationAction, type RuleRun } from './actionExecutor.ts'
import { reportActionGivenUp } from './actionNotices.ts'
import { currentAction } from './currentAction.ts'

// A batch sync holds mailbox locks on the account's pooled client while it waits for the rules. An action that
// wanted the same client would wait forever, so it waits here instead until the sync has ended.
//
// A service, a script or another account's server may take minutes to answer, and whoever fetches new mail waits for its
// rules, too. So a mail that is handed over or copied, and what follows on that, always waits here, in passes that nobody
// else waits for.

const DEFERRED_RETRY_DELAY_MS = 30_000
/** For a server that did not answer. */
const SERVER_AWAY_DELAY_MS = 5 * 60_000
const LONGEST_DELAY_MS = 60 * 60_000
/** A service that was switched off for longer is meant to stay off, and one that took no mail for so long is gone. */
const LONGEST_OFF_MS = 24 * 60 * 60_000
const RETRY_TIMER_MARGIN_MS = 50
const MAX_ATTEMPTS = 3
const NOT_NOTED = '[automation] deferred actions could not be noted:'

interface DeferredAutomationItem {
  action: ExecutableAction
  run: RuleRun
  accountId: number
  /** How many tries met a locked database. */
  attempts: number
  /** On the monotonic clock. */
  notBefore: number
  /** How long it has waited for its server after the last try. */
  awayMs?: number
  /** Since when the rule or service that its mail waits for is switched off or takes no mail, on the wall clock. */
  offSince?: number
  /** A copy or a webhook that is under way; after a crash it must not be there twice. */
  hasBegun?: boolean
  /** Its rule is doing it at once, or the actions before it. It is here for the case of a crash, and no pass takes it. */
  isTaken?: boolean
}

/** By the pid that the mail had when its rules ran. An item stays until it has run, and holds up those behind it. */
const queue = new Map<number, DeferredAutomationItem[]>()

const waitingOf = (pid: number): DeferredAutomationItem[] =>
  (queue.get(pid) ?? []).filter(item => !item.isTaken)

/** Takes up what an earlier run of the app has left. */
export function loadDeferredActions(): void {
  for (const { pid, items } of readDeferredActions<DeferredAutomationItem>()) {
    // The actions of one run share what the earlier ones find out about the mail.
    const runs = new Map(items.map(({ run }) => [JSON.stringify(run), run]))
    queue.set(
      pid,
      items.map(item => ({
        ...item,
        run: runs.get(JSON.stringify(item.run))!,
        notBefore: 0,
        isTaken: false,
      })),
    )
  }
}

/** A target may be renamed while its server is waited for, and so may the folder that a mail lies in. */
export function followRenamedFolders(idMap: ReadonlyMap<unknown, string>): void {
  const renamed = (_: string, value: unknown) => idMap.get(value) ?? value
  changeWaiting(item => {
    item.run.mailboxId = idMap.get(item.run.mailboxId) ?? item.run.mailboxId
    return JSON.parse(JSON.stringify(item.action), renamed)
  })
}

/** A tag that they add or take off may be merged into another one meanwhile. */
export function followMergedTag(tagId: number, heirId: number): void {
  const follow = <Entry extends Clause>(clause: Entry) => withHeirOfTag(clause, tagId, heirId)
  changeWaiting(({ action }) => {
    const { rule } = action
    return { ...follow(action), rule: rule && { ...rule, conditions: rule.conditions?.map(follow) } }
  })
}

/** With the conditions that are noted, or their rule would seem to have been rewritten for other mails. */
function changeWaiting(change: (item: DeferredAutomationItem) => ExecutableAction): void {
  for (const [pid, items] of queue) {
    const before = JSON.stringify(items)
    for (const item of items) item.action = change(item)
    if (JSON.stringify(items) !== before) keep(pid)
  }
}

function add(pid: number, items: DeferredAutomationItem[]): void {
  queue.set(pid, [...(queue.get(pid) ?? []), ...items])
}

function drop(pid: number, done: readonly DeferredAutomationItem[]): void {
  const left = (queue.get(pid) ?? []).filter(item => !done.includes(item))
  if (left.length > 0) queue.set(pid, left)
  else queue.delete(pid)
}

/** While they can't be written they wait in memory alone. */
function keep(pid: number): void {
  const all = queue.get(pid) ?? []
  const { accountId } = all[0] ?? { accountId: 0 }
  const begun = all.find(item => item.hasBegun)
  const others = all.filter(item => item !== begun)
  const items = begun ? leftAfterCrash(begun, others) : all
  guarded(NOT_NOTED, () => keepDeferredActions({ pid, accountId, items }))
}

function leftAfterCrash({ action, run }: DeferredAutomationItem, later: DeferredAutomationItem[]) {
  if (effectOf(action.type) !== 'copy') return later
  // Nobody will know whether it has landed.
  return later.map(item => (item.run === run ? { ...item, run: { ...run, mustStay: true } } : item))
}

/**
 * Runs what can run now, and queues what needs a server that a sync is using, or comes with or behind a copy or hand-over.
 * Returns whether none has failed so far.
 */
export async function runOrDeferActions(
  actions: readonly ExecutableAction[],
  run: RuleRun,
  accountId: number,
): Promise<boolean> {
  const pid = run.mailPid
  // The user does not wait behind what a rule that is off or gone has left.
  const earlier = run.isAskedFor ? waitingOf(pid) : []
  for (const item of earlier) if (typeof currentAction(item) !== 'object') item.notBefore = 0
  const mustWait = waitsForSync(actions, accountId) || waitingOf(pid).length > 0
  const slow = actions.findIndex(action => !canRepeat(action))
  const deferred = mustWait
    ? actions.filter(shouldDeferAction)
    : actions.slice(slow < 0 ? actions.length : slow)
  const immediate = actions.filter(action => !deferred.includes(action))

  const items = itemsOf([...immediate, ...deferred], run, accountId)
  add(pid, items)
  let isFine = true
  for (const action of immediate) {
    // Should the app end in it, the next start does the rest.
    keep(pid)
    const outcome = await executeAutomationAction(action, run)
    if (typeof outcome === 'string') {
      scheduleRetry(items[0]!, outcome === 'server away')
      break
    }
    isFine &&= outcome
    drop(pid, items.splice(0, 1))
  }
  for (const item of items) item.isTaken = false
  keep(pid)
  if (items.length === 0) return isFine
  console.log('[automation] deferred', items.length, 'action(s) for mailPid', pid)
  // The sync may have ended while the other actions ran.
  if (isRunnable(nextOf(pid)!)) void processDeferredAutomationQueue()
  return isFine
}

const itemsOf = (
  actions: readonly ExecutableAction[],
  run: RuleRun,
  accountId: number,
): DeferredAutomationItem[] =>
  actions.map(action => ({ action, run, accountId, attempts: 0, notBefore: 0, isTaken: true }))

/** For actions that may be repeated, done to many mails at once: should the app end in them, the next start does the rest. */
export async function notedMeanwhile<T>(
  mails: readonly ScopeMailRef[],
  actions: readonly ExecutableAction[],
  work: () => Promise<T>,
): Promise<T> {
  const runs = mails.map(({ pid, mailbox_id, mail_account_id }) => {
    const run = { mailPid: pid, mailboxId: mailbox_id, isAskedFor: true }
    return { pid, items: itemsOf(actions, run, mail_account_id) }
  })
  const keepPortion = db.transaction((portion: typeof runs) => {
    for (const { pid } of portion) keep(pid)
  })
  const keepAll = () => guarded(NOT_NOTED, () => writeInPortions(runs, keepPortion))
  for (const { pid, items } of runs) add(pid, items)
  await keepAll()
  try {
    return await work()
  } finally {
    // The closing app cuts its connections: what ends now may have done a part only.
    if (!isShuttingDown()) {
      for (const { pid, items } of runs) drop(pid, items)
      await keepAll()
    }
  }
}

const handsOver = ({ type }: RuleAction) => effectOf(type) === 'integration'
/** Scripts run here, and the calendar has a queue of its own for all but an invitation that could not be fetched. */
const needsNetwork = ({ action, awayMs }: DeferredAutomationItem) =>
  handsOver(action) &&
  action.type !== 'run_script' &&
  (action.type !== 'add_to_calendar' || awayMs !== undefined)

/** Whether an action needs a server that a sync is using. */
export function waitsForSync(actions: readonly RuleAction[], accountId: number): boolean {
  return actions.some(action => shouldDeferAction(action) && needsSyncingAccount(action, accountId))
}

/** An integration may have to fetch the mail's text or a file first. */
function shouldDeferAction({ type }: RuleAction): boolean {
  return ['move', 'copy', 'mark', 'integration'].includes(effectOf(type) ?? '')
}

function needsSyncingAccount(action: RuleAction, accountId: number): boolean {
  const target = targetsFolder(action) ? parseMailboxId(action.value) : null
  return isAccountBatchSyncing(accountId) || (target !== null && isAccountBatchSyncing(target.accountId))
}

/** What waits for the network runs after the sync that its return brings. */
function isRunnable(item: DeferredAutomationItem): boolean {
  const { action, accountId, notBefore } = item
  if (needsNetwork(item) && !networkMonitor.isOnline) return false
  return notBefore <= performance.now() && !needsSyncingAccount(action, accountId) && !isShuttingDown()
}

/** For a copy, which is not made again once the app has ended in it: a server may take long not to answer. */
async function isOutOfReach({ action, accountId }: DeferredAutomationItem): Promise<boolean> {
  const target = parseMailboxId(action.value)
  if (effectOf(action.type) !== 'copy' || !target) return false
  const { blocked } = await checkBatchSignIn([target.accountId], [accountId], { label: 'automation' })
  // Also while the user has to sign in again, which the account's own notice says.
  return isShuttingDown() || blocked.values().some(({ reason }) => reason !== 'missing')
}

/** False when the action has had its last attempt. A server that is away is waited for as long as that takes. */
function scheduleRetry(item: DeferredAutomationItem, isServerAway = false): boolean {
  const what = `[automation] ${item.action.type} for mailPid ${item.run.mailPid}`
  if (isServerAway) {
    console.warn(`${what} waits: its server is away`)
    // The other mails that go there need not ask it meanwhile.
    const waiting = [
      ...queue.keys().flatMap(pid =>
        waitingOf(pid)
          .slice(0, 1)
          .filter(first => roadOf(first) === roadOf(item)),
      ),
    ]
    for (const other of waiting) other.awayMs ??= SERVER_AWAY_DELAY_MS / 2
    runAgainIn(SERVER_AWAY_DELAY_MS, waiting)
    // Perhaps the mail itself breaks the line: the others then get their turn before it.
    item.awayMs = Math.min(2 * (item.awayMs ?? SERVER_AWAY_DELAY_MS / 2), LONGEST_DELAY_MS)
    runAgainIn(item.awayMs, [item])
    return true
  }
  if (++item.attempts >= MAX_ATTEMPTS) {
    console.error(`${what} given up after ${item.attempts} attempts: the database stayed locked`)
    reportActionGivenUp(item.action.type)
    return false
  }
  console.warn(`${what} failed on the locked database; queued to run again`)
  runAgainIn(DEFERRED_RETRY_DELAY_MS, [item])
  return true
}

function runAgainIn(delayMs: number, items: DeferredAutomationItem[]): void {
  for (const item of items) item.notBefore = Math.max(item.notBefore, performance.now() + delayMs)
  setTimeout(() => processDeferredAutomationQueue(), delayMs + RETRY_TIMER_MARGIN_MS).unref()
}

/** Runs all that can run, without waiting for what is handed over. Never rejects. */
export async function processDeferredAutomationQueue(accountId?: number): Promise<void> {
  void handOvers()
  await others(accountId)
}

/**
 * For what a server or service has kept waiting, when the user has changed what that may lie in. What its rule no longer
 * has is dropped in its own time.
 */
export function retryDeferredActions(): void {
  for (const item of [...queue.values()].flat()) if (currentAction(item)) item.notBefore = 0
  void processDeferredAutomationQueue()
}

/** A service may take minutes for each mail, which those for another one do not wait for. */
const laneOf = (item: DeferredAutomationItem): string | number =>
  handsOver(item.action) ? `${item.accountId} ${roadOf(item)}` : item.accountId

const passes = (areHandOvers: boolean) =>
  onePassPerServer<string | number>(
    () => {
      const next = [...queue.keys()].flatMap(pid => nextOf(pid) ?? [])
      return next.filter(({ action }) => handsOver(action) === areHandOvers).map(laneOf)
    },
    lane => guarded('[automation] Failed to process deferred queue:', () => drain(lane)),
  )
const handOvers = passes(true)
const others = passes(false)

const isMove = ({ action }: DeferredAutomationItem) => effectOf(action.type) === 'move'

/** What changes the mail in its place does not wait with a move whose server is away. */
function nextOf(pid: number): DeferredAutomationItem | undefined {
  const items = waitingOf(pid)
  const [first] = items
  const change = first?.awayMs !== undefined && isMove(first) && items.find(item => !isMove(item))
  return change && canRepeat(change.action) ? change : first
}

const roadOf = ({ action, accountId }: DeferredAutomationItem) =>
  handsOver(action)
    ? JSON.stringify([action.type, action.value])
    : `${accountId} ${parseMailboxId(action.value)?.accountId}`

function setOffSince(pid: number, offSince: number | undefined): void {
  for (const item of queue.get(pid)!) item.offSince = offSince
}

const isOffForGood = ({ offSince = Date.now() }: DeferredAutomationItem) =>
  wallAgeMs(offSince) >= LONGEST_OFF_MS

/** While its rule is off, it holds up no other. */
const waitsForRule = (item: DeferredAutomationItem, waiting: readonly DeferredAutomationItem[]) =>
  !isOffForGood(item) && waiting.every(({ action }) => action.rule?.id === item.action.rule?.id)

/** What an earlier run does to the mail must not look to the next as if the user had done it. */
function followRun(next: RuleRun, before: RuleRun, after: RuleRun): void {
  for (const fact of ['mailPid', 'mailboxId', 'note'] as const)
    if (next[fact] === before[fact]) Object.assign(next, { [fact]: after[fact] })
}

/** Returns whether the action has succeeded, unless it has to be tried again. */
async function actOrWait(pid: number, item: DeferredAutomationItem): Promise<boolean | 'waits'> {
  const before = { ...item.run }
  item.hasBegun = !canRepeat(item.action)
  if (item.hasBegun) keep(pid)
  const [, ...later] = waitingOf(pid).map(({ action }) => action)
  const isLastTry = isOffForGood(item)
  const waitsOn = item.awayMs !== undefined && !isLastTry
  const outcome = await finishBeforeExit(
    executeAutomationAction(item.action, item.run, { aggregatesBroadcast: true, later, waitsOn, isLastTry }),
  )
  for (const { run } of queue.get(pid)!) followRun(run, before, item.run)
  const isHeldUp = outcome === 'switched off' || (outcome === 'server away' && handsOver(item.action))
  setOffSince(pid, isHeldUp ? (item.offSince ?? Date.now()) : undefined)
  if (typeof outcome === 'boolean') return outcome
  if (!scheduleRetry(item, outcome !== 'locked')) return false
  // The action has not begun after all, and is still to do after a crash.
  item.hasBegun = false
  keep(pid)
  return 'waits'
}

async function drain(lane: string | number): Promise<void> {
  const counts = { processed: 0, failed: 0 }
  let tagsChanged = false
  const isOfThisPass = (item: DeferredAutomationItem) => laneOf(item) === lane
  const goOn = async (pid: number, done: DeferredAutomationItem) => {
    drop(pid, [done])
    keep(pid)
    const next = nextOf(pid)
    if (next && !isOfThisPass(next)) void processDeferredAutomationQueue()
    await yieldToEventLoop()
  }
  for (const pid of queue.keys()) {
    for (let item = nextOf(pid); item && isOfThisPass(item) && isRunnable(item); item = nextOf(pid)) {
      const action = currentAction(item)
      if (action === 'switched off' && waitsForRule(item, waitingOf(pid))) {
        setOffSince(pid, item.offSince ?? Date.now())
        keep(pid)
        runAgainIn(LONGEST_DELAY_MS, [item])
        break
      }
      if (!action || action === 'switched off') {
        console.log(`[automation] ${item.action.type} dropped for pid ${pid}: its rule no longer has it`)
        await goOn(pid, item)
        continue
      }
      item.action = action
      // The user may have put another one in its place.
      if (!isOfThisPass(item)) void processDeferredAutomationQueue()
      if (!isOfThisPass(item) || !isRunnable(item)) break
      if (await isOutOfReach(item)) {
        scheduleRetry(item, true)
        break
      }
      const outcome = await actOrWait(pid, item)
      tagsChanged ||= item.run.tagsChanged === true
      if (outcome === 'waits') continue
      counts[outcome ? 'processed' : 'failed']++
      await goOn(pid, item)
    }
  }
  if (counts.processed + counts.failed === 0) return
  console.log(
    '[automation] deferred queue complete:',
    counts.processed,
    'processed,',
    counts.failed,
    'failed',
  )
  broadcast('refresh-all-mail-data-from-db')
  if (tagsChanged) broadcast('mail-tags-updated')
}
