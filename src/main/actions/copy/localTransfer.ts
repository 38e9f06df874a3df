/*
 * Puts mails into a folder of Local Folders once the target has been checked; a move is handed on
 * to `moveMailsToLocalFolder`, while a copy is made here. Mails that are local already are copied
 * straight from their rows, those of a server arrive in downloaded portions from
 * `captureServerMails`, and its callback leaves out what the folder holds by then. Each row is
 * written in a transaction of its own, so one failure does not undo the others. Long bodies,
 * history, threads and counters follow when all rows are there.
 */
import { randomBytes } from 'node:crypto'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import type { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { findAccount, isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import {
  createOrUpdateMailbox,
  findAllForMailAccount,
  findFolder,
} from '#main/localCopy/folders/MailboxDAO.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import type { StoredMessage } from '#main/localCopy/mails/LocalMailFiles.ts'
import {
  discardUnreferencedRaw,
  linkRawToPid,
  rawSourceForPid,
  relinkLostRaw,
} from '#main/localCopy/mails/LocalMailStore.ts'
import { copyLongBody } from '#main/localCopy/mails/longBodies.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { isIn, mailboxIdOf, newestPid, partition, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { dropDeletedMarkFromRows } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import { copyMetadataToIdentity, identityOfPid } from '#main/queue/IdentityMetadataCarry.ts'
import { nameOfLocalCopy } from '#main/queue/namesApart.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { requestLocalThreadBuild } from '#main/threads/build/buildSchedule.ts'
import { openOwnThread } from '#main/threads/QuickThreading.ts'
import type { LocalTransferResult } from '../channels.ts'
import { repeatedGmailRows } from '../move/gmailRows.ts'
import type { HistoryOption } from '../move/historyNotes.ts'
import { recordCopyHistory } from '../move/historyNotes.ts'
import { moveMailsToLocalFolder } from '../move/localMove.ts'
import { insertCopyOfRow } from './copyRows.ts'
import {
  assertTargetExists,
  type CapturedMail,
  captureServerMails,
  hydrateLocalBodiesInBackground,
  KeptMails,
  refusedTransfer,
} from './localCapture.ts'

interface StoredRow {
  sha256: string
  pid: number
}

/**
 * The second parameter serves two readings: 0 takes the whole folder, a later pid just the rows
 * that were added since.
 */
const MESSAGES_IN = `
  SELECT sha256, pid FROM local_mail_sources JOIN mails USING (pid) WHERE mailbox_id = ? AND pid > ? AND sha256 <> ''`

/**
 * Copies mails into a folder of Local Folders, or moves them there. The target is the folder's id, or the account's id
 * for its first folder.
 */
export async function copyMailsToLocalFolder(
  pids: readonly number[],
  target: string | number,
  deleteFromSource = false,
  { history }: { history?: HistoryOption } = {},
): Promise<LocalTransferResult> {
  const { accountId = 0, path = '' } = parseMailboxId(String(target)) ?? {}
  const account = findAccount(accountId)
  if (!account?.isLocal) return refusedTransfer(pids, 'Target is not a local account')
  const folder = { accountId, path: path || firstFolderOf(account).path }
  if (!findFolder(mailboxIdOf(folder))) return refusedTransfer(pids, 'Target is not a local folder')
  // The resolved folder is passed on, not `target`, which may name nothing but the account.
  if (deleteFromSource) return moveMailsToLocalFolder(pids, mailboxIdOf(folder), history)

  const kept = new KeptMails()
  const copies: { original: MailPlace; copyPid: number }[] = []
  // The message file lies outside the transaction, so a rollback does not remove it; it is
  // discarded by hand. Errors end in `kept` here, because the callback of `captureServerMails`
  // must not throw.
  const copy = (original: MailPlace, stored: StoredMessage | null) => {
    try {
      copies.push({ original, copyPid: db.transaction(() => insertLocalCopy(original, stored, folder))() })
    } catch (error) {
      console.error(`Failed to copy mail pid ${original.pid} to local folder:`, error)
      if (stored) discardUnreferencedRaw(stored.file)
      kept.add([original], 'disk', { error })
    }
  }
  const mails = readPlaces(pids)
  // Rows found here are neither copied nor reported as kept, so the counts of the result may add
  // up to less than `pids`.
  const repeated = repeatedGmailRows(mails)
  const [local, onServer] = partition(
    mails.filter(mail => !repeated.has(mail)),
    mail => isLocalMailAccount(mail.accountId),
  )
  // No look for an equal message here: a local mail that is copied into its own folder gets a
  // second row.
  for (const mail of local) copy(mail, rawSourceForPid(mail.pid))
  // A copy that was cut short, or that takes long, is ordered once more as a whole.
  let newest = newestPid()
  const messages = new Map<string, number>()
  const note = (rows: StoredRow[]) => {
    for (const { sha256, pid } of rows) messages.set(sha256, pid)
  }
  // `newest` was read before this wait. A row that is written meanwhile has a higher pid and is
  // found by the query in the callback, even if this one misses it.
  note(await dbAsync.all<StoredRow>(MESSAGES_IN, [mailboxIdOf(folder), 0]))
  // The map may be out of date, as a row can be moved or deleted during a download. So the place
  // of the holder is read anew.
  const isThere = ({ stored }: CapturedMail) => {
    const holder = messages.get(stored.sha256)
    return holder !== undefined && readPlaces([holder]).some(mail => isIn(mail, folder))
  }
  let thereCount = 0
  await captureServerMails('copy', onServer, kept, captured => {
    // Catches up with rows that another run has added since the last portion. From here to the
    // last `copy` nothing is awaited, so no other run in this process can insert the same message
    // in between.
    note(prepared<StoredRow>(db, MESSAGES_IN).all(mailboxIdOf(folder), newest))
    newest = newestPid()
    const [there, missing] = partition(captured, isThere)
    thereCount += there.length
    for (const { stored } of there) {
      // Relinking comes first: a row whose file is lost takes the downloaded one, and the discard
      // then spares it.
      relinkLostRaw(messages.get(stored.sha256)!, stored)
      discardUnreferencedRaw(stored.file)
    }
    for (const mail of missing) copy(mail, mail.stored)
  })

  if (copies.length > 0) {
    for (const { original, copyPid } of copies) await copyLongBody(original.pid, copyPid)
    hydrateLocalBodiesInBackground(copies.map(({ copyPid }) => copyPid))
    recordCopyHistory(history, copies, folder)
    requestLocalThreadBuild(folder.accountId)
    await refreshMailboxCounters([mailboxIdOf(folder)])
    broadcast('refresh-all-mail-data-from-db')
  }
  // Mails that were there already count as copied. With three new rows, one mail found and one
  // failed, `copiedCount` is 4 and `keptPids` has one entry.
  return kept.result(copies.length + thereCount)
}

function firstFolderOf({ id, internal_name, name }: MailAccount): Mailbox {
  return (
    findAllForMailAccount(id)[0] ??
    createOrUpdateMailbox({ path: 'default', name: internal_name || name, delimiter: '/' }, id)
  )
}

/** A message file may be shared. The copy opens its own conversation, until the next build puts it where it belongs. */
function insertLocalCopy(original: MailPlace, stored: StoredMessage | null, folder: Folder): number {
  assertTargetExists(folder)
  const unique = (bytes: number) => `${Date.now()}-${randomBytes(bytes).toString('hex')}`
  const columns = {
    id: `local-${unique(4)}`,
    uid: null,
    uid_validity: null,
    message_id: nameOfCopy(original, stored, folder),
    thread_id: null,
    mailbox_id: mailboxIdOf(folder),
    mail_account_id: folder.accountId,
    server_id: null,
    server_id_kind: null,
  }
  const pid = insertCopyOfRow(original, columns, stored !== null)
  dropDeletedMarkFromRows(db, [pid])
  // The identity is looked up by pid, so the row has to exist before metadata can be carried over
  // to it.
  const identity = identityOfPid(db, pid)
  if (identity) copyMetadataToIdentity(db, original.accountId, original.messageId, identity, folder.accountId)
  openOwnThread(db, folder.accountId, pid, `local-thread-${unique(6)}`)
  if (stored) linkRawToPid(pid, stored)
  return pid
}

/** By its own Message-ID, answers, later moves and imports know the mail. */
function nameOfCopy(
  { pid, messageId }: MailPlace,
  stored: StoredMessage | null,
  folder: Folder,
): string | null {
  return messageId
    ? nameOfLocalCopy(db, pid, folder, { message_id: messageId, sha256: stored?.sha256 })
    : null
}
