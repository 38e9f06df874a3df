import { cleanDisplayText } from '#main/foundation/addresses/displayTexts.ts'

/** Behind the word: an optional counter such as "[2]", an optional dot, and the colon. */
const PREFIX_END = String.raw`(?:\s*[[(]\d{1,3}[\])])?\.?\s*:`
const REPLY_PREFIX_RE = new RegExp(
  String.raw`^\s*(?:re|aw|antw|sv|odp|res|rif|ynt|vá|отг)${PREFIX_END}`,
  'iu',
)
const FORWARD_PREFIX_RE = new RegExp(
  String.raw`^\s*(?:fwd?|wg|rv|vl|vb|enc|[iİ]lt|doorst)${PREFIX_END}`,
  'iu',
)

export function normalizeSubjectInput(subject: unknown): string {
  return String(subject ?? '')
    .trim()
    .normalize('NFC')
}

export function hasReplyPrefix(subject: string): boolean {
  return REPLY_PREFIX_RE.test(subject)
}

export function hasForwardPrefix(subject: string): boolean {
  return FORWARD_PREFIX_RE.test(subject)
}

/** The subject for the type "reply", "replyall" or "forward". A prefix of the same kind is not repeated. */
export function prefixedSubject(subject: unknown, type: string): string {
  const text = normalizeSubjectInput(cleanDisplayText(subject))
  if (type === 'reply' || type === 'replyall') return hasReplyPrefix(text) ? text : `Re: ${text}`.trimEnd()
  if (type === 'forward') return hasForwardPrefix(text) ? text : `Fwd: ${text}`.trimEnd()
  return text
}
