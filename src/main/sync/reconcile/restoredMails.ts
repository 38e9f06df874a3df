import type { ImapFlow, SearchObject } from 'imapflow'
import { keepRowsInLocalFolder } from '#main/actions/move/localMove.ts'
import {
  imapConnectionGoneError,
  isImapConnectionGone,
  isMissingMailboxError,
} from '#main/connections/imapErrors.ts'
import { leaseFailureToError } from '#main/connections/leaseErrors.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import type { Mailbox } from '#main/foundation/records/Mailbox.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { haveOtherTextsSql, noteLeavingMailsSql, realIdSql } from '#main/identity/knownMails.ts'
import { messageIdOf, plainMessageId } from '#main/identity/storedId.ts'
import { collectMailboxUids } from '#main/intake/uidCollection.ts'
import { createLocalMailbox, ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { knownAllMailPath } from '#main/localCopy/folders/AllMailPath.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import type { Folder } from '#main/localCopy/mails/mailPlaces.ts'
import type { DeletionTarget } from '#main/localCopy/mails/ReconcileDeleteGuard.ts'
import { persistPendingMailDeletions } from '#main/localCopy/queue/PendingMailDeletions.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { DeletionOrder } from './guardedDeletion.ts'
import { noteKeptMails } from './returnedMails.ts'

// A backup may have been restored for the very mails that its first sync finds gone, and a server that was put back itself
// has lost mails that nobody deleted. Until a folder has been compared with its server, what nobody else has of them goes
// into Local Folders.

/** For a restored database, before any sync. */
export const EXPECT_GONE_MAILS = `
  INSERT OR REPLACE INTO restored_folders (mailbox_id, mail_account_id, newest_pid, restored_at)
  SELECT mailbox_id, mail_account_id, max(pid), unixepoch() * 1000 FROM mails
  WHERE mail_account_id IN (SELECT id FROM mail_accounts WHERE account_type IS NOT 'local')
  GROUP BY mail_account_id, mailbox_id`

/** In the middle of a sync, where going through all mails of the account would hold the windows. */
const EXPECT_GONE_MAILS_OF_ACCOUNT = `
  INSERT OR REPLACE INTO restored_folders (mailbox_id, mail_account_id, newest_pid, restored_at)
  SELECT id, mail_account_id, (SELECT max(pid) FROM mails), unixepoch() * 1000 FROM mailboxes
  WHERE mail_account_id = ? AND EXISTS (SELECT 1 FROM mails WHERE mailbox_id = mailboxes.id)`

const RESTORED = `JOIN restored_folders AS restored ON restored.mailbox_id = m.mailbox_id AND m.pid <= restored.newest_pid`

/** A mail that has moved since may have been read by another version of the app, which finds other words in it. */
const IS_COPY = `copy.pid NOT IN (SELECT value FROM json_each(@leaving))
  AND (copy.pid > restored.newest_pid OR NOT ${haveOtherTextsSql('m', 'copy')})`

/**
 * Another device may have moved a mail into another account, or one that has no Message-ID. In another account a mail may
 * have the time that its sender wrote.
 */
const LAST_COPIES = `
  SELECT m.pid, m.server_id, m.message_id
  FROM json_each(@pids) AS wanted CROSS JOIN mails AS m ON m.pid = wanted.value ${RESTORED}
  WHERE NOT EXISTS (
    SELECT 1 FROM mails AS copy WHERE copy.date = m.date AND +copy.size = m.size AND +copy.subject IS m.subject
      AND +copy.mail_from IS m.mail_from AND +copy.mailbox_id <> m.mailbox_id
      AND ${realIdSql('copy')} = ${realIdSql('m')} AND ${IS_COPY}
  ) AND NOT EXISTS (
    SELECT 1 FROM mail_accounts AS account CROSS JOIN mails AS copy
      ON copy.mail_account_id = account.id AND copy.mail_identity = m.mail_identity
    WHERE account.id <> m.mail_account_id AND copy.size = m.size AND ${IS_COPY})`

const RESTORED_IN_FOLDER = `
  SELECT m.pid, m.uid, m.server_id, m.message_id FROM mails AS m ${RESTORED} WHERE m.mailbox_id = ?`

const NOTE_COMPARED = `
  DELETE FROM restored_folders WHERE mailbox_id IN (SELECT value FROM json_each(@ids)) AND mailbox_id NOT IN (
    SELECT mail_account_id || '-' || mailbox_path FROM pending_mail_deletions)`

const SEARCHED_AT_ONCE = 50

interface SearchedRow {
  pid: number
  /** In All Mail, for a row that lies there. */
  uid?: number
  server_id: string | null
  message_id: string | null
}

/**
 * Those of the mails that came with a backup and that neither this device nor the server has anywhere else. The rows that
 * are `leaving`, in any account, count for nobody. They are read before the first wait.
 */
export async function findLastCopies(
  { mailAccountId, awaitsWholeSync }: DeletionOrder,
  targets: readonly DeletionTarget[],
  leaving: ReadonlySet<number>,
): Promise<Set<number>> {
  const rows = prepared<SearchedRow>(db, LAST_COPIES).all({
    pids: JSON.stringify(targets.map(({ pid }) => pid)),
    leaving: JSON.stringify([...leaving]),
  })
  const archived = awaitsWholeSync ? null : await findInAllMail(mailAccountId, rows)
  return new Set(rows.map(({ pid }) => pid)).difference(archived ?? new Set())
}

/** Moves the mails into Local Folders and returns them. Throws when not all could be moved. */
export async function fileLastCopies(order: DeletionOrder, pids: number[]): Promise<number[]> {
  const source = { accountId: order.mailAccountId, path: order.mailboxPath }
  const target = folderFor(order)
  // Should the server have them again, they are no news.
  prepared(db, noteLeavingMailsSql('SELECT value FROM json_each(?)')).run(JSON.stringify(pids))
  await keepRowsInLocalFolder(pids, source, target)
  noteKeptMails(pids, order.mailAccountId, target)
  broadcast('refresh-all-mail-data-from-db')
  return pids
}

/** Mails of the inbox lie in the folder for restored mails itself, the others below it. */
function folderFor({ mailboxId, mailboxPath }: DeletionOrder): Folder {
  const levels = mailboxPath.split(findFolder(mailboxId)?.delimiter || '/')
  return restoredFolder(levels[0]!.toUpperCase() === 'INBOX' ? levels.slice(1) : levels)
}

/** The folder in Local Folders where all restored mails are, or one below it. The user hears of it once. */
export function restoredFolder(levels: readonly string[] = []): Folder {
  const name = t('mainProcess.localMail.restored')
  if (createLocalMailbox(name).ok)
    broadcast('show-toast', {
      type: 'info',
      title: name,
      message: t('mainProcess.localMail.restoredWhy'),
      timeoutMs: 0,
    })
  const nested = ensureLocalMailboxPath([name, ...levels])
  const folder = nested.ok ? nested : ensureLocalMailboxPath([name])
  if (!folder.ok) throw new Error(`No local folder for restored mails: ${folder.code}`)
  return folder
}

/**
 * Gmail's All Mail holds what other devices have archived, and a sync does not look for what has left it. Null where the
 * user has hidden it from mail programs.
 */
async function findInAllMail(accountId: number, rows: readonly SearchedRow[]): Promise<Set<number> | null> {
  const path = rows.length > 0 && isGmailAccount(accountId) && knownAllMailPath(db, accountId)
  const found = new Set<number>()
  if (!path) return found
  const search = (client: ImapFlow) =>
    withMailboxLock(client, path, async () => {
      const shown = rows.some(({ uid }) => uid) ? (await collectMailboxUids(client)).uids : null
      const uidsThere = new Set<number | undefined>(shown)
      for (const { pid, uid } of rows) if (uidsThere.has(uid)) found.add(pid)
      const others = rows.filter(({ pid }) => !found.has(pid))
      for (const chunk of chunkArray(others, SEARCHED_AT_ONCE)) {
        const uids = await client.search({ or: chunk.map(searchFor) }, { uid: true })
        if (!uids || isImapConnectionGone(client)) throw imapConnectionGoneError()
        const messages = uids.length > 0 ? await client.fetchAll(uids, { envelope: true }, { uid: true }) : []
        const ids = new Set(messages.flatMap(({ emailId, envelope }) => [emailId, messageIdOf(envelope)]))
        for (const { pid, server_id, message_id } of chunk)
          if (ids.has(server_id || plainMessageId(message_id ?? ''))) found.add(pid)
      }
    })
  try {
    await withImapClient(accountId, search, ({ cause, original }) => {
      throw leaseFailureToError(accountId, cause, original)
    })
  } catch (error) {
    if (isMissingMailboxError(error)) return null
    throw error
  }
  return found
}

function searchFor({ server_id, message_id }: SearchedRow): SearchObject {
  return server_id ? { emailId: server_id } : { header: { 'Message-ID': plainMessageId(message_id ?? '') } }
}

/** For a folder that shows that its server was put back to an older state; before any deletion that follows from it. */
export function noteServerWasPutBack({ id, mail_account_id: accountId }: Mailbox): void {
  // Each of the account's folders may show it, and some have been compared by then.
  if (!prepared(db, 'SELECT 1 FROM restored_folders WHERE mailbox_id = ?').get(id)) expectGoneMails(accountId)
}

export function expectGoneMails(accountId: number): void {
  console.warn(`[sync] The server of account ${accountId} lost its mails: last copies go into Local Folders`)
  prepared(db, EXPECT_GONE_MAILS_OF_ACCOUNT).run(accountId)
}

export function isRestoreUnderWay(accountId: number): boolean {
  return prepared(db, 'SELECT 1 FROM restored_folders WHERE mail_account_id = ?').get(accountId) !== undefined
}

/**
 * Mails that were archived here before the backup have their rows in All Mail. Those that it no longer holds are noted for
 * deletion, which keeps the last copies.
 */
export async function findGoneFromAllMail(mailAccountId: number): Promise<DeletionOrder[]> {
  const mailboxPath = knownAllMailPath(db, mailAccountId)
  const mailboxId = formatMailboxId(mailboxPath ?? '', mailAccountId)
  const rows = prepared<SearchedRow>(db, RESTORED_IN_FOLDER).all(mailboxId)
  if (!mailboxPath || rows.length === 0) return []
  const found = await findInAllMail(mailAccountId, rows)
  const targets = found ? rows.filter(({ pid }) => !found.has(pid)).map(({ pid }) => ({ pid })) : []
  persistPendingMailDeletions(mailAccountId, mailboxPath, targets)
  return [{ mailAccountId, mailboxId, mailboxPath, targets }]
}

/** From now on, mails that leave these folders were deleted by the user. */
export function noteRestoredFoldersCompared(accountId: number, folders: readonly { path: string }[]): void {
  const ids = JSON.stringify(folders.map(({ path }) => formatMailboxId(path, accountId)))
  prepared(db, NOTE_COMPARED).run({ ids })
}
