import { deleteUidsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { inFolder, type UidRef } from '#main/localCopy/folders/serverFolders.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { uidsLeavingFolder } from '#main/localCopy/queue/PendingMoveActions.ts'
import type { Landed } from '#main/queue/AppendLanding.ts'
import type { AppendTarget, MailToAppend } from '#main/queue/checkedAppend.ts'
import { contentHashOf } from '#main/queue/PendingAppends.ts'

/** How many UIDs below its own a device looks: another one may copy several mails at the same moment. */
const UIDS_TO_LOOK_AT = 20

/**
 * Devices that run the same rule on a mail at the same moment all copy it. Each looks once its own copy is there, and the
 * first one stays, which is never deleted. Returns the copy that is left. `original` is the mail itself, where it is about
 * to be deleted: two accounts may show the same folder.
 */
export function keepFirstCopy(
  target: AppendTarget,
  { source, envelope }: MailToAppend,
  own: Landed,
  original?: UidRef,
): Promise<Landed> {
  const client = target.client()
  const isOriginal = (uid: number) =>
    uid === original?.uid && (!original.uidValidity || original.uidValidity === own.uidValidity)
  const look = async () => {
    const range = `${Math.max(1, own.uid - UIDS_TO_LOOK_AT)}:${own.uid}`
    const header = { 'Message-ID': envelope?.messageId ?? '' }
    const found = (await client.search({ uid: range, header, deleted: false }, { uid: true })) || []
    const hash = await contentHashOf(source)
    const leaving = uidsLeavingFolder(db, target.accountId, target.path)
    const earlierUids = found.filter(uid => uid < own.uid && !isOriginal(uid) && !leaving.has(uid))
    for (const uid of earlierUids.sort((a, b) => a - b)) {
      const earlier = await client.fetchOne(String(uid), { source: true }, { uid: true })
      if (!earlier || (await contentHashOf(earlier.source ?? Buffer.of())) !== hash) continue
      await deleteUidsChunkedOrThrow(client, [own.uid], deleteSource(target.accountId, target.path))
      return { ...own, uid }
    }
    return own
  }
  const failure = 'could not look for the copy of another device:'
  return guarded(failure, () => inFolder(client, target.path, [own], look), own)
}
