/**
 * The only statements that delete mails, folders and accounts. Each takes the SQL that names what goes. Whoever uses
 * one has the user's word for it, or has asked `removals.ts` what must stay.
 */

export function deleteMailsSql(pids: string): string {
  return `DELETE FROM mails WHERE pid IN (${pids})`
}

/** With what hangs off their rows, in this order. A snooze that stays finds its mail again by its identity. */
export function deleteMailsWithTracesSql(pids: string, snoozes: 'go' | 'stay'): string[] {
  const isOfMails = `mail_pid IN (${pids})`
  return [
    `DELETE FROM attachments WHERE ${isOfMails}`,
    `DELETE FROM thread_messages WHERE ${isOfMails}`,
    `DELETE FROM thread_events WHERE ${isOfMails}`,
    ...(snoozes === 'go'
      ? [`DELETE FROM snoozed_mails WHERE ${isOfMails}`]
      : [
          `DELETE FROM snoozed_mails WHERE identity IS NULL AND ${isOfMails}`,
          `UPDATE snoozed_mails SET mail_pid = NULL WHERE ${isOfMails}`,
        ]),
    deleteMailsSql(pids),
  ]
}

export function deleteFoldersSql(ids: string): string {
  return `DELETE FROM mailboxes WHERE id IN (${ids})`
}

export function deleteAccountSql(id: string): string {
  return `DELETE FROM mail_accounts WHERE id = ${id}`
}
