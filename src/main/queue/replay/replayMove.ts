/*
 * Turns a queued move into chunks of mails from one source folder and runs them in turn over one
 * connection, or over two when the target is in another account. The chunks share one MoveStep,
 * and its `done` map is what the result is read from: a mail that is absent is still to do, one
 * with a place has landed, and one with undefined is dealt with but its place is unknown. The spam
 * keywords are written once the chunks have ended, on the client of the target.
 */
import type { ImapFlow } from 'imapflow'
import { giveVerdict, resolveJunkFlagMode } from '#main/actions/junk/JunkFlagOps.ts'
import { isMissingMailboxError } from '#main/connections/imapErrors.ts'
import { IMAP_UID_CHUNK_SIZE, targetMailboxIsMissing } from '#main/connections/imapStoreOps.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import type { QueuedAction } from '#main/localCopy/queue/actionTypes.ts'
import { gmailCopiesOf } from '#main/localCopy/queue/SourceCopyDeletes.ts'
import { type ReplayTarget, resolveReplayUids } from '#main/localCopy/queue/uidHandover.ts'
import { historyFromPayload, isUndoMove } from '#main/threads/MoveHistory.ts'
import { type MoveTarget, moveTargetOf } from './findCopies.ts'
import { replayAcrossAccounts } from './replayAcrossAccounts.ts'
import { withReplayClient, withReplayUids } from './replayConnection.ts'
import { emptyReplayResult, type MoveStep, type ReplayedMail, type ReplayResult } from './replayResult.ts'
import { replayWithinAccount } from './replayWithinAccount.ts'

/**
 * The clock is looked at between chunks, not within one, so the chunk size also limits how far a
 * move can run over its time.
 */
const MAILS_ACROSS_ACCOUNTS = 25
/** A large move reports what it has done so far: the rows get their uids, and a later failure costs nothing of it. */
const STOP_AFTER_MS = 30_000

/** Carries out a queued move, folder by folder. Throws only when it got no mail done. */
export async function replayMoveMessages(action: QueuedAction): Promise<ReplayResult> {
  const { mail_account_id: accountId } = action
  const mails = resolveReplayUids(db, action)
  if (mails.length === 0) return emptyReplayResult()
  const target = moveTargetOf(action)
  const isAcross = target.accountId !== accountId
  // The movers work on a chunk as mails of a single folder, so folders are never mixed. Across
  // accounts, 60 mails of one folder and 10 of another give chunks of 25, 25, 10 and 10.
  const chunks = [...Map.groupBy(mails, mail => mail.mailboxPath).values()].flatMap(ofFolder =>
    chunkArray(ofFolder, isAcross ? MAILS_ACROSS_ACCOUNTS : IMAP_UID_CHUNK_SIZE),
  )
  // Counted from before the connection is there, so waiting for a client uses up part of the time.
  const stopAt = performance.now() + STOP_AFTER_MS
  const step: MoveStep = { done: new Map(), leftInSource: [], isLate: () => performance.now() >= stopAt }

  const moveChunks = async (
    sourceClient: ImapFlow,
    targetClient: ImapFlow,
    move: (chunk: ReplayTarget[]) => Promise<void>,
  ) => {
    try {
      for (const chunk of chunks) {
        // Lateness counts only once some mail is done. However long the connection took, the first
        // chunk is still tried, and a retry gets ahead.
        if (step.done.size > 0 && step.isLate()) break
        await move(chunk).catch(error => noteIfFolderGone(sourceClient, chunk, step, error))
      }
    } finally {
      // In `finally`, so that mails moved before a failing chunk get their keywords too.
      await storeJunkVerdict(targetClient, target, movedMails(target, step))
    }
  }
  try {
    await withReplayClient(accountId, client => {
      if (!isAcross)
        return moveChunks(client, client, chunk => replayWithinAccount(client, target, chunk, step))
      return withReplayClient(target.accountId, other =>
        moveChunks(client, other, chunk => replayAcrossAccounts(client, other, target, chunk, step)),
      )
    })
  } catch (error) {
    // After partial success the error travels in `rest` beside the mails that are done, instead of
    // hiding them.
    if (step.done.size === 0) throw error
    return resultOf(target, mails, step, error)
  }
  return resultOf(target, mails, step)
}

/** Another device has deleted or renamed their folder, and a sync tells where its mails are. */
async function noteIfFolderGone(
  client: ImapFlow,
  mails: readonly ReplayTarget[],
  { done }: MoveStep,
  error: unknown,
): Promise<void> {
  const isGone = isMissingMailboxError(error) && (await targetMailboxIsMissing(client, mails[0]!.mailboxPath))
  if (!isGone) throw error
  // Counts them as lost, which lets the loop go on with the next folder. Mails that have landed
  // already keep their place.
  for (const mail of mails) if (!done.has(mail)) done.set(mail, undefined)
}

/**
 * Leaves out mails without a known place. The uid and uidValidity are those in the target, while
 * `source` keeps the old ones.
 */
function movedMails({ accountId, path }: MoveTarget, { done }: MoveStep): ReplayedMail[] {
  return [...done].flatMap(([source, landed]) =>
    landed ? [{ accountId, mailPid: source.mailPid, mailboxPath: path, ...landed, source }] : [],
  )
}

function resultOf(target: MoveTarget, mails: ReplayTarget[], step: MoveStep, error?: unknown): ReplayResult {
  // With five mails, two landed, one set to undefined and two absent, `moved` gets two, `lostPids`
  // one and `rest` two indexes.
  const lost = mails.filter(mail => step.done.has(mail) && !step.done.get(mail))
  const indexes = mails.filter(mail => !step.done.has(mail)).map(mail => mail.index)
  return {
    moved: movedMails(target, step),
    lostPids: lost.map(mail => mail.mailPid).filter(Boolean),
    leftInSource: [
      ...step.leftInSource.filter(mail => step.done.has(mail)),
      ...mails.filter(mail => step.done.get(mail)).flatMap(mail => gmailCopiesOf(target.action, mail)),
    ],
    staleAccounts: lost.length > 0 ? [target.accountId, target.action.mail_account_id] : [],
    ...(indexes.length > 0 && { rest: { indexes, error } }),
  }
}

/** The move counts as done whatever happens to its keywords. */
async function storeJunkVerdict(
  client: ImapFlow,
  { action, path }: MoveTarget,
  moved: ReplayedMail[],
): Promise<void> {
  const mode = resolveJunkFlagMode(action.payload)
  if (!mode || moved.length === 0) return
  const options = {
    pids: moved.map(mail => mail.mailPid),
    undo: isUndoMove(historyFromPayload(action.payload)),
  }
  // The uids are checked against the target folder's uidValidity under its lock, as the source's
  // were before the move.
  await guarded('[OfflineQueue] could not store the spam keywords of moved mails:', () =>
    withReplayUids(client, path, 'move:junk-flags', moved, uids => giveVerdict(client, mode, uids, options)),
  )
}
