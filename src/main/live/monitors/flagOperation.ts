import type { ImapFlow } from 'imapflow'
import { isClientCurrent } from '#main/connections/AccountConnectionRevision.ts'
import { uidBeyondView, uidsMissed } from '#main/connections/FreshMailboxView.ts'
import {
  isMailboxSelected,
  mailboxTakesFlagColorBits,
  selectedValidityIfPath,
} from '#main/connections/imapMailbox.ts'
import { usableUids } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import { applyFlagColorChunkedOrThrow } from '#main/foundation/flags/imapFlagColors.ts'
import { isMailboxSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { type Folder, type MailPlace, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { acquireLiveMailboxLock, folderKey, heldByThisFlow } from '../LiveMailboxLock.ts'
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
 * Stores a flag colour, or takes the flags off, over the connection that has the INBOX selected anyway, where that is
 * safe. Never rejects.
 */
export async function storeFlagColorLive(
  { accountId, path }: Folder,
  mails: readonly Pick<MailPlace, 'uid' | 'uidValidity'>[],
  color: FlagColor | null,
): Promise<LiveFlagResult> {
  const uids = uidsOf(mails)
  const client = liveInboxClient(accountId)
  const mayUse = (monitor: ImapFlow) =>
    monitor === liveInboxClient(accountId) &&
    isClientCurrent(monitor) &&
    isMailboxSelected(monitor, path) &&
    !isMailboxSwitchPending(accountId, path)
  const key = folderKey(accountId, 'INBOX')
  if (!client || !mayUse(client) || uidBeyondView(client, uids) > 0 || heldByThisFlow(key)) return NOT_USED

  const release = await acquireLiveMailboxLock(key)
  try {
    const generation = selectedValidityIfPath(client, path)
    const isOfAnother = ({ uidValidity }: { uidValidity: number }) =>
      generation > 0 && uidValidity > 0 && uidValidity !== generation
    if (!mayUse(client) || mails.some(isOfAnother)) return NOT_USED
    await applyFlagColorChunkedOrThrow(client, usableUids(uids), color ? 'add' : 'remove', color)
    const gone = await uidsMissed(client, uids)
    return {
      success: true,
      usedLiveSync: true,
      folderTakesColorBits: mailboxTakesFlagColorBits(client),
      gone,
    }
  } catch (error) {
    console.error('storeFlagColorLive: flag operation failed', error)
    return { success: false, usedLiveSync: true, permanent: !isNetworkError(error) }
  } finally {
    release()
  }
}
