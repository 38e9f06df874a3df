import type { ImapFlow } from 'imapflow'
import { classifyAppendRefusal, describeImapError } from '#main/connections/imapErrors.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { runImapCommandChecked } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { makeFingerprint } from '#main/identity/envelopeFingerprint.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import { isSelectedReadOnly } from '#main/localCopy/folders/serverFolders.ts'
import { wasThreadEnded } from '#main/mime/parser/messageThreads.ts'
import { appendFloorOf, appendMayHaveLanded } from '#main/queue/AppendLanding.ts'
import { appendFlagsForCarriedTags, tagsOfIdentity } from '#main/queue/IdentityMetadataCarry.ts'
import {
  clearPendingAppend,
  contentHashOf,
  noteDraftDiscarded,
  notePendingAppend,
  type PendingAppend,
  pendingDraftAppends,
} from '#main/queue/PendingAppends.ts'
import { finishBeforeExit } from '#main/runtime/exitState.ts'
import { findOutboxItemForDraft, isMailLeaving } from '#main/sending/outbox/OutboxDAO.ts'
import { encryptDraftToSelf } from '#main/sending/protection/protect.ts'
import { dropOvertakenDraft } from '../drafts/deleteDraft.ts'
import { writeDraftProtection } from '../drafts/draftProtection.ts'
import {
  type DraftFolder,
  type DraftRevision,
  ensureLocalDraftsMailbox,
  isBehindQueuedMove,
  moveDraftRow,
  refreshDraftLists,
  revisionOfDraft,
  settleDraftAccountChange,
  starOfDraft,
  tieToCopy,
} from '../drafts/draftRows.ts'
import { draftWindowFor } from '../windows/DraftWindowRegistry.ts'
import { tellOfChangeElsewhere } from '../windows/draftsElsewhere.ts'
import { draftOwesServer, draftUploadTarget, settleDraftRevision } from './DraftUploadDebt.ts'
import { removeLeftoversOfDiscardedDrafts } from './discardedDrafts.ts'
import { createDraftsFolder, withDraftClient } from './draftConnection.ts'
import {
  buildRawDraftEmail,
  DRAFT_MARK_FIELD,
  type DraftUpload,
  draftMark,
  holdDraftWithMissingFiles,
  holdTooLargeDraft,
  noteTooLarge,
} from './draftMessage.ts'
import {
  asNumberedNow,
  beginRemoval,
  carryOutRemoval,
  findByField,
  findDraftUids,
  findOwnCopies,
  hasCopy,
  removeOwnCopies,
} from './draftRevisions.ts'
import { isUntouchedSinceRestore, releaseDraft } from './draftsOnlyHere.ts'
import { wasSentSinceBackup } from './sentDrafts.ts'
import { appendStateOf, isDraftDeleted } from './uploadState.ts'

interface Upload {
  draft: DraftUpload
  /** What the row named when the upload began. */
  previous: DraftRevision
  target: DraftFolder & { mailboxId: string }
}

/**
 * Puts a new revision into the server's Drafts folder, and only then takes the previous one
 * down. True once the revision is up; otherwise the draft stays owed. Never rejects.
 */
export async function appendDraftToImap(draft: DraftUpload): Promise<boolean> {
  try {
    const previous = revisionOfDraft(draft.pid)
    const target = previous && folderOfNextRevision(draft, previous)
    if (!previous || !target) return false
    const upload = { draft, previous, target }
    if (draft.protection === 'device') return await keepOnDevice(upload)
    if (holdDraftWithMissingFiles(draft) || holdTooLargeDraft(draft)) return false

    const isUp = await withDraftClient(draft.accountId, client => uploadOver(client, upload))
    if (isUp) finishUpload(upload)
    return isUp === true
  } catch (error) {
    if (classifyAppendRefusal(error) === 'too-big') noteTooLarge(draft)
    if (isNetworkError(error)) {
      appendStateOf(draft.pid).cutOffs++
      console.warn('appendDraftToImap: the connection was lost', draft.pid, describeImapError(error))
    } else console.error('appendDraftToImap error:', error)
    return false
  }
}

/** Drafts, unless the user has filed the draft elsewhere since it was saved. */
function folderOfNextRevision(
  { pid, accountId }: DraftUpload,
  { mailboxPath, role }: NonNullable<ReturnType<typeof revisionOfDraft>>,
) {
  return draftUploadTarget(pid) > 0 || !mailboxPath || isDraftsSpecialUse(role)
    ? ensureLocalDraftsMailbox(accountId)
    : { accountId, mailboxPath, mailboxId: formatMailboxId(mailboxPath, accountId) }
}

/**
 * Such a draft is owed to no server, and what went up before it had to stay here is taken down. It still follows its
 * sender into another account.
 */
async function keepOnDevice(upload: Upload, client?: ImapFlow): Promise<false> {
  const { draft, previous, target } = upload
  const stale = previousRevisionToRemove(upload)
  // Its copy is being moved, and is still owed its removal.
  if (previous.uid > 0 && !stale) return false
  settleDraftRevision(draft.pid, draft.revision)
  const hasLeftovers = noteDraftDiscarded(db, draft.messageId) > 0
  if (stale || changesAccount(upload)) {
    const removal = db.transaction(() => {
      if (!changesAccount(upload)) releaseDraft(draft.pid, draft.messageId)
      moveDraftRow(draft.pid, target)
      return stale && beginRemoval(stale)
    })()
    if (changesAccount(upload)) settleDraftAccountChange(draft.pid, { thread: false })
    refreshDraftLists(previous, target)
    if (stale && removal)
      await carryOutRemoval(stale, removal, stale.accountId === draft.accountId ? client : undefined)
  }
  if (hasLeftovers) await removeLeftoversOfDiscardedDrafts(previous.accountId)
  return false
}

async function uploadOver(client: ImapFlow, begun: Upload): Promise<boolean> {
  const { draft, target } = begun
  if (await wasSentSinceBackup(client, draft)) {
    dropOvertakenDraft(draft, target)
    return false
  }
  // Whether another device has taken it up shows where it lies, and the outbox looks there before the mail leaves.
  if (changesAccount(begun) && findOutboxItemForDraft(draft.pid)) return false
  const previous = await copyOnServer(client, begun)
  const upload = { ...begun, previous }
  if (previous.uid === 0 && begun.previous.uid > 0) {
    tellOfChangeElsewhere(draft.pid)
    // The outbox is to find out, too, before the mail leaves.
    if (findOutboxItemForDraft(draft.pid) && !isUntouchedSinceRestore(draft.pid)) return false
  }
  if (isMailLeaving(draft.accountId)) return false
  const raw = await messageForServer(draft)
  if (isDraftDeleted(draft.pid)) return false
  if (!raw) return keepOnDevice(begun, client)
  await openDraftsFolder(client, target)
  // Each revision would stay there for good, and somebody who shares the folder could send the mail again.
  if (await isSelectedReadOnly(client)) return false
  if (isDraftDeleted(draft.pid) || (await isUpAlready(client, begun))) return false
  // What earlier uploads may have left without an answer goes once the new copy is up.
  const earlier = pendingDraftAppends(db, target.accountId, target.mailboxPath, draft.messageId)
  if (await wentOnSinceBackup(client, begun, earlier)) {
    // A window that shows the draft may still be written in.
    if (!draftWindowFor(draft.pid)) dropOvertakenDraft(draft, target)
    return false
  }

  const { noteId, ...copy } = await append(client, upload, raw)
  const { uid } = copy
  if (uid === 0) {
    // The note stays: by it the next upload finds this copy.
    console.warn('appendDraftToImap: appended, but found no uid for the new revision', draft.pid)
    if (!isDraftDeleted(draft.pid) && changesAccount(upload)) followAccountWithoutUid(upload)
    return !isDraftDeleted(draft.pid)
  }

  // No wait from here to the end of the transaction: a save or a deletion lands wholly before or after.
  const isDeleted = isDraftDeleted(draft.pid)
  // Nobody else knows the copy of a deleted draft: the deletion saw only the UID that the row had before.
  const stale = isDeleted
    ? { ...target, ...copy, identity: draft.messageId }
    : previousRevisionToRemove(upload)
  const removal = db.transaction(() => {
    clearPendingAppend(db, noteId)
    if (!isDeleted) tieToCopy(draft, target, copy)
    return stale && beginRemoval(stale)
  })()
  if (!isDeleted && changesAccount(upload)) settleDraftAccountChange(draft.pid, { thread: true })
  if (stale && removal) {
    if (stale.accountId === target.accountId) await carryOutRemoval(stale, removal, client)
    // The server that the draft has left may hang, and the next text must not wait for it.
    else void finishBeforeExit(carryOutRemoval(stale, removal))
  }
  await guarded('appendDraftToImap: could not take down what earlier uploads have left', () =>
    removeOwnCopies(client, target, earlier, isDeleted ? 0 : uid),
  )
  // From before the draft was filed elsewhere or changed its account.
  noteDraftDiscarded(db, draft.messageId)
  await removeLeftoversOfDiscardedDrafts(target.accountId)
  return !isDeleted
}

/** Without a UID once another device has changed, sent or deleted it. A folder that cannot be opened tells nothing. */
async function copyOnServer(client: ImapFlow, upload: Upload): Promise<DraftRevision> {
  const { previous } = upload
  if (previous.uid === 0 || changesAccount(upload)) return previous
  try {
    const copy = await asNumberedNow(client, previous)
    return copy.uid > 0 && (await hasCopy(client, copy)) ? copy : { ...copy, uid: 0 }
  } catch (error) {
    if (isNetworkError(error)) throw error
    return previous
  }
}

/** A draft that lost its UID without a newer text here, as in a restored backup: the next sync ties it to its copy. */
async function isUpAlready(client: ImapFlow, { draft, previous }: Upload): Promise<boolean> {
  if (previous.uid > 0 || draftOwesServer(draft.pid)) return false
  return (await findDraftUids(client, draft.messageId)).length > 0
}

/** A draft that a backup brought back before it went up has done so since, when the server has another copy than it had then. */
async function wentOnSinceBackup(
  client: ImapFlow,
  { draft, previous }: Upload,
  earlier: readonly PendingAppend[],
): Promise<boolean> {
  if (!isUntouchedSinceRestore(draft.pid)) return false
  const copies = await findDraftUids(client, draft.messageId)
  const hasOlder = copies.includes(previous.uid) || (await findOwnCopies(client, earlier)).length > 0
  return copies.length > 0 && !hasOlder
}

/** Null for a protected draft that cannot be encrypted: it stays on this device from now on. */
async function messageForServer(draft: DraftUpload): Promise<Buffer | null> {
  const { pid, protection } = draft
  const raw = await buildRawDraftEmail(draft)
  if (!protection) return raw
  try {
    if (protection !== 'device')
      return await encryptDraftToSelf(draft.accountId, raw, protection, draft.from.address)
  } catch (error) {
    if (wasThreadEnded(error)) throw error
    console.error(
      `appendDraftToImap: the draft could not be encrypted (${protection}), it stays on this device`,
      pid,
      error,
    )
  }
  writeDraftProtection(pid, 'device')
  return null
}

/** A folder that still cannot be opened is left to the APPEND, whose answer tells why. */
async function openDraftsFolder(client: ImapFlow, { accountId, mailboxPath }: DraftFolder): Promise<void> {
  const open = () => client.mailboxOpen(mailboxPath).catch(() => null)
  if (await open()) return
  await guarded('appendDraftToImap: could not create the Drafts folder:', () =>
    createDraftsFolder(client, mailboxPath),
  )
  invalidateMailboxListCache(accountId)
  await open()
}

/** The APPEND is noted beforehand, because its answer may be lost while its message is stored. */
async function append(client: ImapFlow, { draft, target }: Upload, raw: Buffer) {
  const { accountId, mailboxPath } = target
  const tags = tagsOfIdentity(db, [accountId], draft.messageId)
  const note = {
    accountId,
    mailboxPath,
    contentHash: await contentHashOf(raw),
    fingerprint: makeFingerprint({
      messageId: draft.messageId,
      subject: draft.subject,
      from: draft.from.address,
    }),
    floor: appendFloorOf(client, mailboxPath),
    origin: 'draft' as const,
  }
  const noteId = notePendingAppend(db, note)
  appendStateOf(draft.pid).noteId = noteId
  const selectedValidity = selectedValidityIfPath(client, mailboxPath)
  const flags = appendFlagsForCarriedTags(['\\Seen', '\\Draft', ...starOfDraft(draft.pid)], tags)
  const stored = { noteId, flags, size: raw.length }
  try {
    const answer = await runImapCommandChecked(client, 'append', undefined, () =>
      client.append(mailboxPath, raw, flags, new Date()),
    )
    const uidValidity = Number(answer.uidValidity ?? selectedValidity)
    if (answer.uid) return { ...stored, uid: answer.uid, uidValidity }
  } catch (error) {
    if (!appendMayHaveLanded(error)) clearPendingAppend(db, noteId)
    throw error
  }
  return { ...stored, uid: await findAppendedDraftUid(client, note), uidValidity: selectedValidity }
}

/** For a server without UIDPLUS. Only when the folder has several new copies, their bytes must tell. */
async function findAppendedDraftUid(
  client: ImapFlow,
  note: Pick<PendingAppend, 'contentHash' | 'fingerprint' | 'floor'>,
): Promise<number> {
  try {
    const { messageId } = note.fingerprint
    const isNew = (uid: number) => note.floor !== null && uid >= note.floor.uidNext
    let added = (await findDraftUids(client, messageId)).filter(isNew)
    if (added.length === 0 && messageId)
      added = (await findByField(client, DRAFT_MARK_FIELD, draftMark(messageId))).filter(isNew)
    return (added.length === 1 ? added : await findOwnCopies(client, [note]))[0] ?? 0
  } catch (error) {
    if (isNetworkError(error)) throw error
    console.warn('appendDraftToImap: could not look up the new revision:', error)
    return 0
  }
}

function finishUpload(upload: Upload): void {
  const { draft, previous, target } = upload
  settleDraftRevision(draft.pid, draft.revision)
  refreshDraftLists(...(changesAccount(upload) ? [previous, target] : [target]))
}

function previousRevisionToRemove({ draft, previous }: Upload): DraftRevision | null {
  if (previous.uid === 0 || !previous.mailboxPath) return null
  if (!isBehindQueuedMove(draft.pid)) return previous
  console.warn(
    "appendDraftToImap: a queued move still owes the old revision's uid, left on the server",
    previous.uid,
  )
  return null
}

function changesAccount({ previous, target }: Upload): boolean {
  return previous.accountId !== target.accountId
}

function followAccountWithoutUid({ draft, target }: Upload): void {
  moveDraftRow(draft.pid, target)
  settleDraftAccountChange(draft.pid, { thread: false })
}
