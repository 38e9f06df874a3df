import type { ImapFlow, StatusObject } from 'imapflow'
import { noteFolderHead } from '#main/arrivals/appearance.ts'
import { isClientCurrent } from '#main/connections/AccountConnectionRevision.ts'
import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { closeWithGrace } from '#main/connections/imapOwnedClient.ts'
import { isAccountBatchSyncing } from '#main/connections/SyncState.ts'
import { createDedicatedClientResult } from '#main/connections/useImapflow.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { findNotificationEnabledForMailAccount } from '#main/localCopy/folders/MailboxDAO.ts'
import { handleExists } from '../events/newMail.ts'
import { folderAnnouncesNewMail } from '../shared/announcingFolders.ts'

export const FOLDER_STATUS_POLL_MS = 60_000

type PolledStatus = Pick<StatusObject, 'messages' | 'uidNext' | 'uidValidity'>

/**
 * The look at the other folders whose new mail the user wants to hear of. It costs one STATUS for each
 * on the INBOX's connection, and a login only when there is mail. One poll runs at a time.
 */
export function createFolderPoll(
  accountId: number,
  signal: AbortSignal,
): (monitor: ImapFlow | null) => Promise<void> {
  /** The last answer whose news were fetched. */
  const handled = new Map<string, PolledStatus>()
  let isRunning = false

  async function findChanged(monitor: ImapFlow): Promise<Map<string, PolledStatus>> {
    const changed = new Map<string, PolledStatus>()
    for (const path of foldersToPoll(findNotificationEnabledForMailAccount(accountId))) {
      const status = await monitor
        .status(path, { messages: true, uidNext: true, uidValidity: true })
        .catch(() => null)
      if (!status) continue
      if (status.uidNext)
        noteFolderHead(formatMailboxId(path, accountId), status.uidValidity, status.uidNext - 1)
      ;(folderStatusChanged(handled.get(path), status) ? changed : handled).set(path, status)
    }
    return changed
  }

  /** Not over the pooled connection: a rule that runs on the new mail may need that. */
  async function fetchNewMail(changed: Map<string, PolledStatus>): Promise<void> {
    const { client } = await createDedicatedClientResult(accountId)
    if (!client) return
    for (const [path, status] of changed) {
      if (signal.aborted || !isClientCurrent(client)) break
      try {
        await client.mailboxOpen(path)
        if (await handleExists({ client, accountId, path, signal })) handled.set(path, status)
      } catch (error) {
        console.error('[live] folder poll: fetching new mail failed for account', accountId, error)
      }
    }
    await closeWithGrace(client)
  }

  return async monitor => {
    if (isRunning || !monitor || !isClientCurrent(monitor)) return
    if (isSignInPaused(accountId) || isAccountBatchSyncing(accountId)) return
    isRunning = true
    try {
      const changed = await findChanged(monitor)
      if (changed.size > 0 && !signal.aborted) await fetchNewMail(changed)
    } finally {
      isRunning = false
    }
  }
}

/** The folders whose notifications are on and that no connection watches. */
function foldersToPoll(folders: readonly { path: string; specialUse?: string | null }[]): string[] {
  return folders
    .filter(
      ({ path, specialUse }) =>
        path.toUpperCase() !== 'INBOX' && folderAnnouncesNewMail(path, specialUse, false),
    )
    .map(({ path }) => path)
}

/** Whether mail arrived between two answers. What came before the first is the batch sync's to fetch. */
function folderStatusChanged(before: PolledStatus | undefined, now: PolledStatus): boolean {
  if (!before) return false
  if (before.uidValidity && now.uidValidity && before.uidValidity !== now.uidValidity) return true
  if (before.uidNext && now.uidNext) return now.uidNext > before.uidNext
  return (now.messages ?? 0) > (before.messages ?? 0)
}
