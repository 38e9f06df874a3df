import { beginsRightToLeft } from '#main/foundation/format/textDirection.ts'

const KEY_PREFIX_WORDS = [
  're|aw|antw|antwort|sv|svar|vs|vast|odp|pd|res|rif|r|ynt|vá|továbbítás|отг|отв|відп|пересл|απ|σχετ|πρθ|otv',
  'fw|fwd|wg|tr|rv|vl|vb|enc|i\u0307?lt|doorst|i|rép|réf|ref',
  '回复|回覆|答复|返信|转发|轉寄|답장|전달',
  'תגובה|השב|رد',
].join('|')
const MAX_KEY_PREFIXES = 20
const KEY_PREFIXES = new RegExp(
  `^(?:[\\s\\p{P}]*(?:${KEY_PREFIX_WORDS})\\s*(?:[[(]\\d{1,3}[\\])]\\s*)?(?:\\.\\s*)?[:：]){1,${MAX_KEY_PREFIXES}}`,
  'u',
)
const INVISIBLE = /\u034f|[\u00ad\u180e\u200b-\u200f\u202a-\u202e\u2060-\u2064\u2066-\u2069\ufeff]/g
const OLD_SUBJECT_NOTE = /[([]\s*(?:was|war)\s*:[^)\]]*[)\]]?/g
/** Matches an unclosed one too: failing at each bracket of a long run would take seconds. */
const BRACKETED_TAG = /\[[^\]]*\]?/g

/** In lower case, without what programs add to a subject: reply prefixes, list tags and "(was: …)" notes. */
export function bareSubject(subject: string | null | undefined): string {
  return (subject ?? '')
    .normalize('NFKC')
    .replace(INVISIBLE, '')
    .toLowerCase()
    .replace(OLD_SUBJECT_NOTE, ' ')
    .replace(BRACKETED_TAG, tag => (tag.endsWith(']') ? ' ' : tag))
    .replace(KEY_PREFIXES, '')
}

/** For its `dir`: the subject's own words decide, and not a "Re:" before them. */
export const subjectDirection = (subject: string | null | undefined): 'rtl' | 'auto' =>
  beginsRightToLeft(bareSubject(subject)) ? 'rtl' : 'auto'
