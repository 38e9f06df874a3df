import { inTurn } from '#main/actions/move/activeMoves.ts'
import { uidsMissed } from '#main/connections/FreshMailboxView.ts'
import { isMissingMailboxError } from '#main/connections/imapErrors.ts'
import { deleteUidsChunkedOrThrow, storeFlagsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { applyFlagColorChunkedOrThrow, mayChangeFlag } from '#main/foundation/flags/imapFlagColors.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId, mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import { rowInNewPlace } from '#main/identity/knownMails.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { UidGenerationChangedError } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { partition, readPlaces, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import {
  FLAG_SET_ACTION_TYPES,
  isOneOf,
  LABEL_ACTION_TYPES,
  QUEUED_MOVE_TYPES,
  type QueuedAction,
  SEEN_ADD_ACTION_TYPES,
  SEEN_AND_FLAG_ACTION_TYPES,
  SEEN_REMOVE_ACTION_TYPES,
} from '#main/localCopy/queue/actionTypes.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { flaggedDeletionUids } from '#main/localCopy/queue/FlaggedDeletions.ts'
import { deleteLeftBehind } from '#main/localCopy/queue/leavingMails.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { overtakenPidsOf } from '#main/localCopy/queue/overtaking.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { startsOfQueuedMoves } from '#main/localCopy/queue/PendingMoveActions.ts'
import { idOf, listIn } from '#main/localCopy/queue/payloads.ts'
import { type FlagFamily, userHasSaid } from '#main/localCopy/queue/UserFlagWrites.ts'
import {
  placeOf,
  type ReplayTarget,
  resolveReplayUids,
  type UidTransition,
} from '#main/localCopy/queue/uidHandover.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { requestRefetch } from '#main/tags/keywords/HeldBackTagChanges.ts'
import { rowHoldingUid } from '../MovedRowPlacement.ts'
import { explainRefusal, readOnlyFolderError } from '../refusalNotice.ts'
import { isAfterAwaitedSync } from '../run/awaitedSyncs.ts'
import { rollbackSeenByPids } from '../SeenFlagRollback.ts'
import { takeCopiesBack } from './copiesOfDiscardedMove.ts'
import {
  assertSelectedIsWritable,
  isOutOfReach,
  withReplayClient,
  withReplayUids,
} from './replayConnection.ts'
import { replayMoveMessages } from './replayMove.ts'
import { emptyReplayResult, MailsNotFoundError, type ReplayResult } from './replayResult.ts'
import { replayLabelAction, replayTags } from './replayTags.ts'

/**
 * Tells the server what one action says, which is no change of tags. Throws when that did not happen; the run decides what
 * follows.
 */
export async function replayAction(action: QueuedAction): Promise<ReplayResult> {
  const type = action.action_type
  if (isOneOf(QUEUED_MOVE_TYPES, type)) return replayMoveMessages(action)
  if (type === 'delete') return replayDeleteMessages(action)
  // A new move of these mails may rely on the copy that this deletes.
  if (type === 'undelete') return inTurn(actionMailPids(action.payload), () => replayUndelete(action))

  if (isOneOf(SEEN_AND_FLAG_ACTION_TYPES, type)) return replayFlagWrites(action)
  if (isOneOf(LABEL_ACTION_TYPES, type)) await replayLabelAction(action)
  else console.warn(`[OfflineQueue] Unknown action type: ${type}`)
  return emptyReplayResult()
}

async function replayDeleteMessages(action: QueuedAction): Promise<ReplayResult> {
  const mails = resolveReplayUids(db, action).filter(mail => !isBackOnGmail(mail, action))
  if (mails.length === 0) return emptyReplayResult()
  const { accountId, mailboxPath: path } = mails[0]!
  const [leftBehind, others] = partition(mails, mail => hasLeftGmail(mail, action))
  const outcome = await withReplayClient(accountId, client =>
    withReplayUids(client, path, 'delete', mails, async (_, path) => {
      await assertSelectedIsWritable(client)
      if (leftBehind.length > 0) await deleteLeftBehind(client, uidsOf(leftBehind), { accountId, path })
      return deleteUidsChunkedOrThrow(client, uidsOf(others), deleteSource(accountId, path))
    }),
  ).catch(error => {
    if (!isMissingMailboxError(error)) throw error
    return 'folder-gone'
  })
  if (outcome === 'folder-gone') return { ...emptyReplayResult(), staleAccounts: [accountId] }
  if (outcome === 'not-permitted') throw readOnlyFolderError()
  if (outcome === 'flagged-only')
    console.warn(
      `[OfflineQueue] delete: account ${accountId} has no UIDPLUS, ${mails.length} mails stay \\Deleted-flagged in ${maskName(path)}`,
    )

  // A sync may have fetched the mails again while their deletion waited.
  const isRowLeft = prepared(
    db,
    'SELECT 1 FROM mails WHERE mailbox_id = ? AND uid IN (SELECT value FROM json_each(?))',
  ).get(formatMailboxId(path, accountId), JSON.stringify(mails.map(mail => mail.uid)))
  return { ...emptyReplayResult(), staleAccounts: isRowLeft ? [accountId] : [] }
}

const IS_IN_OTHER_ACCOUNT = `
  SELECT 1 FROM mails source CROSS JOIN mail_accounts a CROSS JOIN mails m
    ON m.mail_account_id = a.id AND m.mail_identity = source.mail_identity
  WHERE source.pid = ? AND a.id <> source.mail_account_id`

/**
 * Gmail stores no message twice. A mail that was moved to another account and back, before its source copy was deleted, has
 * its old UID again, and a row there. So has a source copy that is shown since its delete failed, but that row is younger
 * than the delete, and the mail is in the other account.
 */
function isBackOnGmail(
  { accountId, mailboxPath, mailPid, uid, uidValidity }: ReplayTarget,
  { newest_mail_pid: newestPid }: QueuedAction,
): boolean {
  if (mailPid > 0 || !isGmailAccount(accountId)) return false
  const mailboxId = formatMailboxId(mailboxPath, accountId)
  const pid = rowHoldingUid(db, accountId, mailboxId, { uid, uidValidity }, 0)
  if (!pid) return false
  const isShownAgain = newestPid !== null && pid > newestPid
  return !(isShownAgain && prepared(db, IS_IN_OTHER_ACCOUNT).get(pid))
}

/** Moved back into another folder meanwhile, the message is there as well, and the trash would take it from both. */
function hasLeftGmail({ index, accountId }: ReplayTarget, { payload }: QueuedAction): boolean {
  const carrierPid = listIn(payload.to_trash)[index]
  return carrierPid !== undefined && readPlaces([idOf(carrierPid)])[0]?.accountId !== accountId
}

async function replayUndelete(action: QueuedAction): Promise<ReplayResult> {
  const marked = resolveReplayUids(db, action)
  if (marked.length === 0) return emptyReplayResult()
  const { accountId, mailboxPath, uidValidity } = marked[0]!
  // The user may have deleted the mail again meanwhile, on a server that only marks it.
  const deleted = flaggedDeletionUids(db, accountId, mailboxPath, uidValidity)
  const mails = marked.filter(mail => !deleted.has(mail.uid))
  const takeMarksOff = () =>
    withReplayClient(accountId, client =>
      withReplayUids(client, mailboxPath, 'undelete', mails, uids =>
        storeFlagsChunkedOrThrow(client, uids, ['\\Deleted'], 'remove'),
      ),
    )
  const { target_mailbox_path: target, to_mail_account_id: targetAccount } = action.payload
  if (mails.length > 0)
    await (target ? takeCopiesBack(action, mails) : takeMarksOff()).catch(error => {
      // In a renumbered folder nothing tells which mails they were.
      if (!isMissingMailboxError(error) && !(error instanceof UidGenerationChangedError)) throw error
    })
  return { ...emptyReplayResult(), staleAccounts: [accountId, idOf(targetAccount) || accountId] }
}

/** A mail to write to, with the action that asks for it. */
export interface FlagWrite extends ReplayTarget {
  action: QueuedAction
}

/** Read state or flag colour. */
async function replayFlagWrites(action: QueuedAction): Promise<ReplayResult> {
  const type = action.action_type
  const overtaken = overtakenPidsOf(action.payload)
  const mails = writesOf(action).filter(mail => !overtaken.has(mail.mailPid))
  let isRefused = false
  const { lost, hasMoved } = await writeWhereTheyAre(mails, async ofFolder => {
    if (isOneOf(SEEN_ADD_ACTION_TYPES, type)) return replaySeen(ofFolder, 'add')
    if (isOneOf(SEEN_REMOVE_ACTION_TYPES, type)) return replaySeen(ofFolder, 'remove')
    const operation = isOneOf(FLAG_SET_ACTION_TYPES, type) ? 'add' : 'remove'
    const gone = await replayFlagColor(ofFolder, operation, action.payload.color)
    isRefused ||= gone === null
    return gone ?? new Set()
  })
  return {
    ...emptyReplayResult(),
    staleAccounts: hasMoved || isRefused ? [action.mail_account_id] : [],
    ...(lost.length > 0 && {
      rest: { indexes: lost.map(mail => mail.index), error: new MailsNotFoundError() },
    }),
  }
}

/** For actions that write the same tag. `failures` has what stopped those that did not get through, by their ids. */
export async function replayTagActions(
  actions: readonly QueuedAction[],
): Promise<{ failures: Map<number, unknown>; hasMoved: boolean }> {
  const failures = new Map<number, unknown>()
  const { lost, hasMoved } = await writeWhereTheyAre(actions.flatMap(writesOf), async ofFolder => {
    try {
      const { gone, failed } = await replayTags(ofFolder)
      for (const [{ action }, error] of failed) failures.set(action.id, error)
      return gone
    } catch (error) {
      if (isOutOfReach(error) || isMissingMailboxError(error)) throw error
      for (const { action } of ofFolder) failures.set(action.id, error)
      return new Set()
    }
  })
  for (const { action } of lost) failures.set(action.id, new MailsNotFoundError())
  return { failures, hasMoved }
}

/**
 * Writes folder by folder, and again to the mails that another device has moved meanwhile, maybe with their folder. `write` returns the uids that
 * are no longer in their folder; `lost` are those whose new place no row tells.
 */
async function writeWhereTheyAre(
  mails: readonly FlagWrite[],
  write: (ofFolder: FlagWrite[]) => Promise<ReadonlySet<number>>,
): Promise<{ lost: FlagWrite[]; hasMoved: boolean }> {
  const writeAll = async (all: readonly FlagWrite[]) => {
    const [placed, gone] = partition(all, mail => mail.uid > 0)
    for (const ofFolder of Map.groupBy(placed, mail => mail.mailboxPath).values()) {
      const uids = await write(ofFolder).catch(error => {
        if (!isMissingMailboxError(error)) throw error
        return new Set(ofFolder.map(mail => mail.uid))
      })
      gone.push(...ofFolder.filter(mail => uids.has(mail.uid)))
    }
    return gone
  }
  const lost: FlagWrite[] = []
  const moved: FlagWrite[] = []
  for (const mail of await writeAll(mails)) {
    const place = newPlaceOf(mail.action, mail)
    if (place) moved.push({ ...mail, ...place })
    else lost.push(mail)
  }
  lost.push(...(await writeAll(moved)))
  return { lost, hasMoved: moved.length > 0 }
}

type Place = Omit<UidTransition, 'mailPid'>

/**
 * The mails of an action where the server has them now. A move made online hands no uid to queued actions, so they
 * follow its row; not into another account, whose server this action does not reach.
 */
function writesOf(action: QueuedAction): FlagWrite[] {
  const mails = resolveReplayUids(db, action)
  const moving = pidsWithUnfinishedMoves(
    db,
    mails.map(mail => mail.mailPid),
  )
  const starts = startsOfQueuedMoves(db, moving)
  return mails.flatMap((target): FlagWrite | [] => {
    const mail = { ...target, action }
    // The row of a queued move runs ahead of its mail, which still lies where that move starts.
    const start = starts.get(mail.mailPid)
    if (start && placeOf(start) === placeOf(mail)) return mail
    const row = moving.has(mail.mailPid) ? undefined : placeOfRow(mail.mailPid)
    if (!start && !row) {
      const place = newPlaceOf(action, mail)
      // Deleted elsewhere. In a renumbered folder its old uid would keep the other mails from their marks.
      const isGone = !place && !moving.has(mail.mailPid) && isAfterAwaitedSync(action.id)
      return isGone ? [] : { ...mail, ...place }
    }
    const place = start ?? row!
    if (place.accountId !== mail.accountId) return []
    const { mailboxPath, uid, uidValidity } = place
    return uid ? { ...mail, mailboxPath, uid, uidValidity } : mail
  })
}

function placeOfRow(pid: number): Place | undefined {
  const sql = `
    SELECT mail_account_id AS accountId, ${mailboxPathSql('mailbox_id')} AS mailboxPath, uid,
      ifnull(uid_validity, 0) AS uidValidity
    FROM mails WHERE pid = ?`
  return prepared<Place>(db, sql).get(pid)
}

/** Where a sync has found a mail that another device had moved. Read state and flag are newer there if the user has changed them since. */
function newPlaceOf(
  action: QueuedAction,
  { mailPid, accountId }: ReplayTarget,
): (Place & { mailPid: number }) | undefined {
  // On Gmail the rows of a mail stand for one message.
  const pid = rowInNewPlace(mailPid, accountId, {
    newestPid: isGmailAccount(accountId) ? 0 : (action.newest_mail_pid ?? mailPid),
    since: action.created_at,
    hasSynced: isAfterAwaitedSync(action.id),
  })
  if (!pid || pidsWithUnfinishedMoves(db, [pid]).has(pid)) return undefined
  if (isOneOf(SEEN_AND_FLAG_ACTION_TYPES, action.action_type) && userHasSaid(familyOf(action), pid))
    return undefined
  const place = placeOfRow(pid)
  return place && { ...place, mailPid: pid }
}

function familyOf({ action_type: type }: QueuedAction): FlagFamily {
  return isOneOf([...SEEN_ADD_ACTION_TYPES, ...SEEN_REMOVE_ACTION_TYPES], type) ? 'seen' : 'flag'
}

async function replaySeen(mails: FlagWrite[], operation: 'add' | 'remove'): Promise<ReadonlySet<number>> {
  const { accountId, mailboxPath } = mails[0]!
  const gone = await withReplayClient(accountId, client =>
    withReplayUids(client, mailboxPath, `seen:${operation}`, mails, async uids => {
      const outcome = await storeFlagsChunkedOrThrow(client, uids, ['\\Seen'], operation)
      return outcome === 'stored' ? uidsMissed(client, uids) : null
    }),
  )
  if (gone) return gone
  rollbackSeenByPids(
    db,
    mails.map(mail => mail.mailPid),
    operation === 'add',
  )
  broadcast('refresh-all-mail-data-from-db')
  await refreshMailboxCounters([formatMailboxId(mailboxPath, accountId)])
  return new Set()
}

/** Null where the user may not flag mails: the rows are to follow the server again. */
async function replayFlagColor(
  mails: FlagWrite[],
  operation: 'add' | 'remove',
  color: unknown,
): Promise<ReadonlySet<number> | null> {
  const { accountId, mailboxPath } = mails[0]!
  const gone = await withReplayClient(accountId, client =>
    withReplayUids(client, mailboxPath, `flag-color:${operation}`, mails, async uids => {
      if (!mayChangeFlag(client, '\\Flagged')) return null
      await applyFlagColorChunkedOrThrow(client, uids, operation, color)
      return uidsMissed(client, uids)
    }),
  )
  if (gone) return gone
  const copy = { accountId, mailboxId: formatMailboxId(mailboxPath, accountId) }
  for (const { mailPid } of mails) if (mailPid > 0) requestRefetch(mailPid, copy)
  explainRefusal(accountId, readOnlyFolderError())
  return null
}
