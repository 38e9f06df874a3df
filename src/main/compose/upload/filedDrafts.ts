import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { withdrawPendingAppendDraft } from '#main/queue/OfflineQueueDAO.ts'
import { noteDraftDiscarded } from '#main/queue/PendingAppends.ts'
import { revisionOfDraft } from '../drafts/draftRows.ts'
import { draftOwesServer, forgetDraftDebt, noteDraftUploadTarget } from './DraftUploadDebt.ts'
import { noteDraftDebtChanged } from './owedDrafts.ts'
import { scheduleDraftAppend } from './uploadGate.ts'
import { uploadsEnded } from './uploadState.ts'

/** What becomes of a draft's uploads when the user moves or deletes it in a list of mails. */

/**
 * Before a move: the server would move an older text, and the upload then bring the draft back. What cannot go up now
 * goes up later where its row lies, unless a window saves the draft again.
 */
export async function bringDraftsUp(pids: readonly number[]): Promise<void> {
  const owed = pids.filter(draftOwesServer)
  if (owed.length === 0) return
  for (const pid of owed) {
    await uploadsEnded(pid)
    if (draftOwesServer(pid)) await scheduleDraftAppend(pid, { force: true, skipEnqueue: true })
  }
  const left = owed.filter(draftOwesServer)
  for (const pid of left) noteDraftUploadTarget(pid, 0)
  if (left.length > 0) noteDraftDebtChanged()
}

/**
 * For the deletion of the draft's row, right before it. True when uploads without an answer may have left copies, which
 * `removeLeftoversOfDiscardedDrafts` looks for.
 */
export function endDraftUploads(pid: number): boolean {
  forgetDraftDebt(pid)
  guarded('[MailDraft] could not withdraw the queued uploads', () => withdrawPendingAppendDraft(pid))
  const { accountId = 0, identity } = revisionOfDraft(pid) ?? {}
  return noteDraftDiscarded(db, accountId, plainMessageId(identity ?? '')) > 0
}
