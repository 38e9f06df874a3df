import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { onePassPerServer } from '#main/foundation/onePassAtATime.ts'
import { plainMessageId } from '#main/identity/storedId.ts'
import { noteDraftDiscarded, pendingAppendsOfDiscardedDrafts } from '#main/queue/PendingAppends.ts'
import { holdMailsOf } from '#main/sending/outbox/OutboxDAO.ts'
import { revisionOfDraft } from '../drafts/draftRows.ts'
import { draftOwesServer, forgetDraftDebt } from './DraftUploadDebt.ts'
import { withDraftClient } from './draftConnection.ts'
import { removeOwnCopies } from './draftRevisions.ts'

/**
 * An upload whose answer was lost may have left a copy of a draft that the user has discarded or
 * sent since. It would come back with the next sync. Never rejects; what fails is tried again.
 */
export const removeLeftoversOfDiscardedDrafts = onePassPerServer(
  () =>
    guarded(
      '[MailDraft] what uploads of discarded drafts have left could not be read:',
      () => pendingAppendsOfDiscardedDrafts(db).map(note => note.accountId),
      [],
    ),
  removeLeftoversOf,
)

async function removeLeftoversOf(accountId: number): Promise<void> {
  const notes = pendingAppendsOfDiscardedDrafts(db).filter(note => note.accountId === accountId)
  for (const ofFolder of Map.groupBy(notes, note => formatMailboxId(note.mailboxPath, note.accountId))) {
    const [mailboxId, [first, ...others]] = ofFolder
    const { mailboxPath } = first!
    await guarded('[MailDraft] what uploads of discarded drafts have left stays for now:', () =>
      withDraftClient(accountId, client =>
        removeOwnCopies(client, { accountId, mailboxPath, mailboxId }, [first!, ...others]),
      ),
    )
  }
}

/**
 * For the user's deletion of mails for good, right before it: those that wait in the outbox with such a draft stay there.
 * True when `removeLeftoversOfDiscardedDrafts` has something to look for.
 */
export function endDrafts(pids: readonly number[]): boolean {
  holdMailsOf(pids)
  const owed = pids.filter(draftOwesServer)
  return owed.length > 0 && db.transaction(() => owed.map(endDraftUploads).includes(true))()
}

/**
 * For the deletion of the draft's row, right before it. True when uploads without an answer may have left copies, which
 * `removeLeftoversOfDiscardedDrafts` looks for.
 */
export function endDraftUploads(pid: number): boolean {
  forgetDraftDebt(pid)
  return noteDraftDiscarded(db, plainMessageId(revisionOfDraft(pid)?.identity ?? '')) > 0
}
