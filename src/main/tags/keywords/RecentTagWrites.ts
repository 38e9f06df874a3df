import { deadlinePassed } from '#main/foundation/wallClock.ts'
import type { Assignment } from '../tagAssignments.ts'

/**
 * A tag change is written here first and on the server a moment later. Flags fetched in between would take back a
 * tag just set, or bring back one just removed; while a mark lives, the sync leaves that assignment alone.
 */

export const RECENT_TAG_WRITE_MS = 120_000

interface Mark {
  inFlight: number
  until: number
}

const marks = new Map<string, Mark>()

/** Returns the function that ends these writes; the marks outlive it by `RECENT_TAG_WRITE_MS`. */
export function beginTagWrites(targets: readonly Assignment[]): () => void {
  const taken = targets.map(({ accountId, identity, tagId }) => {
    const key = keyOf(accountId, identity, tagId)
    const mark = marks.get(key) ?? { inFlight: 0, until: 0 }
    marks.set(key, mark)
    mark.inFlight++
    return mark
  })
  return () => {
    for (const mark of taken.splice(0)) {
      mark.inFlight--
      mark.until = Date.now() + RECENT_TAG_WRITE_MS
    }
  }
}

export function isTagWriteRecent(accountId: number, identity: string, tagId: number): boolean {
  const mark = marks.get(keyOf(accountId, identity, tagId))
  return mark !== undefined && isLive(mark)
}

export function pruneTagWrites(): void {
  for (const [key, mark] of marks) if (!isLive(mark)) marks.delete(key)
}

function isLive(mark: Mark): boolean {
  return mark.inFlight > 0 || !deadlinePassed(mark.until, RECENT_TAG_WRITE_MS)
}

function keyOf(accountId: number, identity: string, tagId: number): string {
  return `${accountId}\n${identity}\n${tagId}`
}
