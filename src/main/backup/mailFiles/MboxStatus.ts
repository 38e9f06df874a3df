/*
 * Reads a message's flags, deletion mark and tag keywords from its header fields, and writes them
 * back in the same form. Both directions find the fields by byte offsets and share the tables of
 * bits and letters. Reading takes the state from the first kind of field that yields one, then
 * adds what the keyword fields name. Writing cuts out the old state fields before it puts new ones
 * in front, so a message never carries two states of these kinds.
 */
import { decodeEncodedWords } from '#main/foundation/encodedWords.ts'
import { MAIL_FLAG_BIT_KEYWORDS } from '#main/foundation/flags/flagColors.ts'
import { lineEndingOf } from './MboxFormat.ts'

/** An mbox file tells the state of a message only by header fields that mail programs add to it. */

const SEEN = '\\Seen'
const FLAGGED = '\\Flagged'
/** Keywords that are flags, not tags. */
const KEYWORDS = ['$Forwarded', ...MAIL_FLAG_BIT_KEYWORDS]
/**
 * What withoutStateHeaders cuts out. X-Gmail-Labels is read for the state but stays in the
 * message; the X-Mozilla-Status written in front takes precedence over it.
 */
const STATE_HEADERS = [
  'x-mozilla-status',
  'x-mozilla-status2',
  'x-mozilla-keys',
  'status',
  'x-status',
  'x-keywords',
]
/** Mail programs write their fields in front; a header of megabytes would hold every window. */
const MAX_HEADER_BYTES = 512 * 1024
const MOZILLA_BITS = { [SEEN]: 0x1, '\\Answered': 0x2, [FLAGGED]: 0x4, $Forwarded: 0x1000 }
const MOZILLA_DELETED = 0x8
const MOZILLA_KEYS_WIDTH = 80
/** Some programs put commas between the tokens of X-Keywords. Tag names are read from this form, too. */
const ESCAPED_COMMA = '=2c'
/**
 * \Seen is not here because it is the R of the Status field.
 */
const STATUS_LETTERS = { '\\Answered': 'A', [FLAGGED]: 'F', '\\Draft': 'T' }

/** Google's exports name the state in the account's language. */
const GMAIL_UNREAD_LABELS =
  'unread,ungelesen,non lus,non lu,no leídos,no leidos,da leggere,ongelezen,não lidas,não lidos,olästa,ulæste,uleste,nieprzeczytane,nepřečtené,olvasatlan,necitite,okunmamış,непрочитані,непрочетени,lukemattomat'.split(
    ',',
  )
const GMAIL_OPENED_LABELS = ['opened', 'geöffnet']
const GMAIL_STARRED_LABELS =
  'starred,markiert,suivis,messages suivis,destacados,speciali,met ster,com estrela,stjärnmärkta,stjernemarkerede,stjernemerket,oznaczone gwiazdką,s hvězdičkou,csillagozott,cu stea,yıldızlı,із зірочкою,със звезда,tähdelliset,tähdellä merkityt'.split(
    ',',
  )

export interface MboxStatus {
  /** In wire form. */
  flags: string[]
  deleted: boolean
  /** Only for a state from X-Gmail-Labels: whether its labels said if the message was read. */
  takeoutStateKnown?: boolean
  keywords?: string[]
}

/**
 * Byte offsets into the message. The end lies behind the line break of the last folded line, so
 * cutting from start to end removes the whole field.
 */
interface HeaderField {
  name: string
  start: number
  valueStart: number
  end: number
}

const flagKey = (flag: string) => flag.trim().replace(/^\\/, '').toLowerCase()
const flagKeyword = (token: string) => KEYWORDS.find(keyword => keyword.toLowerCase() === token.toLowerCase())
const sameIn = (list: readonly string[], token: string) =>
  list.find(other => other.toLowerCase() === token.toLowerCase())

/**
 * Stops at the first line without a colon, which the blank line before the body is. A line that
 * starts with a space or tab extends the field before it.
 */
function headerFields(whole: Buffer): HeaderField[] {
  const message = whole.subarray(0, MAX_HEADER_BYTES)
  const fields: HeaderField[] = []
  for (let start = 0, end = 0; start < message.length; start = end) {
    // Without a further line feed indexOf gives -1, the sum is 0, and the line ends with the
    // buffer.
    end = message.indexOf('\n', start) + 1 || message.length
    const open = fields.at(-1)
    if (open && (message[start] === 0x20 || message[start] === 0x09)) {
      open.end = end
      continue
    }
    const colon = message.subarray(start, end).indexOf(':')
    if (colon < 0) break
    fields.push({
      name: message
        .toString('latin1', start, start + colon)
        .trim()
        .toLowerCase(),
      start,
      valueStart: start + colon + 1,
      end,
    })
  }
  return fields
}

/** Nothing for a message without state fields. */
export function readMboxStatus(message: Buffer): MboxStatus | undefined {
  const fields = headerFields(message)
  const valuesOf = (name: string, encoding: BufferEncoding = 'latin1') =>
    fields
      .filter(field => field.name === name)
      .map(({ valueStart, end }) =>
        message
          .toString(encoding, valueStart, end)
          .replace(/\r?\n[ \t]+/g, ' ')
          .trim(),
      )

  // The order is the precedence. Each reader returns undefined when its field is missing, and the
  // first also when the value is malformed, so that the next one gets its turn.
  const state =
    mozillaState(valuesOf('x-mozilla-status')[0]) ??
    letterState(valuesOf('status')[0], valuesOf('x-status')[0]) ??
    takeoutState(valuesOf('x-gmail-labels', 'utf8')[0])
  const named: string[] = valuesOf('x-keywords')[0]?.match(/[^\s,]+/g) ?? []
  const mozillaKeys = valuesOf('x-mozilla-keys')
  // These are in lower case; the other field knows their spelling.
  const spellings = [...named, ...named.map(token => token.replaceAll(ESCAPED_COMMA, ','))]
  // Example: the key "a,b" finds "A,B", which was stored in X-Keywords as "A=2cB". A key without a
  // counterpart stays in lower case.
  const keys =
    mozillaKeys
      .join(' ')
      .match(/\S+/g)
      ?.map(key => sameIn(spellings, key) ?? key) ?? []
  if (!state && named.length + keys.length === 0) return undefined

  // A message with keywords but no state counts as read.
  const { flags, ...rest } = state ?? { flags: [SEEN], deleted: false }
  // Flags and system names with a backslash are no tags. Of spellings that differ only in case the
  // first one wins; exact repeats pass here and fall to the Set below.
  const keywords = (mozillaKeys.length > 0 ? keys : named).filter(
    (token, _, all) => !flagKeyword(token) && !token.startsWith('\\') && sameIn(all, token) === token,
  )
  return {
    ...rest,
    flags: [...new Set([...flags, ...[...named, ...keys].flatMap(token => flagKeyword(token) ?? [])])],
    ...(keywords.length > 0 && { keywords: [...new Set(keywords)] }),
  }
}

/**
 * One to four hex digits, or no state at all. "0005" gives \Seen and \Flagged; "0009" gives \Seen
 * and sets deleted, which is not among the flags.
 */
function mozillaState(value = ''): MboxStatus | undefined {
  if (!/^[0-9a-f]{1,4}$/i.test(value)) return undefined
  const bits = Number.parseInt(value, 16)
  return {
    flags: Object.entries(MOZILLA_BITS).flatMap(([flag, bit]) => (bits & bit ? [flag] : [])),
    deleted: (bits & MOZILLA_DELETED) !== 0,
  }
}

/**
 * Either field is enough. "RO" means read and "O" unread; with X-Status alone the message is
 * unread, too.
 */
function letterState(status: string | undefined, letters: string | undefined): MboxStatus | undefined {
  if (status === undefined && letters === undefined) return undefined
  const marked = Object.entries(STATUS_LETTERS).flatMap(([flag, letter]) =>
    letters?.includes(letter) ? [flag] : [],
  )
  return { flags: /r/i.test(status ?? '') ? [SEEN, ...marked] : marked, deleted: false }
}

function takeoutState(value: string | undefined): MboxStatus | undefined {
  if (value === undefined) return undefined
  // A comma inside quotes does not split a label. Normalizing lets accented letters match the
  // lists however they were composed.
  const labels = (decodeEncodedWords(value).match(/(?:"[^"]*"|[^,"])+/g) ?? []).map(label =>
    label.replaceAll('"', '').trim().normalize().toLowerCase(),
  )
  const has = (names: string[]) => labels.some(label => names.includes(label))
  // Without an unread label the message counts as read, even if nothing was said about it;
  // takeoutStateKnown tells the two cases apart.
  return {
    flags: [...(has(GMAIL_UNREAD_LABELS) ? [] : [SEEN]), ...(has(GMAIL_STARRED_LABELS) ? [FLAGGED] : [])],
    deleted: false,
    takeoutStateKnown: has(GMAIL_UNREAD_LABELS) || has(GMAIL_OPENED_LABELS),
  }
}

/** The message with the app's state in front and without its old state fields. Flags may be in stored or wire form. */
export function withMboxStatus(
  message: Buffer,
  flags: Iterable<string>,
  tagKeywords: readonly string[],
): Buffer {
  // Both sides go through flagKey, so the stored "seen" and the wire form "\Seen" are the same
  // flag.
  const given = new Set(Array.from(flags, flagKey))
  const has = (flag: string) => given.has(flagKey(flag))
  // The fields separate their tokens by spaces, so a tag with a space or a character outside
  // printable ASCII is left out. Of tags that differ only in case the first stays.
  const tags = tagKeywords
    .map(keyword => keyword.trim())
    .filter(keyword => /^[!-~]+$/.test(keyword) && !keyword.startsWith('\\') && !flagKeyword(keyword))
    .filter((keyword, at, all) => all.indexOf(sameIn(all, keyword)!) === at)
  // Read and flagged make 1 + 4 = 5, written as "0005".
  const bits = Object.entries(MOZILLA_BITS).reduce((sum, [flag, bit]) => sum + (has(flag) ? bit : 0), 0)
  const letters = Object.entries(STATUS_LETTERS)
    .map(([flag, letter]) => (has(flag) ? letter : ''))
    .join('')
  const keywords = [...KEYWORDS.filter(has), ...tags.map(tag => tag.replaceAll(',', ESCAPED_COMMA))].join(' ')
  const lines = [
    `X-Mozilla-Status: ${bits.toString(16).padStart(4, '0')}`,
    `X-Mozilla-Keys: ${tags.join(' ').toLowerCase().padEnd(MOZILLA_KEYS_WIDTH)}`,
    `Status: ${has(SEEN) ? 'RO' : 'O'}`,
    letters && `X-Status: ${letters}`,
    keywords && `X-Keywords: ${keywords}`,
  ].filter(Boolean)

  // The new lines take the message's own line ending, so that the header does not mix two kinds.
  const ending = lineEndingOf(message)
  return Buffer.concat([Buffer.from(lines.join(ending) + ending, 'latin1'), withoutStateHeaders(message)])
}

/** The message as it was before a mail program noted its state in it. */
export function withoutStateHeaders(message: Buffer): Buffer {
  const parts: Buffer[] = []
  // End of the last field cut out. It is still 0 when there was none, and then the message itself
  // is returned instead of a copy.
  let kept = 0
  for (const { start, end } of headerFields(message).filter(({ name }) => STATE_HEADERS.includes(name))) {
    parts.push(message.subarray(kept, start))
    kept = end
  }
  return kept === 0 ? message : Buffer.concat([...parts, message.subarray(kept)])
}
