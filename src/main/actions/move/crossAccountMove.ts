import type { ImapFlow } from 'imapflow'
import { draftOwesServer } from '#main/compose/upload/DraftUploadDebt.ts'
import { isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { isPermanentLeaseFailure } from '#main/connections/leaseErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { leaseSoon, withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { bodyStateSql } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { wholeBodySql } from '#main/foundation/mails/picturesApart.ts'
import { unavailableAccount } from '#main/localCopy/accounts/BatchSignInCheck.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import {
  inFolder,
  isSelectedReadOnly,
  remapIfRenumbered,
  rowsStaleAfterServerChange,
} from '#main/localCopy/folders/serverFolders.ts'
import { deleteMailsByPids } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { byFolder, mailboxIdOf, partition, pidsOf, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { dropDeletedMarkFromRows } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { deleteLeftBehind } from '#main/localCopy/queue/leavingMails.ts'
import type { Landed } from '#main/queue/AppendLanding.ts'
import {
  type AppendTarget,
  type Arrival,
  appendCheckingLanding,
  fetchForAppend,
  type MailToAppend,
} from '#main/queue/checkedAppend.ts'
import {
  appendFlagsForCarriedTags,
  carryIdentityMetadata,
  releaseIdentityMetadata,
  tagsOfIdentity,
} from '#main/queue/IdentityMetadataCarry.ts'
import { clientMailId, placeMovedRow, rowHoldingUid } from '#main/queue/MovedRowPlacement.ts'
import { takeOutOfTrash } from '#main/queue/outOfTrash.ts'
import { explainRefusal, readOnlyFolderError } from '#main/queue/refusalNotice.ts'
import { WorkInProgress } from '#main/queue/WorkInProgress.ts'
import { writeTagLabels } from '#main/tags/gmail/GmailLabelWriter.ts'
import { threadsOfRows } from '#main/threads/ThreadAccountChange.ts'
import { pushJunkVerdict } from '../junk/JunkFlagOps.ts'
import { keepFirstCopy } from './firstCopies.ts'
import type { Tally } from './folderMoves.ts'
import { countFailed, identitiesOf, moveAheadOfServer, withJunkVerdict } from './folderMoves.ts'
import { gmailCopiesInMove } from './gmailRows.ts'
import type { MovedMail } from './moveSteps.ts'
import { namedFor, publishArrivals } from './moveSteps.ts'
import type { MoveOrder } from './queuedHalves.ts'
import { enqueueDeleteLeftBehind, enqueueMove } from './queuedHalves.ts'

// IMAP cannot move a mail to another server. It is fetched, appended to the target, and deleted at the source only once
// its copy has landed. At every moment in between, the queue knows what is left to do.

interface CrossingOptions {
  signal?: AbortSignal
  /** Other devices may carry the mail at the same moment, since a rule asks for it. */
  isByRule?: boolean
}

interface Crossing {
  connection: AppendTarget
  order: MoveOrder
  tally: Tally
  options: CrossingOptions
  /** For each row that stands for a Gmail message, the selection's other rows of it. */
  gmailCopies: Map<number, MailPlace[]>
  /** Each with the row that stands for it in the target. */
  arrived: (MovedMail & { carrierPid?: number })[]
  /** Source copies to delete, each with the queued action that does it if the app ends first. */
  ledger: { mail: MailPlace & { carrierPid: number | undefined }; deletion: WorkInProgress }[]
  /** Not carried because there was no connection, or it was lost. */
  cutOff: MailPlace[]
}

/** A source copy that another device moves meanwhile stays, beside the one in the target. */
const TWICE_THERE_MS = 1_000

const LABEL = 'moveMessagesToMailbox'

export async function moveAcrossAccounts(
  mails: readonly MailPlace[],
  connection: AppendTarget,
  order: MoveOrder,
  tally: Tally,
  options: CrossingOptions = {},
): Promise<void> {
  if (mails.length === 0) return
  const threads = threadsOfRows(pidsOf(mails))
  const gmailCopies = gmailCopiesInMove(mails)
  const copies = new Set([...gmailCopies.values()].flat())
  const [synced, unsynced] = partition(
    mails.filter(mail => !copies.has(mail)),
    // What the server has of a draft that could not go up is an older text.
    mail => mail.uid > 0 && !draftOwesServer(mail.pid),
  )
  countFailed(tally, unsynced)

  const crossing: Crossing = {
    connection,
    order,
    tally,
    options,
    gmailCopies,
    arrived: [],
    ledger: [],
    cutOff: [],
  }
  for (const [accountId, group] of Map.groupBy(synced, mail => mail.accountId)) {
    await withImapClient(
      accountId,
      async source => {
        let deletedAt = performance.now()
        for (const mail of group) {
          await carry(crossing, source, mail)
          if (performance.now() - deletedAt < TWICE_THERE_MS) continue
          await deleteSourceCopies(crossing, source)
          deletedAt = performance.now()
        }
        await deleteSourceCopies(crossing, source)
      },
      ({ cause }) => {
        const rows = group.flatMap(mail => rowsOf(crossing, mail))
        if (!isPermanentLeaseFailure(cause)) return void crossing.cutOff.push(...rows)
        tally.skipped.push(unavailableAccount(accountId, cause))
        countFailed(tally, rows)
      },
      leaseSoon,
    )
  }
  await moveAheadOfServer(crossing.cutOff, order, tally)
  await settleArrivals(crossing, threads)
}

function rowsOf({ gmailCopies }: Crossing, mail: MailPlace): MailPlace[] {
  return [mail, ...(gmailCopies.get(mail.pid) ?? [])]
}

async function carry(crossing: Crossing, source: ImapFlow, mail: MailPlace): Promise<void> {
  const { connection, order, tally } = crossing
  const rows = rowsOf(crossing, mail)
  if (crossing.options.signal?.aborted) return void tally.notRunPids.push(...pidsOf(rows))
  if (crossing.cutOff.length > 0) return void crossing.cutOff.push(...rows)
  if (connection.room.isFull) return countFailed(tally, rows)

  const message = await fetchFromSource(crossing, source, mail)
  if (!message) return
  const { gmailCopies } = crossing
  const inProgress = new WorkInProgress(() =>
    enqueueMove([mail], withJunkVerdict(order, [mail]), { gmailCopies }),
  )
  const result =
    (await takeOutOfTrash(connection, mail.pid, message)) ??
    (await appendCheckingLanding(connection, message, 'move'))
  if (result.state === 'absent') {
    inProgress.end()
    if (result.network) return void crossing.cutOff.push(...rows)
    console.error(`${LABEL}: the target refused pid ${mail.pid}:`, result.error)
    explainRefusal(order.target.accountId, result.error)
    return countFailed(tally, rows)
  }
  const isOneOfMany = crossing.options.isByRule && result.state === 'landed'
  const landing = isOneOfMany ? await keepFirstCopy(connection, result, mail) : result
  // The copy may be there. Only the queue's look can tell, and until then the mail stays where it is.
  if (landing.state === 'unknown' || !commitArrival(crossing, mail, landing, inProgress)) {
    inProgress.leaveToQueue()
    tally.queuedPids.push(...pidsOf(rows))
  }
}

/** Counts the mail as failed or cut off when there is no message to carry. */
async function fetchFromSource(
  crossing: Crossing,
  source: ImapFlow,
  mail: MailPlace,
): Promise<MailToAppend | undefined> {
  const rows = rowsOf(crossing, mail)
  try {
    const message = await inFolder(source, mail.path, [mail], async () => {
      if (await isSelectedReadOnly(source)) throw readOnlyFolderError()
      return fetchForAppend(source, mail.uid)
    })
    if (message) return { ...message, flags: appendFlagsForCarriedTags(message.flags, tagsOf(mail)) }
    console.warn(`${LABEL}: pid ${mail.pid} is no longer in its folder on the server`)
    rowsStaleAfterServerChange(mail.accountId)
  } catch (error) {
    if (isNetworkError(error) || isImapConnectionClosed(source)) return void crossing.cutOff.push(...rows)
    if (!remapIfRenumbered(error, mail)) explainRefusal(mail.accountId, error)
    console.error(`${LABEL}: could not fetch pid ${mail.pid}:`, error)
  }
  countFailed(crossing.tally, rows)
}

/** In one transaction the row changes its account, and the move that the queue holds becomes the delete of the source. */
function commitArrival(
  crossing: Crossing,
  mail: MailPlace,
  landing: Arrival,
  inProgress: WorkInProgress,
): boolean {
  const { target } = crossing.order
  const commit = db.transaction(() => {
    inProgress.end()
    const rows = rowsOf(crossing, mail).map(row => namedFor(row, target))
    const carrierPid = landing.state === 'landed' ? placeInTarget(mail, target, landing) : undefined
    // Without a uid the row cannot follow; the sync of the target brings a new one.
    const dropped = rows.filter(row => row.pid !== carrierPid)
    if (dropped.length > 0) deleteMailsByPids(pidsOf(dropped))
    carryIdentityMetadata(db, mail.accountId, target.accountId, identitiesOf(rows))
    return {
      arrival: { ...rows[0]!, carrierPid },
      ledger: rows
        .map(row => ({ ...row, carrierPid }))
        .map(mail => ({
          mail,
          deletion: new WorkInProgress(() => enqueueDeleteLeftBehind(mail, [mail])),
        })),
    }
  })
  const committed = guarded(`${LABEL}: the copy of pid ${mail.pid} landed, its row could not follow:`, () =>
    commit(),
  )
  if (!committed) return false
  const { uid: newUid = 0, uidValidity: newUidValidity = 0 } = landing.state === 'landed' ? landing : {}
  crossing.ledger.push(...committed.ledger)
  crossing.arrived.push({ ...committed.arrival, newUid, newUidValidity })
  crossing.tally.moved += committed.ledger.length
  if (landing.state !== 'landed') rowsStaleAfterServerChange(target.accountId)
  return true
}

const TAKE_BODY = `
  UPDATE mails SET (mail_body, body_search_text, mail_preview) = (
    SELECT ${wholeBodySql('mails')}, body_search_text, mail_preview FROM mails WHERE pid = @moved
  )
  WHERE pid = @holder AND ${bodyStateSql('mail_body')} <> 'present'
    AND (SELECT ${bodyStateSql('mail_body')} FROM mails WHERE pid = @moved) = 'present'`

/** Returns the row that stands for the mail from now on: its own, unless the live sync stored the copy first. */
function placeInTarget({ pid }: MailPlace, target: Folder, { uid, uidValidity }: Landed): number | undefined {
  const mailboxId = mailboxIdOf(target)
  const holder = rowHoldingUid(db, target.accountId, mailboxId, { uid, uidValidity }, pid)
  if (holder) {
    db.prepare(TAKE_BODY).run({ moved: pid, holder })
    return holder
  }
  // The ids that the source server gave mean nothing on this one.
  const id = clientMailId(null, target.path, uidValidity, uid)
  db.prepare('UPDATE mails SET id = ?, server_id = NULL, server_id_kind = NULL WHERE pid = ?').run(id, pid)
  dropDeletedMarkFromRows(db, [pid])
  const placed = placeMovedRow(db, {
    pid,
    mailboxId,
    mailboxPath: target.path,
    mailAccountId: target.accountId,
    uid,
    uidValidity,
  })
  return placed.ok ? pid : undefined
}

async function deleteSourceCopies(crossing: Crossing, source: ImapFlow): Promise<void> {
  for (const entries of Map.groupBy(crossing.ledger.splice(0), ({ mail }) => mail.mailboxId).values()) {
    const mails = entries.map(({ mail }) => mail)
    const { accountId, path } = mails[0]!
    const outcome = await guarded(`${LABEL}: the delete of the source copies is left to the queue:`, () =>
      inFolder(source, path, mails, () => deleteLeftBehind(source, uidsOf(mails), { accountId, path })),
    )
    db.transaction(() => {
      for (const { deletion } of entries) deletion.end()
      if (!outcome) enqueueDeleteLeftBehind({ accountId, path }, mails)
    })()
    if (outcome === 'expunged') releaseIdentityMetadata(db, accountId, identitiesOf(mails))
  }
}

async function settleArrivals(
  { arrived, connection, gmailCopies, order }: Crossing,
  leftThreads: string[],
): Promise<void> {
  if (arrived.length === 0) return
  const { target } = order
  const located = arrived.filter(mail => mail.newUid > 0)
  await guarded(`${LABEL}: labels of the carried tags failed:`, async () => {
    const labelled = located.map(mail => ({
      uid: mail.newUid,
      identity: mail.messageId,
      tags: tagsOf({ ...mail, ...target }),
    }))
    await writeTagLabels(connection.client(), target.accountId, target.path, labelled)
  })
  const placed = await publishArrivals(arrived, leftThreads, order)
  await refreshMailboxCounters(
    arrived.flatMap(mail => gmailCopies.get(mail.pid) ?? []).map(row => row.mailboxId),
  )
  for (const { mails } of byFolder(placed)) await pushJunkVerdict(mails, withJunkVerdict(order, mails))
}

function tagsOf({ accountId, messageId }: MailPlace) {
  return tagsOfIdentity(db, [accountId], messageId)
}
