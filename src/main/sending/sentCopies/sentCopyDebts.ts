import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Debt } from '#main/owed/debts.ts'

/** The sent mails whose copy the server still lacks, with the rows that show them meanwhile. */
export function sentCopyDebts(): Debt[] {
  return prepared<{ accountId: number; localPid: number | null }>(
    db,
    `SELECT mail_account_id AS accountId, local_mail_pid AS localPid
     FROM pending_sent_copies WHERE append_done = 0`,
  )
    .all()
    .map(({ accountId, localPid }) => ({
      pids: localPid ? [localPid] : [],
      mailboxIds: [],
      accountIds: [accountId],
    }))
}
