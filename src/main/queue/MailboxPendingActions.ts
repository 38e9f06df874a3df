import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { guarded } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import {
  isUidGenerationFailure,
  MAILBOX_SWITCH_DEPENDENCY,
  UID_GENERATION_DEPENDENCY,
} from '#main/live/UidGenerationFailure.ts'
import type { QueuedAction } from './actionTypes.ts'
import { actionMailPids } from './PendingFlagActions.ts'
import { crossAccountTargetOf, listIn, textsIn, usablePids } from './payloads.ts'
import { readActions } from './queueRows.ts'

/**
 * The folders of an account that a queued action still needs, and that must therefore not be pruned, renamed or
 * deleted: those that it names, even while empty, and those that its mails are in. Never throws.
 */
export function mailboxIdsWithQueuedActions(db: Connection, accountId: number): Set<string> {
  const actions = guarded(
    '[sync] Could not read queued actions for mailbox prune:',
    () => readActions(db),
    [],
  ).filter(action => !isRefusedForGood(action))
  const named = actions
    .flatMap(action => pathsInAccount(action, accountId))
    .map(path => formatMailboxId(path, accountId))
  const pids = usablePids(actions.flatMap(({ payload }) => [...actionMailPids(payload), payload.mailPid]))
  const readFolders = () =>
    prepared<{ id: string }>(
      db,
      `
      SELECT DISTINCT mailbox_id AS id FROM mails
      WHERE pid IN (SELECT value FROM json_each(?)) AND +mail_account_id = ? AND +mailbox_id <> ''
    `,
    ).all(JSON.stringify(pids), accountId)
  const ofMails = guarded('[sync] Could not resolve queued action mails for mailbox prune:', readFolders, [])
  return new Set([...named, ...ofMails.map(folder => folder.id)])
}

/** Its folder may be gone or replaced on the server, and would otherwise stay until the user discards the action. */
function isRefusedForGood({ last_error }: QueuedAction): boolean {
  return (
    isUidGenerationFailure(last_error) ||
    last_error === UID_GENERATION_DEPENDENCY ||
    last_error === MAILBOX_SWITCH_DEPENDENCY
  )
}

function pathsInAccount({ mail_account_id: owner, payload }: QueuedAction, accountId: number): string[] {
  const sources = [
    payload.mailbox_path,
    payload.original_mailbox_path,
    ...listIn(payload.current_mailbox_paths),
  ]
  const targetAccountId = crossAccountTargetOf(payload, owner) ?? owner
  return textsIn([
    ...(owner === accountId ? sources : []),
    targetAccountId === accountId && payload.target_mailbox_path,
  ])
}
