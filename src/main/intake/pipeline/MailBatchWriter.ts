import { holdUnfinishedArrivals } from '#main/arrivals/waitingArrivals.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { createTimeBasedYielder } from '#main/foundation/timeBasedYielder.ts'
import { applyDerivedMailColumns } from '#main/localCopy/mails/MailWriteDAO.ts'
import { findHeaderBodySeparator } from '#main/mime/raw/MimeRaw.ts'
import type { EnvelopedMessage } from '../mailColumns.ts'
import { activeProfiler } from '../SyncProfiler.ts'
import { attachmentsOfNewMail, type QueuedMail, type WrittenMail, writeBatchRows } from './batchWrite.ts'
import type { FetchedFrom } from './newerHere.ts'
import { runPostWriteWorkSingle } from './postWriteWork.ts'
import type { PreparedMailItem } from './prepareMailWrite.ts'
import { tellWhyUnstored } from './unstoredMail.ts'

// The queue between the many prepare steps of a folder pass and its one consumer. A producer waits while the
// queue is full, so memory stays bounded while fetching and writing overlap.

const DEFAULT_LIMITS = {
  maxQueueItems: 1000,
  /** In `approxBytes`. */
  maxQueueBytes: 64 * 1024 * 1024,
  /** Mails with a body in one batch. */
  batchSizeFull: 100,
  /** All mails of one batch. */
  batchSizeMetadata: 400,
  /** How long mails wait that do not fill a batch. */
  maxFlushIntervalMs: 1000,
}

export interface MailBatchWriterOptions extends FetchedFrom, Partial<typeof DEFAULT_LIMITS> {
  /** Asked before every batch. */
  shouldAbort?: () => boolean
  /** With the number of mails that have their rows now. */
  onBatchWritten?: (written: number) => void
}

/** One for each folder pass; the caller closes it on every path. */
export function createMailBatchWriter(options: MailBatchWriterOptions): MailBatchWriter {
  return new MailBatchWriter(options)
}

/** Rules still read the header. It is copied, as a view would keep the whole source in memory. */
function withoutContent({ source, bodyParts: _dropped, ...message }: EnvelopedMessage): EnvelopedMessage {
  if (!source) return message
  return { ...message, headers: Buffer.from(source.subarray(0, findHeaderBodySeparator(source)?.bodyStart)) }
}

export class MailBatchWriter {
  readonly #options: MailBatchWriterOptions & typeof DEFAULT_LIMITS
  #queue: QueuedMail[] = []
  #queuedBytes = 0
  #queuedBodies = 0
  #closed = false
  #aborted = false
  /** Everything queued is written, also in batches that are not full. */
  #forced = false
  #drain: Promise<void> | null = null
  #timer: NodeJS.Timeout | undefined
  #waitingProducers: (() => void)[] = []

  constructor(options: MailBatchWriterOptions) {
    this.#options = { ...DEFAULT_LIMITS, fetchedSince: performance.now(), ...options }
  }

  get queueLength(): number {
    return this.#queue.length
  }

  /** Waits while the queue is full. Throws after `close`, and drops the mail after `abort`. */
  async push(item: PreparedMailItem): Promise<void> {
    if (this.#closed) throw new Error('MailBatchWriter is closed')
    const { maxQueueItems, maxQueueBytes } = this.#options
    const kept = { ...item, message: withoutContent(item.message) }
    const queued = {
      ...kept,
      // Mail by mail: for a whole batch at once the search texts would hold up the main thread.
      row: applyDerivedMailColumns(item.row),
      attachments: attachmentsOfNewMail(kept, this.#options),
    }
    while (!this.#aborted && (this.#queue.length >= maxQueueItems || this.#queuedBytes >= maxQueueBytes)) {
      const since = performance.now()
      const released = new Promise<void>(resolve => this.#waitingProducers.push(resolve))
      // A few large mails fill the queue without filling a batch.
      this.#startDrain(!this.#isBatchReady())
      await released
      activeProfiler().record('pipeline:producer-blocked', performance.now() - since)
    }
    if (this.#aborted) return
    this.#queue.push(queued)
    this.#count(queued, 1)
    this.#startDrain()
  }

  /** Returns when all that was queued is written and followed up, or the writer was aborted. */
  async flush(): Promise<void> {
    while (this.#queue.length > 0 || this.#drain) {
      this.#startDrain(true)
      await this.#drain
    }
  }

  async close(): Promise<void> {
    this.#closed = true
    await this.flush()
    this.#stopTimer()
  }

  /** Drops what is queued. A batch that is being written keeps its rows and is followed up no further. */
  abort(): void {
    this.#aborted = true
    this.#queue = []
    this.#queuedBytes = 0
    this.#queuedBodies = 0
    this.#stopTimer()
    this.#releaseProducers()
  }

  #count(item: PreparedMailItem, sign: 1 | -1): void {
    this.#queuedBytes += sign * item.approxBytes
    if (!item.metadataOnly) this.#queuedBodies += sign
  }

  #isBatchReady(): boolean {
    return (
      this.#queue.length >= this.#options.batchSizeMetadata ||
      this.#queuedBodies >= this.#options.batchSizeFull
    )
  }

  #startDrain(force = false): void {
    if (this.#queue.length === 0) return
    this.#forced ||= force
    if (this.#drain) return
    if (!this.#forced && !this.#isBatchReady()) {
      this.#timer ??= setTimeout(() => this.#startDrain(true), this.#options.maxFlushIntervalMs)
      return
    }
    this.#stopTimer()
    this.#drain = this.#drainQueue().finally(() => {
      this.#drain = null
      this.#startDrain()
    })
  }

  async #drainQueue(): Promise<void> {
    while (this.#queue.length > 0 && (this.#forced || this.#isBatchReady())) {
      if (this.#options.shouldAbort?.()) return this.abort()
      const batch = this.#takeBatch()
      if (this.#queue.length === 0) this.#forced = false
      this.#releaseProducers()
      try {
        await this.#writeBatch(batch)
      } catch (error) {
        tellWhyUnstored(error)
        console.error(
          `[MailBatchWriter] unexpected batch failure in ${maskName(this.#options.mailboxId)}:`,
          error,
        )
      }
    }
  }

  #takeBatch(): QueuedMail[] {
    const { batchSizeFull, batchSizeMetadata } = this.#options
    let bodies = 0
    const end = this.#queue.findIndex(
      (item, index) => index >= batchSizeMetadata || (!item.metadataOnly && ++bodies > batchSizeFull),
    )
    const batch = this.#queue.splice(0, end < 0 ? this.#queue.length : end)
    for (const item of batch) this.#count(item, -1)
    return batch
  }

  async #writeBatch(batch: QueuedMail[]): Promise<void> {
    const startedAt = performance.now()
    const written = await writeBatchRows(batch, this.#options, () => this.#aborted)
    activeProfiler().record('pipeline:write-batch', performance.now() - startedAt, {
      size: batch.length,
      written: written.length,
    })
    guarded('[MailBatchWriter] onBatchWritten failed:', () => this.#options.onBatchWritten?.(written.length))
    await this.#followUp(written)
  }

  async #followUp(written: WrittenMail[]): Promise<void> {
    const { mailAccount, mailbox, mailboxId } = this.#options
    const context = { mailAccount, mailbox, mailboxId, maybeYield: createTimeBasedYielder() }
    for (const [index, { item, result }] of written.entries()) {
      if (this.#aborted) return holdUnfinishedArrivals(written.slice(index).map(mail => mail.result.pid))
      await guarded(`[MailBatchWriter] post-write work failed for pid=${result.pid} in ${mailboxId}:`, () =>
        runPostWriteWorkSingle(result, item, context),
      )
    }
  }

  #releaseProducers(): void {
    for (const release of this.#waitingProducers.splice(0)) release()
  }

  #stopTimer(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
