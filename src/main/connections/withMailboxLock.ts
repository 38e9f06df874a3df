import type { ImapFlow, MailboxLockOptions } from 'imapflow'

/**
 * Runs `body` with the folder selected and the connection's other users kept out. The lock is not
 * re-entrant: never nest two on one client. Without an `acquireTimeout` it waits as long as it takes.
 */
export async function withMailboxLock<T>(
  client: ImapFlow,
  path: string,
  body: () => T | Promise<T>,
  options?: MailboxLockOptions,
): Promise<T> {
  const lock = await client.getMailboxLock(path, options)
  try {
    return await body()
  } finally {
    try {
      lock.release()
    } catch {
      // The connection is gone, and its lock with it.
    }
  }
}
