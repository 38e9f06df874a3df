import { discardDraft } from '#main/compose/drafts/deleteDraft.ts'
import type { RejectedRecipient } from '../channels.ts'
import { settleRow } from './OutboxDAO.ts'
import { keepForRefused } from './restOfMail.ts'

/**
 * The server has taken the mail. Its draft goes before the outbox row: after a power failure in between, none may be left
 * that passes for an unsent mail. The row stays for recipients whom the server refused. Never throws.
 */
export function clearAwayDelivered(
  outboxId: number,
  draftPid: number | null | undefined,
  refused: readonly RejectedRecipient[] = [],
): void {
  if (draftPid) void discardDraft(draftPid)
  settleRow(outboxId, refused.length > 0 ? () => keepForRefused(outboxId, refused) : undefined)
}
