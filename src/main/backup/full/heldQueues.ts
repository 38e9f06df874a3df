import { BEGIN_NEW_FIRST_READINGS } from '#main/arrivals/appearance.ts'
import { IS_ONLY_HERE, RESTORED_AT } from '#main/compose/upload/draftsOnlyHere.ts'
import type { Connection } from '#main/database/connection.ts'
import { writeNote } from '#main/database/notebook.ts'
import { EXPECT_GONE_MAILS } from '#main/sync/reconcile/restoredMails.ts'
import type { HeldWork } from '../channels.ts'

const RESTORED_MARKER = 'backup:restored'

/**
 * The first sync would take a draft that has left the server since, and it may be what the backup was restored for.
 * Without a UID it stays and goes up again, unless the server has it after all, or its mail in Sent. A sync knows its
 * copy by the plain id, which a draft that once had a twin may lack. A received mail that lies in Drafts has no flag of one,
 * and would go up as a new mail in its sender's name.
 */
const RELEASE_DRAFTS = `
  UPDATE mails AS m SET uid = NULL, uid_validity = NULL, message_id = iif(EXISTS (
    SELECT 1 FROM mails AS twin
    WHERE twin.mailbox_id = m.mailbox_id AND twin.mail_identity = m.mail_identity AND twin.pid <> m.pid
  ), m.message_id, ifnull(m.mail_identity, m.message_id))
  WHERE mailbox_id IN (SELECT id FROM mailboxes WHERE special_use = 'drafts') AND flags LIKE '%draft%'
    AND mail_account_id NOT IN (SELECT id FROM mail_accounts WHERE account_type = 'local') AND NOT ${IS_ONLY_HERE}`

/** What an old copy has begun was finished since. */
export const UNFINISHED_WORK = ['begun_changes', 'automation_pending_rules', 'automation_deferred_actions']

/** For a database that lacks some of what its servers have: nothing may be lost or done a second time for that. */
export function expectNewerServer(conn: Connection): void {
  const change = (sql: string, ...values: unknown[]) => conn.prepare(sql).run(...values)
  change('UPDATE pending_sent_copies SET probe_first = 1')
  change(RELEASE_DRAFTS)
  writeNote(RESTORED_AT, String(Date.now()), conn)
  change(EXPECT_GONE_MAILS)
  // Rules and blocks have dealt with the mail, too.
  change(BEGIN_NEW_FIRST_READINGS)
}

/** For one that is older than what its servers have by now. */
export function expectLaterChanges(conn: Connection): void {
  expectNewerServer(conn)
  for (const table of UNFINISHED_WORK) conn.exec(`DELETE FROM ${table}`)
}

/**
 * What waited when the backup was made has most likely gone out since. So it goes out only when
 * the user sends it again, and a copy for the Sent folder first looks whether it is there.
 */
export function holdRestoredQueues(conn: Connection): HeldWork {
  const change = (sql: string, ...values: unknown[]) => conn.prepare(sql).run(...values).changes
  expectLaterChanges(conn)
  return {
    outboxHeld: change(
      `UPDATE outbox SET status = 'failed', attempts = 0, last_error = ? WHERE status IN ('pending', 'sending', 'editing')`,
      RESTORED_MARKER,
    ),
    // Backups of earlier versions hold "append_draft", which asks for nothing that its draft does not owe anyway.
    queueHeld: change(
      `UPDATE pending_actions SET status = 'failed', last_error = ?
       WHERE status IN ('pending', 'processing') AND action_type NOT IN ('snooze_reconciliation', 'append_draft')`,
      RESTORED_MARKER,
    ),
    calendarHeld: change('UPDATE caldav_pending_writes SET held = 1 WHERE held = 0'),
  }
}
