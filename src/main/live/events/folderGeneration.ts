import { isClientCurrent } from '#main/connections/AccountConnectionRevision.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { isAccountDeleted } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import {
  readMailboxState,
  resetMailboxState,
  seedMailboxState,
} from '#main/localCopy/folders/MailboxState.ts'
import { isMailboxSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { RELEASE_UID } from '#main/localCopy/folders/releasedUids.ts'
import { isUidRemapPending } from '#main/localCopy/folders/UidRemapPending.ts'
import { requestUidRemapSync } from '#main/localCopy/folders/UidRemapSync.ts'
import { clearFlaggedDeletionsForMailbox } from '#main/localCopy/queue/FlaggedDeletions.ts'
import type { Watch } from '../monitors/Monitor.ts'

/**
 * Whether a UID that the connection reports names the same mail as in the folder's rows. Where it
 * does not, the report is dropped: the batch sync matches the folder with the server first.
 */
export function mayTrustUids({ client, accountId, path, signal }: Watch): boolean {
  if (signal.aborted || !isClientCurrent(client) || isAccountDeleted(accountId)) return false
  const mailboxId = formatMailboxId(path, accountId)
  if (isMailboxSwitchPending(accountId, path) || isUidRemapPending(mailboxId)) return false
  const stored = readMailboxState(mailboxId)?.uid_validity
  const selected = selectedValidityIfPath(client, path)
  return !stored || !selected || stored === selected
}

/**
 * The UID after which the folder's new mail begins. A folder that is seen for the first time begins
 * at its newest mail; all before is the batch sync's. Null for a renumbered folder, which is left to
 * a sync: only its remap keeps every row with its mail.
 */
export function ensureState(
  { accountId, path }: Watch,
  uidValidity: number,
  newestUid: number,
): number | null {
  const mailboxId = formatMailboxId(path, accountId)
  const folder = findFolder(mailboxId)
  const cursor = { mailboxId, accountId, path, lastUid: newestUid, uidValidity }
  // A first sync that was cut off left rows, but no cursor.
  const stored = readMailboxState(mailboxId)?.uid_validity || folder?.uid_validity
  if (!stored || !uidValidity || stored === uidValidity) {
    seedMailboxState(cursor)
    return readMailboxState(mailboxId)?.last_uid ?? newestUid
  }
  console.warn(
    `[live] UIDVALIDITY changed for mailbox ${maskName(path)} of account ${accountId}: ${stored} -> ${uidValidity}`,
  )
  if (folder) {
    requestUidRemapSync(accountId, path, { notify: false })
    return null
  }
  // All Mail before the first list: the few rows that an archive put there just lose their UIDs.
  db.prepare(`UPDATE mails SET ${RELEASE_UID} WHERE mailbox_id = ? AND uid_validity = ?`).run(
    mailboxId,
    stored,
  )
  clearFlaggedDeletionsForMailbox(db, accountId, path, uidValidity)
  resetMailboxState(cursor)
  return newestUid
}
