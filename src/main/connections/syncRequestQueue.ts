import { wallAgeMs } from '#main/foundation/wallClock.ts'
import type { CycleOutcome, SyncAsk } from '#main/sync/cycle/syncOptions.ts'
import { ACCOUNT_SYNC_DEADLINE_MS } from './AccountSyncWatchdog.ts'

/** How long requests are gathered before their cycle starts. */
const SETTLE_MS = 1_500
const BUSY_RETRY_MS = 5_000
/** On top of the run's deadline, before those who wait for a running sync are turned away. */
const BUSY_WAIT_MARGIN_MS = 300_000

export interface SyncRequestOptions {
  /** Work that the sync must not precede; it may fail. */
  after?: Promise<unknown>
  folders?: readonly string[]
  isQuiet?: boolean
  settleMs?: number
}

interface SyncRequestDeps {
  syncAccount(ask: SyncAsk, evenOffline: boolean): Promise<CycleOutcome>
  syncBusy(): boolean
  /** The waiting requests were served or turned away. */
  settled(): void
}

/** The requests that one cycle serves. */
interface Batch {
  ask: SyncAsk
  answers: ((synced: boolean) => void)[]
}

/** Gathers the requests of a moment for one account into one cycle, which starts as soon as no other runs. */
export class SyncRequestQueue {
  readonly #deps: SyncRequestDeps
  readonly #barriers = new Set<Promise<unknown>>()
  #waiting: Batch | null = null
  #planned: { timer: Disposable; dueAt: number } | null = null
  #busySince = 0

  constructor(deps: SyncRequestDeps) {
    this.#deps = deps
  }

  request({ after, folders, isQuiet, settleMs = SETTLE_MS }: SyncRequestOptions = {}): void {
    if (after) {
      const barrier: Promise<unknown> = Promise.allSettled([after]).then(() => this.#barriers.delete(barrier))
      this.#barriers.add(barrier)
    }
    this.#add({ ask: { folders, isQuiet }, answers: [] })
    this.#plan(settleMs)
  }

  /** True when the account synced. */
  whenFree(ask: SyncAsk = {}, { immediate = false } = {}): Promise<boolean> {
    return new Promise(answer => {
      this.#add({ ask, answers: [answer] })
      this.#plan(immediate ? 0 : SETTLE_MS)
    })
  }

  noteCycleEnded(): void {
    this.#busySince = 0
    if (this.#waiting) this.#plan(0)
  }

  #add({ ask, answers }: Batch): void {
    const waiting = this.#waiting
    this.#waiting = {
      ask: mergeAsks(waiting?.ask, ask),
      answers: [...(waiting?.answers ?? []), ...answers],
    }
  }

  /** The earliest moment that any request asked for wins. */
  #plan(delayMs: number): void {
    const dueAt = performance.now() + delayMs
    if (this.#planned && this.#planned.dueAt <= dueAt) return
    this.#planned?.timer[Symbol.dispose]()
    const start = () => {
      this.#planned = null
      void this.#start()
    }
    // Even a timer of no length sleeps for a millisecond.
    const timer = delayMs > 0 ? setTimeout(start, delayMs) : setImmediate(start)
    // Only somebody who waits for an answer keeps the process alive.
    if (delayMs > 0 && !this.#waiting?.answers.length) timer.unref()
    this.#planned = { timer, dueAt }
  }

  async #start(): Promise<void> {
    const batch = this.#waiting
    if (!batch) return
    const isBusy = this.#deps.syncBusy()
    if (isBusy) {
      this.#busySince ||= Date.now()
      if (wallAgeMs(this.#busySince) < ACCOUNT_SYNC_DEADLINE_MS + BUSY_WAIT_MARGIN_MS) {
        return this.#plan(BUSY_RETRY_MS)
      }
      console.warn('[account-sync] a sync has been running for minutes, the request waits for the next one')
    }
    this.#waiting = null
    this.#busySince = 0
    if (isBusy) return this.#answer(batch, 'busy')

    await Promise.all(this.#barriers)
    const outcome = await this.#run(batch)
    if (outcome !== 'busy' && outcome !== 'unfinished') return this.#answer(batch, outcome)
    this.#add(batch)
    this.#plan(outcome === 'busy' ? BUSY_RETRY_MS : SETTLE_MS)
  }

  async #run({ ask, answers }: Batch): Promise<CycleOutcome> {
    try {
      return await this.#deps.syncAccount(ask, answers.length > 0)
    } catch (error) {
      console.error('[account-sync] the requested sync failed:', error)
      return 'failed'
    }
  }

  #answer({ answers }: Batch, outcome: CycleOutcome): void {
    for (const answer of answers) answer(outcome === 'synced')
    this.#deps.settled()
  }
}

function mergeAsks(earlier: SyncAsk | undefined, later: SyncAsk): SyncAsk {
  const asks = earlier ? [earlier, later] : [later]
  const isWhole = asks.some(({ folders }) => !folders?.length)
  return {
    forceFreshList: asks.some(ask => ask.forceFreshList),
    userRequested: asks.some(ask => ask.userRequested),
    isQuiet: asks.every(({ folders, isQuiet }) => isQuiet || folders?.length),
    folders: isWhole ? undefined : [...new Set(asks.flatMap(ask => ask.folders ?? []))],
  }
}
