import { setImmediate as nextTurn } from 'node:timers/promises'
import { inPortions } from '#main/foundation/inPortions.ts'
import { holdWorkerWrites } from './dbWorkerPool.ts'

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
