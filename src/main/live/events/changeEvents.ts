import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import type { FetchMessageObject, FlagsEvent } from 'imapflow'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import {
  isMailboxSelected,
  permittedKeywordSpelling,
  selectedValidityIfPath,
} from '#main/connections/imapMailbox.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isSqliteBusyError, withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { normalizeFlagList } from '#main/foundation/flags/flagLists.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { getFullMessageId, getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { resolveServerId } from '#main/identity/storedId.ts'
import { collectMailboxUids, firstShownUid } from '#main/intake/uidCollection.ts'
import { isAllMail } from '#main/localCopy/folders/AllMailPath.ts'
import { type FolderRow, readFolderRowsAsync } from '#main/localCopy/folders/FolderRowSnapshot.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { isFlaggedDeletion } from '#main/localCopy/queue/FlaggedDeletions.ts'
import { queuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import { pidsWrittenSince } from '#main/localCopy/queue/UserFlagWrites.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { lookElsewhere } from '#main/sync/lookElsewhere.ts'
import { deleteMissingMessagesAsync } from '#main/sync/reconcile/guardedDeletion.ts'
import { applyFlagsAndSyncTagsForPid } from '#main/tags/ServerTagAdoption.ts'
import { reconcileTagsForPidFromLabels } from '../gmail/labelReconcile.ts'
import { pollAllMailSoon } from '../gmail/pollSoon.ts'
import { folderKey, withLiveMailboxLock } from '../LiveMailboxLock.ts'
import type { Watch } from '../monitors/Monitor.ts'
import { mayTrustUids } from './folderGeneration.ts'

/** The quiet time after a deletion that was reported without its UID. */
const EXPUNGE_RECONCILE_DEBOUNCE_MS = 500
const BURST_MS = 200

const REPORTS_AT_ONCE = 100
const BUSY_RETRY_MS = 1_000

/** Follows what other programs delete and flag in the watched folder. */
export function listenForChanges(watch: Watch): void {
  const { client, accountId, path, signal } = watch
  const vanishedUids = new Set<number>()
  let reconcileTimer: NodeJS.Timeout | undefined
  const takeVanished = () => {
    const uids = JSON.stringify([...vanishedUids])
    vanishedUids.clear()
    return db
      .prepare<[string, string], FolderRow>(
        'SELECT pid, uid FROM mails WHERE mailbox_id = ? AND uid IN (SELECT value FROM json_each(?))',
      )
      .all(formatMailboxId(path, accountId), uids)
  }

  client.on('expunge', ({ uid }) => {
    if (signal.aborted) return
    if (uid) {
      // Those of one burst go together, so that a flood shows as such.
      if (vanishedUids.size === 0) setTimeout(deleteInTurn, BURST_MS, watch, takeVanished)
      vanishedUids.add(uid)
      return
    }
    // A sequence number names no row.
    clearTimeout(reconcileTimer)
    reconcileTimer = setTimeout(followMissedDeletions, EXPUNGE_RECONCILE_DEBOUNCE_MS, watch)
  })
  const takeFlags = collectFlagReports(watch)
  client.on('flags', takeFlags)
  signal.addEventListener('abort', () => clearTimeout(reconcileTimer))
}

/** Finds what is gone by comparing the whole folder. */
export function followMissedDeletions(watch: Watch): Promise<void> {
  return deleteInTurn(watch, () => findRowsOfGoneMails(watch))
}

/** In the folder's lock, so that no mail is deleted before it is written. */
function deleteInTurn(
  watch: Watch,
  findGone: () => FolderRow[] | Promise<FolderRow[]>,
  awaitsWholeSync = true,
): Promise<void> {
  return guarded('[live] expunge reconcile error:', () =>
    withLiveMailboxLock(folderKey(watch.accountId, watch.path), async () => {
      if (!watch.signal.aborted) await deleteRows(watch, await findGone(), awaitsWholeSync)
    }),
  )
}

async function findRowsOfGoneMails({ client, accountId, path }: Watch): Promise<FolderRow[]> {
  // The rows first, and then the server's news: a mail that is written in between must not count as gone.
  const rows = await readFolderRowsAsync(formatMailboxId(path, accountId))
  if (rows.length === 0) return []
  await client.noop()
  const enumeration = await collectMailboxUids(client)
  if (!enumeration.uids) {
    console.warn('[live] expunge reconcile skipped, nothing deleted', maskName(path), enumeration.reason)
    return []
  }
  const onServer = new Set(enumeration.uids)
  const gone = rows.filter(({ uid }) => uid > 0 && !onServer.has(uid))
  const firstUid = gone.length > 0 ? await firstShownUid(client) : 0
  return gone.filter(({ uid }) => uid >= firstUid)
}

async function deleteRows(watch: Watch, targets: FolderRow[], awaitsWholeSync: boolean): Promise<void> {
  if (targets.length === 0 || !mayTrustUids(watch)) return
  const { accountId: mailAccountId, path: mailboxPath } = watch
  const mailboxId = formatMailboxId(mailboxPath, mailAccountId)
  const place = { mailAccountId, mailboxId, mailboxPath }
  const order = { ...place, targets, mayHaveMoved: true, awaitsWholeSync }
  const { deleted, keptDecrypted, keptUntilCompared } = await deleteMissingMessagesAsync(order)
  if (deleted.length + keptDecrypted.length + keptUntilCompared.length > 0) lookElsewhere(mailAccountId)
  // A sync does not look for what has left All Mail, and so deletes nothing there that has turned up elsewhere. After one
  // that failed, the next connection finds it.
  if (keptDecrypted.length + keptUntilCompared.length > 0 && isAllMail(mailAccountId, mailboxPath))
    void syncWhenFree([mailAccountId]).then(isWhole =>
      isWhole ? deleteInTurn(watch, () => targets, false) : undefined,
    )
  if (deleted.length === 0) return
  pollAllMailSoon(mailAccountId)
  void refreshMailboxCounters([mailboxId])
  broadcast('refresh-all-mail-data-from-db')
  broadcast('clear-selected-mail')
}

/**
 * A folder that is marked read somewhere brings a report for each of its mails. They are written in portions, with
 * the windows' turn in between; those that a busy database refuses come again.
 */
function collectFlagReports(watch: Watch): (event: FlagsEvent) => void {
  const waiting = new Map<number, TimedReport>()
  let unnamed = 0
  let isRunning = false

  const writeAll = async () => {
    for (let size = waiting.size; size > 0 && !watch.signal.aborted; size = waiting.size) {
      const portion = [...waiting].slice(0, REPORTS_AT_ONCE)
      for (const [key] of portion) waiting.delete(key)
      try {
        await writeFlagReports(
          watch,
          Array.from(portion, ([, report]) => report),
        )
        await nextTurn()
      } catch (error) {
        if (!isSqliteBusyError(error)) throw error
        console.warn('[live] the database is busy, flag reports are written later:', portion.length)
        for (const [key, report] of portion) if (!waiting.has(key)) waiting.set(key, report)
        await sleep(BUSY_RETRY_MS)
      }
    }
  }
  return event => {
    // The latest report of a mail counts. One without a uid may be of any mail.
    waiting.set(event.uid || --unnamed, { event, at: performance.now() })
    if (isRunning) return
    isRunning = true
    void guarded('[live] the reported flags could not be written:', writeAll).finally(() => {
      isRunning = false
    })
  }
}

interface TimedReport {
  event: FlagsEvent
  at: number
}

async function writeFlagReports(watch: Watch, reports: readonly TimedReport[]): Promise<void> {
  const isGmail = isGmailAccount(watch.accountId)
  const mailboxId = formatMailboxId(watch.path, watch.accountId)
  const messages: (FetchMessageObject | null)[] = []
  for (const { event } of reports) {
    if (watch.signal.aborted) return
    // The report carries neither labels nor the Message-ID, and not always the UID.
    const isEnough = !isGmail && event.uid && rowForServerUid(mailboxId, event.uid)
    messages.push(isEnough ? null : await fetchReported(watch, event))
  }
  const oldest = Math.min(...reports.map(({ at }) => at))
  const write = db.transaction((portion: { event: FlagsEvent; message: FetchMessageObject | null }[]) => {
    // What the user has changed since is on its way to the server, which will report that too.
    const changedHere = pidsWrittenSince(oldest)
    return portion.map(({ event, message }) => writeFlagReport(watch, event, message, changedHere))
  })
  const written = await withTransactionLock(() =>
    writeInPortions(
      reports.map(({ event }, index) => ({ event, message: messages[index]! })),
      portion => write(portion),
    ),
  )
  if (!isGmail) return
  for (const [index, pid] of written.flat().entries()) {
    const { labels, flags = reports[index]!.event.flags } = messages[index] ?? {}
    if (pid && labels) reconcileTagsForPidFromLabels(pid, labels, flags)
  }
}

/** Returns the mail that was written. */
function writeFlagReport(
  watch: Watch,
  event: FlagsEvent,
  message: FetchMessageObject | null,
  changedHere: ReadonlySet<number>,
): number | undefined {
  const { client, accountId, path } = watch
  const uid = event.uid || message?.uid
  if (watch.signal.aborted || !uid || !mayTrustUids(watch)) return
  if (isFlaggedDeletion(db, accountId, path, selectedValidityIfPath(client, path), uid)) return

  const pidOnUid = rowForServerUid(formatMailboxId(path, accountId), uid)
  const pid = pidOnUid ?? (message ? rowOfMessage(accountId, message) : undefined)
  if (!pid || changedHere.has(pid)) return
  // Elsewhere than on Gmail that may be another copy, unless its row is only ahead in the target of a queued move.
  if (!pidOnUid && !isGmailAccount(accountId) && !queuedMovePidsForSync(db).has(pid)) return
  const rawFlags = message?.flags ?? event.flags
  // Only a folder that can hold a keyword proves by its absence that it was taken off.
  const allowsKeyword =
    isGmailAccount(accountId) || !isMailboxSelected(client, path)
      ? undefined
      : (keyword: string) => permittedKeywordSpelling(client, keyword) !== undefined
  applyFlagsAndSyncTagsForPid(pid, normalizeFlagList(rawFlags), {
    rawFlags,
    allowsKeyword,
    viaMessageIdFallback: !pidOnUid,
  })
  return pid
}

async function fetchReported(
  { client }: Watch,
  { uid, seq }: FlagsEvent,
): Promise<FetchMessageObject | null> {
  const items = { uid: true, flags: true, labels: true, envelope: true }
  return (await client.fetchOne(uid || seq, items, { uid: Boolean(uid) }).catch(() => null)) || null
}

/** Not the row of a queued move: that still has the UID of the folder it comes from. */
export function rowForServerUid(mailboxId: string, uid: number): number | undefined {
  const moving = queuedMovePidsForSync(db)
  return prepared<{ pid: number }>(db, 'SELECT pid FROM mails WHERE mailbox_id = ? AND uid = ?')
    .all(mailboxId, uid)
    .find(({ pid }) => !moving.has(pid))?.pid
}

/**
 * A row of the message in any folder of the account. Another mail may have its Message-ID, so that counts only where the
 * server's own id is unknown.
 */
export function rowOfMessage(accountId: number, message: FetchMessageObject): number | undefined {
  const serverId = resolveServerId(message)?.value
  const known =
    serverId &&
    prepared<{ pid: number }>(db, 'SELECT pid FROM mails WHERE mail_account_id = ? AND server_id = ?').get(
      accountId,
      serverId,
    )
  if (known) return known.pid
  const messageId = message.envelope?.messageId
  if (!messageId) return undefined
  // A mail that was just sent and still waits for its copy may have marks that the server does not know.
  const sql = `SELECT pid FROM mails WHERE message_id = ? AND +mail_account_id = ?
    AND NOT (uid IS 0 AND ifnull(uid_validity, 0) = 0) ${serverId ? 'AND server_id IS NULL' : ''}`
  const find = prepared<{ pid: number }>(db, sql)
  const ids = [getSanitizedMessageId(messageId), getFullMessageId(messageId)]
  return ids.map(id => find.get(id, accountId)?.pid).find(pid => pid !== undefined)
}
