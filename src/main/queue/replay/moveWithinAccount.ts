/*
 * Moves mails between two folders of one account and can be run again after a try that was cut
 * off. It picks one of three commands, looks at the source folder where the server's answer will
 * not be enough, and settles what an earlier try already copied. Only the remaining mails are
 * sent. Results are collected in step.done, which maps a mail to its new uid or to undefined when
 * that is not known. Mails whose copy landed but whose source could not be deleted go into
 * step.leftInSource as well.
 */
import type { CopyResponseObject, ImapFlow } from 'imapflow'
import { mayInsertIntoSelected } from '#main/connections/folderRights.ts'
import { serverSupportsMove, serverSupportsUidPlus } from '#main/connections/imapMailbox.ts'
import { CopyLandedError, ImapCommandRejectedError } from '#main/connections/imapStoreErrors.ts'
import {
  clearForeignDeletedMarks,
  copyMessages,
  type DeleteSource,
  deleteUidsChunkedOrThrow,
  moveMessages,
  moveOrThrowReplacingTarget,
  moveViaCopy,
} from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { useImapflow } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { buildSequenceString } from '#main/foundation/mails/sequenceSets.ts'
import { movesOutOfAllMailByCopy } from '#main/localCopy/folders/AllMailPath.ts'
import { assertSameFolder, replaceMissingTarget } from '#main/localCopy/folders/serverFolders.ts'
import { UidGenerationChangedError, uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { dropDeletedMarkFromRows, pidsWithDeletedMark } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { findSnoozeLinkedToAction } from '#main/localCopy/queue/queueRows.ts'
import { asOnlyMover } from '#main/localCopy/queue/sharedFolderMoves.ts'
import type { ReplayTarget } from '#main/localCopy/queue/uidHandover.ts'
import { readOnlyFolderError } from '../refusalNotice.ts'
import { type Description, describeMails, locateMovedInTarget, type MoveTarget } from './findCopies.ts'
import { assertSelectedIsWritable, withReplayUids } from './replayConnection.ts'
import type { MoveStep } from './replayResult.ts'

/** On Gmail, putting a mail of All Mail into a folder adds that folder's label, which a COPY does. */
type Command = 'move' | 'copy' | 'copy-and-delete'

/** Moves mails of one folder. Whatever an earlier try got done is found and not done again. */
export function moveWithinAccount(
  client: ImapFlow,
  target: MoveTarget,
  mails: ReplayTarget[],
  step: MoveStep,
): Promise<void> {
  const messageIds = new Map(readPlaces(mails.map(mail => mail.mailPid)).map(row => [row.pid, row.messageId]))
  const moved = mails.map(mail => ({ ...mail, messageId: messageIds.get(mail.mailPid) ?? '' }))
  return asOnlyMover(client, moved, () => moveOnServer(client, target, mails, step))
}

async function moveOnServer(
  client: ImapFlow,
  target: MoveTarget,
  mails: ReplayTarget[],
  step: MoveStep,
): Promise<void> {
  const { mailboxPath: sourcePath } = mails[0]!
  const command = chooseCommand(client, target, sourcePath)
  // Descriptions of the source mails serve to recognise their copies in the target.
  // Copy-and-delete needs them to find what an earlier try copied; without UIDPLUS the answer
  // names no new uids, so the copies have to be searched for afterwards. They must be read before
  // the command, while the mails are still in the source.
  const needsLook = command === 'copy-and-delete' || !serverSupportsUidPlus(client)
  const inSource = needsLook
    ? await withReplayUids(client, sourcePath, 'move:source', mails, uids => describeMails(client, uids))
    : new Map<number, Description>()

  // A try that was cut between COPY and delete leaves a mail in both folders. Sending it again
  // would make a second copy, so here only the missing delete is made up for.
  if (command === 'copy-and-delete') {
    const copied = await locateMovedInTarget(client, target, mails, inSource, client)
    await deleteSourceCopies(
      client,
      [...copied.keys()].filter(mail => inSource.has(mail.uid)),
      step,
    )
    // A mail in neither folder is finished too, with undefined. Say uid 1 is in both folders, uid
    // 2 in neither and uid 3 only in the source: 1 and 2 are done here, and only 3 is sent.
    for (const mail of mails)
      if (copied.has(mail) || !inSource.has(mail.uid)) step.done.set(mail, copied.get(mail))
  }

  const toMove = mails.filter(mail => !step.done.has(mail))
  if (toMove.length === 0) return
  const answer = await sendMove(client, command, target, toMove, step)
  for (const mail of toMove) {
    const uid = answer.uidMap?.get(mail.uid)
    if (!uid) continue
    // Claimed before the search below, which gets the same target, so that a uid named by the
    // server is not given to another mail as well.
    target.taken.add(uid)
    step.done.set(mail, { uid, uidValidity: uidValidityOf(answer.uidValidity) })
  }
  const unnamed = toMove.filter(mail => !step.done.has(mail))
  const found = await locateMovedInTarget(client, target, unnamed, inSource)
  // A mail that the search does not find is still entered, so each mail that was sent ends up in
  // step.done.
  for (const mail of unnamed) step.done.set(mail, found.get(mail))
}

function chooseCommand(client: ImapFlow, { accountId, path }: MoveTarget, sourcePath: string): Command {
  if (movesOutOfAllMailByCopy(db, accountId, sourcePath, path, useImapflow().isGmailAccount(accountId)))
    return 'copy'
  return serverSupportsMove(client) ? 'move' : 'copy-and-delete'
}

/**
 * The copies exist already, so a refused delete does not stop the move: the mails are noted as
 * left behind, and the caller still marks them done. A lost line or a changed uid generation is
 * thrown instead.
 */
async function deleteSourceCopies(client: ImapFlow, mails: ReplayTarget[], step: MoveStep): Promise<void> {
  if (mails.length === 0) return
  const { accountId, mailboxPath } = mails[0]!
  try {
    await withReplayUids(client, mailboxPath, 'move:source-copies', mails, (uids, path) =>
      deleteUidsChunkedOrThrow(client, uids, deleteSource(accountId, path)),
    )
  } catch (error) {
    if (isNetworkError(error) || error instanceof UidGenerationChangedError) throw error
    step.leftInSource.push(...mails)
  }
}

async function sendMove(
  client: ImapFlow,
  command: Command,
  { action, accountId, path }: MoveTarget,
  mails: ReplayTarget[],
  step: MoveStep,
): Promise<CopyResponseObject> {
  const range = buildSequenceString(mails.map(mail => mail.uid))
  const detail = `${mails.length} uids`
  // May run twice, the second time with the path that replaceMissingTarget gives. All checks and
  // flag changes are therefore inside, where the source folder is selected.
  const attempt = (path: string) =>
    withReplayUids(client, mails[0]!.mailboxPath, 'move:source', mails, async (uids, sourcePath) => {
      if (command === 'move') await assertSameFolder(client, sourcePath, mails)
      // A plain COPY takes nothing out of the source, so a read-only folder is no obstacle to it.
      if (command !== 'copy') await assertSelectedIsWritable(client)
      // A snoozed mail has to come back here.
      if (findSnoozeLinkedToAction(db, action.id) && !(await mayInsertIntoSelected(client)))
        throw readOnlyFolderError()
      // Flags are changed before the command because MOVE and COPY take them along. Afterwards the
      // uids would no longer lead to the mails that moved.
      if (action.payload.markAsReadFirst) await markAsRead(client, uids)
      const source = deleteSource(accountId, sourcePath)
      await takeForeignDeletedMarksOff(client, mails, source)
      if (command === 'copy-and-delete') return moveViaCopy(client, range, path, detail, source)
      return (command === 'move' ? moveMessages : copyMessages)(client, range, path)
    })
  try {
    return await moveOrThrowReplacingTarget(client, path, detail, attempt, () =>
      replaceMissingTarget(client, { accountId, path }),
    )
  } catch (error) {
    if (error instanceof ImapCommandRejectedError && error.operation === 'move')
      error.message = `MOVE to ${path} failed for uids ${range}`
    if (!(error instanceof CopyLandedError)) throw error
    // The copy is in the target and only the delete failed. After a network error the whole try
    // fails, and the next one finds the copy. After a refusal the result of the COPY is returned,
    // so that the caller learns the new uids as usual.
    if (error.network) throw error.deleteError
    step.leftInSource.push(...mails)
    return error.copyResult
  }
}

/** In the selected folder. The move goes on when the server refuses. */
export async function markAsRead(client: ImapFlow, uids: number[]): Promise<void> {
  await client.messageFlagsAdd(buildSequenceString(uids), ['\\Seen'], { uid: true })
}

/**
 * A mail that carries the \Deleted flag of another program would arrive in the target still
 * flagged. The local rows tell which mails to look at, and only those that were really cleared on
 * the server lose the mark in their rows.
 */
async function takeForeignDeletedMarksOff(
  client: ImapFlow,
  mails: ReplayTarget[],
  source: DeleteSource,
): Promise<void> {
  const markedPids = pidsWithDeletedMark(
    db,
    mails.map(mail => mail.mailPid),
  )
  const pidOfUid = new Map(
    mails.filter(mail => markedPids.has(mail.mailPid)).map(mail => [mail.uid, mail.mailPid]),
  )
  const cleared = await clearForeignDeletedMarks(client, [...pidOfUid.keys()], source)
  dropDeletedMarkFromRows(
    db,
    cleared.map(uid => pidOfUid.get(uid)!),
  )
}
