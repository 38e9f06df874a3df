import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Debt } from '#main/owed/debts.ts'

/** The mails in the outbox, in whatever state, with the drafts that they were written in. */
export function outboxDebts(): Debt[] {
  return prepared<{ accountId: number; draftPid: number | null }>(
    db,
    'SELECT mail_account_id AS accountId, draft_pid AS draftPid FROM outbox',
  )
    .all()
    .map(({ accountId, draftPid }) => ({
      pids: draftPid ? [draftPid] : [],
      mailboxIds: [],
      accountIds: [accountId],
    }))
}
