import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import type { Debt } from '#main/owed/debts.ts'
import { isOneOf, type QueuedAction, UID_REWRITING_ACTION_TYPES } from './actionTypes.ts'
import { actionMailPids } from './PendingFlagActions.ts'
import { crossAccountTargetOf, idOf, listIn, textsIn, usablePids } from './payloads.ts'
import { readActions } from './queueRows.ts'

/**
 * What the queued actions need: their mails, and the folders that they name, even while those are empty. A failed
 * action counts, since the user may send it again; one that can only be discarded holds nothing up.
 */
export function queuedDebts(kind: 'change' | 'move'): Debt[] {
  return readActions(db)
    .filter(action => isOneOf(UID_REWRITING_ACTION_TYPES, action.action_type) === (kind === 'move'))
    .filter(action => !isNonRetryableError(action.last_error))
    .map(debtOf)
}

function debtOf({ id, mail_account_id: ownerId, payload }: QueuedAction): Debt {
  if (Object.keys(payload).length === 0) throw new Error(`The queued action ${id} cannot be read`)
  const targetAccountId = crossAccountTargetOf(payload, ownerId) ?? ownerId
  const sources = textsIn([
    payload.mailbox_path,
    payload.original_mailbox_path,
    ...listIn(payload.current_mailbox_paths),
  ])
  const targets = textsIn([payload.target_mailbox_path])
  return {
    pids: usablePids([...actionMailPids(payload), idOf(payload.mailPid)]),
    mailboxIds: [
      ...sources.map(path => formatMailboxId(path, ownerId)),
      ...targets.map(path => formatMailboxId(path, targetAccountId)),
    ],
    accountIds: [ownerId, targetAccountId],
  }
}
