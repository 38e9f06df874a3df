/** Notes as the list queries read them; `mails` is expected under the alias `m`. */

export const NOTE_JOIN_SQL = `LEFT JOIN mail_note_metadata nmd
  ON nmd.mail_account_id = m.mail_account_id AND nmd.identity = m.mail_identity`

/** Needs `NOTE_JOIN_SQL`. */
export const NOTE_SELECT_SQL = 'nmd.note AS note'

export const HAS_NOTE_SQL = `(m.mail_account_id, m.mail_identity) IN (
  SELECT n.mail_account_id, n.identity FROM mail_note_metadata n WHERE TRIM(n.note) <> '')`
