import { isGmailAccount } from '#main/connections/providerProfile.ts'
import type { Connection } from '#main/database/connection.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { deleteFoldersSql } from '../mails/deletions.ts'
import { moveMailsOfFolder } from './renamedFolders.ts'

/**
 * Gmail archives a mail by taking it out of the inbox: it then lies in All Mail alone, and under its labels, which are tags
 * here. All Mail is thus the account's archive, whose rows are the mails that lie in no other folder here. It has a name in
 * the account's language. Its path comes from the server's folder list, or offline from the folder's row or cursor; it is
 * never guessed.
 */

interface ListedFolder {
  path: string
  specialUse?: string | null
}

const ALL_MAIL_NAMES = ['all mail', 'alle nachrichten']
const GMAIL_SYSTEM_PREFIXES = ['[Gmail]/', '[Google Mail]/']

const paths = new Map<number, string>()

const isSystemFolder = (path: string) => GMAIL_SYSTEM_PREFIXES.some(prefix => path.startsWith(prefix))

function looksLikeAllMail(name: string): boolean {
  return ALL_MAIL_NAMES.some(known => name.toLowerCase().includes(known))
}

export function isAllSpecialUse(specialUse: string | null | undefined): boolean {
  return normalizeImapflowValue(specialUse?.trim()) === 'all'
}

/** A label may have such a name, too. */
export function pickAllMailPath(list: readonly ListedFolder[]): string | null {
  const found =
    list.find(({ specialUse }) => isAllSpecialUse(specialUse)) ??
    list.find(({ path }) => isSystemFolder(path) && looksLikeAllMail(path))
  return found?.path ?? null
}

/** Only for a complete list: one without All Mail makes the path unknown. */
export function rememberAllMailPathFromList(accountId: number, list: readonly ListedFolder[]): void {
  const path = pickAllMailPath(list)
  if (path) paths.set(accountId, path)
  else paths.delete(accountId)
}

// The queue names folders by their path.
const FOLLOW_ALL_MAIL = [
  'UPDATE OR REPLACE mailbox_state SET id = @toId, mailbox_path = @path WHERE id = @fromId',
  `UPDATE pending_actions SET payload = replace(payload, @fromText, @toText)
   WHERE mail_account_id = @accountId AND status <> 'processing'`,
]

/**
 * Once the language of the account has changed, the mails that were archived here would lie in a folder that is no
 * longer there. For the list that the path was last remembered from.
 */
export async function followRenamedAllMail(accountId: number, list: readonly ListedFolder[]): Promise<void> {
  const path = cachedAllMailPath(accountId)
  if (!path) return
  for (const old of archiveRowsOf(db, accountId).filter(old => !list.some(folder => folder.path === old)))
    db.prepare(deleteFoldersSql('?')).run(formatMailboxId(old, accountId))
  const left = statesWithoutFolder(db, accountId).filter(old => !list.some(folder => folder.path === old))
  if (left.length === 0) return
  for (const old of left) {
    const ids = { fromId: formatMailboxId(old, accountId), toId: formatMailboxId(path, accountId) }
    // The old cursor goes last: by it the next list finds what the app did not live to finish.
    if (!(await moveMailsOfFolder(ids))) return
    const params = [{ ...ids, path, accountId, fromText: JSON.stringify(old), toText: JSON.stringify(path) }]
    await dbAsync.batch(FOLLOW_ALL_MAIL.map(sql => ({ sql, params })))
  }
}

function cachedAllMailPath(accountId: number): string | null {
  return paths.get(accountId) ?? null
}

export function forgetAllMailPath(accountId: number): void {
  paths.delete(accountId)
}

const STATES_WITHOUT_FOLDER = `
  SELECT mailbox_path AS path FROM mailbox_state
  WHERE mail_account_id = ? AND id NOT IN (SELECT id FROM mailboxes)`

const ARCHIVES = `SELECT path FROM mailboxes WHERE mail_account_id = ? AND special_use IN ('archive', 'all')`

function archiveRowsOf(db: Connection, accountId: number): string[] {
  return prepared<{ path: string }>(db, ARCHIVES)
    .all(accountId)
    .map(({ path }) => path)
    .filter(isSystemFolder)
}

/** Gmail's own folders that have a cursor and no row, as in a new account until its first list. */
function statesWithoutFolder(db: Connection, accountId: number): string[] {
  return prepared<{ path: string }>(db, STATES_WITHOUT_FOLDER)
    .all(accountId)
    .map(({ path }) => path)
    .filter(isSystemFolder)
}

function storedAllMailPath(db: Connection, accountId: number): string | null {
  const only = (found: string[]) => (found.length === 1 ? found[0] : undefined)
  const withoutRow = statesWithoutFolder(db, accountId)
  return (
    only(archiveRowsOf(db, accountId)) ??
    only(withoutRow) ??
    only(withoutRow.filter(looksLikeAllMail)) ??
    null
  )
}

/** Never asks the server. */
export function knownAllMailPath(db: Connection, accountId: number): string | null {
  return cachedAllMailPath(accountId) ?? storedAllMailPath(db, accountId)
}

export function isAllMail(accountId: number, path: string): boolean {
  return isGmailAccount(accountId) && path === knownAllMailPath(db, accountId)
}

/** `listMailboxes` is left out, returns nothing or fails where the server is out of reach. */
export async function resolveAllMailPath(
  accountId: number,
  {
    db,
    listMailboxes,
  }: { db: Connection; listMailboxes?: () => Promise<readonly ListedFolder[] | null | undefined> },
): Promise<string | null> {
  const list = paths.has(accountId) ? null : await listMailboxes?.().catch(() => null)
  if (!list) return knownAllMailPath(db, accountId)
  rememberAllMailPathFromList(accountId, list)
  return cachedAllMailPath(accountId)
}

/**
 * A COPY out of All Mail adds a label. A MOVE would also expunge the message there, which Gmail may
 * answer by trashing it; only a move to Trash or Spam means that.
 */
export function movesOutOfAllMailByCopy(
  db: Connection,
  accountId: number,
  sourcePath: string,
  targetPath: string,
  isGmail: boolean,
): boolean {
  if (!isGmail || sourcePath === targetPath) return false
  const roleOf = db
    .prepare<[number, string], string | null>(
      'SELECT special_use FROM mailboxes WHERE mail_account_id = ? AND path = ?',
    )
    .pluck()
  // Before the first list nobody has named All Mail, but it alone has no row.
  const isFromAllMail =
    sourcePath === knownAllMailPath(db, accountId) || roleOf.get(accountId, sourcePath) === undefined
  return (
    isFromAllMail &&
    !['trash', 'junk'].includes(normalizeImapflowValue(roleOf.get(accountId, targetPath)?.trim() ?? ''))
  )
}
