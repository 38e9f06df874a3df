import { createHash } from 'node:crypto'
import { MAIL_FLAG_BIT_KEYWORDS } from '#main/foundation/flags/flagColors.ts'

// IMAP keywords are ASCII atoms and tag names are any text. New tags are stored under the keyword that current
// Thunderbird versions read back as the name; tags from before keep the "$Name" their mails already carry.

const MAX_KEYWORD_LENGTH = 50
const HASHED_KEY_PREFIX = '&x-moz-'
const HINT_LENGTH = 6

/** The colours of Thunderbird's built-in tags 1 to 5. */
export const THUNDERBIRD_DEFAULT_TAG_COLORS = ['ff0000', 'ff9900', '009900', '3333ff', '993399']

/** Evolution's names for the same five. */
const EVOLUTION_LABELS = ['important', 'work', 'personal', 'todo', 'later']

const MUTF7_SEGMENT = /&([A-Za-z0-9+,]*)-/g

const NAMES_WITHOUT_DOLLAR = `seen answered flagged deleted draft recent junk nonjunk notjunk junkrecorded forwarded
  redirected encrypted system_hamon`
const NAMES_WITH_DOLLAR = `answered attachment autosent canunsubscribe deleted draft encrypted error flagged followed
  forwarded hasattachment hasmemo hasnoattachment ignored important imported invitation istrusted junk maildraft
  mailflag0 mailflag1 mailflag2 mailflag3 mailflag4 mailflag5 mailflag6 mailflag7 mailflagbit3 mailflagbit4
  mailflagbit5 mailflagbit6 mailflagbit7 mailflagged mailforwarded mailjunk mailnotjunk mailphishing mailread
  mailredirected mailreplied mailunflagged mdnsent memo muted nonjunk notify notjunk notphishing notspam phishing
  queued recent redirected replied seen sent signed snoozed spam submitpending submitted todo unsubscribed watched`

/** Keywords with a meaning of their own, in lower case: never tags. */
const SYSTEM_KEYWORDS = new Set([
  ...NAMES_WITHOUT_DOLLAR.split(/\s+/),
  ...NAMES_WITH_DOLLAR.split(/\s+/).map(name => `$${name}`),
  ...MAIL_FLAG_BIT_KEYWORDS.map(keyword => keyword.toLowerCase()),
])

const ANNOTATION_PREFIX = /^\$?x-me-annot-/i

/** The form in which tag names are encoded and compared. */
export function canonicalTagName(name: string | null | undefined): string {
  return (name ?? '').normalize('NFC').trim()
}

export function isImapAtom(text: string): boolean {
  return /^[!-~]+$/.test(text) && !/[(){%*"\\\]]/.test(text)
}

function isSystemKeyword(keyword: string): boolean {
  return !isImapAtom(keyword) || SYSTEM_KEYWORDS.has(keyword.toLowerCase()) || ANNOTATION_PREFIX.test(keyword)
}

/** A candidate may become a tag; a system keyword never does. */
export function classifyServerKeyword(keyword: string | null | undefined): 'system' | 'candidate' {
  return isSystemKeyword((keyword ?? '').trim()) ? 'system' : 'candidate'
}

/** "$" and the name, as earlier versions wrote every tag; null for a name that never reached a server that way. */
export function legacyTagKeyword(name: string | null | undefined): string | null {
  const keyword = `$${(name ?? '').trim()}`
  return keyword.length > 1 && isImapAtom(keyword) ? keyword : null
}

// A leading "$" would pass for a registered keyword, and other programs take every keyword with "junk" in it for
// a spam verdict; so both are escaped too.
function readableKey(name: string): string {
  const escaped = (text: string) => `=${Buffer.from(text, 'latin1').toString('hex')}`
  const key = Buffer.from(name, 'utf8')
    .toString('latin1')
    .replace(/[^!-~]|[=()[\]{}%*"\\<>;&]/g, escaped)
  return (key || 'tag').replace(/^\$/, escaped).replace(/j(?=unk)/gi, escaped)
}

function hashedKey(name: string): string {
  return `${HASHED_KEY_PREFIX}${createHash('sha256').update(name, 'utf8').digest('hex').slice(0, 32)}`
}

/** What a file says beside a hashed keyword, since only servers limit the length. Null when the tag was renamed since. */
export function spelledOutKeyword(hashed: string, name: string | null): string | null {
  const canonical = canonicalTagName(name)
  const readable = readableKey(canonical)
  return readable.length > MAX_KEYWORD_LENGTH && hashed === hashedKey(canonical) ? readable : null
}

/** The name in such a one, with the hashed keyword as its key. */
export function readSpelledOutKeyword(keyword: string): { key: string; name: string } | null {
  const decoded = decodeTagKeyword(keyword)
  return keyword.length > MAX_KEYWORD_LENGTH && decoded.kind === 'name'
    ? { key: hashedKey(decoded.name), name: decoded.name }
    : null
}

/** The keyword a new tag is stored under: the first free one of the readable and then of the hashed form. */
export function encodeTagKeyword(name: string, isTaken: (keyword: string) => boolean = () => false): string {
  const canonical = canonicalTagName(name)
  const readable = readableKey(canonical)
  for (let n = 0, key = readable; key.length <= MAX_KEYWORD_LENGTH; key = `${readable}_${++n}`) {
    if (ANNOTATION_PREFIX.test(key)) break // no suffix makes a tag of these
    if (!isSystemKeyword(key) && !isTaken(key)) return key
  }
  const hashed = hashedKey(canonical)
  let key = hashed
  for (let n = 1; isTaken(key); n++) key = `${hashed}_${n}`
  return key
}

/**
 * The keywords of a tag from before the encoding: `primary` is written, `aliases` still stand for the tag where a
 * server has them. `isTaken` tells whether a keyword, in any case, belongs to something else.
 */
export function keywordsForExistingTag(
  name: string,
  isTaken: (keyword: string) => boolean,
): { primary: string; aliases: string[] } {
  const legacy = legacyTagKeyword(name)
  const usable = legacy !== null && !isTaken(legacy)
  if (usable && legacy.length <= MAX_KEYWORD_LENGTH && !isSystemKeyword(legacy)) {
    return { primary: legacy, aliases: [] }
  }
  const primary = encodeTagKeyword(name, isTaken)
  const isAlias = usable && legacy.toLowerCase() !== primary.toLowerCase()
  return { primary, aliases: isAlias ? [legacy] : [] }
}

type DecodedKeyword =
  | { kind: 'thunderbird-default'; index: number; color: string }
  /** It carries no readable name; the hint tells two such keywords apart. */
  | { kind: 'opaque'; hint: string }
  | { kind: 'name'; name: string }

/** What a keyword stands for, whichever mail program wrote it. */
export function decodeTagKeyword(serverKeyword: string | null | undefined): DecodedKeyword {
  const keyword = (serverKeyword ?? '').trim()
  const lower = keyword.toLowerCase()
  const index = thunderbirdDefaultIndex(keyword)
  if (index > 0) {
    return { kind: 'thunderbird-default', index, color: THUNDERBIRD_DEFAULT_TAG_COLORS[index - 1]! }
  }
  if (lower.startsWith(HASHED_KEY_PREFIX)) {
    const hint = lower.slice(HASHED_KEY_PREFIX.length).slice(0, HINT_LENGTH)
    return { kind: 'opaque', hint: hint || shortHash(keyword) }
  }
  const name = cleanName(decodeName(keyword))
  return name ? { kind: 'name', name } : { kind: 'opaque', hint: shortHash(keyword) }
}

/** 1 to 5 for a built-in tag of Thunderbird or Evolution, else 0. */
function thunderbirdDefaultIndex(keyword: string | null | undefined): number {
  const label = /^\$label(.+)$/.exec((keyword ?? '').toLowerCase())?.[1] ?? ''
  return /^[1-5]$/.test(label) ? Number(label) : EVOLUTION_LABELS.indexOf(label) + 1
}

function decodeName(keyword: string): string | null {
  if (keyword.startsWith('$')) return decodeModifiedUtf7(keyword.slice(1)) ?? keyword.slice(1)
  if (/=[0-9a-f]{2}/i.test(keyword)) return decodeReadable(keyword)
  // Thunderbird before version 153 wrote spaces as underscores.
  return decodeModifiedUtf7(keyword)?.replaceAll('_', ' ') ?? null
}

function decodeReadable(key: string): string | null {
  const bytes = key.replace(/=([0-9a-f]{2})/gi, (_escape, hex) => String.fromCharCode(parseInt(hex, 16)))
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(Buffer.from(bytes, 'latin1'))
  } catch {
    return null
  }
}

/** RFC 3501, section 5.1.3. Null for a malformed key. */
function decodeModifiedUtf7(key: string): string | null {
  if (key.replace(MUTF7_SEGMENT, '').includes('&')) return null
  // Old Thunderbird versions lower-cased whole keywords, which destroys the base64.
  const wasLowerCased = !/[A-Z]/.test(key)
  let isMalformed = false
  const text = key.replace(MUTF7_SEGMENT, (_segment, base64: string) => {
    if (base64 === '') return '&'
    const bytes = Buffer.from(base64.replaceAll(',', '/'), 'base64')
    const units = bytes
      .subarray(0, bytes.length - (bytes.length % 2))
      .swap16()
      .toString('utf16le')
    const hasSpareByte = (base64.length * 6) % 16 >= 6
    if (hasSpareByte || !units.isWellFormed() || (wasLowerCased && /[a-z]/.test(base64))) isMalformed = true
    return units
  })
  return isMalformed ? null : text
}

function cleanName(text: string | null): string | null {
  if (text === null || /[\u0000-\u001F\u007F]/.test(text)) return null
  return canonicalTagName(text).replace(/\s+/g, ' ') || null
}

function shortHash(text: string): string {
  return createHash('sha256').update(text, 'utf8').digest('hex').slice(0, HINT_LENGTH)
}
