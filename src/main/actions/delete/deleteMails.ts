import type { ImapFlow } from 'imapflow'
import { draftOwesServer } from '#main/compose/upload/DraftUploadDebt.ts'
import { endDrafts, removeLeftoversOfDiscardedDrafts } from '#main/compose/upload/discardedDrafts.ts'
import { uploadsEnded } from '#main/compose/upload/uploadState.ts'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { deleteUidsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { leaseSoon, withImapClient } from '#main/connections/withImapClient.ts'
import { guarded } from '#main/foundation/failures.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import {
  FOLDER_LOCK_LIMIT,
  inFolder,
  isSelectedReadOnly,
  remapIfRenumbered,
  rowsStaleAfterServerChange,
} from '#main/localCopy/folders/serverFolders.ts'
import { deleteManyMails } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { Folder, MailPlace, MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import {
  byFolder,
  locateManyMails,
  partition,
  pidsOf,
  readPlaces,
  uidsOf,
  uidValiditiesField,
} from '#main/localCopy/mails/mailPlaces.ts'
import { dropUnfiledCopies } from '#main/localCopy/mails/unfiledCopies.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { explainRefusal, readOnlyFolderError } from '#main/queue/refusalNotice.ts'
import { WorkInProgress } from '#main/queue/WorkInProgress.ts'
import { emitDeletedFrom } from '#main/search/lists/mailEvents.ts'
import { inTurn } from '../move/activeMoves.ts'
import { timed } from '../move/moveTiming.ts'
import { atLastQueuedTargets } from '../move/queuedHalves.ts'

/** With every outcome but "deleted" the rows are kept. "deleted" also when the server's half is queued. */
type MailDeleteOutcome = 'deleted' | 'failed' | 'not-permitted' | 'renumbered' | 'busy'

interface DeleteOptions {
  /** No "mail-deleted": the caller reports by itself. */
  suppressDeletedEvent?: boolean
}

const LABEL = 'deleteMails'

/** Deletes mails for good: on the server first, or at once with the server's half queued. */
export function deleteMails(
  items: readonly MoveItem[],
  options: DeleteOptions = {},
): Promise<MailDeleteOutcome> {
  const pids = items.map(item => item.mailPid)
  const run = async (): Promise<MailDeleteOutcome> => {
    // An upload that runs is about to give its draft another uid.
    for (const pid of pids.filter(draftOwesServer)) await uploadsEnded(pid)
    const { inPlace, behind, stalePids } = await locateManyMails(items, LABEL)
    const [synced, unsynced] = partition(inPlace, mail => mail.uid > 0)
    // The queue may have given them new uids meanwhile.
    await deleteAheadOfServer(readPlaces(behind.map(({ pid }) => pid)), options, unsynced)
    let outcome: MailDeleteOutcome = stalePids.length > 0 || items.length === 0 ? 'failed' : 'deleted'
    for (const { folder, mails } of byFolder(synced)) {
      const answer = await deleteSynced(mails, folder, options)
      if (answer !== 'deleted') outcome = answer
    }
    return outcome
  }
  const fields = { count: items.length, mail_account_id: items[0]?.mail_account_id }
  return guarded(
    `${LABEL}: delete failed: `,
    () => inTurn(pids, () => timed(LABEL, fields, run)),
    'failed' as const,
  )
}

async function deleteSynced(
  mails: MailPlace[],
  folder: Folder,
  options: DeleteOptions,
): Promise<MailDeleteOutcome> {
  if (!networkMonitor.isOnline) {
    await deleteAheadOfServer(mails, options)
    return 'deleted'
  }
  // Cut off halfway, the mails would stay with a \Deleted that the user could take along into another folder.
  const inProgress = new WorkInProgress(() => enqueueDelete(folder, mails))
  const answer = await deleteOnServer(mails, folder).catch(error => {
    // The user hears that it failed, so the next start must not finish it.
    inProgress.end()
    throw error
  })
  if (answer !== 'deleted' && answer !== 'unreachable') {
    inProgress.end()
    return answer
  }
  try {
    await deleteRows(mails, options)
    return 'deleted'
  } catch (error) {
    if (answer === 'deleted') rowsStaleAfterServerChange(folder.accountId)
    throw error
  } finally {
    if (answer === 'deleted') inProgress.end()
    else inProgress.leaveToQueue()
  }
}

function deleteOnServer(mails: MailPlace[], folder: Folder): Promise<MailDeleteOutcome | 'unreachable'> {
  const { accountId, path } = folder
  const run = async (
    client: ImapFlow,
    closeAfterwards: () => void,
  ): Promise<MailDeleteOutcome | 'unreachable'> => {
    const send = async () =>
      (await isSelectedReadOnly(client))
        ? 'not-permitted'
        : deleteUidsChunkedOrThrow(client, uidsOf(mails), deleteSource(accountId, path))
    try {
      if ((await inFolder(client, path, mails, send, FOLDER_LOCK_LIMIT)) !== 'not-permitted') return 'deleted'
      explainRefusal(accountId, readOnlyFolderError())
      return 'not-permitted'
    } catch (error) {
      if (remapIfRenumbered(error, folder)) return 'renumbered'
      closeAfterwards()
      console.warn(`${LABEL}: not deleted on the server:`, error)
      if (fieldsOf(error).code === 'LockTimeout') return 'busy'
      if (isNetworkError(error) || isImapConnectionClosed(client)) return 'unreachable'
      explainRefusal(accountId, error)
      return 'failed'
    }
  }
  return withImapClient(accountId, run, () => 'unreachable' as const, leaseSoon)
}

/** The queue has the deletes before the first row goes: a mail without one would come back with the next sync. */
async function deleteAheadOfServer(
  mails: MailPlace[],
  options: DeleteOptions,
  unsynced: MailPlace[] = [],
): Promise<void> {
  const queued = byFolder(atLastQueuedTargets(mails)).map(
    ({ folder, mails: group }) => new WorkInProgress(() => enqueueDelete(folder, group)),
  )
  try {
    await deleteRows([...mails, ...unsynced], options)
  } finally {
    WorkInProgress.leaveToQueue(queued)
  }
}

/** The queue names the mails meanwhile, as work that has begun: the next start finishes what the app does not live to. */
async function deleteRows(mails: MailPlace[], { suppressDeletedEvent }: DeleteOptions): Promise<void> {
  if (mails.length === 0) return
  const hasLeftovers = endDrafts(pidsOf(mails))
  await deleteManyMails(pidsOf(mails))
  dropUnfiledCopies(pidsOf(mails))
  if (!suppressDeletedEvent)
    for (const group of byFolder(mails)) emitDeletedFrom(group.folder, pidsOf(group.mails))
  await refreshMailboxCounters(mails.map(mail => mail.mailboxId))
  if (hasLeftovers) void removeLeftoversOfDiscardedDrafts()
}

function enqueueDelete({ accountId, path }: Folder, mails: MailPlace[]): number {
  const payload = {
    mailUids: uidsOf(mails),
    mailPids: pidsOf(mails),
    mailbox_path: path,
    ...uidValiditiesField('mailUidValidities', mails),
  }
  return enqueueAction('delete', accountId, payload)
}
