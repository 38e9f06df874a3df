/**
 * What `mails.mail_body` holds in place of a body, and the body state that
 * every reader derives from the column.
 */

/** Only the metadata is stored yet. */
export const METADATA_BODY_PLACEHOLDER = '__ZV_METADATA__'
/** The message is too large to be fetched by the synchronisation. */
export const TOO_LARGE_PLACEHOLDER = '__ZV_TOO_LARGE__'
export const PARSE_FAILED_PLACEHOLDER = '__ZV_PARSE_FAILED__'
const PLACEHOLDERS = [METADATA_BODY_PLACEHOLDER, TOO_LARGE_PLACEHOLDER, PARSE_FAILED_PLACEHOLDER] as const
export const BODY_PLACEHOLDERS_SQL = [...PLACEHOLDERS]
  .sort()
  .map(marker => `'${marker}'`)
  .join(', ')

/** The text is unavailable for good. No marker: readers get the blank as the body. */
export const UNAVAILABLE_MAIL_BODY = ' '

/** The sync leaves the text of a larger message to the background hydration, or until it is opened. */
export const MAX_EMAIL_SIZE_INITIAL_SYNC = 10 * 1024 * 1024
/** The source size above which a message counts as too large. */
export const TOO_LARGE_BODY_BYTES = 50 * 1024 * 1024

const BODY_STATES = ['present', 'pending', 'too-large', 'parse-failed', 'unavailable'] as const
export type BodyState = (typeof BODY_STATES)[number]

/** What `String.prototype.trim` takes away, for the same decision in SQL. */
const TRIMMED_CODE_POINTS = [
  9, 10, 11, 12, 13, 32, 160, 5760, 8192, 8193, 8194, 8195, 8196, 8197, 8198, 8199, 8200, 8201, 8202, 8232,
  8233, 8239, 8287, 12288, 65279,
]
const SHORT_BODY_BYTES = 64

export function bodyStateOf(body: unknown): BodyState {
  if (typeof body !== 'string') return 'pending'
  if (body === TOO_LARGE_PLACEHOLDER) return 'too-large'
  if (body === PARSE_FAILED_PLACEHOLDER) return 'parse-failed'
  if (body === UNAVAILABLE_MAIL_BODY) return 'unavailable'
  return body === METADATA_BODY_PLACEHOLDER || body.trim() === '' ? 'pending' : 'present'
}

/**
 * `bodyStateOf` as an SQL expression over a column. It looks at type and size
 * first, so it never reads a large body; one of nothing but white space above
 * 64 bytes is therefore "present" here.
 */
export function bodyStateSql(column: string): string {
  return `CASE
    WHEN typeof(${column}) <> 'text' THEN 'pending'
    WHEN octet_length(${column}) > ${SHORT_BODY_BYTES} THEN 'present'
    WHEN ${column} = '${TOO_LARGE_PLACEHOLDER}' THEN 'too-large'
    WHEN ${column} = '${PARSE_FAILED_PLACEHOLDER}' THEN 'parse-failed'
    WHEN ${column} = '${UNAVAILABLE_MAIL_BODY}' THEN 'unavailable'
    WHEN ${column} = '${METADATA_BODY_PLACEHOLDER}'
      OR TRIM(${column}, char(${TRIMMED_CODE_POINTS.join(', ')})) = '' THEN 'pending'
    ELSE 'present'
  END`
}

/** Select-list item for list queries, which name the mails table `m` and read no bodies. */
export const LIST_BODY_STATE_SQL = `${bodyStateSql('m.mail_body')} AS list_body_state`

export function isPlaceholderBody(body: unknown): boolean {
  return (PLACEHOLDERS as readonly unknown[]).includes(body)
}

export function isBodyState(value: unknown): value is BodyState {
  return (BODY_STATES as readonly unknown[]).includes(value)
}

/**
 * The state of a `Mail` record. Its body wins over its `bodyState`, since a
 * refresh copies only body and preview into an existing record.
 */
export function mailBodyStateOf(
  mail: { mail_body?: unknown; bodyState?: BodyState | null } | null | undefined,
): BodyState {
  const state = bodyStateOf(mail?.mail_body)
  return state === 'pending' ? (mail?.bodyState ?? 'pending') : state
}

export function bodyNeedsFetch(state: BodyState): boolean {
  return state !== 'present'
}

/** The body for whoever shows, quotes, exports or sends it: never a marker. */
export function contentBodyOf(body: unknown): string {
  return typeof body !== 'string' || isPlaceholderBody(body) ? '' : body
}
