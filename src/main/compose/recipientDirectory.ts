/** The columns of `contacts` from which a compose window ranks its suggestions; `contact_emails_json` follows them. */
export const RECIPIENT_DIRECTORY_COLUMNS = [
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
