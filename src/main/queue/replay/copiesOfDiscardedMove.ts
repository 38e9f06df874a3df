/*
 * Looks at both ends of a discarded move on the server and deletes from the target what proves to
 * be a copy. The source folder is described first, the target is searched with that description,
 * and the deletion comes after both. An error at any step ends the work before the next one.
 */
import type { ImapFlow } from 'imapflow'
import { serverSupportsMove } from '#main/connections/imapMailbox.ts'
import { deleteUidsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import type { ReplayTarget } from '#main/localCopy/queue/uidHandover.ts'
import { identityOfPid } from '../IdentityMetadataCarry.ts'
import { clearPendingAppendsOfMessage } from '../PendingAppends.ts'
import { describeMails, locateMovedInTarget, moveTargetOf } from './findCopies.ts'
import { withReplayClient, withReplayUids } from './replayConnection.ts'

/**
 * Deletes the copies that a discarded move had put into its target before it was cut off, and only those whose mail is
 * still where the move took it from.
 */
export async function takeCopiesBack(action: QueuedAction, mails: ReplayTarget[]): Promise<void> {
  const target = moveTargetOf(action)
  // The list must not be empty, and the folder of its first mail stands for all of them.
  const { accountId, mailboxPath } = mails[0]!
  const takeBack = async (source: ImapFlow, client: ImapFlow) => {
    const inSource = await withReplayUids(source, mailboxPath, 'undelete:source', mails, uids =>
      describeMails(source, uids),
    )
    // A mail missing from the source may exist only as its copy. Of uids 5 and 6 with only 5 still
    // there, the copy of 6 is not even looked for.
    const stillThere = mails.filter(mail => inSource.has(mail.uid))
    // Handing over the source connection adds the comparison of bytes to that of envelope and
    // size.
    const copies = await locateMovedInTarget(client, target, stillThere, inSource, source)
    if (copies.size === 0) return
    await withReplayUids(client, target.path, 'undelete:copies', [...copies.values()], uids =>
      deleteUidsChunkedOrThrow(client, uids, deleteSource(target.accountId, target.path)),
    )
    // Comes after the deletion, so a deletion that throws leaves these entries in place.
    for (const { mailPid } of copies.keys())
      clearPendingAppendsOfMessage(db, target.accountId, target.path, identityOfPid(db, mailPid))
  }
  await withReplayClient(accountId, async source => {
    if (target.accountId !== accountId)
      return withReplayClient(target.accountId, client => takeBack(source, client))
    // Its moves leave nothing half done.
    if (!serverSupportsMove(source)) await takeBack(source, source)
  })
}
