import { db } from '#main/database/sqliteDatabase.ts'

/** Rows written straight into the open test database, for tests of what reads them. */

export function insert(table: string, row: Record<string, unknown>): void {
  const names = Object.keys(row)
  const stored = (value: unknown) => (value && typeof value === 'object' ? JSON.stringify(value) : value)
  db.prepare(`INSERT INTO ${table} (${names}) VALUES (${names.map(() => '?')})`).run(
    Object.values(row).map(stored),
  )
}

/** The account has the address "me<id>@example.org" and the folders "<id>-INBOX", "<id>-Sent" and so on. */
export function storeAccount(id: number): void {
  insert('mail_accounts', { id, name: `Account ${id}`, email_address: `me${id}@example.org` })
  for (const path of ['INBOX', 'Sent', 'Archive', 'Junk', 'Trash'])
    insert('mailboxes', {
      id: `${id}-${path}`,
      path,
      name: path,
      mail_account_id: id,
      special_use: path.toLowerCase(),
    })
}

/** Its identity, for tags, notes and pins, is "<pid>@x". Lists are stored as JSON. */
export function storeMail(pid: number, columns: Record<string, unknown> = {}): void {
  const mailbox_id = String(columns.mailbox_id ?? '1-INBOX')
  const base = {
    pid,
    uid: pid,
    id: `${pid}`,
    message_id: `${pid}@x`,
    date: pid,
    size: 1,
    flags: [],
    mail_body: 'Hello',
  }
  insert('mails', { ...base, mailbox_id, mail_account_id: Number.parseInt(mailbox_id, 10), ...columns })
}
