/*
 * Moves one chunk within an account and records in the shared step what became of its mails. Where
 * the move is a copy followed by a deletion, it first looks for copies that have landed already,
 * deletes their originals and sends only the rest. New uids come from the server's answer, or else
 * from a search of the target. An error that is thrown leaves the mails it concerns out of `done`,
 * so they stay to be done.
 */
import type { CopyResponseObject, ImapFlow } from 'imapflow'
import { mayInsertIntoSelected } from '#main/connections/folderRights.ts'
import { serverSupportsUidPlus } from '#main/connections/imapMailbox.ts'
import { CopyLandedError, ImapCommandRejectedError } from '#main/connections/imapStoreErrors.ts'
import { deleteUidsChunkedOrThrow, moveOrThrowReplacingTarget } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { buildSequenceString } from '#main/foundation/mails/sequenceSets.ts'
import { replaceMissingTarget } from '#main/localCopy/folders/serverFolders.ts'
import { UidGenerationChangedError, uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { findSnoozeLinkedToAction } from '#main/localCopy/queue/queueRows.ts'
import type { ReplayTarget } from '#main/localCopy/queue/uidHandover.ts'
import { type MoveCommand, moveCommandFor, moveOnServer } from '../moveOnServer.ts'
import { readOnlyFolderError } from '../refusalNotice.ts'
import { type Description, describeMails, locateMovedInTarget, type MoveTarget } from './findCopies.ts'
import { withReplayUids } from './replayConnection.ts'
import type { MoveStep } from './replayResult.ts'

/** Moves mails of one folder. Whatever an earlier try got done is found and not done again. */
export async function replayWithinAccount(
  client: ImapFlow,
  target: MoveTarget,
  mails: ReplayTarget[],
  step: MoveStep,
): Promise<void> {
  const { mailboxPath: sourcePath } = mails[0]!
  const command = moveCommandFor(client, { accountId: target.accountId, path: sourcePath }, target.path)
  // Without UIDPLUS the answer names no new uids. The mails then have to be described while they
  // are still in the source, since the search in the target goes by that.
  const needsLook = command === 'copy-and-delete' || !serverSupportsUidPlus(client)
  const inSource = needsLook
    ? await withReplayUids(client, sourcePath, 'move:source', mails, uids => describeMails(client, uids))
    : new Map<number, Description>()

  if (command === 'copy-and-delete') {
    // A copy can have landed while its original stayed behind. Sending such a mail again would put
    // a second copy in the target.
    const copied = await locateMovedInTarget(client, target, mails, inSource, client)
    await deleteSourceCopies(
      client,
      [...copied.keys()].filter(mail => inSource.has(mail.uid)),
      step,
    )
    // Say uid 4 has a copy, 5 is in neither folder and 6 is only in the source: 4 gets its place,
    // 5 gets undefined, and 6 is left to move. This comes after the deletion, so if that throws,
    // none of them is marked.
    for (const mail of mails)
      if (copied.has(mail) || !inSource.has(mail.uid)) step.done.set(mail, copied.get(mail))
  }

  const toMove = mails.filter(mail => !step.done.has(mail))
  if (toMove.length === 0) return
  const answer = await sendMove(client, command, target, toMove, step)
  for (const mail of toMove) {
    const uid = answer.uidMap?.get(mail.uid)
    if (!uid) continue
    // `target` is shared by all chunks, and the search below is given it with these uids noted.
    target.taken.add(uid)
    step.done.set(mail, { uid, uidValidity: uidValidityOf(answer.uidValidity) })
  }
  const unnamed = toMove.filter(mail => !step.done.has(mail))
  const found = await locateMovedInTarget(client, target, unnamed, inSource)
  // The server has accepted the move, so a mail that is not found is done all the same, with
  // undefined as its place.
  for (const mail of unnamed) step.done.set(mail, found.get(mail))
}

async function deleteSourceCopies(client: ImapFlow, mails: ReplayTarget[], step: MoveStep): Promise<void> {
  if (mails.length === 0) return
  const { accountId, mailboxPath } = mails[0]!
  try {
    await withReplayUids(client, mailboxPath, 'move:source-copies', mails, (uids, path) =>
      deleteUidsChunkedOrThrow(client, uids, deleteSource(accountId, path)),
    )
  } catch (error) {
    // These two end the chunk before its mails are marked. After other errors the copy still
    // counts as the move, and the original is reported as left behind.
    if (isNetworkError(error) || error instanceof UidGenerationChangedError) throw error
    step.leftInSource.push(...mails)
  }
}

async function sendMove(
  client: ImapFlow,
  command: MoveCommand,
  { action, accountId, path }: MoveTarget,
  mails: ReplayTarget[],
  step: MoveStep,
): Promise<CopyResponseObject> {
  // The target path is a parameter, so an attempt can be made with another one. `sourcePath` is
  // the folder's present name, which differs from the queued one after a rename.
  const attempt = (path: string) =>
    withReplayUids(client, mails[0]!.mailboxPath, 'move:source', mails, async (_, sourcePath) => {
      // A snoozed mail has to come back here.
      if (findSnoozeLinkedToAction(db, action.id) && !(await mayInsertIntoSelected(client)))
        throw readOnlyFolderError()
      const source = { accountId, path: sourcePath }
      const moved = mails.map(mail => ({ ...mail, pid: mail.mailPid }))
      return moveOnServer(client, command, source, moved, path, action.payload.markAsReadFirst === true)
    })
  try {
    return await moveOrThrowReplacingTarget(client, path, `${mails.length} uids`, attempt, () =>
      replaceMissingTarget(client, { accountId, path }),
    )
  } catch (error) {
    // Changes the message on the same error object, so callers can still tell its type.
    if (error instanceof ImapCommandRejectedError && error.operation === 'move')
      error.message = `MOVE to ${path} failed for uids ${buildSequenceString(mails.map(mail => mail.uid))}`
    if (!(error instanceof CopyLandedError)) throw error
    // The copy is there but the deletion was cut off. Throwing leaves the mails undone, and the
    // next try finds the copies and deletes the originals.
    if (error.network) throw error.deleteError
    // The deletion failed for another reason, so the copy's answer is returned as that of a
    // finished move, and the caller reads the new uids from it.
    step.leftInSource.push(...mails)
    return error.copyResult
  }
}
