/*
 * Removes a foreign \Deleted mark from one mail, on the server first and then in the local rows.
 * clearDeletedMark checks whether that is possible now and answers with the reason if not, while
 * clearOnServer does the work in the mail's folder on the connection it is given. For a mail with
 * a server uid the rows change only after the server's part has succeeded, so a failure leaves the
 * local mark in place.
 */
import type { ImapFlow } from 'imapflow'
import { clearForeignDeletedMarks } from '#main/connections/imapStoreOps.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { inFolder, remapIfRenumbered } from '#main/localCopy/folders/serverFolders.ts'
import type { MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { dropDeletedMarkFromRows, pidsWithDeletedMark } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { pidsInOnlineMoves } from '#main/localCopy/queue/UserFlagWrites.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { DeletedMarkAnswer } from '../channels.ts'

/**
 * Takes another program's \Deleted off a mail, so that the next EXPUNGE spares it. Never queued: by the time a queued
 * removal ran, the mail could be gone.
 */
export async function clearDeletedMark(pid: number): Promise<DeletedMarkAnswer> {
  const [mail] = readPlaces([pid])
  if (!mail) return 'failed'
  if (pidsWithDeletedMark(db, [pid]).size === 0) return 'cleared'
  // A row without a positive uid has nothing on the server to address, so only its local mark is
  // dropped.
  if (mail.uid > 0) {
    // A move under way may take the mail out of this folder, and its uid would then no longer find
    // it there.
    if (pidsWithUnfinishedMoves(db, [pid]).size > 0 || pidsInOnlineMoves([pid]).size > 0) return 'busy'
    if (!networkMonitor.isOnline) return 'offline'
    const answer = await withImapClient(
      mail.accountId,
      client => clearOnServer(client, mail),
      () => 'offline' as const,
    )
    if (answer !== 'cleared') return answer
  }
  if (dropDeletedMarkFromRows(db, [pid]) > 0) broadcast('refresh-all-mail-data-from-db')
  return 'cleared'
}

async function clearOnServer(client: ImapFlow, mail: MailPlace): Promise<DeletedMarkAnswer> {
  try {
    const clear = () => clearForeignDeletedMarks(client, [mail.uid], deleteSource(mail.accountId, mail.path))
    // An empty list counts as a failure, and the rows then keep their mark.
    return (await inFolder(client, mail.path, [mail], clear)).length > 0 ? 'cleared' : 'failed'
  } catch (error) {
    if (!remapIfRenumbered(error, mail, { notify: false }))
      console.warn('[deleted-mark] could not take the mark off:', errorMessage(error))
    return 'failed'
  }
}
