import type { Connection } from '#main/database/connection.ts'
import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'

/**
 * Gmail's All Mail has a name in the account's language and no folder row here. Its path comes from
 * the server's folder list, or offline from the cursor that its monitor left; it is never guessed.
 */

interface ListedFolder {
  path: string
  name?: string
  specialUse?: string | null
}

const ALL_MAIL_NAMES = ['all mail', 'alle nachrichten']
const GMAIL_SYSTEM_PREFIXES = ['[Gmail]/', '[Google Mail]/']

const paths = new Map<number, string>()

function looksLikeAllMail(name = ''): boolean {
  return ALL_MAIL_NAMES.some(known => name.toLowerCase().includes(known))
}

export function isAllSpecialUse(specialUse: string | null | undefined): boolean {
  return normalizeImapflowValue(specialUse?.trim()) === 'all'
}

function pickAllMailPath(list: readonly ListedFolder[]): string | null {
  const found =
    list.find(({ specialUse }) => isAllSpecialUse(specialUse)) ??
    list.find(({ name, path }) => looksLikeAllMail(name) || looksLikeAllMail(path))
  return found?.path ?? null
}

/** Only for a complete list: one without All Mail makes the path unknown. */
export function rememberAllMailPathFromList(accountId: number, list: readonly ListedFolder[]): void {
  const path = pickAllMailPath(list)
  if (path) paths.set(accountId, path)
  else paths.delete(accountId)
}

function cachedAllMailPath(accountId: number): string | null {
  return paths.get(accountId) ?? null
}

export function forgetAllMailPath(accountId: number): void {
  paths.delete(accountId)
}

function storedAllMailPath(db: Connection, accountId: number): string | null {
  const pathsOf = (sql: string) => db.prepare<[number], string>(sql).pluck().all(accountId)
  const only = (found: string[]) => (found.length === 1 ? found[0] : undefined)
  const withRole = pathsOf(`
    SELECT path FROM mailboxes WHERE mail_account_id = ? AND special_use = 'all'`)
  const withoutRow = pathsOf(`
    SELECT mailbox_path FROM mailbox_state
    WHERE mail_account_id = ? AND id NOT IN (SELECT id FROM mailboxes)`).filter(path =>
    GMAIL_SYSTEM_PREFIXES.some(prefix => path.startsWith(prefix)),
  )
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
  if (!isGmail || sourcePath === targetPath || sourcePath !== knownAllMailPath(db, accountId)) return false
  const role = db
    .prepare<[number, string], string | null>(
      'SELECT special_use FROM mailboxes WHERE mail_account_id = ? AND path = ?',
    )
    .pluck()
    .get(accountId, targetPath)
  return !['trash', 'junk'].includes(normalizeImapflowValue(role?.trim() ?? ''))
}
