import type { Connection } from '#main/database/connection.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { moveMailsOfFolder } from './renamedFolders.ts'

/**
 * Gmail's All Mail has a name in the account's language and no folder row here. Its path comes from
 * the server's folder list, or offline from the cursor that its monitor left; it is never guessed.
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
function pickAllMailPath(list: readonly ListedFolder[]): string | null {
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
  const left = statesWithoutFolder(db, accountId).filter(old => !list.some(folder => folder.path === old))
  if (!path || left.length === 0) return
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

/** Gmail's own folders that the sync keeps no row of. */
function statesWithoutFolder(db: Connection, accountId: number): string[] {
  return prepared<{ path: string }>(db, STATES_WITHOUT_FOLDER)
    .all(accountId)
    .map(({ path }) => path)
    .filter(isSystemFolder)
}

function storedAllMailPath(db: Connection, accountId: number): string | null {
  const pathsOf = (sql: string) => db.prepare<[number], string>(sql).pluck().all(accountId)
  const only = (found: string[]) => (found.length === 1 ? found[0] : undefined)
  const withRole = pathsOf(`
    SELECT path FROM mailboxes WHERE mail_account_id = ? AND special_use = 'all'`)
  const withoutRow = statesWithoutFolder(db, accountId)
  return only(withRole) ?? only(withoutRow) ?? only(withoutRow.filter(looksLikeAllMail)) ?? null
}

/** Never asks the server. */
export function knownAllMailPath(db: Connection, accountId: number): string | null {
  return cachedAllMailPath(accountId) ?? storedAllMailPath(db, accountId)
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
  const isAllMail =
    sourcePath === knownAllMailPath(db, accountId) || roleOf.get(accountId, sourcePath) === undefined
  return (
    isAllMail &&
    !['trash', 'junk'].includes(normalizeImapflowValue(roleOf.get(accountId, targetPath)?.trim() ?? ''))
  )
}
