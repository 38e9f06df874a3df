import type { FetchMessageObject, ImapFlow } from 'imapflow'
import {
  imapConnectionGoneError,
  isImapConnectionGone,
  isMissingMailboxError,
} from '#main/connections/imapErrors.ts'
import { ImapCommandRejectedError } from '#main/connections/imapStoreErrors.ts'
import { deleteUidsChunkedOrThrow, runImapCommandChecked } from '#main/connections/imapStoreOps.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { type EnvelopeFingerprint, fingerprintOfEnvelope } from '#main/identity/envelopeFingerprint.ts'
import { noteAppendedMail } from '#main/identity/knownMails.ts'
import { replaceMissingTarget } from '#main/localCopy/folders/serverFolders.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { dropDeletedMarkFromRows, withoutDeletedFlag } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { listIn } from '#main/localCopy/queue/payloads.ts'
import type { ReplayTarget } from '#main/localCopy/queue/uidHandover.ts'
import { labelCarriedTags } from '#main/tags/gmail/GmailLabelWriter.ts'
import {
  APPEND_UNVERIFIED_FAILURE,
  appendFloorOf,
  appendMayHaveLanded,
  probeAppendLanding,
} from '../AppendLanding.ts'
import {
  appendFlagsForCarriedTags,
  type CarriedTag,
  carryIdentityMetadata,
  dropKeywordsOfUnassignedTags,
  identityOfMessageId,
  identityOfPid,
  releaseCarriedIdentityMetadata,
  tagsOfIdentity,
} from '../IdentityMetadataCarry.ts'
import { markAsRead } from '../moveSelected.ts'
import { keepApartInAccount } from '../namesApart.ts'
import {
  clearPendingAppend,
  clearPendingAppendsOfMessage,
  contentHashOf,
  floorOfNotes,
  notePendingAppend,
  pendingAppendsOf,
} from '../PendingAppends.ts'
import { describeMails, locateMovedInTarget, type MoveTarget, uidsOfOtherMails } from './findCopies.ts'
import { assertSelectedIsWritable, withReplayLock, withReplayUids } from './replayConnection.ts'
import type { Landed, MoveStep } from './replayResult.ts'

// Between accounts a move is FETCH, APPEND and delete. A mail is deleted only once its copy is in the target, and
// the note of its APPEND is kept until then: a try that is cut off anywhere finds the copy and makes no second one.

interface Transfer {
  sourceClient: ImapFlow
  targetClient: ImapFlow
  target: MoveTarget
  /** The mails that were in the source then. The others were moved or deleted before, perhaps by an earlier try. */
  inSource: ReadonlyMap<number, unknown>
  /** The notes of the APPENDs that stand for these mails. */
  noteIds: (number | null)[]
}

interface Message {
  source: Buffer
  flags: string[]
  internalDate: FetchMessageObject['internalDate']
  contentHash: string
  fingerprint: EnvelopeFingerprint
}

/**
 * Moves mails of one folder, until it is late. When one is refused, those before it are finished before the error is
 * thrown. The source folder is free while the target takes a mail: that may last minutes, or never end.
 */
export async function replayCrossAccountMove(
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
  const transfer: Transfer = { sourceClient, targetClient, target, inSource, noteIds: [] }
  const arrived = new Map<ReplayTarget, Landed | undefined>(
    await locateMovedInTarget(targetClient, target, mails, inSource, sourceClient),
  )
  try {
    for (const mail of mails.filter(mail => !arrived.has(mail))) {
      if (step.done.size + arrived.size > 0 && step.isLate()) break
      const message = inSource.has(mail.uid)
        ? await withReplayUids(sourceClient, path, 'cross-move:fetch', [mail], () =>
            fetchMessage(transfer, mail),
          )
        : null
      if (message) arrived.set(mail, await copyIntoTarget(transfer, message))
      else step.done.set(mail, undefined)
    }
  } finally {
    await finishArrived(transfer, arrived, step)
  }
}

/** From the selected folder; null when the mail is gone. */
async function fetchMessage({ sourceClient, target }: Transfer, mail: ReplayTarget): Promise<Message | null> {
  const query = { source: true, flags: true, internalDate: true, envelope: true }
  const [fetched] = await sourceClient.fetchAll(String(mail.uid), query, { uid: true })
  if (isImapConnectionGone(sourceClient)) throw imapConnectionGoneError()
  if (!fetched) return null
  if (!fetched.source) throw new ImapCommandRejectedError('fetch', `uid ${mail.uid}`)

  const tags = tagsOf(target, mail)
  const own = withoutDeletedFlag(fetched.flags)
  // Without an id a mail has no tags here, and its keywords are the server's alone.
  const kept =
    isCarried(target) && identityOf(target, mail)
      ? dropKeywordsOfUnassignedTags(
          db,
          own,
          tags.map(tag => tag.id),
        )
      : own
  return {
    source: fetched.source,
    flags: appendFlagsForCarriedTags(kept, tags),
    internalDate: fetched.internalDate,
    contentHash: await contentHashOf(fetched.source),
    fingerprint: fingerprintOfEnvelope(fetched.envelope),
  }
}

/** Undefined for a copy that is stored under a uid that the server does not tell. */
async function copyIntoTarget(transfer: Transfer, message: Message): Promise<Landed | undefined> {
  const { targetClient } = transfer
  const attempt = (target: MoveTarget) =>
    withReplayLock(targetClient, target.path, 'cross-move:append', async () => {
      const there = { ...transfer, target }
      const landed = (await findEarlierAppend(there, message)) ?? (await append(there, message))
      if (landed) target.taken.add(landed.uid)
      return landed
    })
  try {
    return await attempt(transfer.target)
  } catch (error) {
    if (!isMissingMailboxError(error)) throw error
    const path = await replaceMissingTarget(targetClient, transfer.target)
    return attempt({ ...transfer.target, path })
  }
}

/** Some servers rewrite what they store, so that only the notes lead to the copy. */
async function findEarlierAppend(
  { targetClient, target, noteIds }: Transfer,
  message: Message,
): Promise<Landed | undefined> {
  const notes = pendingAppendsOf(db, target.accountId, target.path, message.contentHash)
  if (notes.length === 0) return undefined
  noteIds.push(...notes.map(note => note.id))
  const landing = await probeAppendLanding(targetClient, target.path, {
    fingerprint: message.fingerprint,
    floor: floorOfNotes(notes),
    excluded: uidsOfOtherMails(target, 1),
  })
  if (landing.state === 'unknown') throw new Error(APPEND_UNVERIFIED_FAILURE)
  return landing.state === 'landed' ? { uid: landing.uid, uidValidity: landing.uidValidity } : undefined
}

async function append(
  { targetClient: client, target, noteIds }: Transfer,
  message: Message,
): Promise<Landed | undefined> {
  const { accountId, path, taken } = target
  const { contentHash, fingerprint } = message
  const floor = appendFloorOf(client, path)
  const noteId = notePendingAppend(db, {
    accountId,
    mailboxPath: path,
    contentHash,
    fingerprint,
    floor,
    origin: 'replay',
  })
  noteAppendedMail(accountId, {
    messageId: fingerprint.messageId,
    size: message.source.length,
    receivedAt: message.internalDate,
  })
  const send = () => client.append(path, message.source, message.flags, message.internalDate)
  const answer = await runImapCommandChecked(client, 'append', undefined, send).catch(error => {
    if (!appendMayHaveLanded(error)) clearPendingAppend(db, noteId)
    throw error
  })
  noteIds.push(noteId)
  if (answer.uid)
    return { uid: answer.uid, uidValidity: uidValidityOf(answer.uidValidity) || (floor?.uidValidity ?? 0) }
  const landing = await probeAppendLanding(client, path, { fingerprint, floor, excluded: taken })
  return landing.state === 'landed' ? { uid: landing.uid, uidValidity: landing.uidValidity } : undefined
}

/** Deletes the sources of the mails that are in the target, and brings their tags and notes after them. */
async function finishArrived(
  { sourceClient, targetClient, target, inSource, noteIds }: Transfer,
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
  const uncarried = new Set<string>()
  if (!isCarried(target)) carryIdentityMetadata(db, accountId, target.accountId, identities, uncarried)
  dropDeletedMarkFromRows(
    db,
    mails.map(mail => mail.mailPid),
  )

  const copied = mails.flatMap(({ uid }) => (inSource.has(uid) ? uid : []))
  const outcome = await withReplayUids(sourceClient, mailboxPath, 'cross-move:delete', mails, (_, path) =>
    deleteUidsChunkedOrThrow(sourceClient, copied, deleteSource(accountId, path)),
  ).catch(error => {
    if (!(error instanceof ImapCommandRejectedError)) throw error
    step.leftInSource.push(...mails)
    return 'refused'
  })
  for (const [mail, landed] of arrived) step.done.set(mail, landed)
  for (const id of noteIds) clearPendingAppend(db, id)
  for (const identity of identities) clearPendingAppendsOfMessage(db, target.accountId, target.path, identity)
  if (outcome === 'expunged')
    releaseCarriedIdentityMetadata(db, accountId, target.accountId, identities, uncarried)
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
    await labelCarriedTags(
      db,
      targetClient,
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
