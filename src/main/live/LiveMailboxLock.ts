import { AsyncLocalStorage } from 'node:async_hooks'

/**
 * Lets the flows that handle one folder's live events take turns, first come, first served. It has
 * nothing to do with the IMAP client's own lock, has no time-out and is not re-entrant.
 */

interface Hold {
  key: string
  held: boolean
}

const tails = new Map<string, Promise<void>>()
const holdsOfFlow = new AsyncLocalStorage<Hold[]>()

/** Names a folder in this lock and in everything else that the live sync keeps per folder. */
export function folderKey(accountId: number, path: string): string {
  return `${accountId}:${path}`
}

/** Returns the release, which the caller must call on every way out. */
export async function acquireLiveMailboxLock(key: string): Promise<() => void> {
  const previous = tails.get(key)
  const released = Promise.withResolvers<void>()
  const tail = Promise.resolve(previous).then(() => released.promise)
  tails.set(key, tail)
  await previous
  return () => {
    released.resolve()
    if (tails.get(key) === tail) tails.delete(key)
  }
}

/** Whatever `work` waits for can see the hold through `heldByThisFlow`. */
export async function withLiveMailboxLock<T>(key: string, work: () => Promise<T>): Promise<T> {
  const release = await acquireLiveMailboxLock(key)
  const hold: Hold = { key, held: true }
  try {
    return await holdsOfFlow.run([...(holdsOfFlow.getStore() ?? []).filter(({ held }) => held), hold], work)
  } finally {
    hold.held = false
    release()
  }
}

/** True where asking for the key would mean waiting for oneself, as in a rule that runs on new mail. */
export function heldByThisFlow(key: string): boolean {
  return holdsOfFlow.getStore()?.some(hold => hold.held && hold.key === key) ?? false
}
