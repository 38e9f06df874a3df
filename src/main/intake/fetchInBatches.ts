import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import type { FetchMessageObject, FetchQueryObject, ImapFlow } from 'imapflow'
import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import { codeOf } from '#main/foundation/failures.ts'
import { buildSequenceString, chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { createTimeBasedYielder } from '#main/foundation/timeBasedYielder.ts'
import { activeProfiler } from './SyncProfiler.ts'

export const DEFAULT_FETCH_BATCH_SIZE = 100
export const GMAIL_FETCH_BATCH_SIZE = 50

const DEFAULT_CHUNK_TIMEOUT_MS = 90_000
const GMAIL_CHUNK_TIMEOUT_MS = 180_000
/** What has to come within that time for a patient fetch to go on waiting. */
const LEAST_PROGRESS_BYTES = 64 * 1024
const GMAIL_BATCH_DELAY_MS = 1_000
const USABILITY_PROBE_MESSAGES = 50

export type FetchHandler = (message: FetchMessageObject) => unknown

interface ChunkedFetchOptions {
  /** UIDs in one FETCH. */
  batchSize: number
  /** The newest mails come first otherwise. */
  oldestFirst?: boolean
  /** Runs after every chunk, skipped ones too, and ends the fetch by throwing. */
  afterChunk?: () => unknown
  /** A longer time-out for each chunk, and a pause between two. */
  isGmail?: boolean
  /** The time-out only counts while nothing comes: a large mail takes minutes on a slow line. */
  isPatient?: boolean
  /** Handlers that run at once. */
  parallelBatchSize?: number
  /** Throws the first failure of a chunk after the others have run. */
  rethrowErrors?: boolean
}

/** Ascending, each once, and only whole numbers above 0. */
export function cleanUids(uids: Iterable<unknown>): number[] {
  // One walk, and no more for a list that is in order, as the long ones of a large folder are.
  const valid: number[] = []
  let isAscending = true
  for (const value of uids) {
    const uid = Number(value)
    if (!Number.isSafeInteger(uid) || uid <= 0) continue
    if (uid <= (valid.at(-1) ?? 0)) isAscending = false
    valid.push(uid)
  }
  return isAscending ? valid : [...new Set(valid)].sort((a, b) => a - b)
}

/** Where it is false, a FETCH with CHANGEDSINCE would read the flags of every message. */
export function isCondstoreActive(client: ImapFlow): boolean {
  return client.enabled.has('CONDSTORE') && !(client.mailbox ? client.mailbox.noModseq : false)
}

/**
 * Fetches from the selected folder in chunks and hands each message to `handler`, whose failures
 * are logged. A chunk that the server refuses is logged too; a time-out or a lost connection skips
 * the remaining ones.
 */
export async function fetchMessagesInBatches(
  client: ImapFlow,
  uids: Iterable<number>,
  items: FetchQueryObject,
  handler: FetchHandler,
  options: ChunkedFetchOptions,
): Promise<void> {
  const wanted = cleanUids(uids)
  const chunks = chunkArray(options.oldestFirst ? wanted : wanted.reverse(), options.batchSize)
  const errors: unknown[] = []
  let stopped = false

  for (const [index, chunk] of chunks.entries()) {
    if (stopped) {
      console.warn(`[fetchMessagesInBatches] Skipping chunk of ${chunk.length} UIDs due to previous timeout`)
    } else if (!client.usable) {
      console.warn(`[fetchMessagesInBatches] Client not usable, skipping chunk of ${chunk.length} UIDs`)
      errors.push(new Error('IMAP client not usable'))
      stopped = true
    } else {
      try {
        await fetchChunkInTime(client, chunk, items, handler, options)
      } catch (error) {
        errors.push(error)
        stopped = logChunkFailure(error, chunk.length) === 'stop'
      }
      await nextTurn()
    }
    await options.afterChunk?.()
    if (options.isGmail && !stopped && index < chunks.length - 1) await sleep(GMAIL_BATCH_DELAY_MS)
  }
  if (options.rethrowErrors && errors.length > 0) throw errors[0]
}

function logChunkFailure(error: unknown, uidCount: number): 'stop' | 'go on' {
  const message = textOf(fieldsOf(error).message)
  const kind = /timeout/i.test(message)
    ? 'Timeout'
    : /not usable|unusable|connection/i.test(message) && 'Connection error'
  if (!kind) {
    console.error('fetchMessagesInBatches fetch error:', message)
    return 'go on'
  }
  console.warn(
    `[fetchMessagesInBatches] ${kind} for ${uidCount} UIDs, skipping batch and remaining chunks:`,
    message,
  )
  return 'stop'
}

async function fetchChunkInTime(
  client: ImapFlow,
  uids: number[],
  items: FetchQueryObject,
  handler: FetchHandler,
  options: ChunkedFetchOptions,
): Promise<void> {
  const limitMs = options.isGmail ? GMAIL_CHUNK_TIMEOUT_MS : DEFAULT_CHUNK_TIMEOUT_MS
  const late = Promise.withResolvers<never>()
  let abandoned = false
  let received = client.stats().received
  const giveUp = () => {
    const before = received
    received = client.stats().received
    if (options.isPatient && received - before >= LEAST_PROGRESS_BYTES) {
      timer = setTimeout(giveUp, limitMs)
      return
    }
    abandoned = true
    late.reject(new Error(`Chunk fetch timeout after ${limitMs}ms for ${uids.length} UIDs`))
  }
  let timer = setTimeout(giveUp, limitMs)
  // What still comes of an abandoned chunk is read and dropped: the caller has gone on.
  const handle: FetchHandler = message => (abandoned ? undefined : handler(message))
  try {
    await Promise.race([fetchChunk(client, uids, items, handle, options), late.promise])
  } finally {
    clearTimeout(timer)
  }
}

async function fetchChunk(
  client: ImapFlow,
  uids: number[],
  items: FetchQueryObject,
  handler: FetchHandler,
  { parallelBatchSize = 2 }: ChunkedFetchOptions,
): Promise<void> {
  const asked = new Set(uids)
  const running: Promise<void>[] = []
  const startedAt = performance.now()
  const maybeYield = createTimeBasedYielder()
  let handlerMs = 0
  let count = 0
  const settle = async () => {
    const since = performance.now()
    await Promise.all(running.splice(0))
    handlerMs += performance.now() - since
  }

  try {
    for await (const message of client.fetch(buildSequenceString(uids), items, { uid: true })) {
      // Servers mix reports about other messages into the answer.
      if (!asked.has(message.uid)) continue
      if (++count % USABILITY_PROBE_MESSAGES === 1 && count > 1 && !client.usable) {
        throw new Error('IMAP client became unusable during fetch')
      }
      running.push(runHandler(handler, message))
      if (running.length >= parallelBatchSize) await settle()
      await maybeYield()
    }
  } finally {
    await settle()
  }
  if (count === 0) return
  activeProfiler().record('imap:fetch-io', performance.now() - startedAt - handlerMs, { messageCount: count })
  activeProfiler().record('imap:handler-time', handlerMs, { messageCount: count })
}

async function runHandler(handler: FetchHandler, message: FetchMessageObject): Promise<void> {
  try {
    await handler(message)
  } catch (error) {
    if (codeOf(error).includes('UNIQUE')) return
    console.error('fetchMessagesInBatches parallel handler error:', error)
  }
}
