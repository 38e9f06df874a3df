import type { ImapFlow } from 'imapflow'
import { describeImapError } from '#main/connections/imapErrors.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { runImapCommandChecked } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { invalidateMailboxListCache } from '#main/folders/MailboxListCache.ts'
import { guarded } from '#main/foundation/failures.ts'
import { appendFloorOf, appendMayHaveLanded, makeAppendFingerprint } from '#main/queue/AppendLanding.ts'
import { enqueueAction } from '#main/queue/OfflineQueueDAO.ts'
import { clearPendingAppend, contentHashOf, notePendingAppend } from '#main/queue/PendingAppends.ts'
import { encryptDraftToSelf } from '#main/sending/crypto/outgoingCrypto.ts'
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
} from '../drafts/draftRows.ts'
import { settleDraftRevision } from './DraftUploadDebt.ts'
import { createDraftsFolder, withDraftClient } from './draftConnection.ts'
import { buildRawDraftEmail, type DraftUpload, holdDraftWithMissingFiles } from './draftMessage.ts'
import { readBackDraft } from './draftReadBack.ts'
import {
  deleteDraftUidOnServer,
  deleteOrQueue,
  deleteSupersededDraftRevision,
  findDraftUids,
  removeDraftRevisionLeftInOtherAccount,
  sweepOrphanedDraftRevisions,
} from './draftRevisions.ts'
import { isDraftDeleted } from './uploadState.ts'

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
export async function appendDraftToImap(draft: DraftUpload, skipEnqueue: boolean): Promise<boolean> {
  try {
    const previous = revisionOfDraft(draft.pid)
    const target = ensureLocalDraftsMailbox(draft.accountId)
    if (!previous || !target) return false
    const upload = { draft, previous, target }
    if (draft.protection === 'device') return await keepOnDevice(upload)
    if (holdDraftWithMissingFiles(draft)) return false

    const isUp = await withDraftClient(draft.accountId, client => uploadOver(client, upload))
    if (isUp) await finishUpload(upload)
    if (isUp !== null) return isUp
  } catch (error) {
    if (!isNetworkError(error)) {
      console.error('appendDraftToImap error:', error)
      return false
    }
    console.warn(
      'appendDraftToImap: no connection, the upload waits for one',
      draft.pid,
      describeImapError(error),
    )
  }
  if (!skipEnqueue && !isDraftDeleted(draft.pid))
    guarded('appendDraftToImap: could not queue the upload:', () =>
      enqueueAction('append_draft', draft.accountId, { mailPid: draft.pid }),
    )
  return false
}

/** Such a draft is owed to no server, but it still follows its sender into another account. */
async function keepOnDevice(upload: Upload): Promise<false> {
  const { draft, previous, target } = upload
  settleDraftRevision(draft.pid, draft.revision)
  const stale = previousRevisionToRemove(upload)
  if (!changesAccount(upload) || (previous.uid > 0 && !stale)) return false
  followAccountWithoutUid(upload)
  refreshDraftLists(previous, target)
  if (stale) await removeDraftRevisionLeftInOtherAccount(stale)
  return false
}

async function uploadOver(client: ImapFlow, upload: Upload): Promise<boolean> {
  const { draft, target } = upload
  const raw = await messageForServer(draft)
  if (!raw) return false
  await openDraftsFolder(client, target)
  if (isDraftDeleted(draft.pid)) return false

  const { noteId, ...copy } = await append(client, upload, raw)
  const appended = { ...target, ...copy, identity: draft.messageId }
  const sweep = (keepUid: number) =>
    guarded('appendDraftToImap: could not take down revisions left without a uid', () =>
      sweepOrphanedDraftRevisions(client, appended, keepUid),
    )

  if (appended.uid === 0) {
    // The note stays: by it the next upload finds this copy.
    console.warn('appendDraftToImap: appended, but found no uid for the new revision', draft.pid)
    if (isDraftDeleted(draft.pid)) return sweep(0).then(() => false)
    db.prepare('UPDATE mails SET message_id = @messageId WHERE pid = @pid').run({
      pid: draft.pid,
      messageId: draft.messageId,
    })
    if (changesAccount(upload)) followAccountWithoutUid(upload)
    return true
  }
  if (!(await readBackDraft(client, draft, appended))) {
    // Nobody else knows this copy: the deletion saw only the UID that the row had before.
    if (await deleteOrQueue(appended, () => deleteDraftUidOnServer(client, appended))) await sweep(0)
    return false
  }
  if (changesAccount(upload)) settleDraftAccountChange(draft.pid, { thread: true })
  // Until the previous revision is down, the note is all that leads to it: the row names the new one.
  if (await removePrevious(client, upload, appended)) {
    clearPendingAppend(db, noteId)
    await sweep(appended.uid)
  }
  return true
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
    console.error(
      `appendDraftToImap: the draft could not be encrypted (${protection}), it stays on this device`,
      pid,
      error,
    )
  }
  writeDraftProtection(pid, 'device')
  settleDraftRevision(pid, draft.revision)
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
async function append(client: ImapFlow, upload: Upload, raw: Buffer) {
  const { draft, target } = upload
  const { accountId, mailboxPath } = target
  const noteId = notePendingAppend(db, {
    accountId,
    mailboxPath,
    contentHash: contentHashOf(raw),
    fingerprint: makeAppendFingerprint({
      messageId: draft.messageId,
      subject: draft.subject,
      from: draft.from.address,
    }),
    floor: appendFloorOf(client, mailboxPath),
    origin: 'draft',
  })
  const selectedValidity = selectedValidityIfPath(client, mailboxPath)
  try {
    const answer = await runImapCommandChecked(client, 'append', undefined, () =>
      client.append(mailboxPath, raw, ['\\Seen', '\\Draft'], new Date()),
    )
    const uid = answer.uid || (await findAppendedDraftUid(client, upload))
    return { noteId, uid, uidValidity: Number(answer.uidValidity ?? selectedValidity) }
  } catch (error) {
    if (!appendMayHaveLanded(error)) clearPendingAppend(db, noteId)
    throw error
  }
}

/** For a server without UIDPLUS. The previous revision bears the same Message-ID, under a lower UID. */
async function findAppendedDraftUid(client: ImapFlow, upload: Upload): Promise<number> {
  const { draft, previous, target } = upload
  const uids = await guarded('appendDraftToImap: lost the connection while looking up the new revision', () =>
    findDraftUids(client, draft.messageId),
  )
  const newest = Math.max(0, ...(uids ?? []))
  const isSameFolder = !changesAccount(upload) && previous.mailboxPath === target.mailboxPath
  return isSameFolder && newest <= previous.uid ? 0 : newest
}

/** True when this account is rid of it, or has to keep it. */
async function removePrevious(client: ImapFlow, upload: Upload, appended: DraftRevision): Promise<boolean> {
  const stale = changesAccount(upload) ? null : previousRevisionToRemove(upload)
  if (!stale) return true
  const revision = { ...stale, mailboxPath: stale.mailboxPath || appended.mailboxPath }
  if (revision.uid === appended.uid && revision.mailboxPath === appended.mailboxPath) return true
  return deleteOrQueue(revision, () => deleteSupersededDraftRevision(client, revision))
}

async function finishUpload(upload: Upload): Promise<void> {
  const { draft, previous, target } = upload
  const leftBehind = changesAccount(upload) && previousRevisionToRemove(upload)
  if (leftBehind) await removeDraftRevisionLeftInOtherAccount(leftBehind)
  settleDraftRevision(draft.pid, draft.revision)
  refreshDraftLists(...(changesAccount(upload) ? [previous, target] : [target]))
}

function previousRevisionToRemove({ draft, previous }: Upload): DraftRevision | null {
  if (previous.uid === 0) return null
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
