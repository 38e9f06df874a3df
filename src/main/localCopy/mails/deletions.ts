import { leaveSnoozedMailsSql } from './snoozeRows.ts'

/**
 * The only statements that delete mails, folders and accounts. Each takes the SQL that names what goes. Whoever uses
 * one has the user's word for it, or has asked `removals.ts` what must stay.
 */

export function deleteMailsSql(pids: string): string {
  return `DELETE FROM mails WHERE pid IN (${pids})`
}

/**
 * With what hangs off their rows, in this order. History that stays is that of the conversation from now on; the row that
 * a mail gets in another place brings its reaction itself.
 */
export function deleteMailsWithTracesSql(
  pids: string,
  snoozes: 'go' | 'stay',
  history: 'go' | 'stay' = 'go',
): string[] {
  const isOfMails = `mail_pid IN (${pids})`
  return [
    `DELETE FROM attachments WHERE ${isOfMails}`,
    `DELETE FROM thread_messages WHERE ${isOfMails}`,
    `DELETE FROM thread_events WHERE ${isOfMails}${history === 'stay' ? " AND event_type = 'reaction'" : ''}`,
    ...leaveSnoozedMailsSql(pids, snoozes),
    deleteMailsSql(pids),
  ]
}

export function deleteFoldersSql(ids: string): string {
  return `DELETE FROM mailboxes WHERE id IN (${ids})`
}

/** Without their account, its smart folders and saved searches would show the mail of all others. */
export function deleteViewsOfAccountSql(id: string): string {
  return `DELETE FROM saved_searches WHERE mail_account_id = ${id}`
}

export function deleteAccountSql(id: string): string {
  return `DELETE FROM mail_accounts WHERE id = ${id}`
}
