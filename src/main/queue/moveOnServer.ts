import type { CopyResponseObject, ImapFlow } from 'imapflow'
import { serverSupportsMove } from '#main/connections/imapMailbox.ts'
import {
  clearForeignDeletedMarks,
  copyMessages,
  existsIn,
  moveMessages,
  moveViaCopy,
} from '#main/connections/imapStoreOps.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { buildSequenceString } from '#main/foundation/mails/sequenceSets.ts'
import { movesOutOfAllMailByCopy } from '#main/localCopy/folders/AllMailPath.ts'
import { assertSameFolder, isSelectedReadOnly, type UidRef } from '#main/localCopy/folders/serverFolders.ts'
import { type Folder, pidsOf, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { dropDeletedMarkFromRows, pidsWithDeletedMark } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { readOnlyFolderError } from './refusalNotice.ts'

/** On Gmail, putting a mail of All Mail into a folder adds that folder's label, which a COPY does. */
export type MoveCommand = 'move' | 'copy' | 'copy-and-delete'

export function moveCommandFor(client: ImapFlow, source: Folder, targetPath: string): MoveCommand {
  const { accountId, path } = source
  if (movesOutOfAllMailByCopy(db, accountId, path, targetPath, isGmailAccount(accountId))) return 'copy'
  return serverSupportsMove(client) ? 'move' : 'copy-and-delete'
}

interface SelectedMail extends UidRef {
  pid: number
}

/**
 * The server's half of every move within one account: out of the selected folder, whose uids the caller has checked.
 * `foundNone` says that the mails had left it before. The answer is false when the server refuses, and has no value when
 * nothing was sent.
 */
export async function moveOnServer(
  client: ImapFlow,
  command: MoveCommand,
  source: Folder,
  mails: readonly SelectedMail[],
  targetPath: string,
  markAsReadFirst = false,
): Promise<false | null | undefined | (CopyResponseObject & { foundNone?: boolean })> {
  const uids = uidsOf(mails)
  if (command === 'move') await assertSameFolder(client, source.path, mails)
  // Servers answer OK to a move out of such a folder, and keep the mails.
  if (command !== 'copy' && (await isSelectedReadOnly(client))) throw readOnlyFolderError()
  if (markAsReadFirst) await markAsRead(client, uids)
  await takeForeignDeletedMarksOff(client, source, mails)
  if (command === 'copy') return copyMessages(client, uids, targetPath)
  if (command === 'copy-and-delete')
    return moveViaCopy(client, uids, targetPath, deleteSource(source.accountId, source.path))
  const before = existsIn(client)
  const answer = await moveMessages(client, uids, targetPath)
  return answer && { ...answer, foundNone: !answer.uidMap?.size && existsIn(client) === before }
}

/** In the selected folder. A refusal does not matter. */
export async function markAsRead(client: ImapFlow, uids: number[]): Promise<void> {
  await client.messageFlagsAdd(buildSequenceString(uids), ['\\Seen'], { uid: true })
}

/** Another program's \Deleted would travel along, and the next EXPUNGE in the target would take the mail. */
async function takeForeignDeletedMarksOff(
  client: ImapFlow,
  { accountId, path }: Folder,
  mails: readonly SelectedMail[],
): Promise<void> {
  const markedPids = pidsWithDeletedMark(db, pidsOf(mails))
  const marked = mails.filter(mail => markedPids.has(mail.pid))
  const cleared = await clearForeignDeletedMarks(client, uidsOf(marked), deleteSource(accountId, path))
  dropDeletedMarkFromRows(db, pidsOf(marked.filter(mail => cleared.includes(mail.uid))))
}
