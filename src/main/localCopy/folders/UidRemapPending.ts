import type { ImapFlow } from 'imapflow'
import { isClientCurrent } from '#main/connections/AccountConnectionRevision.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { settings } from '#main/foundation/settings.ts'
import { clearMailboxSwitchFolder } from './MailboxSwitchPending.ts'

/** The folders whose rows must be matched with the server's UIDs again; the marks outlive a restart. */

const PENDING_KEY = 'uidRemapPendingMailboxes'
const SCAN_VERSION_KEY = 'uidGenerationScanVersion'
const SCAN_VERSION = 2

export function pendingMailboxIds(): string[] {
  const stored = settings().get(PENDING_KEY)
  return Array.isArray(stored) ? stored.map(String) : []
}

function storePending(mailboxIds: Iterable<string>): void {
  try {
    settings().set(PENDING_KEY, [...mailboxIds])
  } catch (error) {
    console.error('[uid-remap] could not mark the folder for its remap:', error)
  }
}

export function markUidRemapPending(mailboxIds: readonly string[]): void {
  const pending = new Set(pendingMailboxIds())
  if (mailboxIds.some(id => !pending.has(id))) storePending(pending.union(new Set(mailboxIds)))
}

export function isUidRemapPending(mailboxId: string): boolean {
  return pendingMailboxIds().includes(mailboxId)
}

/** After a complete remap over `readOn`. A connection of replaced settings read the old mailbox: false. */
export function clearUidRemapPending(mailboxId: string, readOn: ImapFlow): boolean {
  if (!clearSwitchMark(mailboxId, readOn, 'marks')) return false
  if (isUidRemapPending(mailboxId)) storePending(pendingMailboxIds().filter(id => id !== mailboxId))
  return true
}

/** After an incomplete remap: no row has a UID of the old mailbox any more, but a pass is still owed. */
export function clearMailboxSwitchMark(mailboxId: string, readOn: ImapFlow): boolean {
  return clearSwitchMark(mailboxId, readOn, 'switch mark')
}

function clearSwitchMark(mailboxId: string, readOn: ImapFlow, what: string): boolean {
  if (!isClientCurrent(readOn)) {
    console.warn(
      `[uid-remap] ${what} of ${maskName(mailboxId)} kept: its rows were placed over a connection of replaced settings`,
    )
    return false
  }
  clearMailboxSwitchFolder(mailboxId)
  return true
}

/**
 * Once for a database: marks the folders in which earlier versions left rows on the UIDs of an older
 * UIDVALIDITY. Null when it did not run to its end.
 */
export async function scanForOlderUidGenerations(shouldStop: () => boolean): Promise<string[] | null> {
  if (Number(settings().get(SCAN_VERSION_KEY)) >= SCAN_VERSION) return null
  const cursors = await dbAsync.all<{ id: string; uid_validity: number }>(
    'SELECT id, uid_validity FROM mailbox_state WHERE uid_validity > 0',
  )
  const found: string[] = []
  for (const { id, uid_validity } of cursors) {
    if (shouldStop()) return null
    const older = await dbAsync.get(
      'SELECT 1 FROM mails WHERE mailbox_id = ? AND uid > 0 AND uid_validity > 0 AND uid_validity <> ? LIMIT 1',
      [id, uid_validity],
    )
    if (older) found.push(id)
  }
  markUidRemapPending(found)
  settings().set(SCAN_VERSION_KEY, SCAN_VERSION)
  return found
}
