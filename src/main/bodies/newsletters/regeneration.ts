/*
 * Reads the headers of stored mails again from their IMAP servers and rebuilds the newsletter
 * marks and counters from them. A start goes through `regenerate` and `scanAccounts` to one
 * `scanAccount` per account; these run side by side, while the folders of one account and their
 * batches go one after another. All of them add to the one module-wide `status`, which also keeps
 * a second run from starting. The ids of the accounts are noted before the scan and replaced after
 * it by those that were cut off, which is what a resumed run starts from.
 */
import type { ImapFlow } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { closeWithGrace } from '#main/connections/imapOwnedClient.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { createDedicatedClientResult } from '#main/connections/useImapflow.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { readNote, writeNote } from '#main/database/notebook.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import type { SenderAlias } from '#main/foundation/addresses/senderIdentity.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { checkEnvelopeIdentity } from '#main/identity/envelopeIdentity.ts'
import { newsletterEntryOf, recordNewsletterMail } from '#main/intake/kinds/NewsletterArrival.ts'
import { type NewsletterVerdict, parseNewsletterHeaders } from '#main/intake/kinds/NewsletterParser.ts'
import { listByAccount } from '#main/localCopy/accounts/MailAccountAliasDAO.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { getAllOwnAddresses, normalizeAddress } from '#main/localCopy/accounts/OwnAddresses.ts'
import { type HeaderRecord, headerRecordOf, parseHeadersBuffer } from '#main/mime/content/headerValues.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { showNotification } from '#main/runtime/SystemNotifications.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { RegenerationStart, RegenerationStatus } from '../channels.ts'
import {
  getStats,
  listNewsletters,
  type NewsletterEntry,
  pruneUncountedNewsletters,
  resetDetectionCounters,
} from './NewsletterDAO.ts'

// Goes through all mail once more for newsletters, by the headers on the servers. Each account goes at its own pace, and
// keeps its counts when it can't be reached. Rows are counted again and never deleted to start over; those that were not
// met go only after everything of their account was read.

// While it runs, an account's counts are incomplete: cut off by the end of the app or a lost connection, it begins anew
// after the next start, or as soon as there is a connection.

const TAG = '[Newsletter Regeneration]'
const MAILS_PER_FETCH = 500
/**
 * Further errors go to the log only, so the number in the closing message stops at 20 as well.
 */
const MAX_REGENERATION_ERRORS = 20

interface StoredMail {
  pid: number
  uid: number
  mail_identity: string | null
  sender_email: string | null
  subject: string | null
  is_seen: number
  /**
   * In SQL, null OR 0 is null, so this is null when one flag is unset and the other is not true.
   * It then counts as no report.
   */
  is_report: number | null
  date: number | null
}

/** The run, while it works on one account. */
interface AccountScan {
  client: ImapFlow
  account: MailAccount
  aliases: readonly SenderAlias[]
  /** How many of its mails are in the status already. */
  processed: number
  /** The mails that were newsletters before. Each keeps its mark until its headers are read. */
  marked: Set<number>
  /** The messages that were counted, which may have copies in other folders. */
  counted: Set<string>
  /**
   * Set by a folder or a batch that failed. It forbids pruning, and together with a dead
   * connection it makes the account count as cut off.
   */
  hasFailures: boolean
}

/** The key of a list of accounts. */
const UNFINISHED = 'newsletter_regeneration'

/**
 * `start` replaces this object and `report` changes it in place. `isRunning` is the lock against a
 * second run.
 */
let status: RegenerationStatus = { isRunning: false, processed: 0, total: 0, errors: [] }

/**
 * A deep copy, since the live object and its `errors` array go on changing during the run.
 */
export function regenerationStatus(): RegenerationStatus {
  return structuredClone(status)
}

export function broadcastNewsletters(): void {
  guarded(`${TAG} The windows were not told:`, () => broadcast('newsletter-updated', listNewsletters()))
}

export function startNewsletterRegeneration(): RegenerationStart {
  return start(serverAccounts(), false)
}

/**
 * A refusal by `start` is ignored here: it comes before the note is written, so the note stays for
 * a later call.
 */
export function resumeNewsletterRegeneration(): void {
  const unfinished = unfinishedAccounts()
  if (unfinished.length > 0) start(unfinished, true)
}

/**
 * Nothing is awaited between the check of `isRunning` and setting it, so two calls can't both get
 * through. The note is written before the work begins, so that it is there if the app ends midway.
 * The caller gets its answer at once and learns the rest from the progress events.
 */
function start(accounts: readonly MailAccount[], isResumed: boolean): RegenerationStart {
  if (status.isRunning) return { started: false, reason: 'already-running' }
  if (!networkMonitor.isOnline) return { started: false, reason: 'offline' }
  noteUnfinished(accounts.map(({ id }) => id))
  status = { isRunning: true, processed: 0, total: 0, errors: [] }
  void regenerate(accounts, isResumed)
  return { started: true }
}

async function regenerate(accounts: readonly MailAccount[], isResumed: boolean): Promise<void> {
  let cutOff: number[] = []
  try {
    cutOff = await scanAccounts(accounts)
    // Of a resumed run the user has heard before that it is incomplete.
    if (!isLeaving() && status.total > 0 && (!isResumed || cutOff.length === 0)) announceEnd()
  } catch (error) {
    recordError('Regeneration', error)
  }
  // When the app is leaving, the note from `start` stays as it was, so all accounts of this run
  // begin anew.
  if (!isLeaving()) guarded(`${TAG} Its end could not be noted:`, () => noteUnfinished(cutOff))
  report({ isRunning: false })
}

function serverAccounts(): MailAccount[] {
  return findAll().filter(({ isLocal }) => !isLocal)
}

/**
 * An id whose account no longer exists drops out here.
 */
function unfinishedAccounts(): MailAccount[] {
  const ids = parseRowJsonArray(readNote(UNFINISHED))
  return serverAccounts().filter(({ id }) => ids.includes(id))
}

function noteUnfinished(accountIds: readonly number[]): void {
  writeNote(UNFINISHED, accountIds.length > 0 ? JSON.stringify(accountIds) : null)
}

/**
 * Takes new totals, not increments. Accounts running side by side don't lose each other's
 * progress, because callers read `status.processed` and pass the sum on without an await in
 * between.
 */
function report(change: Partial<RegenerationStatus>): void {
  Object.assign(status, change)
  broadcast('newsletter-regeneration-progress', regenerationStatus())
}

/**
 * Sends nothing itself; the windows see the error with the next `report`.
 */
function recordError(where: string, error: unknown): void {
  console.error(`${TAG} ${where} failed:`, errorMessage(error))
  if (status.errors.length < MAX_REGENERATION_ERRORS) status.errors.push(`${where}: ${errorMessage(error)}`)
}

/** Returns the accounts that could not be reached to the end. */
async function scanAccounts(accounts: readonly MailAccount[]): Promise<number[]> {
  const allCounts = await dbAsync.all<{ id: number; n: number }>(
    'SELECT mail_account_id AS id, count(*) AS n FROM mails GROUP BY 1',
  )
  const counts = allCounts.filter(({ id }) => accounts.some(account => account.id === id))
  status.total = counts.reduce((sum, { n }) => sum + n, 0)
  if (status.total === 0) return []

  const cutOff: number[] = []
  const countAgain = async (account: MailAccount) => {
    const mailCount = counts.find(({ id }) => id === account.id)?.n
    // An account without mails has no row in the counts. It is left out before anything is reset
    // or pruned.
    if (!mailCount) return
    // Caught for each account, so that one failure doesn't end the wait for the others. Only a
    // network error puts the account on the list for another try.
    const { processed, isCutOff } = await scanAccount(account).catch(error => {
      recordError(`Account ${account.id}`, error)
      return { processed: 0, isCutOff: isNetworkError(error) }
    })
    if (isLeaving()) return
    if (isCutOff) cutOff.push(account.id)
    // The total also includes mails without a positive uid, which are not scanned. With 1200
    // counted and 1150 reported, this adds the other 50.
    report({ processed: status.processed + mailCount - processed })
    broadcastNewsletters()
  }
  await Promise.all(accounts.map(countAgain))
  if (!isLeaving()) report({ processed: status.total })
  return cutOff
}

/** Returns how many mails it has reported, and whether the connection was lost before the last one. */
async function scanAccount(account: MailAccount): Promise<{ processed: number; isCutOff: boolean }> {
  // Connects before the counters are reset: if this throws, the old counts are still untouched.
  const connected = await createDedicatedClientResult(account.id)
  if (!connected.client) throw connected.original ?? new Error(`no IMAP client (${connected.cause})`)
  const { client } = connected
  try {
    const marked = await resetDetectionCounters(account.id)
    const aliases = listByAccount(account.id)
    const scan: AccountScan = {
      client,
      account,
      aliases,
      processed: 0,
      marked,
      counted: new Set(),
      hasFailures: false,
    }
    const folders = db
      .prepare('SELECT id, path FROM mailboxes WHERE mail_account_id = @id')
      .all({ id: account.id })
    for (const folder of folders as { id: string; path: string }[]) {
      // Only a positive uid can be asked for on the server. The order by date makes the entries of
      // a folder get recorded from oldest to newest.
      const sql =
        'SELECT pid, uid, mail_identity, sender_email, subject, is_seen, date, is_bounce OR is_read_receipt AS is_report FROM mails WHERE mailbox_id = @id AND uid > 0 ORDER BY date'
      const mails = await dbAsync.all<StoredMail>(sql, [{ id: folder.id }])
      if (mails.length === 0) continue
      await withMailboxLock(client, folder.path, () => scanFolder(scan, folder.path, mails)).catch(error => {
        scan.hasFailures = true
        recordError(folder.path, error)
      })
    }
    // After an incomplete scan, a newsletter without counted mails may just not have been reached.
    // Leaving is asked separately, since `scanFolder` then returns early without noting a failure.
    if (scan.hasFailures || isLeaving())
      console.log(`${TAG} Skipping prune: not every mailbox of account ${account.id} was read.`)
    else
      console.log(`${TAG} Pruned ${pruneUncountedNewsletters(account.id)} newsletter(s) no longer present.`)
    // Both are needed: a folder that fails on a working connection is not tried again by itself,
    // and a connection lost after everything was read does no harm.
    return { processed: scan.processed, isCutOff: scan.hasFailures && !client.usable }
  } finally {
    await closeWithGrace(client)
  }
}

async function scanFolder(scan: AccountScan, folder: string, mails: StoredMail[]): Promise<void> {
  for (const [index, slice] of chunkArray(mails, MAILS_PER_FETCH).entries()) {
    if (isLeaving()) return
    await scanSlice(scan, slice).catch(error => {
      scan.hasFailures = true
      recordError(`${folder} batch @${index * MAILS_PER_FETCH}`, error)
    })
    // A failed batch counts as processed, too, so that the progress moves on.
    scan.processed += slice.length
    report({ processed: status.processed + slice.length })
  }
}

async function scanSlice(
  { client, account, aliases, marked, counted }: AccountScan,
  mails: StoredMail[],
): Promise<void> {
  // The last argument makes the server take the numbers as UIDs instead of sequence numbers.
  const answers = await client.fetchAll(
    mails.map(mail => mail.uid).join(','),
    { envelope: true, headers: true },
    { uid: true },
  )
  // Fewer answers are normal when mails were deleted on the server. With the connection gone they
  // mean unread mails, which without this error would pass as read and let the pruning go ahead.
  if (answers.length < mails.length && isImapConnectionGone(client)) throw imapConnectionGoneError()
  const byUid = new Map(answers.map(answer => [answer.uid, answer]))

  const ownAddresses = getAllOwnAddresses()
  // Holds only mails that need a write: an entry for a newsletter, null for one that has lost its
  // mark.
  const found = new Map<StoredMail, NewsletterEntry | null>()
  for (const mail of mails) {
    const answer = byUid.get(mail.uid)
    // Without headers, or when the UID now belongs to a different message, nothing is known about
    // this mail: it is neither counted nor unmarked.
    if (!answer?.headers || checkEnvelopeIdentity(mail.mail_identity, answer.envelope) === 'mismatch')
      continue
    const headers = headerRecordOf(parseHeadersBuffer(answer.headers))
    const isNone = mail.is_report || ownAddresses.has(normalizeAddress(mail.sender_email) ?? '')
    const newsletter = isNone ? null : await verdictOf(mail, headers)
    const from = [{ address: mail.sender_email, name: answer.envelope?.from?.[0]?.name }]
    const facts = { from, date: mail.date, isSeen: mail.is_seen === 1 }
    if (newsletter) found.set(mail, newsletterEntryOf({ newsletter, headers }, facts, account, aliases))
    else if (marked.has(mail.pid)) found.set(mail, null)
  }
  const unmark = db.prepare('UPDATE mails SET is_newsletter = 0 WHERE pid = ?')
  // The marks and counters of one portion are committed together or not at all.
  const record = db.transaction((read: [StoredMail, NewsletterEntry | null][]) => {
    for (const [{ pid, mail_identity }, entry] of read) {
      // Copies of a message share its identity: with one in the inbox and one in an archive, the
      // second is recorded as already counted. Without an identity, the mail stands for itself by
      // its pid.
      const message = mail_identity ?? String(pid)
      // `delete` tells whether the mail was marked, and takes it off the set in the same step.
      const isMarked = marked.delete(pid)
      if (!entry) unmark.run(pid)
      else if (recordNewsletterMail(pid, entry, { isMarked, isCounted: counted.has(message) }))
        counted.add(message)
    }
  })
  await writeInPortions([...found], record)
}

/** The stored body is read only when the headers alone say no. */
async function verdictOf(
  { pid, sender_email: senderEmail, subject }: StoredMail,
  headers: HeaderRecord,
): Promise<NewsletterVerdict | null> {
  const byHeaders = parseNewsletterHeaders({ headers, senderEmail })
  if (byHeaders) return byHeaders
  const sql = 'SELECT mail_body AS html, mail_preview AS text FROM mails WHERE pid = @pid'
  const stored = await dbAsync.get<{ html: string | null; text: string | null }>(sql, [{ pid }])
  // If the row has gone in the meantime, `stored` is undefined and spreading it adds nothing.
  return parseNewsletterHeaders({ headers, subject, ...stored })
}

function announceEnd(): void {
  // A run with errors announces only these, without a system notification.
  if (status.errors.length > 0) {
    const message = t('notifications.newsletterFailedToastMessage', { count: status.errors.length })
    return broadcast('show-toast', {
      type: 'error',
      title: t('notifications.newsletterFailedToastTitle'),
      message,
    })
  }
  const { total: count } = getStats()
  const message = t('notifications.newsletterDoneToastMessage', { count })
  broadcast('show-toast', { type: 'success', title: t('notifications.newsletterDoneToastTitle'), message })
  guarded(`${TAG} OS notification failed:`, () => {
    const body = t('notifications.newsletterDoneOsBody', { count })
    showNotification('newsletter', 'main-window', { title: t('notifications.appName'), body, silent: true })
  })
}
