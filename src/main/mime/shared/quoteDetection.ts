import { removeDiacritics } from '#main/foundation/foldCase.ts'
import {
  ANSWERS_BELOW_RE,
  APPLE_FORWARD_DIVIDERS,
  CJK_HISTORY_RE,
  DIVIDER_PHRASE_RE,
  FORWARD_END_RE,
  FORWARD_PHRASE_RE,
  FORWARD_SUBJECT_PREFIX_RE,
  HEADER_LABELS_PATTERN,
  LEAD_WORD_AT_START_RE,
  MONTH_NAMES_RE,
  NOTES_FORWARD_RE,
  ORIGINAL_MESSAGE_PHRASE_RE,
  RESPONSE_VERB_RE,
  SENDER_LABELS_PATTERN,
  SUBJECT_LABELS_PATTERN,
  WRITE_VERB_NONASCII_RE,
  WRITE_VERB_RE,
  WRITE_VERB_RE_STRONG,
} from './quoteVocabulary.ts'

// Whether one line of plain mail text opens quoted history. Where a function takes `line` and `ascii`, the first
// is the line with its white space collapsed, the second the same in lower case without accents.

const MAX_INTRO_LENGTH = 500
/** How far into a line the weaker signs of an intro count. */
const INTRO_REACH = 300
const MAX_HISTORY_DIVIDER_LENGTH = 200
const MAX_DIVIDER_WORDS_LENGTH = 80
/** How close to a month's name a digit must stand. */
const MONTH_REACH = 20

const NUMERIC_DATE_OR_TIME = /\d\s*[./-]\s*\d|\b\d{1,2}:\d{2}\b/
const HEADER_LINE = new RegExp(`^(${HEADER_LABELS_PATTERN})\\s*[:：](.*)`, 'is')
const SENDER_LINE = new RegExp(`^${SENDER_LABELS_PATTERN}\\s*[:：]`)
const SUBJECT_LINE = new RegExp(`^${SUBJECT_LABELS_PATTERN}\\s*[:：]`)
const LEADING_DECORATION = /[^\s>*_=\-–—]/
const TRAILING_DECORATION = /[\s*_=:：\-–—]/

const APPLE_DIVIDER_KEYS = new Set(APPLE_FORWARD_DIVIDERS.map(forwardStringKey))

export function collapseWhitespace(text: string): string {
  return (/\s\s|[^\S ]/.test(text) ? text.replace(/\s+/g, ' ') : text).trim()
}

function hasDateLikeFragment(ascii: string): boolean {
  if (NUMERIC_DATE_OR_TIME.test(ascii)) return true
  const month = MONTH_NAMES_RE.exec(ascii)
  if (!month) return false
  return /\d/.test(
    ascii.slice(Math.max(0, month.index - MONTH_REACH), month.index + month[0].length + MONTH_REACH),
  )
}

function endsWithColon(text: string): boolean {
  return text.trimEnd().endsWith(':')
}

/** A verb of writing, a date and a final colon. */
export function looksLikeHistoryIntroTierB(line: string, ascii: string): boolean {
  if (line.length > MAX_INTRO_LENGTH || !endsWithColon(ascii)) return false
  return (
    (WRITE_VERB_RE_STRONG.test(ascii) || WRITE_VERB_NONASCII_RE.test(ascii)) && hasDateLikeFragment(ascii)
  )
}

export function looksLikeHistoryIntroCJK(line: string): boolean {
  return CJK_HISTORY_RE.test(line)
}

/** Whether the line introduces a quoted reply. */
export function looksLikeHistoryIntroStrong(line: string, ascii: string): boolean {
  if (looksLikeHistoryIntroTierB(line, ascii) || looksLikeHistoryIntroCJK(line)) return true
  if (endsWithColon(ascii) && RESPONSE_VERB_RE.test(ascii) && hasDateLikeFragment(ascii)) return true
  const start = ascii.slice(0, INTRO_REACH)
  const hasWriteVerb = WRITE_VERB_RE.test(start) || WRITE_VERB_NONASCII_RE.test(start)
  return hasWriteVerb && LEAD_WORD_AT_START_RE.test(start) && hasDateLikeFragment(start)
}

/** A quoted "From: …" line. A label of one or two letters is too common to count without an address or a date. */
export function looksLikeHeaderLine(ascii: string): boolean {
  const [, label = '', value = ''] = HEADER_LINE.exec(ascii) ?? []
  if (value.trim().length < 3) return false
  return label.length > 2 || value.includes('@') || hasDateLikeFragment(value)
}

/** The line that names the sender of an earlier mail. */
export const looksLikeSenderLine = (ascii: string): boolean => SENDER_LINE.test(ascii)

export const looksLikeSubjectLine = (ascii: string): boolean => SUBJECT_LINE.test(ascii)

/** Whether the sender sends the reader on to what stands below, such as answers between the lines of the earlier mail. */
export const pointsBelow = (ascii: string): boolean => ANSWERS_BELOW_RE.test(ascii)

/** The line's words without the dashes and stars around them, as written and without accents. */
function dividerWords(line: string): string[] {
  const text = collapseWhitespace(line)
  const start = text.search(LEADING_DECORATION)
  let end = text.length
  while (end > start && TRAILING_DECORATION.test(text[end - 1] ?? '')) end--
  if (start < 0 || end - start > MAX_DIVIDER_WORDS_LENGTH) return []
  const words = text.slice(start, end).toLowerCase()
  return [words, removeDiacritics(words)]
}

export function looksLikeForwardDivider(line: string): boolean {
  if (line.length <= MAX_DIVIDER_WORDS_LENGTH && APPLE_DIVIDER_KEYS.has(forwardStringKey(line))) return true
  const forms = dividerWords(line)
  if (forms.some(words => FORWARD_END_RE.test(words))) return false
  return forms.some(words => FORWARD_PHRASE_RE.test(words) || NOTES_FORWARD_RE.test(words))
}

export function looksLikeHistoryDivider(line: string): boolean {
  const text = line.trim()
  if (text.length > MAX_HISTORY_DIVIDER_LENGTH) return false
  return DIVIDER_PHRASE_RE.test(text.toLowerCase()) || looksLikeForwardDivider(text)
}

export function looksLikeOriginalMessageDivider(line: string): boolean {
  return dividerWords(line).some(words => ORIGINAL_MESSAGE_PHRASE_RE.test(words))
}

/** Equal for spellings that differ in case, accents, dashes, invisible characters and outer punctuation. */
function forwardStringKey(text: string): string {
  const plain = text
    .replace(/\p{Cf}/gu, '')
    .replace(/\p{Pd}/gu, '-')
    .toLowerCase()
    .replaceAll('ı', 'i')
  return collapseWhitespace(removeDiacritics(plain)).replace(/^[ "'«»“”„‘’-]+|[ "'«»“”„‘’:：-]+$/g, '')
}

/** Only the first prefix decides: "Re: Fwd:" is a reply. List tags before it do not count. */
export function hasForwardSubjectPrefix(subject: string | null | undefined): boolean {
  if (!subject) return false
  if (/^\s*\[\s*fwd?\s*:/i.test(subject)) return true
  const withoutTags = subject.trimStart().replace(/^(?:\[[^\]]{0,60}\]\s*)+/, '')
  return FORWARD_SUBJECT_PREFIX_RE.test(removeDiacritics(withoutTags.toLowerCase()))
}

export function isSeparatorLine(line: string): boolean {
  return /^[-_]{2,}$/.test(line.trim())
}
