import { isMissingMailboxError } from '#main/connections/imapErrors.ts'
import { deleteUidsChunkedOrThrow, storeFlagsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { applyFlagColorChunkedOrThrow } from '#main/foundation/flags/imapFlagColors.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId, mailboxPathSql } from '#main/foundation/mailboxIds.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import {
  FLAG_SET_ACTION_TYPES,
  FLAG_WRITING_ACTION_TYPES,
  isOneOf,
  LABEL_ACTION_TYPES,
  QUEUED_MOVE_TYPES,
  type QueuedAction,
  SEEN_ADD_ACTION_TYPES,
  SEEN_REMOVE_ACTION_TYPES,
  TAG_ACTION_TYPES,
} from '#main/localCopy/queue/actionTypes.ts'
import { deleteSource } from '#main/localCopy/queue/FlaggedDeletionLedger.ts'
import { flaggedDeletionUids } from '#main/localCopy/queue/FlaggedDeletions.ts'
import { pidsWithUnfinishedMoves } from '#main/localCopy/queue/movingMails.ts'
import { overtakenPidsOf } from '#main/localCopy/queue/overtaking.ts'
import { startsOfQueuedMoves } from '#main/localCopy/queue/PendingMoveActions.ts'
import { idOf } from '#main/localCopy/queue/payloads.ts'
import { placeOf, type ReplayTarget, resolveReplayUids } from '#main/localCopy/queue/uidHandover.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { readOnlyFolderError } from '../refusalNotice.ts'
import { rollbackSeenByPids } from '../SeenFlagRollback.ts'
import { takeCopiesBack } from './copiesOfDiscardedMove.ts'
import { assertSelectedIsWritable, withReplayClient, withReplayUids } from './replayConnection.ts'
import { replayMoveMessages } from './replayMove.ts'
import { emptyReplayResult, type ReplayResult } from './replayResult.ts'
import { replayLabelAction, replayTagAction } from './replayTags.ts'

/** Tells the server what one action says. Throws when that did not happen; the run decides what follows. */
export async function replayAction(action: QueuedAction): Promise<ReplayResult> {
  const type = action.action_type
  if (isOneOf(QUEUED_MOVE_TYPES, type)) return replayMoveMessages(action)
  if (type === 'delete') return replayDeleteMessages(action)
  if (type === 'undelete') return replayUndelete(action)

  if (isOneOf(FLAG_WRITING_ACTION_TYPES, type)) await replayFlagWrites(action)
  else if (isOneOf(LABEL_ACTION_TYPES, type)) await replayLabelAction(action)
  else console.warn(`[OfflineQueue] Unknown action type: ${type}`)
  return emptyReplayResult()
}

async function replayDeleteMessages(action: QueuedAction): Promise<ReplayResult> {
  const mails = resolveReplayUids(db, action)
  if (mails.length === 0) return emptyReplayResult()
  const { accountId, mailboxPath: path } = mails[0]!
  const outcome = await withReplayClient(accountId, client =>
    withReplayUids(client, path, 'delete', mails, async uids => {
      await assertSelectedIsWritable(client)
      return deleteUidsChunkedOrThrow(client, uids, deleteSource(accountId, path))
    }),
  )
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
      if (!isMissingMailboxError(error)) throw error
    })
  return { ...emptyReplayResult(), staleAccounts: [accountId, idOf(targetAccount) || accountId] }
}

/** Read state, flag colour or a tag, folder by folder. */
async function replayFlagWrites(action: QueuedAction): Promise<void> {
  const type = action.action_type
  const overtaken = overtakenPidsOf(action.payload)
  const mails = followMovedRows(action).filter(mail => !overtaken.has(mail.mailPid))
  for (const ofFolder of Map.groupBy(mails, mail => mail.mailboxPath).values()) {
    if (isOneOf(TAG_ACTION_TYPES, type)) await replayTagAction(action, ofFolder[0]!)
    else if (isOneOf(SEEN_ADD_ACTION_TYPES, type)) await replaySeen(ofFolder, 'add')
    else if (isOneOf(SEEN_REMOVE_ACTION_TYPES, type)) await replaySeen(ofFolder, 'remove')
    else
      await replayFlagColor(
        ofFolder,
        isOneOf(FLAG_SET_ACTION_TYPES, type) ? 'add' : 'remove',
        action.payload.color,
      )
  }
}

/**
 * The mails of an action where the server has them now. A move made online hands no uid to queued actions, so they
 * follow its row; not into another account, whose server this action does not reach.
 */
function followMovedRows(action: QueuedAction): ReplayTarget[] {
  const mails = resolveReplayUids(db, action)
  const moving = pidsWithUnfinishedMoves(
    db,
    mails.map(mail => mail.mailPid),
  )
  const starts = startsOfQueuedMoves(db, moving)
  const placeOfRow = prepared<{ accountId: number; path: string; uid: number; uidValidity: number }>(
    db,
    `
    SELECT mail_account_id AS accountId, ${mailboxPathSql('mailbox_id')} AS path, uid,
      ifnull(uid_validity, 0) AS uidValidity
    FROM mails WHERE pid = ?
  `,
  )
  return mails.flatMap(mail => {
    // The row of a queued move runs ahead of its mail, which still lies where that move starts.
    const start = starts.get(mail.mailPid)
    if (start && placeOf(start) === placeOf(mail)) return mail
    const row = moving.has(mail.mailPid) ? undefined : placeOfRow.get(mail.mailPid)
    const place = start ?? (row && { ...row, mailboxPath: row.path })
    if (place && place.accountId !== mail.accountId) return []
    return place?.uid
      ? { ...mail, mailboxPath: place.mailboxPath, uid: place.uid, uidValidity: place.uidValidity }
      : mail
  })
}

async function replaySeen(mails: ReplayTarget[], operation: 'add' | 'remove'): Promise<void> {
  const { accountId, mailboxPath } = mails[0]!
  const outcome = await withReplayClient(accountId, client =>
    withReplayUids(client, mailboxPath, `seen:${operation}`, mails, uids =>
      storeFlagsChunkedOrThrow(client, uids, ['\\Seen'], operation),
    ),
  )
  if (outcome === 'stored') return
  rollbackSeenByPids(
    db,
    mails.map(mail => mail.mailPid),
    true,
  )
  broadcast('refresh-all-mail-data-from-db')
  await refreshMailboxCounters([formatMailboxId(mailboxPath, accountId)])
}

function replayFlagColor(mails: ReplayTarget[], operation: 'add' | 'remove', color: unknown): Promise<void> {
  const { accountId, mailboxPath } = mails[0]!
  return withReplayClient(accountId, client =>
    withReplayUids(client, mailboxPath, `flag-color:${operation}`, mails, uids =>
      applyFlagColorChunkedOrThrow(client, uids, operation, color),
    ),
  )
}
