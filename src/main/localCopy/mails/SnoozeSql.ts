/** What counts as snoozed, everywhere in the app; `mails` is expected under the alias `m`. */

/** By name: the role of a folder does not survive every sync. What another user has snoozed waits for that one. */
export const SNOOZED_FOLDER_IDS_SQL = `SELECT id FROM mailboxes WHERE LOWER(name) = 'snoozed' AND is_of_others = 0`

/** The copies of its message that the snooze may stand for; one with a snooze of its own is none of them. */
const copiesOfSnoozeSql = (s: string) => `
  SELECT 1 FROM mails copy WHERE (copy.pid = ${s}.mail_pid
    OR (copy.mail_account_id = ${s}.mail_account_id AND copy.mail_identity = ${s}.identity AND NOT EXISTS (
      SELECT 1 FROM snoozed_mails other
      WHERE other.mail_pid = copy.pid AND other.status = 'pending' AND other.id <> ${s}.id)))`

/** Where its mail is, only the server can tell: the move into the Snoozed folder runs, or was cut off. */
export const isUnsettledSnoozeSql = (s: string) => `(${s}.move_state = 'initializing' OR EXISTS (
  SELECT 1 FROM pending_actions q
  WHERE q.id = ${s}.queued_move_action_id AND q.action_type = 'snooze_reconciliation'))`

/**
 * The mail lies outside the Snoozed folder again, whoever took it out, and the snooze is over. One that is nowhere may
 * come back with a sync.
 */
export const hasLeftSnoozedSql = (s: string) => `(NOT ${isUnsettledSnoozeSql(s)}
  AND EXISTS (${copiesOfSnoozeSql(s)})
  AND NOT EXISTS (${copiesOfSnoozeSql(s)} AND copy.mailbox_id IN (${SNOOZED_FOLDER_IDS_SQL})))`

/** Its mail may be shown where it was. */
const isMovingInSql = (s: string) => `${s}.status = 'pending' AND ${isUnsettledSnoozeSql(s)}`

const IN_SNOOZED_FOLDER = `(m.mailbox_id IS NOT NULL AND m.mailbox_id IN (${SNOOZED_FOLDER_IDS_SQL}))`

/** True or false, never NULL: safe to negate and to select. */
export const IS_SNOOZED_DEFINITE_SQL = `(${hasSnoozeSql(isMovingInSql('sn'), 'sn.mail_pid IS NULL')} OR ${IN_SNOOZED_FOLDER})`

/** The same without the guards against NULL, so that each branch can use an index. */
export const IS_SNOOZED_SQL = `(
  m.pid IN (SELECT sn.mail_pid FROM snoozed_mails sn WHERE ${isMovingInSql('sn')})
  OR (m.mail_account_id, m.mail_identity) IN (
    SELECT sn.mail_account_id, sn.identity FROM snoozed_mails sn
    WHERE sn.identity IS NOT NULL AND sn.mail_pid IS NULL AND ${isMovingInSql('sn')})
  OR m.mailbox_id IN (${SNOOZED_FOLDER_IDS_SQL}))`

const HAS_PENDING_SNOOZE_ROW_SQL = hasSnoozeSql(`sn.status = 'pending'`)

/** In a Snoozed folder without a wake-up time on this device: nothing brings it back by itself. */
export const ORPHANED_SNOOZED_MAIL_SQL = `(${IN_SNOOZED_FOLDER} AND NOT ${HAS_PENDING_SNOOZE_ROW_SQL})`

/** An overdue snooze whose move is still queued stays open: its mail still waits, and its hint must show. */
export const SNOOZE_COUNT_SQL = `
  SELECT (SELECT count(*) FROM snoozed_mails s
      WHERE s.status = 'pending' AND (s.wake_at > unixepoch() * 1000 OR s.move_state = 'queued')
        AND NOT ${hasLeftSnoozedSql('s')})
    + (SELECT count(*) FROM mails m WHERE ${ORPHANED_SNOOZED_MAIL_SQL}) AS cnt`

function hasSnoozeSql(condition: string, ifByIdentity = 'TRUE'): string {
  return `(
    m.pid IN (SELECT sn.mail_pid FROM snoozed_mails sn WHERE sn.mail_pid IS NOT NULL AND ${condition})
    OR (m.mail_account_id IS NOT NULL AND m.mail_identity IS NOT NULL AND (m.mail_account_id, m.mail_identity) IN (
      SELECT sn.mail_account_id, sn.identity FROM snoozed_mails sn
      WHERE sn.identity IS NOT NULL AND ${ifByIdentity} AND ${condition})))`
}
