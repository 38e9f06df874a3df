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

const KEPT_HERE = `
  SELECT m.pid FROM mailboxes mb CROSS JOIN mails m ON m.mailbox_id = mb.id AND m.uid IS NULL
  WHERE mb.mail_account_id = ? AND mb.special_use IS NOT 'trash' AND m.draft_protection = 'device'`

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

/** What goes with the account: also drafts that the user has filed, and that hold up no change of their folder. */
export function draftsLostWith(accountId: number, owed: readonly Debt[]): Set<number> {
  const kept = prepared<{ pid: number }>(db, KEPT_HERE).all(accountId)
  return new Set([...owed.flatMap(debt => debt.pids), ...kept.map(({ pid }) => pid)])
}
