import type { ImapFlow } from 'imapflow'
import { deleteUidsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { compareMails, traitsOf } from '#main/identity/compareMails.ts'
import { inFolder, type UidRef } from '#main/localCopy/folders/serverFolders.ts'
import type { Folder } from '#main/localCopy/mails/mailPlaces.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { uidsLeavingFolder } from '#main/localCopy/queue/PendingMoveActions.ts'
import type { Landed } from '#main/queue/AppendLanding.ts'
import type { AppendTarget } from '#main/queue/checkedAppend.ts'
import { readMessageStarts } from '#main/queue/messageStarts.ts'

/** So far below a copy lies that of a device which moved the same mails at the same moment. */
const NEIGHBOURS = 20

/**
 * On a server without MOVE, two devices that move a mail at the same moment, as by the same rule, both copy it. Each
 * looks once it has marked the original, so that no copy comes later unmarked, and keeps the first one: that is never
 * deleted. Works on the selected target folder, and returns the mails with the uids that they have now.
 */
export async function keepFirstCopies<Mail extends { newUid: number }>(
  client: ImapFlow,
  target: Folder,
  moved: readonly Mail[],
  isOtherMail: (uid: number, mail: Mail) => boolean,
): Promise<Mail[]> {
  const own = new Set(moved.map(mail => mail.newUid))
  const range = `${Math.max(1, Math.min(...own) - NEIGHBOURS)}:${Math.max(...own)}`
  const unmarked = await client.search({ uid: range, deleted: false }, { uid: true })
  if (!Array.isArray(unmarked) || unmarked.every(uid => own.has(uid))) return [...moved]

  const items = { envelope: true, size: true, internalDate: true }
  const found = await client.fetchAll([...own.union(new Set(unmarked))], items, { uid: true })
  // Some servers give each copy an id of its own.
  const traits = new Map(found.map(mail => [mail.uid, { ...traitsOf(mail), serverId: undefined }]))
  const looksLike = (uid: number, { newUid }: Mail) =>
    uid < newUid && traits.has(newUid) && compareMails(traits.get(uid)!, traits.get(newUid)!) === 'same'
  const leaving = uidsLeavingFolder(db, target.accountId, target.path)
  const others = unmarked
    .filter(uid => !own.has(uid) && !leaving.has(uid) && traits.has(uid))
    .filter(uid => moved.some(mail => looksLike(uid, mail)))
    .sort((a, b) => a - b)
  if (others.length === 0) return [...moved]

  const starts = await readMessageStarts(client, [...own, ...others])
  const spare: number[] = []
  const kept = moved.map(mail => {
    const start = starts.get(mail.newUid)
    const isFirst = (uid: number) =>
      looksLike(uid, mail) && start !== undefined && starts.get(uid) === start && !isOtherMail(uid, mail)
    const index = others.findIndex(isFirst)
    if (index < 0) return mail
    spare.push(mail.newUid)
    return { ...mail, newUid: others.splice(index, 1)[0]! }
  })
  await guarded('a second copy of a moved mail stays:', () =>
    deleteUidsChunkedOrThrow(client, spare, deleteSource(target.accountId, target.path)),
  )
  return kept
}

/**
 * The same for a copy that was appended, as by a rule that runs on several devices. Two accounts may show the same folder:
 * `original` is the mail itself, where it is about to be deleted.
 */
export async function keepFirstCopy(target: AppendTarget, own: Landed, original?: UidRef): Promise<Landed> {
  const client = target.client()
  const isOriginal = (uid: number) =>
    uid === original?.uid && (!original.uidValidity || original.uidValidity === own.uidValidity)
  const look = () => keepFirstCopies(client, target, [{ newUid: own.uid }], isOriginal)
  const kept = await guarded('could not look for the copy of another device:', () =>
    inFolder(client, target.path, [own], look),
  )
  return { ...own, uid: kept?.[0]?.newUid ?? own.uid }
}
