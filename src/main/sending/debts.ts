import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Debt } from '#main/owed/debts.ts'

const debtsFrom = (sql: string): Debt[] =>
  prepared<{ accountId: number; pid: number | null }>(db, sql)
    .all()
    .map(({ accountId, pid }) => ({ pids: pid ? [pid] : [], mailboxIds: [], accountIds: [accountId] }))

/** The mails in the outbox, in whatever state, with the drafts that they were written in. */
export const outboxDebts = () =>
  debtsFrom('SELECT mail_account_id AS accountId, draft_pid AS pid FROM outbox')

/** The sent mails whose copy the server still lacks, with the rows that show them meanwhile. */
export const sentCopyDebts = () =>
  debtsFrom(
    'SELECT mail_account_id AS accountId, local_mail_pid AS pid FROM pending_sent_copies WHERE append_done = 0',
  )
