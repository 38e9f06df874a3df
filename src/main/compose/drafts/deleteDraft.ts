import { isNetworkError } from '#main/connections/networkErrors.ts'
import { guarded } from '#main/foundation/failures.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { deleteMailsByPids } from '#main/intake/rows/MailWriteDAO.ts'
import { requestUidRemapSync } from '#main/live/reconcile/UidRemapSync.ts'
import { UidGenerationChangedError } from '#main/live/UidGenerationGuard.ts'
import { enqueueAction, withdrawPendingAppendDraft } from '#main/queue/OfflineQueueDAO.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { forgetDraftDebt } from '../upload/DraftUploadDebt.ts'
import { withDraftClient } from '../upload/draftConnection.ts'
import {
  deleteDraftUidOnServer,
  pendingDraftAppends,
  sweepOrphanedDraftRevisions,
} from '../upload/draftRevisions.ts'
import { noteDraftDebtChanged } from '../upload/owedDrafts.ts'
import { tombstoneDraft } from '../upload/uploadState.ts'
import { cleanupDraftAttachments } from './DraftAttachmentStore.ts'
import { type DraftRevision, isBehindQueuedMove, refreshDraftLists, revisionOfDraft } from './draftRows.ts'

type DeleteOutcome = boolean | 'server-delete-failed'

/**
 * Deletes a draft here at once, then on the server; out of reach, the server's side is queued.
 * False when the pid names no draft. Never rejects.
 */
export async function deleteDraftEverywhere(mailPid: number): Promise<DeleteOutcome> {
  const pid = positiveInt(mailPid)
  return pid ? guarded('deleteDraftEverywhere failed:', () => deleteDraft(pid), false) : false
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

async function deleteDraft(pid: number): Promise<DeleteOutcome> {
  // In one step with reading the UID: a running upload either has written its UID by now,
  // or it finds the tombstone and takes its revision down itself.
  tombstoneDraft(pid)
  forgetDraftDebt(pid)
  guarded('deleteDraftEverywhere: could not withdraw the queued uploads', () =>
    withdrawPendingAppendDraft(pid),
  )
  const revision = revisionOfDraft(pid)
  if (!revision) return false
  if (!isDraftsSpecialUse(revision.role)) {
    console.warn(`deleteDraftEverywhere: pid ${pid} is not in a drafts mailbox — skipping`)
    return false
  }
  deleteMailsByPids([pid])
  cleanupDraftAttachments(pid)
  refreshDraftLists(revision)
  noteDraftDebtChanged()
  return revision.uid > 0 || pendingDraftAppends(revision).length > 0 ? deleteOnServer(pid, revision) : true
}

async function deleteOnServer(pid: number, revision: DraftRevision): Promise<DeleteOutcome> {
  const { accountId, mailboxPath, uid, uidValidity } = revision
  try {
    const isDone =
      !isBehindQueuedMove(pid) &&
      (await withDraftClient(accountId, async client => {
        if (uid > 0) await deleteDraftUidOnServer(client, revision)
        await guarded(
          'deleteDraftEverywhere: revisions an upload left without a uid stay on the server',
          () => sweepOrphanedDraftRevisions(client, revision, 0),
        )
        return true
      }))
    if (isDone) return true
  } catch (error) {
    if (!isNetworkError(error)) {
      if (error instanceof UidGenerationChangedError)
        requestUidRemapSync(accountId, mailboxPath, { notify: false })
      console.error('deleteDraftEverywhere: server delete failed', { pid, uid }, error)
      return 'server-delete-failed'
    }
  }
  if (uid > 0)
    enqueueAction('delete', accountId, {
      mailUids: [uid],
      mailPids: [pid],
      mailbox_path: mailboxPath,
      mailUidValidities: [uidValidity],
    })
  return true
}
