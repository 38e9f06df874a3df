import type { Connection } from '#main/database/connection.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { mailboxPathSql, parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { positiveIds } from '#main/foundation/positiveIds.ts'
import { isFallbackMessageId } from '#main/identity/storedId.ts'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import type { MoveItem } from '#main/localCopy/mails/mailPlaces.ts'

/** One mail of a bulk job, as it lay when the job collected it. */
export interface ScopeMailRef {
  pid: number
  /** 0 for a mail that is not on a server. */
  uid: number
  uid_validity?: number
  message_id: string
  mail_account_id: number
  mailbox_id: string
  mailbox_path: string
  special_use: string | null
  is_of_others?: number
  /** Both only for a grouped list: the mail's row there, and whether it is the mail that the row shows. */
  group_key?: string
  is_rep?: boolean
}

/** What `REF_COLUMNS_SQL` reads, with whatever else a query adds. */
export interface ScopeMailRow {
  pid: number
  uid: number | null
  uid_validity?: number | null
  message_id: string | null
  mail_account_id: number
  mailbox_id: string
  mailbox_path?: string | null
  special_use?: string | null
  is_of_others?: number
  group_key?: string | null
  is_rep?: number | boolean | null
}

export const REF_COLUMNS_SQL = 'm.pid, m.uid, m.uid_validity, m.message_id, m.mail_account_id, m.mailbox_id'

const REFS = `
  SELECT ${REF_COLUMNS_SQL}, ${mailboxPathSql('m.mailbox_id')} AS mailbox_path, mb.special_use
  FROM mails m LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id`

export function toScopeMailRef(row: ScopeMailRow): ScopeMailRef {
  const uid_validity = uidValidityOf(row.uid_validity)
  return {
    pid: row.pid,
    uid: row.uid ?? 0,
    ...(uid_validity > 0 && { uid_validity }),
    message_id: row.message_id ?? '',
    mail_account_id: row.mail_account_id,
    mailbox_id: row.mailbox_id,
    mailbox_path: row.mailbox_path || parseMailboxId(row.mailbox_id)?.path || '',
    special_use: row.special_use ?? null,
    ...(row.is_of_others && { is_of_others: 1 }),
    ...(row.group_key && { group_key: row.group_key, is_rep: Boolean(row.is_rep) }),
  }
}

/** With the UIDVALIDITY that the job saw: the folder may be renumbered before the mail's turn comes. */
export function moveItemOf(ref: ScopeMailRef): MoveItem {
  return {
    mailPid: ref.pid,
    mailUid: ref.uid,
    mailUidValidity: ref.uid_validity,
    message_id: ref.message_id,
    mail_account_id: ref.mail_account_id,
    current_mailbox_path: ref.mailbox_path,
  }
}

/** Whether a move would leave the mail where it lies. The target is the id of a folder, or a role such as "archive". */
export function liesInTarget(
  { mailbox_id, special_use }: Pick<ScopeMailRef, 'mailbox_id' | 'special_use'>,
  target: string,
): boolean {
  const role = folderRoleOf(special_use)
  return target === mailbox_id || target === (role === 'spam' ? 'junk' : role)
}

/** Adds path and role of each mail's folder. */
export async function enrichScopeMailRefs(rows: readonly ScopeMailRow[]): Promise<ScopeMailRef[]> {
  if (rows.length === 0) return []
  const folders = await dbAsync.all<{ id: string; special_use: string | null; is_of_others: number }>(
    'SELECT id, special_use, is_of_others FROM mailboxes',
  )
  const byId = new Map(folders.map(folder => [folder.id, folder]))
  return rows.map(row => toScopeMailRef({ ...row, ...byId.get(row.mailbox_id) }))
}

/** Where these mails are now, the oldest first; one whose row is gone is missing. */
export function readScopeRefsByPids(db: Connection, pids: Iterable<unknown>): Map<number, ScopeMailRef> {
  const rows = db
    .prepare<[string], ScopeMailRow>(
      `${REFS} WHERE m.pid IN (SELECT value FROM json_each(?)) ORDER BY m.date, m.uid`,
    )
    .all(JSON.stringify(positiveIds([...pids])))
  return new Map(rows.map(row => [row.pid, toScopeMailRef(row)]))
}

/** Finds a moved mail under the pid of the copy that its target held already. A made-up id could name another mail. */
export function readScopeRefInMailbox(
  db: Connection,
  messageId: string,
  accountId: number,
  mailboxId: string,
): ScopeMailRef | null {
  if (!messageId || isFallbackMessageId(messageId)) return null
  const row = db
    .prepare<unknown[], ScopeMailRow>(
      `${REFS} WHERE m.message_id = ? AND m.mail_account_id = ? AND m.mailbox_id = ?`,
    )
    .get(messageId, accountId, mailboxId)
  return row ? toScopeMailRef(row) : null
}
