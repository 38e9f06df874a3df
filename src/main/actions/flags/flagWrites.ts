import type { Statement } from '#main/database/workers/tasks.ts'
import { uidsAreMatched } from '#main/localCopy/folders/UidRemapSync.ts'
import type { MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import {
  byFolder,
  pidsBehindQueuedMoves,
  pidsOf,
  uidsOf,
  uidValiditiesField,
} from '#main/localCopy/mails/mailPlaces.ts'
import { enqueueAction, insertClaimedAction } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import {
  type FlagFamily,
  openUserFlagWrite,
  pidsInOnlineMoves,
  requestQueueRunAfterUserWrite,
} from '#main/localCopy/queue/UserFlagWrites.ts'

// What the writes of the read state and of flag colours share.

export type UserFlagWrite = ReturnType<typeof openUserFlagWrite>

interface FlagChangeKind {
  family: FlagFamily
  add: boolean
}

/** While it runs, a move of these mails waits, so that a STORE lands before its mail leaves the folder. */
export async function asUserFlagWrite<T>(
  family: FlagFamily | undefined,
  pids: readonly number[],
  work: (write: UserFlagWrite) => Promise<T>,
): Promise<T> {
  await uidsAreMatched(pids)
  const write = openUserFlagWrite(family)
  try {
    write.add(pids)
    return await work(write)
  } finally {
    write.end()
  }
}

/** The change as the queue compares it with its rows, for each account. */
export function changesByAccount(mails: readonly MailPlace[], kind: FlagChangeKind) {
  return Array.from(
    Map.groupBy(mails, mail => mail.accountId),
    ([accountId, group]) => {
      const uidsByPath = new Map(
        byFolder(group).map(({ folder, mails }) => [folder.path, uidsOf(mails).filter(uid => uid > 0)]),
      )
      return { accountId, change: { ...kind, pids: pidsOf(group), uidsByPath } }
    },
  )
}

/**
 * The mails whose change has to go through the queue: behind a move, queued or running, or behind an opposite change
 * that the queue is sending right now (`inFlight`).
 */
export function heldPids(
  mails: readonly MailPlace[],
  inFlight: Iterable<number>,
  label: string,
): Set<number> {
  const running = new Set([...inFlight, ...pidsInOnlineMoves(pidsOf(mails))])
  if (running.size > 0) requestQueueRunAfterUserWrite()
  return running.union(pidsBehindQueuedMoves(pidsOf(mails), label))
}

type FlagActionType =
  'set_seen_bulk' | 'set_unseen_bulk' | 'mark_all_read' | 'set_flag_color_bulk' | 'remove_flag_color_bulk'

/** One action for each folder. */
export function enqueueFlagChange(
  actionType: FlagActionType,
  mails: readonly MailPlace[],
  color?: string,
): void {
  for (const { accountId, payload } of actionsFor(mails)) {
    enqueueAction(actionType, accountId, { ...payload, ...(color && { color }) })
  }
}

/** The same actions for a change that is about to be sent. */
export function claimedFlagChange(
  actionType: FlagActionType,
  mails: readonly MailPlace[],
  color?: string,
): Statement[] {
  return actionsFor(mails).map(({ accountId, payload }) =>
    insertClaimedAction(actionType, accountId, { ...payload, ...(color && { color }) }),
  )
}

function actionsFor(mails: readonly MailPlace[]) {
  return byFolder(mails).map(({ folder, mails: group }) => ({
    accountId: folder.accountId,
    payload: {
      mailbox_path: folder.path,
      mail_uids: uidsOf(group),
      mailPids: pidsOf(group),
      ...uidValiditiesField('mail_uid_validities', group),
    },
  }))
}

/**
 * The STORE has missed mails that another device had moved (`gone`), and may have missed those of a move that waited too
 * long and went ahead: they are left to the queue.
 */
export function missedPids(
  write: UserFlagWrite,
  stored: readonly MailPlace[],
  gone: ReadonlySet<number>,
): number[] {
  const overtaken = write.overtaken()
  const missed = stored.filter(mail => overtaken.has(mail.pid) || gone.has(mail.uid))
  if (missed.length > 0) requestQueueRunAfterUserWrite()
  return pidsOf(missed)
}
