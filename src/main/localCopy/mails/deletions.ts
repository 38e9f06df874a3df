import { leaveSnoozedMailsSql } from './snoozeRows.ts'

/**
 * The only statements that delete mails, folders and accounts. Each takes the SQL that names what goes. Whoever uses
 * one has the user's word for it, or has asked `removals.ts` what must stay.
 */

export function deleteMailsSql(pids: string): string {
  return `DELETE FROM mails WHERE pid IN (${pids})`
}

/** With what hangs off their rows, in this order. */
export function deleteMailsWithTracesSql(pids: string, snoozes: 'go' | 'stay'): string[] {
  const isOfMails = `mail_pid IN (${pids})`
  return [
    `DELETE FROM attachments WHERE ${isOfMails}`,
    `DELETE FROM thread_messages WHERE ${isOfMails}`,
    `DELETE FROM thread_events WHERE ${isOfMails}`,
    ...leaveSnoozedMailsSql(pids, snoozes),
    deleteMailsSql(pids),
  ]
}

export function deleteFoldersSql(ids: string): string {
  return `DELETE FROM mailboxes WHERE id IN (${ids})`
}

export function deleteAccountSql(id: string): string {
  return `DELETE FROM mail_accounts WHERE id = ${id}`
}
