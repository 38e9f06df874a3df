import type { ImapFlow, MailboxObject } from 'imapflow'
import { describeImapError, isImapConnectionClosed, isPassingRefusal } from '#main/connections/imapErrors.ts'
import { isMailboxSelected } from '#main/connections/imapMailbox.ts'
import { closeWithGrace } from '#main/connections/imapOwnedClient.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { createDedicatedClientResult } from '#main/connections/useImapflow.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { fullTurn } from '#main/foundation/timeBasedYielder.ts'
import { enqueueBackgroundHydration } from '#main/intake/hydration/backgroundHydration.ts'
import { readWaitingMails } from '#main/intake/hydration/placeholderQueries.ts'
import { putOffUids } from '#main/intake/hydration/putOffMails.ts'
import { isAllMail } from '#main/localCopy/folders/AllMailPath.ts'
import { countFolderRows, type FolderRowCounts } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { findFolder, updateMailboxUidValidity } from '#main/localCopy/folders/MailboxDAO.ts'
import { evaluateMailboxStatusSkip, readMailboxState } from '#main/localCopy/folders/MailboxState.ts'
import { isMailboxSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { newestKnownMail, reusesUids } from '#main/localCopy/folders/reusedUids.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { isUidRemapPending, markUidRemapPending } from '#main/localCopy/folders/UidRemapPending.ts'
import { hiddenFlaggedDeletionCount } from '#main/localCopy/queue/FlaggedDeletions.ts'
import { hasDueForMailbox } from '#main/tags/keywords/HeldBackTagChanges.ts'
import type { Attempt } from '../cycle/Attempt.ts'
import { debugSync } from '../debugSync.ts'
import { noteServerWasPutBack } from '../reconcile/restoredMails.ts'
import { createFolderPass, type FolderPass, type FolderPosition, runFolderPass } from './folderPass.ts'
import { lacksGmailIds } from './gmailIds.ts'

/** From this many missing mails on, a pass takes too long to keep the shared connection from the user. */
const OWN_CONNECTION_FROM_MAILS = 500
const STATUS_ITEMS = {
  messages: true,
  unseen: true,
  uidNext: true,
  uidValidity: true,
  highestModseq: true,
}

/** "refused": the server lists the folder but will not open it, which says nothing about the account. */
export type VisitOutcome = 'synced' | 'refused' | 'failed'

/** The folders whose waiting bodies were queued since the start; the queue does not outlive a quit. */
const handedToHydration = new Set<string>()

/** Brings one folder up to date, unless its STATUS proves that it is. */
export async function visitFolder(
  attempt: Attempt,
  mailboxId: string,
  position: FolderPosition,
): Promise<VisitOutcome> {
  const row = findFolder(mailboxId)
  if (!row) return 'refused'
  const mailbox = Mailbox.fromDatabase(row)
  const { isUnchanged, missing, uidValidity } = await lookAtFolder(attempt, mailbox)
  if (isUnchanged && !(await lacksGmailIds(attempt, mailbox))) {
    // The live connection may have read the folder before any pass did.
    updateMailboxUidValidity(mailboxId, uidValidity)
    if (!handedToHydration.has(mailboxId) || putOffUids(mailboxId).size > 0)
      await handWaitingBodiesToHydration(mailbox)
    return 'synced'
  }

  const own =
    missing < OWN_CONNECTION_FROM_MAILS ? null : await createDedicatedClientResult(mailbox.mail_account_id)
  try {
    // With a folder selected, the shared connection idles meanwhile; without one it would time out.
    if (own?.client) await withMailboxLock(attempt.client, 'INBOX', () => {}).catch(() => {})
    return await passOverFolder(attempt, own?.client ?? attempt.client, mailbox, position)
  } finally {
    if (own?.client) void closeWithGrace(own.client)
  }
}

export const NOT_COUNTED: Attempt['rowCounts'] = Promise.resolve(new Map())

/** Most syncs find nothing to do, and spend their time on questions. */
export function countRowsAhead(attempt: Attempt, mailboxIds: readonly string[]): void {
  if (mailboxIds.length === 0) return
  attempt.rowCounts = guarded(
    '[sync] counting the mails of all folders failed:',
    () => countFolderRows(mailboxIds),
    new Map(),
  )
}

async function rowCountsOf(attempt: Attempt, mailboxId: string): Promise<FolderRowCounts> {
  const counted = (await attempt.rowCounts).get(mailboxId)
  return counted ?? (await countFolderRows([mailboxId])).get(mailboxId)!
}

async function lookAtFolder(attempt: Attempt, { id, path, mail_account_id: accountId }: Mailbox) {
  const [status, { all: localCount, unread }] = await Promise.all([
    statusOf(attempt.client, path),
    rowCountsOf(attempt, id),
  ])
  const hidden = hiddenFlaggedDeletionCount(db, accountId, path, uidValidityOf(status?.uidValidity), id)
  const state = readMailboxState(id)
  // How many of its mails are archived, only their labels tell.
  if (status && isAllMail(accountId, path)) {
    const { messages = 0 } = status
    const verdict = evaluateMailboxStatusSkip(status, state, messages - hidden, hidden)
    return {
      isUnchanged: verdict.skip && !isUidRemapPending(id),
      missing: state?.complete_uid ? 0 : messages,
      uidValidity: status.uidValidity,
    }
  }
  const verdict = evaluateMailboxStatusSkip(status, state, localCount, hidden)
  debugSync(`[sync] STATUS of ${maskName(path)}: ${verdict.reason}`)
  // Some servers keep their MODSEQ whatever happens. What the queue owes them makes a difference, too.
  const wasReadElsewhere =
    status?.unseen !== undefined &&
    status.unseen !== unread &&
    hidden === 0 &&
    attempt.pendingFlagPids().size === 0
  return {
    isUnchanged: verdict.skip && !wasReadElsewhere && !isUidRemapPending(id) && !hasDueForMailbox(id),
    missing: localCount < 0 ? 0 : (status?.messages ?? 0) - localCount,
    uidValidity: status?.uidValidity,
  }
}

/** A server may report an old state of the selected folder, so that one is selected again instead. */
async function statusOf(client: ImapFlow, path: string) {
  try {
    if (!isMailboxSelected(client, path)) return (await client.status(path, STATUS_ITEMS)) || null
    const { lock, selected } = await selectAgain(client, path)
    lock.release()
    const unread = await client.status(path, { unseen: true })
    return { ...selected, messages: selected.exists, unseen: unread ? unread.unseen : undefined }
  } catch {
    return null
  }
}

/** The client's lock does not select a folder again that is selected already. */
async function selectAgain(client: ImapFlow, path: string) {
  const before = client.mailbox
  const lock = await client.getMailboxLock(path)
  try {
    const isFresh = client.mailbox && client.mailbox !== before
    return { lock, selected: isFresh ? (client.mailbox as MailboxObject) : await client.mailboxOpen(path) }
  } catch (error) {
    lock.release()
    throw error
  }
}

async function passOverFolder(
  attempt: Attempt,
  client: ImapFlow,
  mailbox: Mailbox,
  position: FolderPosition,
): Promise<VisitOutcome> {
  attempt.rowCounts = NOT_COUNTED
  const newest = newestKnownMail(mailbox.id)
  const opened = await selectAgain(client, mailbox.path).catch(error => {
    if (isImapConnectionClosed(client) || isNetworkError(error) || isPassingRefusal(error)) throw error
    console.warn(`[sync] The server will not open ${maskName(mailbox.path)}:`, describeImapError(error))
  })
  if (!opened) return 'refused'
  let pass: FolderPass | undefined
  try {
    // The client's own record goes on with what the server reports, while the flags behind that are not here yet.
    const selected = { ...opened.selected }
    if (await reusesUids(client, selected, newest)) {
      // The mails of a mailbox that the user has left are to go.
      if (!isMailboxSwitchPending(mailbox.mail_account_id, mailbox.path)) noteServerWasPutBack(mailbox)
      markUidRemapPending([mailbox.id])
    }
    pass = createFolderPass(attempt, client, mailbox, selected, position)
    updateMailboxUidValidity(mailbox.id, opened.selected.uidValidity)
    return (await runFolderPass(pass)) ? 'synced' : 'failed'
  } finally {
    opened.lock.release()
    // Also after a failure: what was written stays.
    if (!attempt.shouldStop()) {
      await handWaitingBodiesToHydration(mailbox)
      if (pass?.changedRows) {
        attempt.changedFolders.add(mailbox.id)
        await refreshMailboxCounters([mailbox.id])
      }
    }
  }
}

/** They are fetched once the cycle is over. */
async function handWaitingBodiesToHydration({
  id,
  path,
  mail_account_id: accountId,
}: Mailbox): Promise<void> {
  const uids = (await readWaitingMails(id))?.uids ?? []
  handedToHydration.add(id)
  if (uids.length === 0) return
  // After a first sync, reading them and queuing them each take a good part of a turn.
  await fullTurn()
  enqueueBackgroundHydration(accountId, id, path, uids)
  console.info(`[sync] Deferred ${uids.length} bodies for mailbox ${maskName(path)}`)
}
