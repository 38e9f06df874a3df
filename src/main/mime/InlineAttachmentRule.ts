import { BODY_PLACEHOLDERS_SQL } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import {
  DRAWN_TYPES,
  EMBEDDED_CIDS_META,
  OWN_INLINE_CID_SUFFIX,
  TOKEN_ESCAPES,
} from '#main/mime/EmbeddedCidImages.ts'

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

/** The pane places no more pictures of one text. */
const MAX_PLACES = 2_000
/** Of a place: the address behind it is as long as its Content-ID. */
const MAX_PLACE_CHARS = 300

/** The reading pane shows no larger picture in the text. */
export const MAX_INLINE_IMAGE_BYTES = 5 * 1024 * 1024

/**
 * 1 for a picture of the text, 0 for a file. What the pane cannot place in the text is a file, or nobody would ever see
 * it. `body` is a row of what `bodyFactsSql` selects.
 */
function inlineRuleSql(table: string): string {
  const bare = `lower(trim(trim(trim(${table}.cid), '<>')))`
  const type = `lower(ifnull(${table}.mime_type, ''))`
  // Where no name told a phone's "image/*".
  const isDrawn = `${type} IN (${[...DRAWN_TYPES, 'image/*'].map(name => `'${name}'`).join()})`
  return `CASE
    WHEN ifnull(${bare}, '') = '' THEN 0
    WHEN ${isDrawn} AND ${isNamedInMarkerSql(bare)} THEN 1
    WHEN ${table}.size > ${MAX_INLINE_IMAGE_BYTES} THEN 0
    WHEN ${bare} LIKE '%${OWN_INLINE_CID_SUFFIX}' THEN 1
    WHEN NOT ${isDrawn} THEN 0
    WHEN body.holds_text THEN ${isPlacedSql(bare)}
    ELSE lower(trim(ifnull(${table}.disposition, ''))) != 'attachment'
  END`
}

/** What the rule reads of a body: found once, however many parts the mail has. */
function bodyFactsSql(body: string): string {
  const holdsText = `ifnull(${body} NOT IN (${BODY_PLACEHOLDERS_SQL}) AND ${body} GLOB '*[^ ' || char(9, 10, 13) || ']*', 0)`
  const rest = `substr(${body}, instr(${body}, '${EMBEDDED_CIDS_META}') + ${EMBEDDED_CIDS_META.length})`
  return `${holdsText} AS holds_text,
    CASE WHEN instr(${body}, '${EMBEDDED_CIDS_META}') > 0 THEN substr(${rest}, 1, instr(${rest}, '"')) END AS marker,
    CASE WHEN instr(lower(${body}), 'cid:') > 0 THEN ${placesSql(body)} END AS places`
}

function isNamedInMarkerSql(bare: string): string {
  const token = TOKEN_ESCAPES.reduce(
    (text, [char, escaped]) => `replace(${text}, char(${char.charCodeAt(0)}), '${escaped}')`,
    bare,
  )
  return `ifnull(instr(body.marker, ' ' || ${token} || ' '), 0) > 0`
}

/** What programs escape in every address, and what only some of them do. "@" and "<" are dealt with by themselves. */
const ALWAYS_ESCAPED = '% ">[]{}|\\^`'
const SOMETIMES_ESCAPED = '#$&+,/:;=?'

/** What stands before the address of a picture; a link to it does not place it. */
const PLACES = ['src=cid:', 'background=cid:', 'url(cid:'] as const

/** Senders write the address with or without quotes and angle brackets, and with more or less of it escaped. */
function plainSql(text: string): string {
  return [`'"'`, `''''`, `'&quot;'`, `'<'`, `'%3c'`].reduce(
    (rest, mark) => `replace(${rest}, ${mark}, '')`,
    `replace(replace(replace(replace(lower(${text}), '%40', '@'), '&amp;', '&'), ' =', '='), '= ', '=')`,
  )
}

/** The beginnings of all that follows a place, a line each. As a list in JSON the text is cut at all of them in one go. */
function placesSql(body: string): string {
  const pieces = PLACES.reduce(
    (text, place) => `replace(${text}, '${place}', '","${place}')`,
    `json_quote(${plainSql(body)})`,
  )
  return `(SELECT group_concat(place, char(10)) FROM (
    SELECT substr(value, 1, ${MAX_PLACE_CHARS}) AS place FROM json_each('[' || ${pieces} || ']')
    WHERE key > 0 LIMIT ${MAX_PLACES}))`
}

// A substring search: as a LIKE pattern a Content-ID of many kilobytes would fail, and with it the whole INSERT.
function isPlacedSql(bare: string): string {
  const escaped = (characters: string) =>
    [...characters].reduce((text, character) => {
      const code = character.charCodeAt(0)
      return `replace(${text}, char(${code}), '%${code.toString(16)}')`
    }, bare)
  const keys = [bare, escaped(ALWAYS_ESCAPED), escaped(ALWAYS_ESCAPED + SOMETIMES_ESCAPED)]
  const [inTag, behind, inStyle] = PLACES.map(place => `instr(body.places, '${place}' || key) > 0`)
  // In a style, the reading pane replaces no address with other characters.
  return `EXISTS (SELECT 1 FROM (${keys.map(key => `SELECT ${plainSql(key)} AS key`).join(' UNION ')})
    WHERE ${inTag} OR ${behind} OR (${inStyle} AND key NOT GLOB '*[^a-z0-9_.@%$+=&~!# -]*'))`
}

/** Some programs give all pictures one Content-ID. The pane shows the first of them. */
function firstPicturesSql(mailPid: string): string {
  return `(SELECT ',' || group_concat(id) || ',' FROM (
    SELECT min(id) AS id FROM attachments WHERE mail_pid = ${mailPid} AND mime_type LIKE 'image/%' GROUP BY lower(cid)))`
}

/** The rule for a stored row of `attachments`, over the body of its mail. */
export function inlineRuleForRowSql(table: string): string {
  return `CASE WHEN ifnull(${table}.cid, '') = '' THEN 0 ELSE (
    SELECT ${inlineRuleSql(table)} FROM (
      SELECT ${bodyFactsSql('mail_body')} FROM mails WHERE pid = ${table}.mail_pid
      UNION ALL SELECT 0, NULL, NULL LIMIT 1) AS body) END`
}

/** The `is_inline` of a new row that is decided together with the others of its mail: one by one, each reads the body. */
export const DECIDED_LATER = -1

/** Decides the rows of one mail that the condition names. `body` is an SQL expression. */
export function decideRowsSql(
  mailPid: string,
  condition: string,
  body = `(SELECT mail_body FROM mails WHERE pid = ${mailPid})`,
): string {
  return `UPDATE attachments
    SET is_inline = ${inlineRuleSql('attachments')}
      AND (ifnull(mime_type, '') NOT LIKE 'image/%' OR instr(body.first_pictures, ',' || id || ',') > 0)
    FROM (SELECT ${bodyFactsSql('text')}, ${firstPicturesSql(mailPid)} AS first_pictures
      FROM (SELECT ${body} AS text LIMIT 1) LIMIT 1) AS body
    WHERE mail_pid = ${mailPid} AND ${condition}`
}

/** An unchanged count leaves the mail's row alone. */
export function recountFilesSql(mailPid: string): string {
  return `UPDATE mails SET amount_attachments = ${fileCountSql(mailPid)}
    WHERE pid = ${mailPid} AND amount_attachments IS NOT ${fileCountSql(mailPid)}`
}

/** The condition that a row of `attachments` is a file of its mail. An undecided row counts as one without a cid. */
export function fileRowSql(alias: string): string {
  return `ifnull(${alias}.is_inline, ifnull(${alias}.cid, '') != '') = 0`
}

/** The number of a mail's files, which `mails.amount_attachments` holds. */
export function fileCountSql(mailPid: string): string {
  return `(SELECT COUNT(*) FROM attachments file WHERE file.mail_pid = ${mailPid} AND ${fileRowSql('file')})`
}
