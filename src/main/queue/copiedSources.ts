import type { ImapFlow } from 'imapflow'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { uidsGone } from '#main/connections/FreshMailboxView.ts'
import { type DeleteOutcome, deleteUidsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { onlyRowInNewPlace } from '#main/identity/knownMails.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/BatchSignInCheck.ts'
import { showOneMailbox } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { type Folder, partition, readPlaces, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { enqueueAction, setNewestPidOfAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { sourceCopiesDeletePayload } from '#main/localCopy/queue/SourceCopyDeletes.ts'
import { asOneChange, type BegunChanges } from './begunChanges.ts'

export interface CopiedMail {
  uid: number
  pid: number
  /** The row that stands for it in the other account, if not its own. */
  carrierPid?: number
  /** By somebody else: where both accounts show one mailbox, that copy may be the mail itself in its new place. */
  wasCopiedBefore?: boolean
}

/** Rows with a higher pid are newer than now. */
export function newestPid(): number {
  return prepared<{ pid: number | null }>(db, 'SELECT max(pid) AS pid FROM mails').get()?.pid ?? 0
}

/**
 * Ends a move into another account or into Local Folders: deletes, in the selected folder, the mails that have landed
 * there. All were still in it after `newestBefore`. One that another device has moved since goes from its new place, or
 * it would be in both.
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
  const toFollow = moved.filter(mail => !mail.wasCopiedBefore)
  if (toFollow.length > 0) {
    const request = { accountId: folder.accountId, mails: toFollow, newestBefore }
    void guarded('[OfflineQueue] a moved mail may be in two accounts:', () =>
      asOneChange('movedSources', request, () => deleteInNewPlaces(request)),
    )
  }
  return outcome
}

/**
 * Without a sync nobody knows where they are, and whether their copies are still where this app has put them. In doubt a
 * mail stays in both places.
 */
export async function deleteInNewPlaces({
  accountId,
  mails,
  newestBefore,
}: BegunChanges['movedSources']): Promise<void> {
  const carriers = () => new Map(readPlaces(mails.map(carrierOf)).map(place => [place.pid, place.accountId]))
  const servers = new Set([accountId, ...carriers().values()].filter(id => !isLocalMailAccount(id)))
  if (!(await syncWhenFree([...servers]))) return
  const carrierAccounts = carriers()
  for (const mail of mails) {
    const carrierAccount = carrierAccounts.get(carrierOf(mail)) ?? accountId
    // In one mailbox, what looks like the mail in its new place may be its copy.
    if (carrierAccount === accountId || showOneMailbox(carrierAccount, accountId)) continue
    const pid = onlyRowInNewPlace(mail.pid, accountId, newestBefore) ?? 0
    // Behind a move of the user's, the row has the uid of another folder.
    const [place] = pidsWithUnfinishedMoves(db, [pid]).has(pid) ? [] : readPlaces([pid])
    const payload = place && sourceCopiesDeletePayload(place.path, [place.uid], [place.uidValidity])
    // Or, on Gmail, the row would pass for a mail that has come back.
    if (payload) setNewestPidOfAction(enqueueAction('delete', accountId, payload), newestBefore)
  }
}

const carrierOf = ({ pid, carrierPid = pid }: CopiedMail) => carrierPid
