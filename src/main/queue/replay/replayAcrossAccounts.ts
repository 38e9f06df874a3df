import type { ImapFlow } from 'imapflow'
import { ImapCommandRejectedError } from '#main/connections/imapStoreErrors.ts'
import { deleteUidsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { MailboxRoom } from '#main/connections/MailboxRoom.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { dropDeletedMarkFromRows } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { deleteLeftBehind } from '#main/localCopy/queue/leavingMails.ts'
import { listIn } from '#main/localCopy/queue/payloads.ts'
import type { ReplayTarget } from '#main/localCopy/queue/uidHandover.ts'
import { writeTagLabels } from '#main/tags/gmail/GmailLabelWriter.ts'
import { APPEND_UNVERIFIED_FAILURE } from '../AppendLanding.ts'
import { type AppendTarget, appendCheckingLanding, fetchForAppend } from '../checkedAppend.ts'
import {
  appendFlagsForCarriedTags,
  type CarriedTag,
  carryIdentityMetadata,
  dropKeywordsOfUnassignedTags,
  identityOfMessageId,
  identityOfPid,
  releaseIdentityMetadata,
  tagsOfIdentity,
} from '../IdentityMetadataCarry.ts'
import { markAsRead } from '../moveOnServer.ts'
import { keepApartInAccount } from '../namesApart.ts'
import { takeOutOfTrash } from '../outOfTrash.ts'
import { clearPendingAppend, clearPendingAppendsOfMessage } from '../PendingAppends.ts'
import { describeMails, locateMovedInTarget, type MoveTarget, uidsOfOtherMails } from './findCopies.ts'
import { assertSelectedIsWritable, withReplayLock, withReplayUids } from './replayConnection.ts'
import type { Landed, MoveStep } from './replayResult.ts'

// Between accounts a move is FETCH, APPEND and delete. A mail is deleted only once its copy is in the target, and
// the note of its APPEND is kept until then: a try that is cut off anywhere finds the copy and makes no second one.

interface Transfer {
  sourceClient: ImapFlow
  target: MoveTarget
  there: AppendTarget & { notesOfLanded: number[] }
  /** The mails that were in the source then. The others were moved or deleted before, perhaps by an earlier try. */
  inSource: ReadonlyMap<number, unknown>
}

/**
 * Moves mails of one folder, until it is late. When one is refused, those before it are finished before the error is
 * thrown. The source folder is free while the target takes a mail: that may last minutes, or never end.
 */
export async function replayAcrossAccounts(
  sourceClient: ImapFlow,
  targetClient: ImapFlow,
  target: MoveTarget,
  mails: ReplayTarget[],
  step: MoveStep,
): Promise<void> {
  const path = mails[0]!.mailboxPath
  const inSource = await withReplayUids(sourceClient, path, 'cross-move:look', mails, async uids => {
    // Where nothing can be deleted, the mails would end up in both accounts.
    await assertSelectedIsWritable(sourceClient)
    if (target.action.payload.markAsReadFirst) await markAsRead(sourceClient, uids)
    return describeMails(sourceClient, uids)
  })
  const transfer: Transfer = { sourceClient, target, there: appendTargetOf(target, targetClient), inSource }
  const arrived = new Map<ReplayTarget, Landed | undefined>(
    await locateMovedInTarget(targetClient, target, mails, inSource, sourceClient),
  )
  try {
    for (const mail of mails.filter(mail => !arrived.has(mail))) {
      if (step.done.size + arrived.size > 0 && step.isLate()) break
      if (inSource.has(mail.uid)) arrived.set(mail, await copyIntoTarget(transfer, mail))
      else step.done.set(mail, undefined)
    }
  } finally {
    await finishArrived(transfer, arrived, step)
  }
}

function appendTargetOf(target: MoveTarget, client: ImapFlow): Transfer['there'] {
  const { accountId, path } = target
  return {
    accountId,
    path,
    client: () => client,
    // The next try of the queue has a new one.
    reconnect: async () => false,
    lock: (client, path, work) => withReplayLock(client, path, 'cross-move:append', work),
    uidsOfOthers: path => uidsOfOtherMails({ ...target, path }, 1),
    next: null,
    room: new MailboxRoom(),
    notesOfLanded: [],
  }
}

/** Undefined for a copy that is stored under a uid that the server does not tell. */
async function copyIntoTarget(
  { sourceClient, target, there }: Transfer,
  mail: ReplayTarget,
): Promise<Landed | undefined> {
  const { mailboxPath, uid } = mail
  const message = await withReplayUids(sourceClient, mailboxPath, 'cross-move:fetch', [mail], () =>
    fetchForAppend(sourceClient, uid),
  )
  // Another device may just have taken it, which the next try finds out.
  if (!message) throw new ImapCommandRejectedError('fetch', `uid ${uid}`)
  const flags = flagsInTarget(target, mail, message.flags)
  const carried = { ...message, flags }
  const result =
    (await takeOutOfTrash(there, mail.mailPid, carried)) ??
    (await appendCheckingLanding(there, carried, 'replay'))
  if (result.state === 'landed-unlocated') return undefined
  if (result.state !== 'landed') throw result.error ?? new Error(APPEND_UNVERIFIED_FAILURE)
  target.taken.add(result.uid)
  return result
}

function flagsInTarget(target: MoveTarget, mail: ReplayTarget, flags: string[]): string[] {
  const tags = tagsOf(target, mail)
  // Without an id a mail has no tags here, and its keywords are the server's alone.
  const isTagged = isCarried(target) && identityOf(target, mail)
  const tagIds = tags.map(tag => tag.id)
  return appendFlagsForCarriedTags(isTagged ? dropKeywordsOfUnassignedTags(db, flags, tagIds) : flags, tags)
}

/** Deletes the sources of the mails that are in the target, and brings their tags and notes after them. */
async function finishArrived(
  { sourceClient, target, there, inSource }: Transfer,
  arrived: ReadonlyMap<ReplayTarget, Landed | undefined>,
  step: MoveStep,
): Promise<void> {
  const mails = [...arrived.keys()]
  if (mails.length === 0) return
  const { accountId, mailboxPath } = mails[0]!
  // Most rows are there already. Those that stayed follow now.
  const targetId = formatMailboxId(target.path, target.accountId)
  for (const mail of mails) keepApartInAccount(db, mail.mailPid, target.accountId, targetId)
  const identities = mails.map(mail => identityOf(target, mail))
  if (!isCarried(target)) carryIdentityMetadata(db, accountId, target.accountId, identities)
  dropDeletedMarkFromRows(
    db,
    mails.map(mail => mail.mailPid),
  )

  const copied = mails.flatMap(({ uid }) => (inSource.has(uid) ? uid : []))
  const outcome = await withReplayUids(sourceClient, mailboxPath, 'cross-move:delete', mails, (_, path) =>
    target.action.payload.to_trash
      ? deleteLeftBehind(sourceClient, copied, { accountId, path })
      : deleteUidsChunkedOrThrow(sourceClient, copied, deleteSource(accountId, path)),
  ).catch(error => {
    if (!(error instanceof ImapCommandRejectedError)) throw error
    step.leftInSource.push(...mails)
    return 'refused'
  })
  for (const [mail, landed] of arrived) step.done.set(mail, landed)
  for (const id of there.notesOfLanded) clearPendingAppend(db, id)
  for (const identity of identities) clearPendingAppendsOfMessage(db, target.accountId, target.path, identity)
  if (outcome === 'expunged') releaseIdentityMetadata(db, accountId, identities)
  else
    console.warn(
      `[OfflineQueue] cross-account move: ${mails.length} source copies stay in ${accountId}/${maskName(mailboxPath)} (${outcome})`,
    )

  // The mails have moved, whatever becomes of their labels.
  await guarded('[OfflineQueue] labels of the carried tags failed:', async () => {
    const labelled = mails.flatMap((mail, index) => {
      const uid = arrived.get(mail)?.uid
      const identity = identities[index]
      return uid && identity ? [{ uid, identity, tags: tagsOf(target, mail) }] : []
    })
    await writeTagLabels(
      there.client(),
      target.accountId,
      target.path,
      labelled.filter(({ tags }) => tags.length > 0),
    )
  })
}

/** Tags and note went into the target when the move was queued; from then on the target's are the truth. */
function isCarried({ action }: MoveTarget): boolean {
  return action.payload.metadata_carried === true
}

function identityOf({ action }: MoveTarget, mail: ReplayTarget): string | null {
  return (
    identityOfPid(db, mail.mailPid) ?? identityOfMessageId(listIn(action.payload.message_ids)[mail.index])
  )
}

function tagsOf(target: MoveTarget, mail: ReplayTarget): CarriedTag[] {
  const accountIds = isCarried(target) ? [target.accountId] : [mail.accountId, target.accountId]
  return tagsOfIdentity(db, accountIds, identityOf(target, mail))
}
