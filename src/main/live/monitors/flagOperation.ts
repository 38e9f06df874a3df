import type { ImapFlow } from 'imapflow'
import { isClientCurrent } from '#main/connections/AccountConnectionRevision.ts'
import { uidBeyondView, uidsGone } from '#main/connections/FreshMailboxView.ts'
import {
  isMailboxSelected,
  mailboxTakesFlagColorBits,
  selectedValidityIfPath,
} from '#main/connections/imapMailbox.ts'
import { usableUids } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import {
  applyFlagColorChunkedOrThrow,
  type FlagColorOperation,
} from '#main/foundation/flags/imapFlagColors.ts'
import { isMailboxSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { acquireMailboxLock, folderKey, heldByThisFlow } from '../LiveMailboxLock.ts'
import { liveInboxClient } from './runningMonitors.ts'

interface LiveFlagResult {
  success: boolean
  /** False: nothing was sent, and the caller takes a connection of its own. */
  usedLiveSync: boolean
  /** For a failure: the server refused, as opposed to a lost connection. */
  permanent?: boolean
  folderTakesColorBits?: boolean
  /** The uids that have left the folder. */
  gone?: ReadonlySet<number>
}

const NOT_USED: LiveFlagResult = { success: false, usedLiveSync: false }

/**
 * Stores a flag colour over the connection that has the INBOX selected anyway, where that is safe.
 * `uidValidities` is parallel to `uids`. Never rejects.
 */
export async function executeFlagOperationViaLiveSync(
  accountId: number,
  mailboxPath: string,
  operation: FlagColorOperation,
  uids: readonly number[],
  color: string,
  uidValidities: readonly unknown[] = [],
): Promise<LiveFlagResult> {
  const client = liveInboxClient(accountId)
  const mayUse = (monitor: ImapFlow) =>
    monitor === liveInboxClient(accountId) &&
    isClientCurrent(monitor) &&
    isMailboxSelected(monitor, mailboxPath) &&
    !isMailboxSwitchPending(accountId, mailboxPath)
  const key = folderKey(accountId, 'INBOX')
  if (!client || !mayUse(client) || uidBeyondView(client, uids) > 0 || heldByThisFlow(key)) return NOT_USED

  const release = await acquireMailboxLock(key)
  try {
    const generation = selectedValidityIfPath(client, mailboxPath)
    const isOfAnother = (known: number) => generation > 0 && known > 0 && known !== generation
    if (!mayUse(client) || uidValidities.map(uidValidityOf).some(isOfAnother)) return NOT_USED
    await applyFlagColorChunkedOrThrow(client, usableUids(uids), operation, color)
    const gone = await uidsGone(client, uids)
    return {
      success: true,
      usedLiveSync: true,
      folderTakesColorBits: mailboxTakesFlagColorBits(client),
      gone,
    }
  } catch (error) {
    console.error('executeFlagOperationViaLiveSync: flag operation failed', error)
    return { success: false, usedLiveSync: true, permanent: !isNetworkError(error) }
  } finally {
    release()
  }
}
