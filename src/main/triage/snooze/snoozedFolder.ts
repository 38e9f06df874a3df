import { db } from '#main/database/sqliteDatabase.ts'

// By name: the role of a folder does not survive every synchronisation.
const SNOOZED_FOLDERS = `
  SELECT path FROM mailboxes
  WHERE mail_account_id = @accountId AND LOWER(name) = 'snoozed'`

const MAILBOX_PATH = 'SELECT path FROM mailboxes WHERE id = @mailboxId'

/** Two while a local "Snoozed" waits beside the server's for the next synchronisation. */
export function snoozedFolderPaths(accountId: number): string[] {
  try {
    const rows = db.prepare<{ accountId: number }, { path: string }>(SNOOZED_FOLDERS).all({ accountId })
    return rows.map(row => row.path)
  } catch {
    return []
  }
}

/** The folder that the mail lies in; the empty text when it cannot be told. */
export function mailboxPathOf(mail: { mailbox_id: number | null }): string {
  try {
    const mailbox = db.prepare<{ mailboxId: number | null }, { path: string | null }>(MAILBOX_PATH)
    return mailbox.get({ mailboxId: mail.mailbox_id })?.path ?? ''
  } catch {
    return ''
  }
}
