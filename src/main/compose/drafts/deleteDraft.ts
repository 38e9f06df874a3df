import { isPassingRefusal } from '#main/connections/imapErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { UidGenerationChangedError } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { requestUidRemapSync } from '#main/localCopy/folders/UidRemapSync.ts'
import { deleteMailsByPids } from '#main/localCopy/mails/MailWriteDAO.ts'
import { enqueueAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import type { WorkInProgress } from '#main/queue/WorkInProgress.ts'
import { finishBeforeExit } from '#main/runtime/exitState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { draftOwesServer, draftUploadTarget, isDraftAheadOf } from '../upload/DraftUploadDebt.ts'
import { endDraftUploads, removeLeftoversOfDiscardedDrafts } from '../upload/discardedDrafts.ts'
import { withDraftClient } from '../upload/draftConnection.ts'
import { asNumberedNow, beginRemoval, deleteDraftUidOnServer } from '../upload/draftRevisions.ts'
import { noteDraftDebtChanged } from '../upload/owedDrafts.ts'
import { tombstoneDraft } from '../upload/uploadState.ts'
import { cleanupDraftAttachments } from './DraftAttachmentStore.ts'
import {
  type DraftFolder,
  type DraftRevision,
  isBehindQueuedMove,
  refreshDraftLists,
  revisionOfDraft,
} from './draftRows.ts'

// When a draft may be deleted: once it is sent or discarded here, or when another device has sent it or written on. The
// sync, which deletes mails of all kinds, asks `owed/removals.ts`: that keeps a draft whose newest text is only here.

type DeleteOutcome = boolean | 'server-delete-failed'

/**
 * Deletes a draft here at once, then on the server; out of reach, the server's side is queued.
 * False when the pid names no draft. Never rejects.
 */
export async function deleteDraftEverywhere(mailPid: number): Promise<DeleteOutcome> {
  const pid = positiveInt(mailPid)
  return pid
    ? finishBeforeExit(guarded('deleteDraftEverywhere failed:', () => deleteDraft(pid), false))
    : false
}

/** Tells the user only when the server keeps the draft for good. */
export async function discardDraft(pid: number): Promise<void> {
  if ((await deleteDraftEverywhere(pid)) !== 'server-delete-failed') return
  broadcast('show-toast', {
    type: 'error',
    title: t('compose.discardDraft.serverFailedTitle'),
    message: t('compose.discardDraft.serverFailedMessage'),
  })
}

/** A mail that waits since the backup goes on with the copy that the sync has brought. */
const TIE_OUTBOX_TO_COPY = `
  UPDATE outbox SET draft_pid = ifnull((
    SELECT copy.pid FROM mails own JOIN mails copy USING (mailbox_id, mail_identity)
    WHERE own.pid = @pid AND copy.pid <> @pid
  ), draft_pid) WHERE draft_pid = @pid`

/**
 * For a draft that was sent or written on elsewhere, which the next sync brings. One that was saved again since
 * `revision` stays.
 */
export function dropOvertakenDraft(
  { pid, revision }: { pid: number; revision: number },
  folder: DraftFolder,
): void {
  if (isDraftAheadOf(pid, revision)) return
  db.transaction(() => {
    endDraftUploads(pid)
    db.prepare(TIE_OUTBOX_TO_COPY).run({ pid })
    deleteMailsByPids([pid])
  })()
  cleanupDraftAttachments(pid)
  refreshDraftLists(folder)
}

async function deleteDraft(pid: number): Promise<DeleteOutcome> {
  const revision = revisionOfDraft(pid)
  if (revision && !isDraftsSpecialUse(revision.role) && !isOnItsWayBack(pid)) {
    console.warn(`deleteDraftEverywhere: pid ${pid} is not in a drafts mailbox — skipping`)
    return false
  }
  // In one step with reading the UID: a running upload either has written its UID by now,
  // or it finds the tombstone and takes its revision down itself.
  tombstoneDraft(pid)
  endDraftUploads(pid)
  if (!revision) return false
  // The server's side stands in the queue before it is tried: the app may end at any moment.
  const removal = db.transaction(() => {
    deleteMailsByPids([pid])
    return revision.uid > 0 ? queueDeletion(pid, revision) : null
  })()
  cleanupDraftAttachments(pid)
  refreshDraftLists(revision)
  noteDraftDebtChanged()
  const outcome = removal ? await deleteOnServer(revision, removal) : true
  await removeLeftoversOfDiscardedDrafts(revision.accountId)
  return outcome
}

/** A window has written on in it since the user filed it: the next upload would put it into Drafts again. */
const isOnItsWayBack = (pid: number) => draftOwesServer(pid) && draftUploadTarget(pid) > 0

/** Behind a queued move, which still needs the UID, the deletion follows the mail. */
function queueDeletion(pid: number, revision: DraftRevision): WorkInProgress | null {
  if (!isBehindQueuedMove(pid)) return beginRemoval(revision)
  const { accountId, mailboxPath, uid, uidValidity } = revision
  enqueueAction('delete', accountId, {
    mailUids: [uid],
    mailPids: [pid],
    mailbox_path: mailboxPath,
    mailUidValidities: [uidValidity],
  })
  return null
}

async function deleteOnServer(revision: DraftRevision, removal: WorkInProgress): Promise<DeleteOutcome> {
  const { accountId, mailboxPath, uid } = revision
  try {
    const isDone = await withDraftClient(accountId, async client => {
      const copy = await asNumberedNow(client, revision)
      if (copy.uid > 0) await deleteDraftUidOnServer(client, copy)
      return true
    })
    if (isDone) removal.end()
    else removal.leaveToQueue()
    return true
  } catch (error) {
    if (isNetworkError(error) || isPassingRefusal(error)) {
      removal.leaveToQueue()
      return true
    }
    removal.end()
    if (error instanceof UidGenerationChangedError)
      requestUidRemapSync(accountId, mailboxPath, { notify: false })
    console.error('deleteDraftEverywhere: server delete failed', { uid }, error)
    return 'server-delete-failed'
  }
}
