import { decodeEncodedWords } from '#main/foundation/encodedWords.ts'
import type { HeaderRecord } from '#main/mime/content/headerValues.ts'
import { hasForwardPrefix, hasReplyPrefix } from '#main/mime/shared/subjectPrefix.ts'
import { firstAngleBracketContent } from '#main/mime/text/LinearScan.ts'

const NEWSLETTER_SENDER =
  /^(?:(?:newsletter|news|updates|marketing|mailing|digest|campaigns?|announcements?|mailer|subscriptions?)@|info@.*newsletter)/i

const UNSUBSCRIBE_PHRASES = [
  /\bunsubscribe\b|\bopt[\s-]?out\b/, // English
  /\babmelden\b|\babbestellen\b|\bvom\s+newsletter\b/, // German
  /\bse\s+désabonner\b|\bme\s+désinscrire\b|\bdésabonnement\b/, // French
  /\bdar(?:se|te|me)?\s+de\s+baja\b|\bcancelar\s+(?:la\s+)?suscripci/, // Spanish
  /\b(?:annulla|cancella)(?:re)?\s+l['’]?iscrizione\b|\bdisiscriversi\b/, // Italian
  /\bcancelar\s+(?:a\s+)?(?:inscriç|subscriç|assinatura)|\bdescadastr/, // Portuguese
  /\bafmeld|\buitschrijven\b|\bframeld/, // Dutch, Danish
  /\bavregistrera\b|\bavsluta\s+prenumeration|\bmeld\s+deg\s+av\b/, // Swedish, Norwegian
  /\bperu\w*\s+(?:tilau|uutiskirje)/, // Finnish
  /\bwypisz\s+si|\bzrezygnuj\b|\banuluj\s+subskrypcj/, // Polish
  /\bodhlásit\b|\bzrušit\s+odběr\b/, // Czech
  /\bleiratkoz|\bdezabon/, // Hungarian, Romanian
  /\babonelikten\s+çık|(?<!\w)üyelikten\s+çık/, // Turkish
  /отпи[сш]|отказване\s+от\s+абонамент/, // Russian, Bulgarian
  /відписат|скасувати\s+підписк/, // Ukrainian
]
const UNSUBSCRIBE_PHRASE = new RegExp(UNSUBSCRIBE_PHRASES.map(({ source }) => source).join('|'), 'i')
/** Only this much of a long body is searched at each end. */
const UNSUBSCRIBE_SCAN_WINDOW = 65_536

export type Confidence = 'high' | 'medium' | 'low'

export interface NewsletterVerdict {
  confidence: Confidence
  listId: string | null
  listUnsubscribeUrl: string | null
  listUnsubscribeMailto: string | null
  /** RFC 8058. */
  hasOneClickUnsubscribe: boolean
}

interface NewsletterFacts {
  headers: HeaderRecord
  senderEmail?: string | null | undefined
  subject?: string | null | undefined
  text?: string | null | undefined
  html?: string | null | undefined
}

/** Null for a mail that is no newsletter. The bodies are read only when the headers do not decide. */
export function parseNewsletterHeaders(mail: NewsletterFacts): NewsletterVerdict | null {
  const confidence = confidenceOf(mail)
  if (!confidence) return null
  const {
    'list-id': listId,
    'list-unsubscribe': unsubscribe = '',
    'list-unsubscribe-post': post = '',
  } = mail.headers
  return {
    confidence,
    listId: listId ? (firstAngleBracketContent(listId) ?? listId.trim()) : null,
    listUnsubscribeUrl: firstUnsubscribeUri(unsubscribe, /^https?:\/\//i),
    listUnsubscribeMailto: firstUnsubscribeUri(unsubscribe, /^mailto:/i),
    hasOneClickUnsubscribe: unsubscribe !== '' && /List-Unsubscribe=One-Click/i.test(post),
  }
}

function confidenceOf({ headers, senderEmail, subject, text, html }: NewsletterFacts): Confidence | null {
  if (headers['list-unsubscribe']) return 'high'
  if (headers['list-id'] || /^(?:bulk|list)$/i.test(headers.precedence?.trim() ?? '')) return 'medium'
  if (NEWSLETTER_SENDER.test(senderEmail ?? '')) return 'low'
  // Whoever answers or forwards a newsletter quotes its link.
  const isAnswer = headers['in-reply-to'] || hasReplyPrefix(subject ?? '') || hasForwardPrefix(subject ?? '')
  return !isAnswer && [text, html].some(hasUnsubscribeLink) ? 'low' : null
}

/** Phrase and link must stand in the same body. */
function hasUnsubscribeLink(body: string | null | undefined): boolean {
  if (!body) return false
  const windows =
    body.length <= 2 * UNSUBSCRIBE_SCAN_WINDOW
      ? [body]
      : [body.slice(0, UNSUBSCRIBE_SCAN_WINDOW), body.slice(-UNSUBSCRIBE_SCAN_WINDOW)]
  return /https?:\/\/|<a\s/i.test(body) && windows.some(window => UNSUBSCRIBE_PHRASE.test(window))
}

/**
 * The first URI of a List-Unsubscribe value with that scheme. One that was folded over lines is joined, and some senders
 * encode a long one like a subject.
 */
export function firstUnsubscribeUri(headerValue: string, scheme: RegExp): string | null {
  const uris = decodeEncodedWords(headerValue)
    .matchAll(/<([^<>]*)>/g)
    .map(match => match[1]!.replace(/\s/g, ''))
  return uris.find(uri => scheme.test(uri)) ?? null
}
