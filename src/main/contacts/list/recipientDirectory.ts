import { dbAsync } from '#main/database/dbWorkerPool.ts'

/** The columns of `contacts` from which a compose window ranks its suggestions; `contact_emails_json` follows them. */
const RECIPIENT_DIRECTORY_COLUMNS = [
  'id',
  'name',
  'company_id',
  'company',
  'contact_group_id',
  'contact_group',
  'font_color_hex',
  'background_color_hex',
  'email_count_from',
  'email_count_to',
  'last_email_date',
  'is_blocked',
] as const

const DIRECTORY = `
  SELECT json_group_array(json_object(
    ${RECIPIENT_DIRECTORY_COLUMNS.map(column => `'${column}', c.${column}`).join(', ')},
    'contact_emails_json', (
      SELECT json_group_array(json_object('id', e.id, 'email', e.email, 'type', e.type, 'is_primary', e.is_primary,
        'sent_count', e.sent_count, 'last_sent_at', e.last_sent_at))
      FROM contact_emails e WHERE e.contact_id = c.id))) AS directory
  FROM contacts c WHERE COALESCE(c.is_deleted, 0) = 0`

/** Every contact, as one JSON text: the main thread only passes it on. */
export async function getRecipientDirectory(): Promise<string> {
  return (await dbAsync.get<{ directory: string }>(DIRECTORY, [], { lane: 'ui' }))!.directory
}
