import { db } from '#main/database/sqliteDatabase.ts'
import { hasLeftSnoozedSql, ORPHANED_SNOOZED_MAIL_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { ListedSnooze, Snooze } from '../channels.ts'

/**
 * A snoozed mail lies in the server's Snoozed folder, where every device sees it. When and where it goes back is
 * known only to the row of `snoozed_mails` on the device that snoozed it.
 */

export interface SnoozedMail {
  pid: number
  uid: number | null
  uid_validity: number | null
  message_id: string | null
  mail_account_id: number
  thread_id: string | null
  subject: string | null
  mail_from: unknown
  /** Null without a folder row. */
  path: string | null
}

const MAILS = `
  SELECT m.pid, m.uid, m.uid_validity, m.message_id, m.mail_account_id, m.thread_id, m.subject, m.mail_from, mb.path
  FROM mails m LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id`

const LISTED_SNOOZES = `
  SELECT s.*, CASE
      WHEN q.status IN ('pending', 'processing') THEN 'queued'
      WHEN q.status = 'failed' OR s.unsnooze_attempts > 0 THEN 'failed'
    END AS syncState
  FROM snoozed_mails s LEFT JOIN pending_actions q ON q.id = s.queued_move_action_id
  WHERE s.status = 'pending' AND NOT ${hasLeftSnoozedSql('s')}`

export function readSnoozedMail(pid: number | null): SnoozedMail | undefined {
  return db.prepare<[number | null], SnoozedMail>(`${MAILS} WHERE m.pid = ?`).get(pid)
}

/** The copies of its message that lie in a known folder and have no snooze of their own, the newest first. */
export function copiesForSnooze(snooze: Snooze): SnoozedMail[] {
  const { id, mail_account_id: accountId, identity } = snooze
  return db
    .prepare<object, SnoozedMail>(`
      ${MAILS} WHERE m.mail_account_id = @accountId AND m.mail_identity = @identity AND mb.id IS NOT NULL
        AND NOT EXISTS (SELECT 1 FROM snoozed_mails WHERE mail_pid = m.pid AND status = 'pending' AND id <> @id)
      ORDER BY m.pid DESC`)
    .all({ id, accountId, identity })
}

export function listSnoozes(mailPid?: number | null): ListedSnooze[] {
  return db
    .prepare<object, ListedSnooze>(
      `${LISTED_SNOOZES} AND (@pid IS NULL OR s.mail_pid = @pid) ORDER BY s.created_at DESC`,
    )
    .all({ pid: mailPid || null })
}

export function listSnoozesByThread(threadId: string): ListedSnooze[] {
  const ofThread = `${LISTED_SNOOZES} AND s.mail_pid IN (SELECT pid FROM mails WHERE thread_id = ?) ORDER BY s.wake_at`
  return threadId ? db.prepare<[string], ListedSnooze>(ofThread).all(threadId) : []
}

export function listSnoozeOrphansByThread(threadId: string): { pid: number; mail_account_id: number }[] {
  const orphans = db.prepare<[string], { pid: number; mail_account_id: number }>(`
    SELECT m.pid, m.mail_account_id FROM mails m
    WHERE m.thread_id = ? AND ${ORPHANED_SNOOZED_MAIL_SQL} ORDER BY m.pid DESC`)
  return threadId ? orphans.all(threadId) : []
}

export function announceSnoozeChange(): void {
  broadcast('snooze-state-changed')
  broadcast('sidebar-counts-changed')
}
