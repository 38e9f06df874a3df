import type { ImapFlow, MailboxLockOptions } from 'imapflow'
import { refusalMark, refusalSince } from './imapCommandRefusals.ts'
import { isMailboxSelected } from './imapMailbox.ts'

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
  const mark = refusalMark()
  try {
    return await body()
  } finally {
    // So some servers answer about a folder that another device has deleted or replaced, for as long as it is selected.
    if (refusalSince(client, mark)?.code === 'SERVERBUG') await client.mailboxOpen(path).catch(() => {})
    try {
      lock.release()
    } catch {
      // The connection is gone, and its lock with it.
    }
  }
}

/** Before the server is asked whether a folder is gone: some go on answering to the connection that has it selected. */
export async function leaveFolder(client: ImapFlow, path: string): Promise<void> {
  if (isMailboxSelected(client, path)) await withMailboxLock(client, 'INBOX', () => {})
}
