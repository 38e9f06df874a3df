import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { Debt } from '#main/owed/debts.ts'
import { owedDraftPids } from './DraftUploadDebt.ts'

const HELD_HERE = `
  SELECT m.pid, m.mailbox_id AS mailboxId, m.mail_account_id AS accountId
  FROM mailboxes mb JOIN mails m ON m.mailbox_id = mb.id
  WHERE mb.special_use = 'drafts' AND (m.uid IS NULL OR m.draft_protection = 'device')
  UNION
  SELECT pid, mailbox_id, mail_account_id FROM mails WHERE pid IN (SELECT value FROM json_each(?))`

/** Every draft whose newest text the server lacks, also one that the user keeps on this device. */
export function draftDebts(): Debt[] {
  return prepared<{ pid: number; mailboxId: string; accountId: number }>(db, HELD_HERE)
    .all(JSON.stringify(owedDraftPids()))
    .map(({ pid, mailboxId, accountId }) => ({
      pids: [pid],
      mailboxIds: [mailboxId],
      accountIds: [accountId],
    }))
}
