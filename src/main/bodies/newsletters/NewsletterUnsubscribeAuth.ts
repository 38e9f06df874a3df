import { dkimFieldValues, readDkimMessage } from '#main/authenticity/dkim/dkimMessage.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { percentDecoded } from '#main/foundation/percentDecoded.ts'
import { addressesFromRawHeader } from '#main/intake/kinds/NewsletterIdentity.ts'
import { firstUnsubscribeUri } from '#main/intake/kinds/NewsletterParser.ts'
import { firstAngleBracketContent } from '#main/mime/text/LinearScan.ts'

// Anybody can send a mail under a newsletter's address. So the app sends an unsubscribe only to a target that the
// sender's domain has signed; these are the rules for that.

const ONE_CLICK_VALUE = 'list-unsubscribe=one-click'
const ACCEPTED_ALGORITHMS = ['rsa-sha256', 'ed25519-sha256']
/** Some hold a signed record of the subscriber. A line of a mail has 998 characters at most. */
const MAX_SUBJECT = 900
const MAX_BODY = 1_000

interface UnsubscribeHeaders {
  fromDomain: string
  /** Empty for a mail that names no list. */
  listId: string
  oneClickRequested: boolean
  httpsUrl: string | null
  /** http or https. */
  httpUrl: string | null
  mailto: string | null
}

interface UnsubscribeMail {
  to: string
  subject: string
  body: string
}

export function hasUnsubscribeHeader(block: Buffer): boolean {
  return dkimFieldValues(readDkimMessage(block), 'list-unsubscribe').length > 0
}

/**
 * Null unless the block has exactly one List-Unsubscribe and is from `expectedSender` alone:
 * a signature covers only the lowest field of a name, so a second one could be anybody's.
 */
export function readUnsubscribeHeaders(block: Buffer, expectedSender: string): UnsubscribeHeaders | null {
  const message = readDkimMessage(block)
  function only(name: string): string | undefined {
    const values = dkimFieldValues(message, name)
    return values.length === 1 ? values[0] : undefined
  }
  const unsubscribe = only('list-unsubscribe')
  const listId = only('list-id') ?? ''
  const [from, ...others] = addressesFromRawHeader(only('from') ?? '')
  if (unsubscribe === undefined || others.length > 0) return null
  if (!from?.includes('@') || from !== expectedSender.trim().toLowerCase()) return null
  return {
    fromDomain: lowerDomain(from.slice(from.lastIndexOf('@') + 1)),
    listId: (firstAngleBracketContent(listId) ?? listId).trim().toLowerCase(),
    oneClickRequested: only('list-unsubscribe-post')?.replace(/\s/g, '').toLowerCase() === ONE_CLICK_VALUE,
    httpsUrl: firstUnsubscribeUri(unsubscribe, /^https:\/\//i),
    httpUrl: firstUnsubscribeUri(unsubscribe, /^https?:\/\//i),
    mailto: firstUnsubscribeUri(unsubscribe, /^mailto:/i),
  }
}

function lowerDomain(domain: string): string {
  return domain
    .trim()
    .toLowerCase()
    .replace(/(?<!\.)\.+$/, '')
}

/** Whether a signature, should it pass, vouches for the unsubscribe targets of a mail from that domain. */
export function isCandidateSignature(
  signature: { algorithm: string; domain: string; signedHeaders: readonly string[] },
  fromDomain: string,
): boolean {
  const domain = lowerDomain(signature.domain)
  return (
    ACCEPTED_ALGORITHMS.includes(signature.algorithm.toLowerCase()) &&
    domain.includes('.') &&
    `.${fromDomain}`.endsWith(`.${domain}`) &&
    ['from', 'list-unsubscribe'].every(name => signature.signedHeaders.includes(name))
  )
}

/**
 * The one harmless mail that a mailto URI may cause: a single recipient, a short text. That often names the subscriber,
 * so it goes as it is or not at all.
 */
export function sanitizeUnsubscribeMailto(uri: string): UnsubscribeMail | null {
  const [address, ...query] = uri.replace(/^mailto:/i, '').split('?')
  let to: string
  try {
    to = decodeURIComponent(address!).trim()
  } catch {
    return null
  }
  if (/[,;<>"()%\s]/.test(to) || !isValidEmail(to)) return null
  // In such an address a plus is no blank, as URLSearchParams would have it.
  const fields = query
    .join('?')
    .split('&')
    .map(field => field.split('='))
  const parameters = new Map(
    fields.map(([name = '', ...value]) => [name.toLowerCase(), percentDecoded(value.join('='))]),
  )
  const text = (name: string) =>
    parameters
      .get(name)
      ?.replace(/[\r\n]+/g, ' ')
      .trim() || 'unsubscribe'
  const [subject, body] = [text('subject'), text('body')]
  return subject.length > MAX_SUBJECT || body.length > MAX_BODY ? null : { to, subject, body }
}
