import { discardDraft } from '#main/compose/drafts/deleteDraft.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { RejectedRecipient } from '../channels.ts'
import { removeDeliveredRow } from './OutboxDAO.ts'
import { keepForRefused } from './restOfMail.ts'

/**
 * The server has taken the mail. Its draft goes first: the removal of the outbox row survives a power failure with all
 * that was committed before it, and so no draft is left that passes for an unsent mail. The row stays for recipients whom
 * the server refused. Never throws.
 */
export function clearAwayDelivered(
  outboxId: number,
  draftPid: number | null | undefined,
  refused: readonly RejectedRecipient[] = [],
): void {
  if (draftPid) void discardDraft(draftPid)
  const keep = () => {
    keepForRefused(outboxId, refused)
    return true
  }
  if (refused.length > 0 && guarded('[Outbox] could not keep a mail for the refused:', keep, false)) return
  removeDeliveredRow(outboxId)
}
