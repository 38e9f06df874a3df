import type { FetchMessageObject, ImapFlow } from 'imapflow'
import {
  imapConnectionGoneError,
  isImapConnectionGone,
  isMissingMailboxError,
  isPassingRefusal,
} from '#main/connections/imapErrors.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { deleteUidsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { getFullMessageId } from '#main/foundation/mails/messageIds.ts'
import { identityMatches } from '#main/identity/envelopeIdentity.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { foldersNumberedLike } from '#main/localCopy/folders/renamedElsewhere.ts'
import { assertUidGeneration } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { sourceCopiesDeletePayload } from '#main/localCopy/queue/SourceCopyDeletes.ts'
import {
  clearPendingAppend,
  contentHashOf,
  type PendingAppend,
  stillPending,
} from '#main/queue/PendingAppends.ts'
import { WorkInProgress } from '#main/queue/WorkInProgress.ts'
import { type DraftFolder, type DraftRevision, dropRowsOfCopy } from '../drafts/draftRows.ts'
import { selectFolder, withDraftClient } from './draftConnection.ts'
import { DRAFT_MARK_FIELD, draftMark } from './draftMessage.ts'
import { isNoteOfRunningUpload } from './uploadState.ts'

/**
 * Takes revisions of a draft off the server: the one that its row was saved over, and those whose
 * bytes this device has uploaded. Any other copy under its Message-ID is what another device wrote.
 */

/** Throws for a renumbered folder, a refusal and a lost connection. */
export async function deleteDraftUidOnServer(
  client: ImapFlow,
  { accountId, mailboxPath, uid, uidValidity }: Omit<DraftRevision, 'identity' | 'size'>,
): Promise<void> {
  await selectFolder(client, mailboxPath)
  assertUidGeneration(client, mailboxPath, [{ uid, uidValidity }])
  const outcome = await deleteUidsChunkedOrThrow(client, [uid], deleteSource(accountId, mailboxPath))
  if (outcome === 'flagged-only')
    console.warn(
      `[MailDraft] no UIDPLUS on this server; draft revision uid ${uid} stays \\Deleted-flagged in ${maskName(mailboxPath)}`,
    )
  if (outcome === 'not-permitted')
    console.warn(
      `[MailDraft] ${maskName(mailboxPath)} does not permit deleting; draft revision uid ${uid} stays`,
    )
}

/** The same copy in a folder that has been renumbered or renamed since; without a UID when it is no longer there. */
export async function asNumberedNow(client: ImapFlow, revision: DraftRevision): Promise<DraftRevision> {
  try {
    await selectFolder(client, revision.mailboxPath)
  } catch (error) {
    const renamed = isMissingMailboxError(error) && (await findInRenamedFolder(client, revision))
    if (renamed) return renamed
    throw error
  }
  const uidValidity = selectedValidityIfPath(client, revision.mailboxPath)
  if (!revision.uidValidity || !uidValidity || revision.uidValidity === uidValidity) return revision
  const uid = await findRenumbered(client, revision)
  if (uid) return { ...revision, uid, uidValidity }
  return (await findInRenamedFolder(client, revision)) ?? { ...revision, uid: 0, uidValidity: 0 }
}

async function findRenumbered(client: ImapFlow, revision: DraftRevision): Promise<number | undefined> {
  const draftId = plainMessageId(revision.identity ?? '')
  const marked = draftId ? await findByField(client, DRAFT_MARK_FIELD, draftMark(draftId)) : []
  for (const uid of new Set([...(await findDraftUids(client, draftId)), ...marked])) {
    const { size } = (await client.fetchOne(String(uid), { size: true }, { uid: true })) || {}
    if (size === revision.size) return uid
  }
  return undefined
}

async function findInRenamedFolder(
  client: ImapFlow,
  revision: DraftRevision,
): Promise<DraftRevision | undefined> {
  const draftId = plainMessageId(revision.identity ?? '')
  const items = { size: true, envelope: true, headers: [DRAFT_MARK_FIELD] }
  for (const path of await foldersNumberedLike(client, revision.mailboxPath, revision.uidValidity)) {
    await selectFolder(client, path)
    const mail = await client.fetchOne(String(revision.uid), items, { uid: true })
    if (mail && mail.size === revision.size && isCopyOf(draftId, mail))
      return { ...revision, mailboxPath: path }
  }
  return undefined
}

/** False once another device has changed, sent or deleted the draft. */
export async function hasCopy(client: ImapFlow, { mailboxPath, uid }: DraftRevision): Promise<boolean> {
  await selectFolder(client, mailboxPath)
  const message = await client.fetchOne(String(uid), { flags: true }, { uid: true })
  if (!message && isImapConnectionGone(client)) throw imapConnectionGoneError()
  return message !== false && !message.flags?.has('\\Deleted')
}

/** Only when the UID still carries the draft. */
async function deleteSupersededDraftRevision(client: ImapFlow, known: DraftRevision): Promise<void> {
  const revision = await asNumberedNow(client, known)
  if (revision.uid === 0) return
  const items = { envelope: true, headers: [DRAFT_MARK_FIELD] }
  const message = await client.fetchOne(String(revision.uid), items, { uid: true })
  if (!message) {
    if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  } else if (isCopyOf(plainMessageId(revision.identity ?? ''), message)) {
    await deleteDraftUidOnServer(client, revision)
  } else {
    console.warn(
      `[MailDraft] uid ${revision.uid} of the previous revision now names another mail; left in place`,
    )
  }
}

export function isCopyOf(draftId: string, mail: FetchMessageObject): boolean {
  return (
    identityMatches(draftId, mail.envelope) || (draftId !== '' && markInHeader(mail) === draftMark(draftId))
  )
}

/** For mails fetched with the field of the mark alone. */
export const markInHeader = ({ headers }: FetchMessageObject) => headers?.toString().split(':')[1]?.trim()

/**
 * Before a removal is tried it stands in the queue, so that neither a cut line nor the end of the
 * app forgets it, and no sync fetches the copy meanwhile. Joins the caller's transaction.
 */
export function beginRemoval({ accountId, mailboxPath, uid, uidValidity }: DraftRevision): WorkInProgress {
  // Without a pid: by the time of the replay the draft's row names another revision.
  const payload = sourceCopiesDeletePayload(mailboxPath, [uid], [uidValidity])!
  return new WorkInProgress(() => enqueueAction('delete', accountId, payload))
}

/** Over `client`, else over a connection of the revision's own account. Never rejects. */
export async function carryOutRemoval(
  revision: DraftRevision,
  removal: WorkInProgress,
  client?: ImapFlow,
): Promise<void> {
  const remove = (own: ImapFlow) => deleteSupersededDraftRevision(own, revision).then(() => true)
  try {
    const isDone = client ? await remove(client) : await withDraftClient(revision.accountId, remove)
    if (!isDone) return removal.leaveToQueue()
  } catch (error) {
    if (isNetworkError(error) || isPassingRefusal(error)) return removal.leaveToQueue()
    console.warn(`[MailDraft] could not take down draft revision uid ${revision.uid}:`, error)
  }
  removal.end()
}

/**
 * Deletes what uploads without an answer have left in the folder, but for `keepUid`, and settles
 * their notes. A throw keeps the notes for the next try. Two drafts may share a Message-ID, so an
 * upload that has been answered since, or still runs, is left alone.
 */
export async function removeOwnCopies(
  client: ImapFlow,
  folder: DraftFolder & { mailboxId: string },
  noted: readonly PendingAppend[],
  keepUid = 0,
): Promise<void> {
  const notes = stillPending(db, noted).filter(({ id }) => !isNoteOfRunningUpload(id))
  if (notes.length === 0) return
  await selectFolder(client, folder.mailboxPath)
  for (const uid of await findOwnCopies(client, notes, keepUid)) {
    await deleteDraftUidOnServer(client, { ...folder, uid, uidValidity: 0 })
    dropRowsOfCopy(folder.mailboxId, uid)
  }
  for (const { id } of notes) clearPendingAppend(db, id)
}

/** In the selected folder: the copies with the very bytes that were noted. The known one is not fetched with all its files. */
export async function findOwnCopies(
  client: ImapFlow,
  notes: readonly Pick<PendingAppend, 'contentHash' | 'fingerprint'>[],
  knownUid = 0,
): Promise<number[]> {
  const hashes = new Set(notes.map(note => note.contentHash))
  const own: number[] = []
  for (const messageId of new Set(notes.map(note => note.fingerprint.messageId))) {
    for (const uid of await findDraftUids(client, messageId)) {
      if (uid === knownUid) continue
      const { source } = (await client.fetchOne(String(uid), { source: true }, { uid: true })) || {}
      if (isImapConnectionGone(client)) throw imapConnectionGoneError()
      if (source && hashes.has(await contentHashOf(source))) own.push(uid)
    }
  }
  return own
}

/** In the selected folder. Throws when the server does not answer the search. */
export async function findDraftUids(client: ImapFlow, messageId: string | null): Promise<number[]> {
  return messageId ? findByField(client, 'Message-ID', getFullMessageId(messageId)) : []
}

/** As `findDraftUids`, by a part of any field. */
export async function findByField(client: ImapFlow, field: string, text: string): Promise<number[]> {
  const uids = await client.search({ header: { [field]: text } }, { uid: true })
  // On a dead connection the client answers a search with nothing, not with an error.
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  if (!Array.isArray(uids)) throw new Error('The server refused to search for a draft')
  return uids
}
