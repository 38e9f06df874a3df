import { PHONE_FIELDS } from '../shared/contactInput.ts'

// Pieces of statements over `contacts c`.

/** The plus keeps the planner off the index on `is_deleted`, which selects nearly every row. */
export const IS_LIVE_SQL = '(+c.is_deleted IS NULL OR +c.is_deleted = 0)'

/** The user gave the name. */
export const KEEPS_NAME_SQL =
  "(CASE WHEN json_valid(c.preferences_json) THEN c.preferences_json ->> '$.keepsName' END IS 1)"

/** What the user has entered, chosen or blocked: no mail would bring it back. */
export const IS_USERS_OWN_SQL = `(c.is_blocked IS 1 OR coalesce(c.preferences_json, '{}') NOT IN ('', '{}')
  OR concat(${[...PHONE_FIELDS, 'company', 'contact_group', 'profile_image'].map(column => `c.${column}`)}) != ''
  OR EXISTS (SELECT 1 FROM contact_links WHERE contact_id = c.id)
  OR EXISTS (SELECT 1 FROM contact_emails WHERE contact_id = c.id AND NOT is_primary))`

export const PRIMARY_EMAIL_SQL =
  '(SELECT email FROM contact_emails WHERE contact_id = c.id AND is_primary = 1)'

/** What `new Contact(row)` needs. */
export const CONTACT_SELECT_COLUMNS = `c.*, ${PRIMARY_EMAIL_SQL} AS primary_email,
  (SELECT json_group_array(json_object('id', id, 'email', email, 'type', type, 'is_primary', is_primary,
      'sent_count', sent_count, 'last_sent_at', last_sent_at))
    FROM contact_emails WHERE contact_id = c.id) AS contact_emails_json,
  (SELECT json_group_array(json_object('kind', kind, 'value', value) ORDER BY position, id)
    FROM contact_links WHERE contact_id = c.id) AS contact_links_json`

/** Takes a JSON list of ids. */
export const CONTACT_ROWS_BY_IDS_SQL = `
  SELECT ${CONTACT_SELECT_COLUMNS} FROM contacts c WHERE c.id IN (SELECT value FROM json_each(?))`

export const CONTACT_ROW_BY_EMAIL_SQL = `
  SELECT ${CONTACT_SELECT_COLUMNS} FROM contacts c
  WHERE c.id = (SELECT contact_id FROM contact_emails WHERE email = ?)`
