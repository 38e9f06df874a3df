import { setImmediate as nextTurn } from 'node:timers/promises'
import { chunkArray } from './mails/sequenceSets.ts'

/**
 * Runs work that blocks the process over a long list in portions, with the windows' turn in between. The first
 * portion is done before the promise is returned. What throws ends it; the portions before stay done.
 */
export async function inPortions<Item, Result>(
  items: readonly Item[],
  size: number,
  work: (portion: Item[]) => Result,
): Promise<Result[]> {
  const results: Result[] = []
  for (const portion of chunkArray([...items], size)) {
    if (results.length > 0) await nextTurn()
    results.push(work(portion))
  }
  return results
}
