/*
 * Turns the facts of one mail into phishing signals, with one function for each check id.
 * MAIL_CHECKS is the way in: its functions take the same MailFacts, share no state and do not call
 * one another, so they can run in any order and any selection. They return lists whose entries may
 * be undefined, which the consumer has to drop. Sender checks compare organizations and brand
 * names, links go one by one to checkSingleLink, and signal builds the findings, apart from the
 * DKIM one, which is put together here.
 */
import { domainToUnicode } from 'node:url'
import type { HTMLElement } from 'node-html-parser'
import { organizationOf } from '#main/foundation/addresses/organization.ts'
import { classifyAttachmentRisk, sanitizeDisplayFilename } from '#main/mime/shared/AttachmentRisk.ts'
import type { DkimDiscrepancy, PhishingSignal } from '../channels.ts'
import type { CheckId } from '../settings.ts'
import { domainOfAuthValue } from '../shared/alignment.ts'
import { hasFailedSenderCheck, type StoredAuthResults } from '../shared/bimiEligibility.ts'
import { linkAddress } from '../shared/linkAddress.ts'
import { isDomainOf, lookalikeOf } from './brandLikeness.ts'
import { BRANDS } from './brands.ts'
import { RESELLER_WORDS } from './knownHosts.ts'
import { checkSingleLink } from './linkChecks.ts'
import { decoded } from './linkReading.ts'
import type { SenderDomain } from './senderDomain.ts'
import { signal } from './signals.ts'

/**
 * These limits bound what one mail can feed into the link and pattern checks. Links are cut in
 * document order, text after its white space has been collapsed, and the sender's name before it
 * is normalized.
 */
const MAX_LINKS = 500
const MAX_TEXT_LENGTH = 20_000
const MAX_NAME_LENGTH = 200
const DISCREPANCY_WEIGHTS = { info: 0, warning: 10, danger: 20 }
const URGENCY =
  /\b(urgent|immediately|within (24|48) hours|suspended|locked|final (notice|warning)|dringend|sofort|umgehend|gesperrt)\b/i
/**
 * No word boundary closes this pattern, so longer words such as "accounts" match as well. Like
 * URGENCY it has no g flag, so no search position is carried from one mail to the next.
 */
const ASKS_FOR_ACCESS =
  /\b((verify|confirm|update|validate) your (account|password|identity|payment|billing|card)|(bestätigen|verifizieren|aktualisieren) sie ihre? (konto|passwort|identität|daten|zahlungsdaten))/i
/** What a false sender puts beside a brand's name. Other words make it somebody else's name: "Apple Valley School". */
const OFFICIAL_WORDS =
  /^(support|service|team|security|sicherheit|account|konto|billing|customer|care|kundenservice|kundendienst|info|alerts?|notifications?|id|prime|express|paket|delivery|online|banking|bank|inc|ag|gmbh|com|de|365)$/

export interface MailFacts {
  senderName: string
  senderAddress: string
  senderDomain: string
  /** Of those that the mail names as its authors beside the one who is shown. */
  otherAddresses: string[]
  linkSender: SenderDomain
  subject: string
  body: HTMLElement
  files: { filename: string | null; mime_type: string | null }[]
  auth: StoredAuthResults
  discrepancy: DkimDiscrepancy | null
  /**
   * Must be in lower case, since the link check lowers only the fragment that it compares with
   * them.
   */
  ownAddresses: string[]
  isFirstOfDomain: boolean
}

/**
 * Either side may be a full address or a bare domain. A subdomain counts as its parent
 * organization.
 */
const sameOrganization = (one: string, other: string) =>
  organizationOf(domainOfAuthValue(one)) === organizationOf(domainOfAuthValue(other))

function senderSpoof({
  senderName,
  senderAddress,
  senderDomain: domain,
  otherAddresses,
  linkSender,
}: MailFacts) {
  if (!domain) return []
  // Only one of them may have been checked. Where it was the one who is shown, two people have written together.
  const other = linkSender.isProven
    ? undefined
    : otherAddresses.find(address => !sameOrganization(address, domain))
  // Full-width letters become plain ones here, and claimedBrand relies on the lower case.
  const name = senderName.slice(0, MAX_NAME_LENGTH).normalize('NFKC').toLowerCase()
  // A mailing list names its author with "via".
  const shown = /\bvia /.test(name) ? undefined : /[\w.+-]+@[\w-]+(\.[\w-]+)+/.exec(name)?.[0]
  const claimed = claimedBrand(name)
  const lookalike = lookalikeOf(domain)
  // The findings are independent, so one mail can give several. Proof of the sender silences only
  // the one about a second author, never a borrowed brand name.
  return [
    shown && !sameOrganization(shown, domain)
      ? signal('senderOtherAddress', senderName, { shown, address: senderAddress })
      : undefined,
    other ? signal('senderOtherAddress', senderAddress, { shown: senderAddress, address: other }) : undefined,
    claimed && !isDomainOf(claimed, domain)
      ? signal('senderBrand', senderName, { brand: claimed.name, domain })
      : undefined,
    // Free mail services lie close to the brands, and say nothing about who writes from them.
    lookalike && claimed ? signal('senderLookalike', senderAddress, { domain, brand: lookalike }) : undefined,
  ]
}

function claimedBrand(name: string) {
  const words = name.split(/[^\p{L}\p{N}]+/u).filter(Boolean)
  if (words.some(word => RESELLER_WORDS.includes(word))) return undefined
  // The whole name is compared, not its single words. "PayPal Kundenservice" gives
  // "paypalkundenservice" and "paypal", of which the second can equal a token, while "Apple Valley
  // School" gives "applevalleyschool" both times and does not equal "apple". The full spelling
  // stays in for brands whose own token holds one of the official words.
  const spellings = [words, words.filter(word => !OFFICIAL_WORDS.test(word))].map(kept => kept.join(''))
  return BRANDS.find(({ tokens }) => tokens.some(token => spellings.includes(token)))
}

function linkAnalysis({ body, ownAddresses, linkSender }: MailFacts) {
  return body
    .querySelectorAll('a[href], area[href]')
    .slice(0, MAX_LINKS)
    .flatMap(link => {
      const href = linkAddress(link.getAttribute('href') ?? '')
      const fragment = decoded(URL.parse(href)?.hash.slice(1) ?? '').toLowerCase()
      const signals = checkSingleLink(href, link.text, linkSender)
      // The fragment has to be the whole address, not merely contain it. A hit is added to the
      // other findings of the link and replaces none.
      return ownAddresses.includes(fragment) ? [...signals, signal('linkRecipientFragment', href)] : signals
    })
}

function attachmentRisk({ files }: MailFacts) {
  return files.map(({ filename, mime_type }) => {
    const risk = classifyAttachmentRisk(filename, mime_type)
    const name = sanitizeDisplayFilename(filename)
    if (!risk.risky) return undefined
    return signal(risk.kind === 'double_extension' ? 'disguisedAttachment' : 'riskyAttachment', name, {
      name,
    })
  })
}

function authFailure({ auth, senderDomain: domain }: MailFacts) {
  if (!hasFailedSenderCheck(auth)) return []
  // DMARC gets its own signal where it says fail; whatever else hasFailedSenderCheck counts as a
  // failure becomes authFailed.
  return [signal(auth.auth_dmarc_result === 'fail' ? 'dmarcFailed' : 'authFailed', domain, { domain })]
}

function homograph({ senderDomain, senderName }: MailFacts) {
  const words = `${domainToUnicode(senderDomain)} ${senderName}`.split(/\P{L}+/u)
  // The scripts must meet within one word, so a Latin first name beside a Cyrillic surname is
  // fine. Two adjacent Latin letters are required, and of Greek only the listed small letters
  // count. "Google" with a Cyrillic pair in its middle is found, because "gl" is still Latin.
  const word = words.find(
    word => /\p{Script=Latin}{2}/u.test(word) && /[\p{Script=Cyrillic}αικνορυχ]/u.test(word),
  )
  return word ? [signal('senderHomograph', word, { word })] : []
}

function contentHeuristics({ body, subject }: MailFacts) {
  // White space is collapsed first, as the patterns expect single spaces between words that a mail
  // may break over several lines.
  const text = `${subject} ${body.text}`.replace(/\s+/g, ' ').slice(0, MAX_TEXT_LENGTH)
  // Urgency alone says nothing, nor does a request alone. "Urgent: verify your account" has both,
  // and "verify your account" becomes the evidence.
  const request = URGENCY.test(text) ? ASKS_FOR_ACCESS.exec(text)?.[0] : undefined
  const asksForPassword = body
    .querySelectorAll('input')
    .some(input => input.getAttribute('type')?.toLowerCase() === 'password')
  return [
    request ? signal('pressure', request) : undefined,
    asksForPassword ? signal('passwordForm', '') : undefined,
  ]
}

function trackingPixels({ body }: MailFacts) {
  // Both sides must be given as 0 or 1, with or without px. A missing attribute reads as empty and
  // does not count.
  const isTiny = (image: HTMLElement) =>
    ['width', 'height'].every(side => /^[01](px)?$/.test(image.getAttribute(side) ?? ''))
  // One signal stands for all such images. Pictures embedded in the mail are passed over, since
  // they are not fetched from a web server.
  const address = body
    .querySelectorAll('img')
    .filter(isTiny)
    .map(image => image.getAttribute('src') ?? '')
    .find(src => /^https?:/i.test(src))
  return address ? [signal('trackingPixels', address)] : []
}

function dkimDiscrepancy({ discrepancy }: MailFacts): PhishingSignal[] {
  if (!discrepancy) return []
  const { type, ...texts } = discrepancy
  const weight = DISCREPANCY_WEIGHTS[texts.severity]
  // The severity picks the weight, so an info discrepancy is told with weight 0. The evidence and
  // dismissible fields follow the spread, so nothing in the texts can replace them.
  return [
    {
      id: 'dkim_discrepancy',
      category: 'dkim_discrepancy',
      weight,
      ...texts,
      evidence: type,
      dismissible: true,
    },
  ]
}

export const MAIL_CHECKS: Record<CheckId, (mail: MailFacts) => (PhishingSignal | undefined)[]> = {
  sender_spoof: senderSpoof,
  link_analysis: linkAnalysis,
  attachment_risk: attachmentRisk,
  auth_failure: authFailure,
  homograph,
  first_time_sender: ({ isFirstOfDomain, senderDomain: domain }) =>
    isFirstOfDomain ? [signal('firstTimeSender', domain, { domain })] : [],
  // An empty list of own addresses shares no organization with anybody, so every sender is then
  // external.
  external_sender: ({ ownAddresses, senderDomain: domain }) =>
    ownAddresses.some(own => sameOrganization(own, domain))
      ? []
      : [signal('externalSender', domain, { domain })],
  content_heuristics: contentHeuristics,
  tracking_pixels: trackingPixels,
  dkim_discrepancy: dkimDiscrepancy,
}
