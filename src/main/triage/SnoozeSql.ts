/** What counts as snoozed, everywhere in the app; `mails` is expected under the alias `m`. */

/** An overdue snooze whose move is still queued stays open: its mail still waits, and its hint must show. */
function snoozeOpenSql(alias?: string): string {
  const s = alias ? `${alias}.` : ''
  return `(${s}status = 'pending' AND (${s}wake_at > unixepoch() * 1000 OR ${s}move_state = 'queued'))`
}

/** By name: the role of a folder does not survive every sync. */
const SNOOZED_FOLDER_IDS_SQL = `SELECT id FROM mailboxes WHERE LOWER(name) = 'snoozed'`

const IN_SNOOZED_FOLDER = `(m.mailbox_id IS NOT NULL AND m.mailbox_id IN (${SNOOZED_FOLDER_IDS_SQL}))`

/** True or false, never NULL: safe to negate and to select. */
export const IS_SNOOZED_DEFINITE_SQL = `(${hasSnoozeSql(snoozeOpenSql('sn'))} OR ${IN_SNOOZED_FOLDER})`

/** The same without the guards against NULL, so that each branch can use an index. */
export const IS_SNOOZED_SQL = `(
  m.pid IN (SELECT sn.mail_pid FROM snoozed_mails sn WHERE ${snoozeOpenSql('sn')})
  OR (m.mail_account_id, m.mail_identity) IN (
    SELECT sn.mail_account_id, sn.identity FROM snoozed_mails sn
    WHERE sn.identity IS NOT NULL AND ${snoozeOpenSql('sn')})
  OR m.mailbox_id IN (${SNOOZED_FOLDER_IDS_SQL}))`

const HAS_PENDING_SNOOZE_ROW_SQL = hasSnoozeSql(`sn.status = 'pending'`)

/** In a Snoozed folder without a wake-up time on this device: nothing brings it back by itself. */
export const ORPHANED_SNOOZED_MAIL_SQL = `(${IN_SNOOZED_FOLDER} AND NOT ${HAS_PENDING_SNOOZE_ROW_SQL})`

export const SNOOZE_COUNT_SQL = `
  SELECT (SELECT count(*) FROM snoozed_mails WHERE ${snoozeOpenSql()})
    + (SELECT count(*) FROM mails m WHERE ${ORPHANED_SNOOZED_MAIL_SQL}) AS cnt`

function hasSnoozeSql(condition: string): string {
  return `(
    m.pid IN (SELECT sn.mail_pid FROM snoozed_mails sn WHERE sn.mail_pid IS NOT NULL AND ${condition})
    OR (m.mail_account_id IS NOT NULL AND m.mail_identity IS NOT NULL AND (m.mail_account_id, m.mail_identity) IN (
      SELECT sn.mail_account_id, sn.identity FROM snoozed_mails sn WHERE sn.identity IS NOT NULL AND ${condition})))`
}
