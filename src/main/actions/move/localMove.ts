import { draftOwesServer } from '#main/compose/upload/DraftUploadDebt.ts'
import { commitDurably } from '#main/database/commitDurably.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { compareMails, TRAIT_COLUMNS, type TraitRow, traitsOf } from '#main/identity/compareMails.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import type { StoredMessage } from '#main/localCopy/mails/LocalMailFiles.ts'
import {
  discardUnreferencedRaw,
  linkRawToPid,
  rawSourceForPid,
  relinkLostRaw,
} from '#main/localCopy/mails/LocalMailStore.ts'
import { deleteMailsByPids } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { isIn, mailboxIdOf, partition, pidsOf, readPlaces, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { dropDeletedMarkFromRows } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { carryIdentityMetadata, releaseIdentityMetadata } from '#main/queue/IdentityMetadataCarry.ts'
import { freeLocalName } from '#main/queue/MovedRowPlacement.ts'
import { WorkInProgress } from '#main/queue/WorkInProgress.ts'
import { requestLocalThreadBuild } from '#main/threads/build/buildSchedule.ts'
import { isUndoMove } from '#main/threads/MoveHistory.ts'
import { threadsOfRows } from '#main/threads/ThreadAccountChange.ts'
import type { LocalTransferResult } from '../channels.ts'
import type { CaptureSession } from '../copy/LocalMailCapture.ts'
import type { CapturedMail } from '../copy/localCapture.ts'
import {
  assertTargetExists,
  captureServerMails,
  hydrateLocalBodiesInBackground,
  KeptMails,
  refusedTransfer,
} from '../copy/localCapture.ts'
import { whileMoving } from './activeMoves.ts'
import { identitiesOf } from './folderMoves.ts'
import { gmailCopiesInMove } from './gmailRows.ts'
import type { HistoryOption } from './historyNotes.ts'
import { startMoveHistory } from './historyNotes.ts'
import { namedFor, publishArrivals, withoutNewUid } from './moveSteps.ts'
import { enqueueDeleteLeftBehind, type MoveOrder } from './queuedHalves.ts'
import { unmarkReturningMails } from './readBeforeMove.ts'

// A server mail is downloaded, stored and committed, with the disk flushed, before it is deleted on the server. A
// failure before the commit leaves it where it was; none after it brings it back.

interface Arrival extends MailPlace {
  /** Its own row, or the one that the folder had of this very message. */
  carrierPid: number
}

const LABEL = 'moveMailsToLocalFolder'

/** The mail may have been read or flagged since the folder got its copy, which keeps a colour that it has. */
const ADD_FLAGS = `
  UPDATE mails SET flag_color = ifnull(flag_color, (SELECT flag_color FROM mails WHERE pid = @pid)), flags = (
    SELECT json_group_array(DISTINCT value) FROM mails m, json_each(iif(json_valid(m.flags), m.flags, '[]'))
    WHERE m.pid = @holder OR (m.pid = @pid AND (mails.flag_color IS NULL OR value NOT LIKE '%flag%')))
  WHERE pid = @holder`

export async function moveMailsToLocalFolder(
  pids: readonly number[],
  mailboxId: string,
  historyOption?: HistoryOption,
): Promise<LocalTransferResult> {
  const folder = findFolder(mailboxId)
  if (!folder || !isLocalMailAccount(folder.mail_account_id))
    return refusedTransfer(pids, 'Target is not a local folder')
  const target = { accountId: folder.mail_account_id, path: folder.path }
  const prepare = async () => {
    if (isUndoMove(historyOption || null)) await unmarkReturningMails(pids)
  }

  const run = async () => {
    const order = { target, history: startMoveHistory(historyOption, pids) }
    const mails = readPlaces(pids).filter(mail => !isIn(mail, target))
    const threads = threadsOfRows(pidsOf(mails))
    const kept = new KeptMails()
    const [local, others] = partition(mails, mail => isLocalMailAccount(mail.accountId))
    // The server's copy of such a draft is older than its text.
    const [owed, onServer] = partition(others, mail => draftOwesServer(mail.pid))
    kept.add(owed, 'download')
    const groups = await writeInPortions(local, portion =>
      portion.flatMap(mail => moveLocalRow(mail, target, kept)),
    )
    const gmailCopies = gmailCopiesInMove(onServer)
    const copies = new Set([...gmailCopies.values()].flat())
    const messages = onServer.filter(mail => !copies.has(mail))
    await captureServerMails('move', messages, kept, async (captured, session) => {
      groups.push(await commitAndDelete(captured, session, target, kept))
    })

    const arrivals = groups
      .flat()
      .flatMap(mail => [mail, ...mergeGmailCopies(mail, gmailCopies.get(mail.pid) ?? [], target)])
    const arrived = new Set(pidsOf(arrivals))
    kept.add([...copies].filter(mail => !arrived.has(mail.pid)))
    await settleArrivals(arrivals, threads, order)
    return kept.result(arrivals.length)
  }
  return whileMoving(pids, target, run, { prepare })
}

/**
 * For mails that have left their server: what their rows hold is all that there is. Those that are no longer in their folder
 * stay where they are. Throws when one could not be moved.
 */
export async function keepRowsInLocalFolder(
  pids: readonly number[],
  source: Folder,
  target: Folder,
): Promise<void> {
  const kept = new KeptMails()
  const threads = threadsOfRows(pids)
  const groups = await writeInPortions(pids, portion =>
    readPlaces(portion)
      .filter(mail => isIn(mail, source))
      .flatMap(mail => moveLocalRow(mail, target, kept)),
  )
  await settleArrivals(groups.flat(), threads, { target, history: startMoveHistory(undefined, pids) })
  const { error } = kept.result(0)
  if (error) throw new Error(error)
}

async function settleArrivals(arrivals: Arrival[], threads: string[], order: MoveOrder): Promise<void> {
  const { target, history } = order
  const moved = await publishArrivals(arrivals.map(withoutNewUid), threads, order)
  hydrateLocalBodiesInBackground(pidsOf(moved))
  if (moved.some(mail => mail.accountId !== target.accountId)) requestLocalThreadBuild(target.accountId)
  await history.write(LABEL)
}

function moveLocalRow(mail: MailPlace, target: Folder, kept: KeptMails): Arrival[] {
  const move = db.transaction(() => {
    const arrival = commitRow(mail, rawSourceForPid(mail.pid), target)
    if (mail.accountId !== target.accountId) {
      carryIdentityMetadata(db, mail.accountId, target.accountId, identitiesOf([arrival]))
      releaseIdentityMetadata(db, mail.accountId, identitiesOf([arrival]))
    }
    return arrival
  })
  try {
    return [move()]
  } catch (error) {
    console.error(`${LABEL}: could not move pid`, mail.pid, error)
    kept.add([mail], 'disk', { error })
    return []
  }
}

async function commitAndDelete(
  captured: CapturedMail[],
  session: CaptureSession,
  target: Folder,
  kept: KeptMails,
): Promise<Arrival[]> {
  const source = captured[0]!
  // A row that went meanwhile could not name its file, and the server's copy is then the only one.
  const present = new Set(pidsOf(readPlaces(pidsOf(captured))))
  const mails = captured.filter(mail => present.has(mail.pid))
  const commit = () => {
    const arrivals = mails.map(mail => commitRow(mail, mail.stored, target))
    carryIdentityMetadata(db, source.accountId, target.accountId, identitiesOf(arrivals))
    return { arrivals, deletion: new WorkInProgress(() => enqueueDeleteLeftBehind(source, arrivals)) }
  }
  const failure = `${LABEL}: commit of ${mails.length} mail(s) failed, nothing deleted on the server:`
  const committed = mails.length > 0 ? guarded(failure, () => commitDurably(commit)) : undefined
  for (const { stored } of captured) discardUnreferencedRaw(stored.file)
  if (!committed) {
    kept.add(mails, 'disk')
    return []
  }
  await guarded(`${LABEL}: settling the server's copies failed:`, async () => {
    const outcome = await guarded(`${LABEL}: server delete deferred to the queue:`, () =>
      session.deleteCopied(uidsOf(mails)),
    )
    if (outcome) committed.deletion.end()
    else committed.deletion.leaveToQueue()
    if (outcome === 'expunged')
      releaseIdentityMetadata(db, source.accountId, identitiesOf(committed.arrivals))
  })
  return committed.arrivals
}

/** Gmail's trash takes the message from under its other labels, too, where nothing could be downloaded any more. */
function mergeGmailCopies({ carrierPid }: Arrival, copies: readonly MailPlace[], target: Folder): Arrival[] {
  deleteMailsByPids(pidsOf(copies))
  return copies.map(copy => ({ ...namedFor(copy, target), carrierPid }))
}

/** Puts the row into the folder with its message, unless the folder holds that message already. */
function commitRow(place: MailPlace, stored: StoredMessage | null, target: Folder): Arrival {
  assertTargetExists(target)
  const mail = namedFor(place, target)
  // The mark belongs to the copy that another program has deleted.
  dropDeletedMarkFromRows(db, [mail.pid])
  const holder = stored && holderOf(stored, mail.messageId, target)
  if (holder) {
    relinkLostRaw(holder, stored)
    prepared(db, ADD_FLAGS).run({ pid: mail.pid, holder })
    deleteMailsByPids([mail.pid])
    return { ...mail, carrierPid: holder }
  }
  const name = freeLocalName(db, target.accountId, mailboxIdOf(target), mail.messageId, mail.pid)
  db.prepare(`
    UPDATE mails SET mail_account_id = ?, mailbox_id = ?, message_id = nullif(?, ''), uid = NULL, uid_validity = NULL
    WHERE pid = ?
  `).run(target.accountId, mailboxIdOf(target), name, mail.pid)
  if (stored) linkRawToPid(mail.pid, stored)
  return { ...mail, carrierPid: mail.pid }
}

/** The row of the folder with these very bytes. */
function holderOf({ sha256 }: StoredMessage, identity: string, folder: Folder): number | undefined {
  const rows = db
    .prepare<[number, string, string], TraitRow & { pid: number }>(`
      SELECT ${TRAIT_COLUMNS}, m.pid FROM mails m
      WHERE m.mail_account_id = ? AND m.mail_identity = ? AND +m.mailbox_id = ?
    `)
    .all(folder.accountId, identity, mailboxIdOf(folder))
  return rows.find(row => compareMails({ sha256 }, traitsOf(row)) === 'same')?.pid
}
