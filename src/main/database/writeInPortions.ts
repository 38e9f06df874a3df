import { setImmediate as nextTurn } from 'node:timers/promises'
import { inPortions } from '#main/foundation/inPortions.ts'
import { giveLogTime, holdWorkerWrites } from './dbWorkerPool.ts'

/** Then the workers get their turn: the user waits for the portions, but also for other writes. */
const HELD_MS = 150

/** `inPortions` for work that writes on the main thread: each portion finds the database free. */
export async function writeInPortions<Item, Result>(
  items: readonly Item[],
  write: (portion: Item[]) => Result,
): Promise<Result[]> {
  if (items.length === 0) return []
  let release = await holdWorkerWrites()
  let heldSince = performance.now()
  const pause = async () => {
    await nextTurn()
    if (performance.now() - heldSince < HELD_MS) return
    release()
    release = await holdWorkerWrites()
    heldSince = performance.now()
  }
  try {
    return await inPortions(items, write, pause)
  } finally {
    release()
  }
}

/** What a click that writes may find before it. */
const WORKER_PORTION_MS = 30
/** Smaller ones take longer in all: each deletion of mails writes the search index anew. */
const LEAST_WORKER_PORTION = 50

/**
 * The same for what the write lane is given: whoever else writes waits for one portion at most. False when `mayGoOn`
 * ended it before the last one.
 */
export async function writeInBackground<Item>(
  items: readonly Item[],
  write: (portion: Item[]) => Promise<unknown>,
  mayGoOn: () => boolean = () => true,
): Promise<boolean> {
  let size = LEAST_WORKER_PORTION
  for (let at = 0; at < items.length; ) {
    if (!mayGoOn()) return false
    const portion = items.slice(at, at + size)
    const began = performance.now()
    await write(portion)
    const ended = performance.now()
    await giveLogTime()
    at += portion.length
    // One that waited for others must not make the next ones tiny.
    const fitting = (portion.length * WORKER_PORTION_MS) / (ended - began)
    size = Math.ceil(Math.max(LEAST_WORKER_PORTION, Math.min(Math.max(fitting, size / 2), size * 2)))
  }
  return true
}
