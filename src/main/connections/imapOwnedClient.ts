import type { ImapFlow } from 'imapflow'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { fieldsOf } from './errorFields.ts'

/** The longest that anybody waits for the answer to LOGOUT: the work is done by then. */
const LOGOUT_GRACE_MS = 2_000

/**
 * Logs a client out and closes it at the latest after `graceMs`; 0 for a connection known to be
 * dead. Never fails, and does no harm to a client that never connected or is closed already.
 */
export async function closeWithGrace(client: ImapFlow, graceMs = LOGOUT_GRACE_MS): Promise<void> {
  await withTimeout(logoutQuietly(client), Math.max(0, graceMs), () => {})
  closeQuietly(client)
}

/** Sends LOGOUT and waits for its end, whatever that is. */
export async function logoutQuietly(client: ImapFlow): Promise<void> {
  try {
    await client.logout()
  } catch {
    // The connection is already gone, which is what LOGOUT is for.
  }
}

/** Drops the socket at once. */
export function closeQuietly(client: ImapFlow): void {
  try {
    client.close()
  } catch {
    // Nothing is left to close.
  }
}

/**
 * For the owner of a client outside the pool, right after it got the client: without a listener,
 * a socket error that arrives after the last command would end the process.
 */
export function logClientErrors(client: ImapFlow, label: string): void {
  client.on('error', error => {
    const { code, message } = fieldsOf(error)
    console.warn(`[${label}] IMAP connection error:`, code || message || error)
  })
}
