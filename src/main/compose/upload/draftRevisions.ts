import type { ImapFlow } from 'imapflow'
import { findById } from '#main/accounts/MailAccountDAO.ts'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { deleteUidRangeOrThrow } from '#main/connections/imapStoreOps.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { getFullMessageId } from '#main/foundation/mails/messageIds.ts'
import { identityMatches } from '#main/intake/envelopeIdentity.ts'
import { stripDupUidSuffix } from '#main/intake/MailIdentity.ts'
import { assertUidGeneration } from '#main/live/UidGenerationGuard.ts'
import { deleteSource } from '#main/queue/FlaggedDeletionLedger.ts'
import { enqueueAction } from '#main/queue/OfflineQueueDAO.ts'
import { clearPendingAppend, pendingAppendsByMessageId } from '#main/queue/PendingAppends.ts'
import type { DraftRevision } from '../drafts/draftRows.ts'
import { selectFolder, withDraftClient } from './draftConnection.ts'

/**
 * Takes revisions of a draft off the server. A UID that is known only from a row may name
 * another mail by now; a second copy of a draft is the lesser harm, a deleted stranger is gone.
 */

/** Throws for a renumbered folder, a refusal and a lost connection. */
export async function deleteDraftUidOnServer(
  client: ImapFlow,
  { accountId, mailboxPath, uid, uidValidity }: DraftRevision,
): Promise<void> {
  await selectFolder(client, mailboxPath)
  assertUidGeneration(client, mailboxPath, [{ uid, uidValidity }])
  const outcome = await deleteUidRangeOrThrow(
    client,
    [uid],
    'draft revision',
    deleteSource(accountId, mailboxPath),
  )
  if (outcome === 'flagged-only')
    console.warn(
      `[MailDraft] no UIDPLUS on this server; draft revision uid ${uid} stays \\Deleted-flagged in ${mailboxPath}`,
    )
  if (outcome === 'not-permitted')
    console.warn(`[MailDraft] ${mailboxPath} does not permit deleting; draft revision uid ${uid} stays`)
}

/** Only when the UID still carries the draft's Message-ID. */
export async function deleteSupersededDraftRevision(
  client: ImapFlow,
  revision: DraftRevision,
): Promise<void> {
  await selectFolder(client, revision.mailboxPath)
  const message = await client.fetchOne(String(revision.uid), { envelope: true }, { uid: true })
  if (!message) {
    if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  } else if (identityMatches(revision.identity, message.envelope)) {
    await deleteDraftUidOnServer(client, { ...revision, uidValidity: 0 })
  } else {
    console.warn(
      `[MailDraft] uid ${revision.uid} of the previous revision now names another mail; left in place`,
    )
  }
}

/** Runs a deletion, and queues it when the line is down. True when it was carried out. Never rejects. */
export async function deleteOrQueue(
  revision: DraftRevision,
  remove: () => Promise<unknown>,
): Promise<boolean> {
  try {
    await remove()
    return true
  } catch (error) {
    if (isNetworkError(error)) enqueueDraftRevisionDelete(revision)
    else console.warn(`[MailDraft] could not take down draft revision uid ${revision.uid}:`, error)
    return false
  }
}

/** Without a pid: by the time of the replay the draft's row names another revision. */
function enqueueDraftRevisionDelete({ accountId, mailboxPath, uid, uidValidity }: DraftRevision): void {
  guarded('[MailDraft] could not queue the deletion of a revision:', () =>
    enqueueAction('delete', accountId, {
      mailUids: [uid],
      mailbox_path: mailboxPath,
      mailUidValidities: [uidValidity],
    }),
  )
}

/** Over a connection of the old account: in the new one, the same folder and UID may name another draft. Never rejects. */
export async function removeDraftRevisionLeftInOtherAccount(revision: DraftRevision): Promise<void> {
  await deleteOrQueue(revision, async () => {
    if (!findById(revision.accountId)) return
    const isDone = await withDraftClient(revision.accountId, async client => {
      await deleteSupersededDraftRevision(client, revision)
      return true
    })
    if (!isDone) enqueueDraftRevisionDelete(revision)
  })
}

/** The notes of uploads that may have left a copy which no row names. */
export function pendingDraftAppends({ accountId, mailboxPath, identity }: DraftRevision): { id: number }[] {
  if (!identity) return []
  return pendingAppendsByMessageId(db, accountId, stripDupUidSuffix(identity), 'draft').filter(
    note => note.mailboxPath === mailboxPath,
  )
}

/** Deletes every copy of the draft but `keepUid`, if an upload left a note. A throw keeps the notes for the next try. */
export async function sweepOrphanedDraftRevisions(
  client: ImapFlow,
  draft: DraftRevision,
  keepUid: number,
): Promise<void> {
  const notes = pendingDraftAppends(draft)
  if (notes.length === 0) return
  const identity = stripDupUidSuffix(draft.identity!)
  await selectFolder(client, draft.mailboxPath)
  const uids = await findDraftUids(client, identity)
  if (!uids) return
  for (const uid of uids)
    if (uid !== keepUid) await deleteSupersededDraftRevision(client, { ...draft, uid, identity })
  for (const { id } of notes) clearPendingAppend(db, id)
}

/** In the selected folder; null when the server does not answer the search. */
export async function findDraftUids(client: ImapFlow, messageId: string): Promise<number[] | null> {
  const uids = await client.search({ header: { 'Message-ID': getFullMessageId(messageId) } }, { uid: true })
  // On a dead connection the client answers a search with nothing, not with an error.
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  return Array.isArray(uids) ? uids : null
}
