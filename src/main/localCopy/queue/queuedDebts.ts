import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { isNonRetryableError } from '#main/foundation/mails/queueErrors.ts'
import type { Debt } from '#main/owed/debts.ts'
import { UNREADABLE_PID } from '#main/schema/tables/serverWork.ts'
import { type QueuedAction, sqlListOf, UID_REWRITING_ACTION_TYPES } from './actionTypes.ts'
import { crossAccountTargetOf, listIn, textsIn, usablePids } from './payloads.ts'
import { readActions, readActionsFor } from './queueRows.ts'

/**
 * What the queued actions need: their mails, and the folders that they name, even while those are empty. A failed
 * action counts, since the user may send it again; one that can only be discarded holds nothing up. With `pids`,
 * those of the actions that name one of these mails.
 */
export function queuedDebts(kind: 'change' | 'move', pids?: readonly number[]): Debt[] {
  const isOfKind = `action_type ${kind === 'move' ? 'IN' : 'NOT IN'} (${sqlListOf(UID_REWRITING_ACTION_TYPES)})`
  const actions = pids ? readActionsFor(db, [...pids, UNREADABLE_PID], isOfKind) : readActions(db, isOfKind)
  return actions.filter(action => !isNonRetryableError(action.last_error)).map(debtOf)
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
    pids: usablePids([...listIn(payload.mailPids), payload.mail_pid, payload.mailPid]),
    mailboxIds: [
      ...sources.map(path => formatMailboxId(path, ownerId)),
      ...targets.map(path => formatMailboxId(path, targetAccountId)),
    ],
    accountIds: [ownerId, targetAccountId],
  }
}
