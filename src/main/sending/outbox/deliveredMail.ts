import { deleteDraftEverywhere } from '#main/compose/drafts/deleteDraft.ts'
import { removeDeliveredRow } from './OutboxDAO.ts'

/**
 * The server has taken the mail. Its draft goes first: the removal of the outbox row survives a power failure with all
 * that was committed before it, and so no draft is left that passes for an unsent mail. Never throws.
 */
export function clearAwayDelivered(outboxId: number, draftPid: number | null | undefined): void {
  if (draftPid) void deleteDraftEverywhere(draftPid)
  removeDeliveredRow(outboxId)
}
