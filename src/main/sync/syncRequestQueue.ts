/*
 * Collects sync requests into one pending batch and hands that batch to a single cycle. Each
 * request is merged into the batch and plans a timer; when it fires, the batch is taken out,
 * pending barriers are awaited and the cycle runs. A busy sync postpones the start by polling, and
 * noteCycleEnded cuts that wait short. Waiters get a boolean once their batch is done, then
 * listeners receive the account ids concerned.
 */
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { ACCOUNT_SYNC_DEADLINE_MS } from './cycle/AccountSyncWatchdog.ts'
import type { CycleOutcome, SyncAsk, SyncOptions } from './cycle/syncOptions.ts'

/** How long requests are gathered before their cycle starts. */
const SETTLE_MS = 1_500
const BUSY_RETRY_MS = 5_000
/** On top of an account's deadline, before those who wait for a running sync are turned away. */
const BUSY_WAIT_MARGIN_MS = 300_000

export type SyncTarget = 'all' | readonly number[]

export interface SyncRequestOptions {
  /** Work that the sync must not precede; it may fail. */
  after?: Promise<unknown>
  /**
   * Left out or empty means the whole account.
   */
  folders?: readonly string[]
  settleMs?: number
}

interface AccountSyncSoonDeps {
  /** Without ids, for every account. */
  syncAccounts(accountIds: number[] | null, options: SyncOptions, evenOffline: boolean): Promise<CycleOutcome>
  syncBusy(): boolean
}

/** The requests that one cycle serves. */
interface Batch {
  all?: SyncAsk
  accounts: Map<number, SyncAsk>
  /**
   * Each waiter keeps its own target, since the merged batch may cover more accounts than it asked
   * for.
   */
  waiters: { target: SyncTarget; answer: (synced: boolean) => void }[]
}

/** Gathers the requests of a moment into one cycle, which starts as soon as no other runs. */
export class SyncRequestQueue {
  readonly #deps: AccountSyncSoonDeps
  readonly #barriers = new Set<Promise<unknown>>()
  readonly #settledListeners = new Set<(accountIds: number[]) => void>()
  #waiting = emptyBatch()
  #planned: { timer: Disposable; dueAt: number } | null = null
  #busySince = 0

  constructor(deps: AccountSyncSoonDeps) {
    this.#deps = deps
  }

  request(accountId: number, { after, folders, settleMs = SETTLE_MS }: SyncRequestOptions = {}): void {
    // Written as a negation so that NaN is turned away along with zero and negative ids.
    if (!(accountId > 0)) return
    if (after) {
      // allSettled never rejects, so failed work releases the sync just as finished work does. The
      // barrier removes itself from the set once it is done.
      const barrier: Promise<unknown> = Promise.allSettled([after]).then(() => this.#barriers.delete(barrier))
      this.#barriers.add(barrier)
    }
    this.#add({ accounts: new Map([[accountId, { folders }]]), waiters: [] })
    this.#plan(settleMs)
  }

  /**
   * Resolves to true only if the target was synced; it doesn't reject when the cycle throws. A
   * list without a single valid id resolves to false at once and plans nothing.
   */
  whenFree(target: SyncTarget, ask: SyncAsk = {}, { immediate = false } = {}): Promise<boolean> {
    const accountIds = target === 'all' ? [] : target.filter(id => Number.isSafeInteger(id) && id > 0)
    if (target !== 'all' && accountIds.length === 0) return Promise.resolve(false)
    return new Promise(answer => {
      this.#add({
        all: target === 'all' ? ask : undefined,
        accounts: new Map(accountIds.map(id => [id, ask])),
        waiters: [{ target: target === 'all' ? target : accountIds, answer }],
      })
      this.#plan(immediate ? 0 : SETTLE_MS)
    })
  }

  noteCycleEnded(): void {
    this.#busySince = 0
    // Replaces a retry that may be up to five seconds away.
    if (!isEmpty(this.#waiting)) this.#plan(0)
  }

  onSettled(listener: (accountIds: number[]) => void): () => void {
    this.#settledListeners.add(listener)
    return () => this.#settledListeners.delete(listener)
  }

  #add({ all, accounts, waiters }: Batch): void {
    const waiting = this.#waiting
    if (all) waiting.all = mergeAsks(waiting.all, all)
    for (const [id, ask] of accounts) waiting.accounts.set(id, mergeAsks(waiting.accounts.get(id), ask))
    waiting.waiters.push(...waiters)
  }

  /** The earliest moment that any request asked for wins. */
  #plan(delayMs: number): void {
    const dueAt = performance.now() + delayMs
    // With a start due at 1500 ms, a request at 1000 ms would be due at 2500 and leaves the timer
    // alone, so a steady stream of requests can't keep pushing the cycle back.
    if (this.#planned && this.#planned.dueAt <= dueAt) return
    this.#planned?.timer[Symbol.dispose]()
    const start = () => {
      this.#planned = null
      void this.#start()
    }
    // Even a timer of no length sleeps for a millisecond.
    const timer = delayMs > 0 ? setTimeout(start, delayMs) : setImmediate(start)
    // Only somebody who waits for an answer keeps the process alive.
    if (delayMs > 0 && this.#waiting.waiters.length === 0) timer.unref()
    this.#planned = { timer, dueAt }
  }

  async #start(): Promise<void> {
    if (isEmpty(this.#waiting)) return
    const isBusy = this.#deps.syncBusy()
    if (isBusy) {
      // Keeps the first moment a sync was found in the way; later retries measure from it.
      this.#busySince ||= Date.now()
      if (wallAgeMs(this.#busySince) < ACCOUNT_SYNC_DEADLINE_MS + BUSY_WAIT_MARGIN_MS) {
        return this.#plan(BUSY_RETRY_MS)
      }
      console.warn(
        '[account-sync] a sync has been running for minutes, the requested accounts wait for the next one',
      )
    }
    const batch = this.#waiting
    // Swapped before the first await, so requests that arrive during the cycle gather in a new
    // batch.
    this.#waiting = emptyBatch()
    this.#busySince = 0
    if (isBusy) return this.#answer(batch, { status: 'busy' })

    // Waits for every barrier still pending, including those of accounts outside this batch.
    await Promise.all(this.#barriers)
    const outcome = await this.#run(batch)
    if (outcome.status !== 'busy') return this.#answer(batch, outcome)
    // Another sync got in first. The batch joins whatever has gathered since, and its waiters stay
    // unanswered until a later attempt.
    this.#add(batch)
    this.#plan(BUSY_RETRY_MS)
  }

  async #run({ all, accounts, waiters }: Batch): Promise<CycleOutcome> {
    // A cycle over all accounts syncs each of them whole.
    const asks = new Map([...accounts].map(([id, ask]) => [id, all ? { ...ask, folders: undefined } : ask]))
    const accountIds = all ? null : [...accounts.keys()]
    try {
      // Null ids stand for all accounts. The last argument lets a cycle run even offline if
      // somebody waits for its answer.
      return await this.#deps.syncAccounts(accountIds, { ...all, accounts: asks }, waiters.length > 0)
    } catch (error) {
      console.error('[account-sync] the requested sync failed:', error)
      return { status: 'ran', ok: false, accounts: new Map() }
    }
  }

  #answer(batch: Batch, outcome: CycleOutcome): void {
    const ran = outcome.status === 'ran' ? outcome : null
    for (const { target, answer } of batch.waiters) {
      // An account that the outcome doesn't mention counts as not synced, and one such id makes
      // the whole answer false.
      answer(ran !== null && (target === 'all' ? ran.ok : target.every(id => ran.accounts.get(id))))
    }
    // Named accounts are reported even if their sync failed; a cycle over all accounts adds those
    // it covered. The set drops duplicates.
    const settled = [...new Set([...batch.accounts.keys(), ...(batch.all && ran ? ran.accounts.keys() : [])])]
    if (settled.length === 0) return
    // Iterates over a copy, so a listener may unsubscribe while it is being called.
    for (const listener of [...this.#settledListeners]) {
      try {
        listener(settled)
      } catch (error) {
        console.error('[account-sync] settled listener failed:', error)
      }
    }
  }
}

function emptyBatch(): Batch {
  return { accounts: new Map(), waiters: [] }
}

/**
 * Waiters needn't be checked, because each is added together with an ask.
 */
function isEmpty({ all, accounts }: Batch): boolean {
  return !all && accounts.size === 0
}

/**
 * The wider wish wins: ['A'] and ['B'] give both folders, but ['A'] and an ask without folders
 * give the whole account. A flag set in either ask stays set.
 */
function mergeAsks(earlier: SyncAsk | undefined, later: SyncAsk): SyncAsk {
  const asks = earlier ? [earlier, later] : [later]
  const isWhole = asks.some(({ folders }) => !folders?.length)
  return {
    forceFreshList: asks.some(ask => ask.forceFreshList),
    userRequested: asks.some(ask => ask.userRequested),
    folders: isWhole ? undefined : [...new Set(asks.flatMap(ask => ask.folders ?? []))],
  }
}
