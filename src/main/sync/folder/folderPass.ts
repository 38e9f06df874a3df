import type { ImapFlow, MailboxObject } from 'imapflow'
import { noteFolderHead } from '#main/arrivals/appearance.ts'
import { isClientCurrent } from '#main/connections/AccountConnectionRevision.ts'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { betweenWorkerWrites } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import type { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { fullTurn } from '#main/foundation/timeBasedYielder.ts'
import { createMailBatchWriter, type MailBatchWriter } from '#main/intake/pipeline/MailBatchWriter.ts'
import { notifyPipelineBatchWritten } from '#main/intake/pipeline/postWriteWork.ts'
import { cycleProfiler } from '#main/intake/SyncProfiler.ts'
import {
  collectMailboxUids,
  collectNewUidsOnly,
  collectWithdrawnDrafts,
  firstShownUid,
} from '#main/intake/uidCollection.ts'
import { isAllMail } from '#main/localCopy/folders/AllMailPath.ts'
import {
  countFolderRows,
  type FolderRow,
  readFolderRowsAbove,
  readFolderRowsAsync,
  readFolderRowsOn,
} from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import {
  advanceMailboxStateAfterPass,
  type MailboxState,
  readMailboxState,
  resetMailboxState,
  toModseqString,
} from '#main/localCopy/folders/MailboxState.ts'
import { isMailboxSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { releaseStrayUids } from '#main/localCopy/folders/releasedUids.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { isUidRemapPending, markUidRemapPending } from '#main/localCopy/folders/UidRemapPending.ts'
import type { DeletionTarget } from '#main/localCopy/mails/ReconcileDeleteGuard.ts'
import {
  flaggedDeletionUids,
  hiddenFlaggedDeletionCount,
  verifyFlaggedDeletions,
} from '#main/localCopy/queue/FlaggedDeletions.ts'
import { persistPendingMailDeletions } from '#main/localCopy/queue/PendingMailDeletions.ts'
import {
  queuedAwayUids,
  queuedMovePidsForSync,
  uidsKnownForFetch,
} from '#main/localCopy/queue/PendingMoveActions.ts'
import type { SyncProgress } from '../channels.ts'
import type { Attempt } from '../cycle/Attempt.ts'
import { FLOOD } from '../reconcile/emptiedAccount.ts'
import { collectMissingMessageTargets } from '../reconcile/missingMessages.ts'
import { noteServerWasPutBack } from '../reconcile/restoredMails.ts'
import { remapLocalUidsAfterUidValidityChange } from '../reconcile/UidRemap.ts'
import { archivedMailsOf, collectArchivedUids, deleteBroughtBack, LABEL_ITEMS } from './archivedMails.ts'
import { syncFolderFlags } from './folderFlags.ts'
import { fillGmailIds } from './gmailIds.ts'
import { fetchMissingMails } from './missingMails.ts'
import { resolveNewestUid } from './NewestUid.ts'

// One pass over a selected folder: fetch what is missing, find what is gone, refresh the flags, and only then move the
// cursor, which is the folder's `MailboxState`. What is missing is always told by the rows, never by the cursor alone,
// so a pass may be cut off anywhere.

/** Of All Mail. The newest come first, and after each sync their conversations are built. */
const ARCHIVED_PER_SYNC = 20_000

export type FolderPosition = Pick<SyncProgress, 'mailboxIndex' | 'mailboxCount'>

export interface FolderPass {
  attempt: Attempt
  /** Has the folder selected and locked. */
  client: ImapFlow
  mailbox: Mailbox
  /** The folder as the SELECT reported it; the client's own record follows what the server pushes. */
  selected: Pick<MailboxObject, 'exists' | 'uidNext'>
  uidValidity: number
  serverModseq: string | null
  /** The cursor before the pass. */
  state: MailboxState | undefined
  /** The rows may sit on UIDs of another UIDVALIDITY. */
  needsRemap: boolean
  /** Gmail's All Mail, whose rows are the archived mails alone. */
  isAllMail: boolean
  writer: MailBatchWriter
  emitProgress(progress: SyncProgress): void
  changedRows: boolean
  /** Not every missing mail was asked for. */
  wasCutShort: boolean
}

/** What the comparison with the server came to. */
export interface Comparison {
  highestUid: number
  /** Each of the server's mails has its row now, except those that the user has deleted here. */
  isComplete: boolean
  gone: DeletionTarget[]
  /** The UIDs that had their rows before the pass; null when the folder was not enumerated. */
  earlierUids: number[] | null
  /** The next pass has to read the same changes again. */
  isUnsettled?: boolean
}

export function createFolderPass(
  attempt: Attempt,
  client: ImapFlow,
  mailbox: Mailbox,
  selected: MailboxObject,
  position: FolderPosition,
): FolderPass {
  const state = readMailboxState(mailbox.id)
  const uidValidity = uidValidityOf(selected.uidValidity)
  // A first pass that was cut off left rows but no cursor.
  const storedValidity = state?.uid_validity || mailbox.uid_validity || uidValidity
  if (uidValidity > 0 && storedValidity !== uidValidity) {
    console.warn(`[UIDVALIDITY changed] ${storedValidity} -> ${uidValidity} on`, maskName(mailbox.path))
    markUidRemapPending([mailbox.id])
  }
  const folder = { mailboxPath: mailbox.path, mailboxName: mailbox.name || mailbox.path, ...position }
  const isArchive = isAllMail(mailbox.mail_account_id, mailbox.path)
  // What is archived is never news, and a mail that Gmail itself keeps out of the inbox is not to be.
  if (!isArchive) noteFolderHead(mailbox.id, uidValidity, selected.uidNext - 1)
  return {
    attempt,
    client,
    mailbox,
    selected: { exists: selected.exists, uidNext: selected.uidNext },
    uidValidity,
    serverModseq: toModseqString(selected.highestModseq),
    state,
    needsRemap: isUidRemapPending(mailbox.id),
    isAllMail: isArchive,
    writer: createMailBatchWriter({
      client,
      mailAccount: attempt.mailAccount,
      mailbox,
      mailboxId: mailbox.id,
      shouldAbort: attempt.shouldStop,
      onBatchWritten: notifyPipelineBatchWritten,
    }),
    emitProgress: progress => attempt.emitProgress({ ...folder, ...progress }),
    changedRows: false,
    wasCutShort: false,
  }
}

/** False when the folder is not up to date afterwards. */
export async function runFolderPass(pass: FolderPass): Promise<boolean> {
  const { attempt, client, mailbox, uidValidity } = pass
  let comparison: Comparison | null
  try {
    await verifyFlaggedDeletions(db, client, mailbox.mail_account_id, mailbox.path, uidValidity)
    // A remap looks at every row.
    if (!pass.needsRemap)
      await releaseStrayUids(mailbox.id, uidValidity, pass.state?.complete_uid || pass.state?.last_uid || 0)
    const takeNews = pass.isAllMail ? takeArchiveChanges : takeNewMailsOnly
    comparison = (await takeNews(pass)) ?? (await compareAllUids(pass))
  } finally {
    await pass.writer.close()
  }
  if (!comparison || attempt.shouldStop()) return false

  await fillGmailIds(pass)
  await fullTurn()
  const flagsComplete = (await syncFolderFlags(pass, comparison)) && !comparison.isUnsettled
  const { newestUid } = await resolveNewestUid(client, pass.selected, { mailboxPath: mailbox.path })
  const lastUid = Math.max(newestUid, comparison.highestUid)
  return (await commitPass(pass, comparison, lastUid, flagsComplete)) && !pass.wasCutShort
}

/**
 * The usual case: fetches the UIDs above those that are complete. When the counts then agree nothing is gone.
 * Null when the whole folder must be compared.
 */
async function takeNewMailsOnly(pass: FolderPass): Promise<Comparison | null> {
  const { client, mailbox, state, selected, uidValidity } = pass
  const completeUid = state?.complete_uid ?? 0
  if (pass.needsRemap || completeUid === 0 || pass.attempt.ask.userRequested) return null
  if (mayHoldWithdrawnDrafts(pass)) return null

  const newUids = selected.uidNext - 1 === completeUid ? [] : await collectNewUidsOnly(client, completeUid)
  if (!newUids) return null
  if (newUids.length > 0) {
    const rows = await readFolderRowsAbove(mailbox.id, completeUid)
    await fetchMissingMails(pass, withoutKnown(pass, newUids, rows))
  }
  // One deletion would make the counts agree while a mail is missing.
  if ((await uidsWithoutRow(pass, newUids)).length > 0 || owesMovesFrom(mailbox)) return null
  const hidden = hiddenFlaggedDeletionCount(
    db,
    mailbox.mail_account_id,
    mailbox.path,
    uidValidity,
    mailbox.id,
  )
  if ((await countFolderRows([mailbox.id])).get(mailbox.id)!.all !== selected.exists - hidden) return null
  return { highestUid: newUids.at(-1) ?? 0, isComplete: true, gone: [], earlierUids: null }
}

/**
 * The usual case in All Mail: the labels that changed since the last pass tell what was archived, and what was brought back.
 * What was deleted there, the live connection finds.
 */
async function takeArchiveChanges(pass: FolderPass): Promise<Comparison | null> {
  const { client, mailbox, state } = pass
  const changedSince = BigInt(state?.highest_modseq ?? 0)
  if (pass.needsRemap || !state?.complete_uid || changedSince <= 0n) return null
  // What was archived here while the line was cut has a row without its UID.
  if ((await countFolderRows([mailbox.id])).get(mailbox.id)!.all < 0) return null
  const changed = await client.fetchAll('1:*', LABEL_ITEMS, { uid: true, changedSince })
  const rows = withoutMoving(
    await readFolderRowsOn(
      mailbox.id,
      changed.map(({ uid }) => uid),
    ),
  )
  const hadRow = new Set(rows.map(({ uid }) => uid))
  const isArchived = archivedMailsOf(mailbox.mail_account_id)
  const archived = new Set(
    changed.filter(message => isArchived(message, hadRow.has(message.uid))).map(({ uid }) => uid),
  )
  const missing = withoutKnown(pass, [...archived], rows)
  await fetchMissingMails(pass, missing)
  const back = rows.filter(({ uid }) => !archived.has(uid))
  if (back.length > 0) pass.changedRows = true
  const { mail_account_id: mailAccountId, id: mailboxId, path: mailboxPath } = mailbox
  const isUnsettled =
    !(await deleteBroughtBack({ mailAccountId, mailboxId, mailboxPath }, back)) ||
    (await readFolderRowsOn(mailboxId, missing)).length < missing.length
  return { highestUid: 0, isComplete: true, gone: [], earlierUids: null, isUnsettled }
}

/** Null when the pass cannot go on. */
async function compareAllUids(pass: FolderPass): Promise<Comparison | null> {
  const { attempt, client, mailbox, uidValidity } = pass
  if (attempt.shouldStop()) return null
  // The rows first, and then the server's news: a mail that is stored in between must not count as gone.
  let locals = await readFolderRowsAsync(mailbox.id)
  if (locals.length > 0) await client.noop()
  const enumeration = await cycleProfiler.time(`account-${mailbox.mail_account_id}:imap-uid-search`, () =>
    pass.isAllMail
      ? collectArchivedUids(pass, new Set(pass.needsRemap ? [] : locals.map(({ uid }) => uid)))
      : collectMailboxUids(client),
  )
  if (!enumeration.uids) {
    if (isImapConnectionGone(client)) return null
    console.error(
      `[sync] Skipping ${maskName(mailbox.path)}: server reports ${pass.selected.exists} message(s) but the UID enumeration is unusable (${enumeration.reason})`,
    )
    return null
  }
  const withdrawn = mayHoldWithdrawnDrafts(pass) ? await collectWithdrawnDrafts(client) : new Set()
  if (!withdrawn) return null
  const serverUids = enumeration.uids.filter(uid => !withdrawn.has(uid))
  const folder = { client, mailboxId: mailbox.id, uidValidity, serverUids }

  let mayDelete = true
  const wasSwitched = isMailboxSwitchPending(mailbox.mail_account_id, mailbox.path)
  if (pass.needsRemap) {
    const outcome = await remapLocalUidsAfterUidValidityChange({
      ...folder,
      accountId: mailbox.mail_account_id,
      mailboxPath: mailbox.path,
      isGmail: attempt.isGmail,
      isDrafts: isDraftsSpecialUse(mailbox.specialUse),
      shouldStop: attempt.shouldStop,
    })
    if (outcome === 'run-stopped' || outcome === 'remap-rows-kept') return null
    pass.changedRows = true
    mayDelete = outcome === 'complete'
    if (isClientCurrent(client)) resetMailboxState({ ...cursorOf(pass), lastUid: 0 })
    const before = new Set(locals.map(({ pid }) => pid))
    locals = (await readFolderRowsAsync(mailbox.id)).filter(({ pid }) => before.has(pid))
    if (mayDelete && !wasSwitched && isFolderMadeAnew(mailbox, locals)) noteServerWasPutBack(mailbox)
  }

  // In a large folder, every walk over its UIDs takes a good part of a turn.
  await fullTurn()
  const missing = withoutKnown(pass, serverUids, locals)
  const hasMore = pass.isAllMail && missing.length > ARCHIVED_PER_SYNC
  await fetchMissingMails(pass, hasMore ? missing.slice(-ARCHIVED_PER_SYNC) : missing)
  if (attempt.shouldStop() || isImapConnectionGone(client)) return null
  await fullTurn()
  const unseen = mayDelete
    ? await collectMissingMessageTargets({ ...folder, locals, uidValidityStable: !pass.needsRemap })
    : []
  const firstUid = unseen.length > 0 ? await firstShownUid(client) : 0
  const gone = unseen.filter(({ uid }) => !uid || uid >= firstUid)
  await fullTurn()
  const hadRow = new Set(withoutMoving(locals).map(({ uid }) => uid))
  const hadNone = serverUids.filter(uid => !hadRow.has(uid))
  await fullTurn()
  const left = await uidsWithoutRow(pass, hadNone)
  const isComplete = left.length === 0
  if (hasMore && left.length < hadNone.length) requestAccountSync(mailbox.mail_account_id)
  return {
    highestUid: serverUids.at(-1) ?? 0,
    // Reading all labels again for a mail that Gmail will not give would cost too much.
    isComplete: isComplete || (pass.isAllMail && !pass.wasCutShort && !hasMore),
    // A row without a UID may belong to one of the mails that did not come.
    gone: isComplete ? gone : gone.filter(({ uid }) => uid !== 0),
    earlierUids: serverUids.filter(uid => hadRow.has(uid)),
  }
}

/**
 * Whether a renumbered folder lacks so many of its mails that the server has lost them, or has not got them yet from another
 * one. Another program may have replaced any folder but the inbox, and then none is left.
 */
function isFolderMadeAnew({ path, specialUse }: Mailbox, rows: readonly FolderRow[]): boolean {
  if (['trash', 'junk', 'drafts'].includes(folderRoleOf(specialUse))) return false
  const lost = rows.filter(({ uid }) => uid === 0).length
  const mayBeReplaced = path.toUpperCase() !== 'INBOX' && lost === rows.length
  return lost > 0 && lost >= Math.min(rows.length / 4, FLOOD) && !mayBeReplaced
}

function mayHoldWithdrawnDrafts({ mailbox }: FolderPass): boolean {
  return isDraftsSpecialUse(mailbox.specialUse)
}

/** Also leaves out the mails that the user has moved or deleted and that the server still has. */
function withoutKnown({ mailbox, uidValidity }: FolderPass, uids: number[], rows: FolderRow[]): number[] {
  const known = uidsKnownForFetch(db, mailbox.mail_account_id, mailbox.path, rows, uidValidity)
  return uids.filter(uid => !known.has(uid))
}

/** Whether the queue still has to take mails out of the folder: their rows are gone, and the server counts them. */
function owesMovesFrom({ mail_account_id: accountId, path }: Mailbox): boolean {
  return queuedAwayUids(db, accountId, path).size > 0
}

/** Which of the server's mails have no row, however that came about. */
export async function uidsWithoutRow(
  {
    mailbox,
    uidValidity,
  }: { mailbox: Pick<Mailbox, 'id' | 'mail_account_id' | 'path'>; uidValidity: number },
  uids: number[],
): Promise<number[]> {
  if (uids.length === 0) return []
  const rows = withoutMoving(await readFolderRowsAbove(mailbox.id, uids[0]! - 1))
  const deleted = flaggedDeletionUids(db, mailbox.mail_account_id, mailbox.path, uidValidity)
  const settled = deleted.union(new Set(rows.map(({ uid }) => uid)))
  return uids.filter(uid => !settled.has(uid))
}

/** The row of a queued move still has the UID of the folder that it comes from. */
function withoutMoving(rows: FolderRow[]): FolderRow[] {
  const moving = queuedMovePidsForSync(db)
  return rows.filter(({ pid }) => !moving.has(pid))
}

function cursorOf({ mailbox, uidValidity }: FolderPass) {
  return { mailboxId: mailbox.id, accountId: mailbox.mail_account_id, path: mailbox.path, uidValidity }
}

/** The deletions are recorded with the cursor, so that a quit before they are carried out loses none. */
async function commitPass(
  pass: FolderPass,
  { gone: targets, isComplete }: Comparison,
  lastUid: number,
  flagChangesComplete: boolean,
): Promise<boolean> {
  const { attempt, client, mailbox } = pass
  const commit = db.transaction(() => {
    const completeUid = isComplete ? lastUid : 0
    const cursor = { ...cursorOf(pass), lastUid, completeUid, highestModseq: pass.serverModseq }
    // Somebody wants all flags to be read, and this pass read what had changed.
    const isForgotten = pass.state?.highest_modseq && !readMailboxState(mailbox.id)?.highest_modseq
    const outcome = advanceMailboxStateAfterPass(client, cursor, {
      flagChangesComplete: flagChangesComplete && !isForgotten,
    })
    if (outcome === 'written') persistPendingMailDeletions(mailbox.mail_account_id, mailbox.path, targets)
    return outcome
  })
  const outcome = await withTransactionLock(() => betweenWorkerWrites(commit))

  const name = maskName(mailbox.path)
  if (outcome === 'stale') {
    console.warn(`[Sync] Mailbox state write dropped as stale for ${name} (UIDVALIDITY changed mid-sync)`)
  } else if (outcome === 'connection-gone') {
    console.warn(`[Sync] Connection gone during the pass over ${name}, cursor kept for the next sync`)
  } else if (outcome === 'written' && targets.length > 0) {
    const { mail_account_id: mailAccountId, id: mailboxId, path: mailboxPath } = mailbox
    attempt.deferredDeletions.push({ mailAccountId, mailboxId, mailboxPath, targets })
  }
  return outcome === 'written'
}
