import { isPermanentLeaseFailure } from '#main/connections/leaseErrors.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { leaseSoon } from '#main/connections/withImapClient.ts'
import { accountNameOf, findAccount, isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { TargetGoneError } from '#main/localCopy/folders/serverFolders.ts'
import type { Folder, MailPlace, MoveItem } from '#main/localCopy/mails/mailPlaces.ts'
import { isIn, mailboxIdOf, partition, pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { ensureAppendTarget, leaseAppendTarget } from '#main/queue/checkedAppend.ts'
import { refusalFromLeaseCause } from '#main/queue/shared/moveRefusal.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { MoveOutcome, MoveRefusalReason } from '../channels.ts'
import { moveAcrossAccounts } from './crossAccountMove.ts'
import type { Tally } from './folderMoves.ts'
import { countFailed, moveAheadOfServer, moveWithinAccount, newTally } from './folderMoves.ts'
import { gmailRowsKeptInPlace } from './gmailRows.ts'
import { moveMailsToLocalFolder } from './localMove.ts'
import type { LocatedMove, MoveOptions } from './moveSteps.ts'
import { runMove } from './moveSteps.ts'
import type { MoveOrder } from './queuedHalves.ts'

export interface SelectionMoveOptions extends MoveOptions {
  /** Mails that have not started when it is aborted stay. */
  signal?: AbortSignal
  /** A target that was deleted on the server is not created again. */
  keepGoneTarget?: boolean
  /** Other devices may move the mails at the same moment. */
  isByRule?: boolean
}

const LABEL = 'moveMessagesToMailbox'

/** Moves mails of any accounts into one folder: of their own account, of another one, or of Local Folders. */
export async function moveMessagesToMailbox(
  items: readonly MoveItem[],
  toAccountId: number,
  toPath: string,
  options: SelectionMoveOptions = {},
): Promise<MoveOutcome> {
  const target = { accountId: Number(toAccountId) || 0, path: toPath }
  const account = findAccount(target.accountId)
  if (!account) {
    console.error(`${LABEL}: target account ${toAccountId} does not exist; move refused`)
    return refusal('target-missing', target)
  }
  if (account.isLocal) {
    const pids = items.map(item => item.mailPid)
    const { success, copiedCount, keptPids, skipped } = await moveMailsToLocalFolder(
      pids,
      mailboxIdOf(target),
      options.history,
    )
    const hadNothingToDo = copiedCount === 0 && keptPids.length === 0
    return {
      ok: success || hadNothingToDo,
      ...(keptPids.length > 0 && { partial: { movedCount: copiedCount, keptPids, skipped } }),
    }
  }
  if ([...new Set(items.map(item => item.mail_account_id))].some(isLocalMailAccount)) {
    console.error(`${LABEL}: Local Folders mails cannot be moved into a mail account; move refused`)
    return refusal('source-local', target)
  }
  return runMove(LABEL, items, target, options, move => carryOut(move, options))
}

function refusal(reason: MoveRefusalReason, { accountId }: Folder): MoveOutcome {
  return { ok: false, refusal: { reason, accountId, accountName: accountNameOf(accountId) } }
}

async function carryOut(move: LocatedMove, options: SelectionMoveOptions): Promise<MoveOutcome> {
  const { order } = move
  const { behind, inPlace, kept } = announceGoing(move)
  const tally = newTally(move.stalePids)
  const isOnline = networkMonitor.isOnline
  // Those with an earlier move in the queue line up behind it; offline, all do.
  await moveAheadOfServer(isOnline ? behind : [...behind, ...inPlace], order, tally)
  const stop = isOnline && inPlace.length > 0 ? await moveOnline(inPlace, order, options, tally) : undefined
  if (stop) countFailed(tally, inPlace)
  if (tally.moved > 0) broadcast('refresh-all-mail-data-from-db')

  const { moved, ...lists } = { ...tally, keptInPlacePids: [...kept] }
  const hadNothingToDo = behind.length + inPlace.length + move.stalePids.length === 0
  const named = Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length > 0))
  return { ok: moved > 0 || hadNothingToDo, ...named, ...stop }
}

/** Returns why none of the mails moved, when the target is at fault. */
async function moveOnline(
  mails: MailPlace[],
  order: MoveOrder,
  options: SelectionMoveOptions,
  tally: Tally,
): Promise<MoveOutcome | undefined> {
  const { target } = order
  const [own, foreign] = partition(mails, mail => mail.accountId === target.accountId)
  const connection = await leaseAppendTarget(target, leaseSoon)
  if ('cause' in connection) {
    if (isPermanentLeaseFailure(connection.cause))
      return refusal(refusalFromLeaseCause(connection.cause), target)
    await moveAheadOfServer(mails, order, tally)
    return
  }
  try {
    // A move within the account creates its target by itself, when the server says that it is missing.
    connection.keepGone = options.keepGoneTarget
    if (foreign.length > 0 || options.keepGoneTarget) await ensureAppendTarget(connection)
  } catch (error) {
    connection.release()
    if (error instanceof TargetGoneError) return { ok: false, targetGone: true }
    console.error(`${LABEL}: the target folder could not be created:`, error)
    return { ok: false }
  }
  try {
    if (options.signal?.aborted) tally.notRunPids = pidsOf(own)
    else await moveWithinAccount(own, order, tally)
    await moveAcrossAccounts(foreign, connection, order, tally, options)
  } finally {
    connection.release()
  }
}

/** Announces and returns the mails that really change their folder; `kept` are Gmail's rows that stay. */
export function announceGoing(move: LocatedMove) {
  const { target } = move.order
  const kept = gmailRowsKeptInPlace([...move.behind, ...move.inPlace], target)
  const isGoing = (mail: MailPlace) => !isIn(mail, target) && !kept.has(mail.pid)
  const [behind, inPlace] = [move.behind.filter(isGoing), move.inPlace.filter(isGoing)]
  move.announcement.announce([...behind, ...inPlace], target)
  return { behind, inPlace, kept }
}
