/** Follow-ups as the list queries read them; `mails` is expected under the alias `m`. */

/** A reminder that fired stays open until the user dismisses it or an answer arrives. */
export const FOLLOW_UP_OPEN_SQL = `fu.status IN ('pending', 'reminded')`

/** A scalar subquery, for the mark: it covers the mail's whole conversation. Select it as `follow_up_status`. */
export const FOLLOW_UP_STATUS_SQL = `(
  SELECT fu.status FROM follow_up_reminders fu
  WHERE ((fu.thread_id = m.thread_id AND fu.thread_id <> '') OR fu.mail_pid = m.pid) AND +${FOLLOW_UP_OPEN_SQL}
  ORDER BY fu.created_at DESC LIMIT 1)`

/** For the follow-ups view: only the tracked message. */
export const HAS_FOLLOW_UP_SQL = `(
  m.pid IN (SELECT fu.mail_pid FROM follow_up_reminders fu WHERE fu.mail_pid IS NOT NULL AND ${FOLLOW_UP_OPEN_SQL})
  OR (m.mail_account_id, m.mail_identity) IN (
    SELECT fu.mail_account_id, fu.identity FROM follow_up_reminders fu
    WHERE fu.identity IS NOT NULL AND ${FOLLOW_UP_OPEN_SQL}))`

export const FOLLOW_UP_COUNT_SQL = `SELECT count(*) AS cnt FROM follow_up_reminders fu WHERE ${FOLLOW_UP_OPEN_SQL}`
