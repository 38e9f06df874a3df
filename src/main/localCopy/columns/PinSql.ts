/** Pins as the list queries read them; `mails` is expected under the alias `m`. */

/** Beyond this many pinned copies only the newest float. Read one more to notice the overflow. */
export const PIN_SPLIT_MAX_PINNED = 2000

export const IS_PINNED_SQL = `(m.mail_account_id, m.mail_identity) IN (
  SELECT p.mail_account_id, p.identity FROM mail_pin_metadata p)`

/** A whole statement; append a limit. CROSS JOIN keeps the planner from starting at `mails`. */
export const PINNED_PIDS_SQL = `
  SELECT m.pid, p.pinned_at FROM mail_pin_metadata p
  CROSS JOIN mails m ON m.mail_account_id = p.mail_account_id AND m.mail_identity = p.identity
  ORDER BY p.pinned_at DESC`

export const PINNED_AT_SELECT_SQL = `(
  SELECT p.pinned_at FROM mail_pin_metadata p
  WHERE p.mail_account_id = m.mail_account_id AND p.identity = m.mail_identity
) AS pinned_at`
