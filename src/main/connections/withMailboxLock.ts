import type { ImapFlow, MailboxLockOptions } from 'imapflow'
import { ImapCommandRejectedError } from './imapStoreErrors.ts'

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
  } catch (error) {
    // So some servers answer about a folder that another device has deleted or replaced, for as long as it is selected.
    const isInternal = error instanceof ImapCommandRejectedError && error.serverReason?.code === 'SERVERBUG'
    if (isInternal) await client.mailboxOpen(path).catch(() => {})
    throw error
  } finally {
    try {
      lock.release()
    } catch {
      // The connection is gone, and its lock with it.
    }
  }
}
