import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { indexHint } from '../indexHint.ts'
import type { BuildInput, BuildMail } from './buildThreads.ts'

const REPORT_INDEXES = {
  is_reaction: 'idx_mails_reaction_parent',
  is_bounce: 'idx_mails_is_bounce',
  is_read_receipt: 'idx_mails_read_receipt_in_reply_to',
}

/** Reads from the covering index: in the rows themselves these columns lie behind the body. */
export function loadThreadBuildMails(accountId: number): Promise<BuildMail[]> {
  const sql = `
    SELECT pid, uid, message_id, in_reply_to, mail_references, date, mailbox_id, subject, mail_from, mail_to, mail_cc
    FROM mails ${indexHint('idx_mails_thread_build_v2')} WHERE mail_account_id = ? ORDER BY date DESC, pid`
  return dbAsync.all<BuildMail>(sql, [accountId])
}

/** Who the user is and which mails are reports. What cannot be read is left out; the build goes on without it. */
export async function loadThreadBuildContext(accountId: number): Promise<Omit<BuildInput, 'mails'>> {
  return {
    mailAccountId: accountId,
    reportPids: await loadReportPids(accountId),
    ownAddresses: guarded(
      '[ThreadBuilder] Could not read the own addresses, the subject fallback counts them as participants:',
      readOwnAddresses,
    ),
    sentMailboxIds: guarded(`[ThreadBuilder] Could not read the Sent folders of account ${accountId}:`, () =>
      readSentMailboxIds(accountId),
    ),
  }
}

async function loadReportPids(accountId: number): Promise<number[]> {
  const failure = `[ThreadBuilder] Could not read the reports of account ${accountId}, the subject rule decides for them:`
  const reads = Object.entries(REPORT_INDEXES).map(([column, index]) => {
    const sql = `SELECT pid FROM mails ${indexHint(index)} WHERE ${column} = 1 AND mail_account_id = ?`
    return guarded(failure, () => dbAsync.all<{ pid: number }>(sql, [accountId]), [])
  })
  return (await Promise.all(reads)).flat().map(row => row.pid)
}

/** Of all accounts: Local Folders may hold anybody's mail. */
function readOwnAddresses(): string[] {
  const sql = `
    SELECT email_address FROM (
      SELECT email_address FROM mail_accounts UNION SELECT email_address FROM mail_account_aliases
    ) WHERE instr(email_address, '@') > 0`
  return db.prepare(sql).pluck().all() as string[]
}

function readSentMailboxIds(accountId: number): string[] {
  const sql = `SELECT id FROM mailboxes WHERE mail_account_id = ? AND lower(replace(special_use, '\\', '')) = 'sent'`
  return db.prepare(sql).pluck().all(accountId) as string[]
}
