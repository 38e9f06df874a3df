import type { FetchMessageObject } from 'imapflow'
import { hadRowBefore } from '#main/arrivals/appearance.ts'
import { isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isDiskRefusal, isSqliteBusyError, withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { bodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { readSetting } from '#main/foundation/settings.ts'
import {
  DEFAULT_FETCH_BATCH_SIZE,
  type FetchHandler,
  fetchMessagesInBatches,
  GMAIL_FETCH_BATCH_SIZE,
} from '#main/intake/fetchInBatches.ts'
import { buildMetadataFetchOptions } from '#main/intake/fetchItems.ts'
import {
  enqueueBackgroundHydration,
  triggerBackgroundHydrationIfIdle,
} from '#main/intake/hydration/backgroundHydration.ts'
import type { FetchedFrom } from '#main/intake/pipeline/newerHere.ts'
import { runPostWriteWorkSingle } from '#main/intake/pipeline/postWriteWork.ts'
import {
  type PreparedMailItem,
  type PrepareOptions,
  prepareMailWrite,
} from '#main/intake/pipeline/prepareMailWrite.ts'
import { tellWhyUnstored } from '#main/intake/pipeline/unstoredMail.ts'
import { writePreparedMail } from '#main/intake/pipeline/writePreparedMail.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { readFolderRowsAbove } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { releaseStrayUids } from '#main/localCopy/folders/releasedUids.ts'
import { uidsKnownForFetch } from '#main/localCopy/queue/PendingMoveActions.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { fetchMessageContents } from '#main/sync/folder/messageContent.ts'
import { lookElsewhere } from '#main/sync/lookElsewhere.ts'
import { threadArrivingRow } from '#main/threads/QuickThreading.ts'
import { flushDeferredMailEvents } from '#main/threads/ThreadEventDAO.ts'
import { checkForReplies } from '#main/triage/followUps/followUpJobs.ts'
import { triageSettings } from '#main/triage/settings.ts'
import { reconcileTagsForPidFromLabels } from '../gmail/labelReconcile.ts'
import { pollAllMailSoon } from '../gmail/pollSoon.ts'
import type { Watch } from '../monitors/Monitor.ts'
import { mayTrustUids } from './folderGeneration.ts'

interface Insert {
  watch: Watch
  folder: FetchedFrom
  uidValidity: number
  written: number
  /** The database lock or a full disk kept a mail out. */
  keptOut: boolean
  /** The UIDs of the rows that wait for their body. */
  bodyless: number[]
}

/**
 * Fetches and stores the mails of a UID range, newest first. False when it is worth another try: a FETCH failed, the
 * database was locked or the disk took nothing. A mail that cannot be stored for another reason is left to the batch
 * sync. Never rejects.
 */
export async function insertNewRange(
  watch: Watch,
  firstUid: number,
  lastUid: number,
  uidValidity: number,
): Promise<boolean> {
  const { client, accountId, path } = watch
  const mailAccount = findAccount(accountId)
  if (!mailAccount) return false
  const mailboxId = formatMailboxId(path, accountId)
  const folder = { client, mailAccount, mailbox: { path }, mailboxId }
  const insert: Insert = { watch, folder, uidValidity, written: 0, keptOut: false, bodyless: [] }
  const fetched = await guarded(
    '[live] insertNewRange failed:',
    () => fetchRange(insert, firstUid, lastUid),
    false,
  )

  if (insert.written > 0) {
    broadcast('refresh-all-mail-data-from-db')
    void refreshMailboxCounters([mailboxId])
    enqueueBackgroundHydration(accountId, mailboxId, path, insert.bodyless)
    triggerBackgroundHydrationIfIdle(accountId)
    if (readSetting(triageSettings.followUpEnabled)) await checkForReplies()
  }
  // On a lost connection a FETCH may answer with nothing instead of failing.
  return fetched && !insert.keptOut && !isImapConnectionGone(client) && mayTrustUids(watch)
}

async function fetchRange(insert: Insert, firstUid: number, lastUid: number): Promise<boolean> {
  const { watch, folder, uidValidity } = insert
  const { client, accountId, path } = watch
  const isGmail = isGmailAccount(accountId)
  const batchSize = isGmail ? GMAIL_FETCH_BATCH_SIZE : DEFAULT_FETCH_BATCH_SIZE
  // UIDs may jump by millions, so a long range is searched and not counted through.
  const uids =
    lastUid - firstUid < batchSize
      ? Array.from({ length: lastUid - firstUid + 1 }, (_, index) => firstUid + index)
      : await client.search({ uid: `${firstUid}:${lastUid}` }, { uid: true })
  if (!uids) return false
  await releaseStrayUids(folder.mailboxId, uidValidity, firstUid - 1)
  // Also known: the mails that the user has just moved here, and those moved or deleted since they came.
  const rows = await readFolderRowsAbove(folder.mailboxId, firstUid - 1)
  const known = uidsKnownForFetch(db, accountId, path, rows, uidValidity)
  const fetch = (wanted: number[], items: object, handler: FetchHandler, rethrowErrors = false) =>
    fetchMessagesInBatches(client, wanted, items, handler, {
      batchSize,
      isGmail,
      parallelBatchSize: 1,
      rethrowErrors,
    })

  for (const batch of chunkArray(uids.filter(uid => !known.has(uid)).reverse(), batchSize)) {
    const described: FetchMessageObject[] = []
    await fetch(
      batch,
      buildMetadataFetchOptions(),
      message => message.envelope && described.push(message),
      true,
    )
    await fetchMessageContents(described, fetch, (message, options) =>
      processLiveSyncMessage(insert, message, options),
    )
  }
  return true
}

/** The same three steps as in the batch sync, and the mail joins its conversation at once. */
async function processLiveSyncMessage(
  insert: Insert,
  message: FetchMessageObject,
  options: PrepareOptions,
): Promise<void> {
  const { watch, folder, uidValidity } = insert
  try {
    const item = await prepareMailWrite({ ...folder, message, uidValidity }, options)
    const result = item && (await withTransactionLock(() => mayTrustUids(watch) && writeRow(insert, item)))
    if (!item || !result) return
    if (result.action === 'ignored') return
    insert.written++
    if (bodyStateOf(item.row.mail_body) === 'pending' && !item.longBodyFrom) insert.bodyless.push(item.uid)
    flushDeferredMailEvents([result.pid])
    await runPostWriteWorkSingle(result, item, folder)
    if (result.action === 'inserted') {
      announceReadReceipt(item, watch.accountId)
      // Another device has moved it here, and the folder that it left may be one that nobody listens to.
      if (hadRowBefore(result.pid)) {
        pollAllMailSoon(watch.accountId)
        lookElsewhere(watch.accountId)
      }
    }
    if (result.action === 'updated' && message.labels)
      reconcileTagsForPidFromLabels(result.pid, message.labels, message.flags)
  } catch (error) {
    const where = { uid: message.uid, path: maskName(watch.path) }
    insert.keptOut ||= isSqliteBusyError(error) || isDiskRefusal(error)
    tellWhyUnstored(error)
    if (isSqliteBusyError(error))
      console.warn('[live] the database lock kept a mail out, its range is fetched again', where)
    else console.error('[live] storing a mail failed:', where, error)
  }
}

function writeRow({ watch: { accountId }, folder }: Insert, item: PreparedMailItem) {
  return db.transaction(() => {
    const result = writePreparedMail(item, folder)
    guarded('[live] thread upsert failed:', () => threadArrivingRow(db, accountId, result.pid))
    return result
  })()
}

function announceReadReceipt({ row }: PreparedMailItem, mailAccountId: number): void {
  if (row.is_read_receipt !== 1 || !row.original_message_id) return
  broadcast('read-receipt-received', {
    originalMessageId: String(row.original_message_id),
    mailAccountId,
    readAt: Number(row.date),
    readBy: row.original_recipient ? String(row.original_recipient) : null,
  })
}
