import type { ImapFlow } from 'imapflow'
import { accountOfClient } from '#main/connections/AccountConnectionRevision.ts'
import { fieldsOf, isObject } from '#main/connections/errorFields.ts'
import { ensureUidsInView } from '#main/connections/FreshMailboxView.ts'
import { isImapConnectionClosed, isMissingMailboxError } from '#main/connections/imapErrors.ts'
import { targetMailboxIsMissing } from '#main/connections/imapStoreOps.ts'
import { leaseFailureToError } from '#main/connections/leaseErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { type FolderMail, findUnderNewName } from '#main/localCopy/folders/renamedElsewhere.ts'
import { assertUidsNotReused } from '#main/localCopy/folders/reusedUids.ts'
import { isSelectedReadOnly } from '#main/localCopy/folders/serverFolders.ts'
import {
  assertUidGeneration,
  MailboxSwitchedError,
  UidGenerationChangedError,
  type UidRef,
} from '#main/localCopy/folders/UidGenerationGuard.ts'
import { readOnlyFolderError } from '../refusalNotice.ts'

const LOCK_ACQUIRE_TIMEOUT_MS = 20_000

/** Somebody else works in the folder, such as the sync over a slow line. */
export class ReplayLockBusyError extends Error {
  override readonly name = 'ReplayLockBusyError'

  constructor(path: string) {
    super(`mailbox busy, could not acquire lock: ${path}`)
  }
}

const accountsBehindFailures = new WeakMap<object, number>()

/** The account that had no connection, or lost it. A move between accounts needs two. */
export function accountBehindFailure(error: unknown): number | undefined {
  return isObject(error) ? accountsBehindFailures.get(error) : undefined
}

/** It says nothing about the change, and the next one would fail likewise. */
export function isOutOfReach(error: unknown): boolean {
  return accountBehindFailure(error) !== undefined || isNetworkError(error)
}

/** Without a client it throws an error that tells a server out of reach from an unusable account. */
export function withReplayClient<T>(accountId: number, work: (client: ImapFlow) => Promise<T>): Promise<T> {
  const watched = (client: ImapFlow) =>
    work(client).catch(error => {
      const isLost = isNetworkError(error) && isImapConnectionClosed(client)
      if (isLost && !accountBehindFailure(error)) accountsBehindFailures.set(error, accountId)
      throw error
    })
  return withImapClient(accountId, watched, ({ cause, original }) => {
    const error = leaseFailureToError(accountId, cause, original)
    accountsBehindFailures.set(error, accountId)
    throw error
  })
}

/** The sync shares the connection: only the lock keeps the folder selected between two commands. */
export async function withReplayLock<T>(
  client: ImapFlow,
  path: string,
  label: string,
  body: () => Promise<T>,
): Promise<T> {
  let isGranted = false
  const run = () => {
    isGranted = true
    return body()
  }
  try {
    return await withMailboxLock(client, path, run, {
      acquireTimeout: LOCK_ACQUIRE_TIMEOUT_MS,
      description: `offline-replay:${label}`,
    })
  } catch (error) {
    throw !isGranted && fieldsOf(error).code === 'LockTimeout' ? new ReplayLockBusyError(path) : error
  }
}

/** In a read-only folder servers answer OK to a move or delete, and keep the mails. */
export async function assertSelectedIsWritable(client: ImapFlow): Promise<void> {
  if (await isSelectedReadOnly(client)) throw readOnlyFolderError()
}

/**
 * For commands by uid: throws before the body when the uids name other mails by now. A folder that another device has
 * renamed is found under its new name, which the body is given, also when there is a new one under the old name.
 */
export async function withReplayUids<T>(
  client: ImapFlow,
  path: string,
  label: string,
  mails: readonly (UidRef & FolderMail)[],
  body: (uids: number[], path: string) => Promise<T>,
): Promise<T> {
  const run = (path: string) =>
    withReplayLock(client, path, label, async () => {
      const uids = mails.map(mail => mail.uid)
      await ensureUidsInView(client, uids)
      assertUidGeneration(client, path, mails)
      await assertUidsNotReused(client, path, mails)
      return body(uids, path)
    })
  try {
    return await run(path)
  } catch (error) {
    if (error instanceof MailboxSwitchedError) throw error
    const accountId = accountOfClient(client)
    const isGone =
      error instanceof UidGenerationChangedError ||
      (isMissingMailboxError(error) && (await targetMailboxIsMissing(client, path)))
    const renamed = isGone && accountId && (await findUnderNewName(client, { accountId, path }, mails))
    if (!renamed) throw error
    return run(renamed)
  }
}
