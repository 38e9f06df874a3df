import { setImmediate as nextTurn } from 'node:timers/promises'
import type { CopyResponseObject, ImapFlow } from 'imapflow'
import { isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { serverSupportsMove } from '#main/connections/imapMailbox.ts'
import { CopyLandedError } from '#main/connections/imapStoreErrors.ts'
import { IMAP_UID_CHUNK_SIZE, moveOrThrowReplacingTarget } from '#main/connections/imapStoreOps.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { leaseSoon, withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import {
  inFolder,
  remapIfRenumbered,
  replaceMissingTarget,
  rowsStaleAfterServerChange,
} from '#main/localCopy/folders/serverFolders.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { byFolder, mailboxIdOf, newestPid, partition, pidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import type { GhostRow } from '#main/queue/MovedRowPlacement.ts'
import { dropMovedGhostRows, placeMovedRow, rowHoldingUid } from '#main/queue/MovedRowPlacement.ts'
import { moveCommandFor, moveOnServer } from '#main/queue/moveOnServer.ts'
import { explainRefusal } from '#main/queue/refusalNotice.ts'
import { WorkInProgress } from '#main/queue/WorkInProgress.ts'
import { emitDeletedFrom } from '#main/search/lists/mailEvents.ts'
import { confirmGhosts, dropGhosts, giveWayToOtherDevices, locateInTarget } from './afterMove.ts'
import type { MovedMail } from './moveSteps.ts'
import type { MoveOrder } from './queuedHalves.ts'
import { enqueueMove, enqueueSourceDelete } from './queuedHalves.ts'

// The server half of every move within one account, and the rows that follow it. Nothing that the server has done is
// ever undone, but for a second copy: where a row cannot follow, a sync puts it right.

interface BatchMoveResult {
  /** On the server and in their rows. */
  moved: MovedMail[]
  /** Still in their folder. Without an error the server said OK and kept the mail. */
  failed: { mail: MailPlace; error?: unknown }[]
  /** Moved on the server, and the row could not be stored in the target. */
  dbFailed: MailPlace[]
  /** Moved on the server, and another row of the target stands for them. */
  merged: MailPlace[]
  /** Not tried, or cut off without an answer: the caller queues them, and the replay looks before it copies. */
  offline: MailPlace[]
  connectionLost: boolean
}

/** A mail that the server took without saying where it put it, and that was not found in the target. */
interface Unlocated {
  mail: MailPlace
  /** The row that holds a uid which the search found for it. */
  holderPid?: number
}

export interface Batch extends BatchMoveResult {
  client: ImapFlow
  order: MoveOrder
  unlocated: Unlocated[]
  /** Their source copies are still there, by design or until a queued delete has run. */
  keptInSource: Set<number>
  /** The server found none of them where their rows said. */
  leftBefore: Set<number>
  /** The newest row when it began. */
  newestBefore: number
  /** Rows that a sync has made for mails of this batch before those were placed. */
  earlyCopies: number[]
  /** Rows whose new uid another row holds, which stands for the mail from now on. */
  displaced: GhostRow[]
}

const LABEL = 'batchMoveMessages'

/**
 * Moves mails of one account into one of its folders over the pooled connection. A refusal fails the folder that it
 * happened in; a lost connection ends the batch. The caller holds the mails (`whileMoving`). `whenPlaced` runs in the
 * transaction that stores a row.
 */
export async function batchMoveMessages(
  mails: readonly MailPlace[],
  order: MoveOrder,
  whenPlaced?: (mail: MailPlace) => void,
): Promise<BatchMoveResult> {
  const { accountId } = order.target
  const result: BatchMoveResult = {
    moved: [],
    failed: [],
    dbFailed: [],
    merged: [],
    offline: [],
    connectionLost: false,
  }
  if (mails.length === 0) return result
  if (!networkMonitor.isOnline) return { ...result, offline: [...mails] }
  return withImapClient(
    accountId,
    async (client, closeAfterwards): Promise<BatchMoveResult> => {
      const batch: Batch = {
        ...result,
        client,
        order,
        unlocated: [],
        keptInSource: new Set(),
        leftBefore: new Set(),
        newestBefore: newestPid(),
        earlyCopies: [],
        displaced: [],
      }
      for (const group of byFolder(mails)) await moveFolder(batch, group.folder, group.mails)
      if (!serverSupportsMove(client)) await giveWayToOtherDevices(batch)
      const ghosts = batch.connectionLost ? [] : await confirmGhosts(batch)
      await placeRows(batch, whenPlaced)
      await dropGhosts(accountId, [...ghosts, ...batch.displaced])
      if (batch.connectionLost) closeAfterwards()
      if (batch.unlocated.length > 0 || batch.dbFailed.length > 0) rowsStaleAfterServerChange(accountId)
      const { moved, failed, dbFailed, merged, offline, connectionLost } = batch
      return { moved, failed, dbFailed, merged, offline, connectionLost }
    },
    ({ cause }) => {
      console.warn(
        `${LABEL}: no client for account ${accountId} (${cause}), ${mails.length} mail(s) take the offline path`,
      )
      return { ...result, offline: [...mails] }
    },
    leaseSoon,
  )
}

async function moveFolder(batch: Batch, source: Folder, mails: MailPlace[]): Promise<void> {
  const unmapped: MailPlace[] = []
  let stopped: { error: unknown } | undefined
  for (const chunk of chunkArray(mails, IMAP_UID_CHUNK_SIZE)) {
    if (!stopped && !batch.connectionLost) {
      const sent = await sendChunk(batch, source, chunk)
      if ('error' in sent) stopped = noteFailure(batch, source, sent.error)
      if (sent.answer) {
        const newUidValidity = uidValidityOf(sent.answer.uidValidity)
        for (const mail of chunk) {
          const newUid = sent.answer.uidMap?.get(mail.uid)
          if (newUid) batch.moved.push({ ...mail, newUid, newUidValidity })
          else unmapped.push(mail)
        }
        await nextTurn()
        continue
      }
    }
    if (batch.connectionLost) batch.offline.push(...chunk)
    else batch.failed.push(...chunk.map(mail => ({ mail, error: stopped?.error })))
  }
  await locateInTarget(batch, unmapped)
}

function noteFailure(batch: Batch, source: Folder, error: unknown): { error: unknown } {
  if (isNetworkError(error) || isImapConnectionClosed(batch.client)) batch.connectionLost = true
  else if (!remapIfRenumbered(error, source)) explainRefusal(source.accountId, error)
  console.warn(
    `${LABEL}: ${batch.connectionLost ? 'connection lost on' : 'failed for'} path ${maskName(source.path)}:`,
    error,
  )
  return { error }
}

/** Both an answer and an error: the copies landed, and the delete of the source copies is queued. */
async function sendChunk(
  batch: Batch,
  source: Folder,
  mails: MailPlace[],
): Promise<{ answer?: CopyResponseObject; error?: unknown }> {
  const { client, order } = batch
  const { path } = order.target
  const command = moveCommandFor(client, source, path)
  const keepInSource = () => {
    for (const mail of mails) batch.keptInSource.add(mail.pid)
  }
  const attempt = (path: string) =>
    inFolder(client, source.path, mails, async () => {
      const answer = await moveOnServer(client, command, source, mails, path)
      if (typeof answer === 'object' && answer?.foundNone)
        for (const mail of mails) batch.leftBefore.add(mail.pid)
      return answer
    })

  const inProgress =
    command === 'copy-and-delete' ? new WorkInProgress(() => enqueueMove(mails, order)) : undefined
  // All Mail keeps what gets a label.
  if (command === 'copy') keepInSource()
  try {
    return {
      answer: await moveOrThrowReplacingTarget(client, path, `${mails.length} uids`, attempt, () =>
        replaceMissingTarget(client, order.target),
      ),
    }
  } catch (error) {
    if (!(error instanceof CopyLandedError)) return { error }
    keepInSource()
    enqueueSourceDelete(source, mails)
    return { answer: error.copyResult, error: error.deleteError }
  } finally {
    inProgress?.end()
  }
}

async function placeRows(batch: Batch, whenPlaced?: (mail: MailPlace) => void): Promise<void> {
  const moved = batch.moved
  batch.moved = []
  await writeInPortions(moved, portion => {
    const [stored, notStored] = placePortion(batch, portion, whenPlaced)
    const displaced = new Set(pidsOf(batch.displaced))
    const [merged, dbFailed] = partition(notStored, mail => displaced.has(mail.pid))
    batch.moved.push(...stored)
    batch.merged.push(...merged)
    batch.dbFailed.push(...dbFailed)
  })
  if (batch.earlyCopies.length > 0) emitDeletedFrom(batch.order.target, batch.earlyCopies)
}

/** One transaction, in which a row that fails does not take the others with it. Returns those that are stored, and the others. */
function placePortion(
  batch: Batch,
  moved: readonly MovedMail[],
  whenPlaced?: (mail: MailPlace) => void,
): [MovedMail[], MovedMail[]] {
  const { target } = batch.order
  const placeRow = (mail: MovedMail) => {
    const place = () =>
      placeMovedRow(db, {
        pid: mail.pid,
        mailboxId: mailboxIdOf(target),
        mailboxPath: target.path,
        uid: mail.newUid,
        uidValidity: mail.newUidValidity,
      })
    let placed = place()
    const taken = { uid: mail.newUid, uidValidity: mail.newUidValidity }
    const holderPid = placed.ok
      ? undefined
      : rowHoldingUid(db, target.accountId, mailboxIdOf(target), taken, mail.pid)
    if (holderPid && dropEarlyCopy(batch, mail, holderPid)) placed = place()
    if (placed.ok) {
      whenPlaced?.(mail)
      return true
    }
    console.warn(`${LABEL}: pid ${mail.pid} not stored under uid ${mail.newUid}: ${placed.reason}`)
    if (holderPid && !batch.keptInSource.has(mail.pid)) {
      batch.displaced.push({ pid: mail.pid, mailboxId: mail.mailboxId, uid: mail.uid, holderPid })
    }
    return false
  }
  // A placement alone is a single statement, which fails as a whole without the cost of a savepoint.
  const place = whenPlaced ? db.transaction(placeRow) : placeRow
  const placeAll = db.transaction(() =>
    partition(moved, mail =>
      guarded(`${LABEL}: pid ${mail.pid} could not be stored:`, () => place(mail), false),
    ),
  )
  return (
    guarded(`${LABEL}: DB transaction failed, its rows rolled back:`, () => placeAll()) ?? [[], [...moved]]
  )
}

const IS_SAME_MESSAGE = `
  SELECT 1 FROM mails AS one JOIN mails AS other ON other.server_id = one.server_id
  WHERE one.pid = ? AND other.pid = ? AND one.server_id <> ''`

/**
 * The live connection hears of a mail at once, while the answer to its move may take seconds. And Gmail's All Mail may
 * still have the row with which the message was archived before. The mail's own row stays: the user's undo, its snooze
 * and its history name that one.
 */
function dropEarlyCopy(batch: Batch, { pid, newUid: uid }: MovedMail, copyPid: number): boolean {
  const { target } = batch.order
  if (copyPid <= batch.newestBefore && !db.prepare(IS_SAME_MESSAGE).get(pid, copyPid)) return false
  const copy = { pid: copyPid, mailboxId: mailboxIdOf(target), uid, holderPid: pid }
  const drop = db.transaction(() => dropMovedGhostRows(db, target.accountId, [copy]))
  if (drop().length === 0) return false
  batch.earlyCopies.push(copyPid)
  return true
}
