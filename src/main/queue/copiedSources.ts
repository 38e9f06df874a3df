import type { ImapFlow } from 'imapflow'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { uidsGone } from '#main/connections/FreshMailboxView.ts'
import { type DeleteOutcome, deleteUidsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { rowInNewPlace } from '#main/identity/knownMails.ts'
import { type Folder, partition, readPlaces, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { sourceCopiesDeletePayload } from '#main/localCopy/queue/SourceCopyDeletes.ts'

interface CopiedMail {
  uid: number
  pid: number
  /** The row that stands for it in the other account, if not its own. */
  carrierPid?: number
}

/** Rows with a higher pid are newer than now. */
export function newestPid(): number {
  return prepared<{ pid: number | null }>(db, 'SELECT max(pid) AS pid FROM mails').get()?.pid ?? 0
}

/**
 * Ends a move into another account or into Local Folders: deletes, in the selected folder, the mails that have landed
 * there. One that another device has moved since `newestBefore` goes from its new place, or it would be in both.
 */
export async function deleteCopiedSources(
  client: ImapFlow,
  folder: Folder,
  mails: readonly CopiedMail[],
  newestBefore: number,
): Promise<DeleteOutcome> {
  const gone = await uidsGone(client, uidsOf(mails))
  const [moved, there] = partition(mails, mail => gone.has(mail.uid))
  const source = deleteSource(folder.accountId, folder.path)
  const outcome = await deleteUidsChunkedOrThrow(client, uidsOf(there), source)
  if (moved.length > 0)
    void guarded('[OfflineQueue] a moved mail may be in two accounts:', () =>
      deleteInNewPlaces(folder.accountId, moved, newestBefore),
    )
  return outcome
}

/** Without a sync nobody knows where they are. */
async function deleteInNewPlaces(
  accountId: number,
  mails: readonly CopiedMail[],
  newestBefore: number,
): Promise<void> {
  await syncWhenFree([accountId])
  const isElsewhere = prepared(db, 'SELECT 1 FROM mails WHERE pid = ? AND mail_account_id <> ?')
  for (const { pid, carrierPid = pid } of mails) {
    if (!isElsewhere.get(carrierPid, accountId)) continue
    const [place] = readPlaces([rowInNewPlace(pid, accountId, newestBefore) ?? 0])
    const payload = place && sourceCopiesDeletePayload(place.path, [place.uid], [place.uidValidity])
    if (payload) enqueueAction('delete', accountId, payload)
  }
}
