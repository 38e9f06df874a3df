import { BODY_PLACEHOLDERS_SQL } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { EMBEDDED_CIDS_META, OWN_INLINE_CID_SUFFIX, TOKEN_ESCAPES } from '#main/mime/EmbeddedCidImages.ts'

// Whether an attachment part is a picture shown inside the text or a file of the mail, as SQL, so that the
// triggers of `attachments` decide it for every writer alike.

/**
 * The type of a Content-Disposition in lower case, taken from the raw header, from an IMAP body structure or
 * from a parsed header. Never give it a parser's own guess, which calls parts without the header attachments.
 */
export function normalizeDisposition(value: unknown): string | null {
  const text = value !== null && typeof value === 'object' && 'value' in value ? value.value : value
  if (typeof text !== 'string') return null
  const type = text.split(';', 1)[0]!.trim()
  return type === '' ? null : type.replace(/[A-Z]/g, letter => letter.toLowerCase())
}

// The size of a body times its mail's parts. Beyond them the body is not read, or no reference is searched for, and the
// part is a file: each part reads the body anew, and holds up all that is written meanwhile.
const MAX_READ_BYTES = 256 * 1024 * 1024
const MAX_SEARCHED_BYTES = 32 * 1024 * 1024

/** The reading pane shows no larger picture in the text. */
export const MAX_INLINE_IMAGE_BYTES = 5 * 1024 * 1024
/** The pages cannot draw these, or do not: a drawing can keep the browser busy for long. */
const UNDRAWABLE_TYPES = [
  ...['image/heic', 'image/heif', 'image/tiff', 'image/tif', 'image/jp2', 'image/svg+xml', 'image/svg'],
  ...['image/emf', 'image/x-emf', 'image/wmf', 'image/x-wmf', 'image/x-icon', 'image/vnd.microsoft.icon'],
]

interface RuleOperands {
  mailPid: string
  body: string
  cid: string
  mime: string
  disposition: string
  size: string
}

/**
 * 1 for a picture of the text, 0 for a file; the operands are SQL expressions. What the pane cannot place in the text
 * is a file, or nobody would ever see it.
 */
export function inlineRuleSql({ mailPid, body, cid, mime, disposition, size }: RuleOperands): string {
  const bare = `lower(trim(trim(trim(${cid}), '<>')))`
  const type = `lower(ifnull(${mime}, ''))`
  const isImage = `${type} LIKE 'image/%'`
  const parts = `(SELECT count(*) FROM attachments part WHERE part.mail_pid = ${mailPid})`
  const bytes = `ifnull(octet_length(${body}) * ${parts}, 0)`
  return `CASE
    WHEN ifnull(${bare}, '') = '' OR ${bytes} > ${MAX_READ_BYTES} THEN 0
    WHEN ${holdsTextSql(body)} AND ${isImage} AND ${isNamedInMarkerSql(body, bare)} THEN 1
    WHEN ${size} > ${MAX_INLINE_IMAGE_BYTES} THEN 0
    WHEN ${bare} LIKE '%${OWN_INLINE_CID_SUFFIX}' THEN 1
    WHEN NOT ${isImage} OR ${type} IN (${UNDRAWABLE_TYPES.map(name => `'${name}'`).join()}) THEN 0
    WHEN ${bytes} > ${MAX_SEARCHED_BYTES} THEN 0
    WHEN ${holdsTextSql(body)} THEN ${isPlacedSql(body, bare)}
    ELSE lower(trim(ifnull(${disposition}, ''))) != 'attachment'
  END`
}

function holdsTextSql(body: string): string {
  return `ifnull(${body} NOT IN (${BODY_PLACEHOLDERS_SQL}) AND ${body} GLOB '*[^ ' || char(9, 10, 13) || ']*', 0)`
}

function isNamedInMarkerSql(body: string, bare: string): string {
  const token = TOKEN_ESCAPES.reduce(
    (text, [char, escaped]) => `replace(${text}, char(${char.charCodeAt(0)}), '${escaped}')`,
    bare,
  )
  const rest = `substr(${body}, instr(${body}, '${EMBEDDED_CIDS_META}') + ${EMBEDDED_CIDS_META.length})`
  return `(instr(${body}, '${EMBEDDED_CIDS_META}') > 0
    AND instr(substr(${rest}, 1, instr(${rest}, '"')), ' ' || ${token} || ' ') > 0)`
}

/** What programs escape in every address, and what only some of them do. "@" and "<" are dealt with by themselves. */
const ALWAYS_ESCAPED = '% ">[]{}|\\^`'
const SOMETIMES_ESCAPED = '#$&+,/:;=?'

// Senders write the reference with or without quotes and angle brackets, and with more or less of it escaped. A substring
// search: as a LIKE pattern a Content-ID of many kilobytes would fail, and with it the whole INSERT.
function isPlacedSql(body: string, bare: string): string {
  const plain = (text: string) =>
    [`'"'`, `''''`, `'&quot;'`, `'<'`, `'%3c'`].reduce(
      (rest, mark) => `replace(${rest}, ${mark}, '')`,
      `replace(replace(replace(replace(lower(${text}), '%40', '@'), '&amp;', '&'), ' =', '='), '= ', '=')`,
    )
  const escaped = (characters: string) =>
    [...characters].reduce((text, character) => {
      const code = character.charCodeAt(0)
      return `replace(${text}, char(${code}), '%${code.toString(16)}')`
    }, bare)
  const keys = [bare, escaped(ALWAYS_ESCAPED), escaped(ALWAYS_ESCAPED + SOMETIMES_ESCAPED)]
  // A link to a picture does not place it.
  const isBehind = (place: string) => `instr(text, '${place}cid:' || key) > 0`
  // In a style, the reading pane replaces no address with other characters.
  const isInStyle = `${isBehind('url(')} AND key NOT GLOB '*[^a-z0-9_.@%$+=&~!# -]*'`
  // With a limit, the text is worked out once and not for each search.
  return `EXISTS (SELECT 1 FROM (SELECT ${plain(body)} AS text LIMIT 1),
    (${keys.map(key => `SELECT ${plain(key)} AS key`).join(' UNION ')}) WHERE ${isBehind('src=')} OR ${isBehind('background=')} OR ${isInStyle})`
}

/** The rule for a stored row of `attachments`, over the body of its mail. */
export function inlineRuleForRowSql(alias: string): string {
  const mailPid = `${alias}.mail_pid`
  const operands = {
    mailPid,
    cid: `${alias}.cid`,
    mime: `${alias}.mime_type`,
    disposition: `${alias}.disposition`,
    size: `${alias}.size`,
  }
  return `CASE WHEN ifnull(${alias}.cid, '') = '' THEN 0 ELSE ifnull(
    (SELECT ${inlineRuleSql({ ...operands, body: 'mail.mail_body' })} FROM mails mail WHERE mail.pid = ${mailPid}),
    ${inlineRuleSql({ ...operands, body: 'NULL' })}) END`
}

/** The condition that a row of `attachments` is a file of its mail. An undecided row counts as one without a cid. */
export function fileRowSql(alias: string): string {
  return `ifnull(${alias}.is_inline, ifnull(${alias}.cid, '') != '') = 0`
}

/** The number of a mail's files, which `mails.amount_attachments` holds. */
export function fileCountSql(mailPid: string): string {
  return `(SELECT COUNT(*) FROM attachments file WHERE file.mail_pid = ${mailPid} AND ${fileRowSql('file')})`
}
