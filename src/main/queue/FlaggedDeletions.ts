import type { Connection } from '#main/database/connection.ts'

// The uids of mails that the user deleted and that the server only flagged \Deleted, by folder generation.

/** Account removal calls it in its own transaction. Throws on a database error. */
export function clearFlaggedDeletionsForAccount(db: Connection, accountId: number): void {
  db.prepare('DELETE FROM imap_flagged_deletions WHERE mail_account_id = ?').run(accountId)
}

/** Lets a sync skip every lookup by folder in the common case of no record at all. */
export function accountHasFlaggedDeletions(db: Connection, accountId: number): boolean {
  try {
    const record = db.prepare('SELECT 1 FROM imap_flagged_deletions WHERE mail_account_id = ? LIMIT 1')
    return record.get(accountId) !== undefined
  } catch {
    return false
  }
}

/** The records of a folder over all its generations. */
export function countFlaggedDeletionsInMailbox(
  db: Connection,
  accountId: number,
  mailboxPath: string,
): number {
  try {
    const row = db
      .prepare(`
        SELECT count(*) AS count FROM imap_flagged_deletions WHERE mail_account_id = ? AND mailbox_path = ?
      `)
      .get(accountId, mailboxPath)
    return (row as { count: number }).count
  } catch {
    return 0
  }
}

/** The usable uids of a list, each once. */
export function normalizeUids(uids: readonly unknown[] | null | undefined): number[] {
  const numbers = (uids ?? []).map(Number)
  return [...new Set(numbers.filter(uid => Number.isInteger(uid) && uid > 0))]
}

/** A UIDVALIDITY that records can be kept under, else 0. */
export function validityOf(uidValidity: unknown): number {
  const number = Number(uidValidity)
  return Number.isFinite(number) && number > 0 ? number : 0
}
