/*
 * Finds, for each open snooze without a link, the unfinished move actions of the same account
 * whose payload text contains the mail's pid. SQL narrows the candidates and counts them for each
 * snooze; a sole candidate is then parsed and checked exactly before the link is written. Errors
 * end in the log.
 */
import type { Connection } from '#main/database/connection.ts'
import { changesOf } from '#main/database/schemaProbes.ts'
import { jsonObject } from '#main/schema/jsonObject.ts'
import type { MigrationLog } from '#main/schema/migrationLog.ts'

/**
 * One snooze with its candidates. The join leaves out snoozes without any, so count is at least 1,
 * and actionId, the smallest id, is used only when it is the sole one.
 */
interface Candidates {
  id: number
  pid: number
  count: number
  actionId: number | null
}

/**
 * Links open snoozes from before `queued_move_action_id` to the queued move that takes their mail to the
 * server's "Snoozed" folder. An ambiguous match stays as it is: linked to the wrong move, the mail would
 * leave "Snoozed" without its wake-up. Never throws.
 */
export function linkSnoozesToQueuedMoves(db: Connection, log: MigrationLog = {}): void {
  try {
    // The instr test compares text: pid 12 is also found in a payload that holds 112. Hence
    // movesToSnoozed compares whole numbers afterwards.
    const snoozes = db
      .prepare(`
        SELECT s.id, s.mail_pid AS pid, count(a.id) AS count, min(a.id) AS actionId
        FROM snoozed_mails AS s JOIN pending_actions AS a
          ON a.mail_account_id = s.mail_account_id AND a.action_type = 'move_to_mailbox'
          AND a.status IN ('pending', 'processing', 'failed') AND instr(a.payload, s.mail_pid) > 0
        WHERE s.status = 'pending' AND s.queued_move_action_id IS NULL
        GROUP BY s.id
      `)
      .all() as Candidates[]

    const link = db.prepare(`
      UPDATE snoozed_mails SET move_state = 'queued', queued_move_action_id = @actionId WHERE id = @id
    `)
    const payloadOf = db.prepare('SELECT payload FROM pending_actions WHERE id = ?').pluck()
    let linked = 0
    for (const { id, pid, count, actionId } of snoozes) {
      if (count > 1) {
        log.warn?.(`snooze ${id} (pid ${pid}) has ${count} candidate move actions, left as confirmed`)
      } else if (movesToSnoozed(payloadOf.get(actionId), pid)) {
        linked += changesOf(link.run({ id, actionId }))
      }
    }
    if (linked > 0) log.info?.(`Linked ${linked} snoozed_mails row(s) to a queued move action`)
  } catch (error) {
    log.error?.('snoozed_mails queue linking failed', error)
  }
}

/**
 * A payload that yields no object gives false. Pids match as numbers or numeric strings, and the
 * target path in any letter case, such as "INBOX/Snoozed".
 */
function movesToSnoozed(payload: unknown, pid: number): boolean {
  const { mailPids, target_mailbox_path: target } = jsonObject(payload) ?? {}
  return (
    Array.isArray(mailPids) &&
    mailPids.some(value => Number(value) === pid) &&
    String(target ?? '')
      .toLowerCase()
      .includes('snoozed')
  )
}
