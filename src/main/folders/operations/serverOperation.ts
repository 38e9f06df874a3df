import { setTimeout as delay } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { noteSyncCycleEnded } from '#main/connections/AccountSyncSoon.ts'
import { beginFolderOperation, endFolderOperation } from '#main/connections/FolderOperationHold.ts'
import {
  describeImapError,
  isMailboxAlreadyExistsError,
  isMissingMailboxError,
} from '#main/connections/imapErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { withOwnClient } from '#main/connections/useImapflow.ts'
import { guarded } from '#main/foundation/failures.ts'
import {
  holdBackgroundHydrationForFolders,
  triggerBackgroundHydrationIfIdle,
} from '#main/intake/hydration/backgroundHydration.ts'
import { listMailboxes } from '#main/localCopy/folders/MailboxListRoles.ts'
import type { FolderOpResult } from '../channels.ts'
import type { FolderContext } from './folderContext.ts'
import { folderContext, momentRefusal, refused, standingRefusal } from './folderContext.ts'

const SYNC_WAIT_MS = 60_000
const SYNC_POLL_MS = 250

export type ServerAnswer =
  { state: 'done' | 'exists' | 'missing' } | { state: 'no-connection' | 'refused'; error?: unknown }

/**
 * Runs a rename or a deletion alone, while no sync of the account runs: one that listed the folder under its old name would store it
 * again. The wait may last a minute, so the body gets the folder as it is by then. Its connection is its own, since the
 * client closes a selected folder that a command names.
 */
export async function operateOnServer(
  { accountId, row, subtree }: FolderContext,
  body: (client: ImapFlow, fresh: FolderContext) => Promise<FolderOpResult>,
): Promise<FolderOpResult> {
  const deadline = performance.now() + SYNC_WAIT_MS
  while (!beginFolderOperation(accountId)) {
    if (performance.now() >= deadline) return refused('sync-busy')
    await delay(SYNC_POLL_MS)
  }
  try {
    await holdBackgroundHydrationForFolders(
      accountId,
      subtree.map(folder => folder.id),
    )
    const fresh = folderContext(row.id)
    if (!fresh) return refused('not-found')
    const refusal = momentRefusal(fresh) ?? standingRefusal(fresh)
    if (refusal) return refused(refusal)
    return await withOwnClient(
      accountId,
      client => body(client, fresh),
      () => refused('no-connection'),
    )
  } finally {
    endFolderOperation(accountId)
    noteSyncCycleEnded(accountId)
    guarded('[folder-ops] restarting the body downloads failed:', () =>
      triggerBackgroundHydrationIfIdle(accountId),
    )
  }
}

/** The client answers a command that it could not send with nothing. */
export async function answerOf(command: () => Promise<unknown>): Promise<ServerAnswer> {
  try {
    return { state: (await command()) ? 'done' : 'no-connection' }
  } catch (error) {
    if (isNetworkError(error)) return { state: 'no-connection', error }
    if (isMailboxAlreadyExistsError(error)) return { state: 'exists' }
    return isMissingMailboxError(error) ? { state: 'missing' } : { state: 'refused', error }
  }
}

export function serverText(answer: ServerAnswer): string {
  return 'error' in answer ? describeImapError(answer.error, '') : ''
}

/** By path, whether the folder can hold mails. Null when nothing is known of the list. */
export function listedFolders(client: ImapFlow): Promise<Map<string, boolean> | null> {
  const holdsMails = (flags: Set<string>) =>
    !flags.values().some(flag => /^\\(noselect|nonexistent)$/i.test(flag))
  const list = async () =>
    new Map((await listMailboxes(client)).map(({ path, flags }) => [path, holdsMails(flags)]))
  return guarded('[folder-ops] listing the folders failed:', list, null)
}
