/*
 * Collects the signals that speak against one link. The address is first resolved into targets,
 * the link itself and then the addresses its query carries, and the visible text into the domain
 * it claims, if any. That claim is tested by leadsTo, which weighs the sender, the brand and known
 * redirecting hosts. Then each entry of CHECKS runs on each target, independently of the others,
 * and firstOfEachKind reduces the results, with the mismatch in front.
 */
import { isIP } from 'node:net'
import { isFreemailDomain } from '#main/foundation/addresses/freemail.ts'
import { organizationOf } from '#main/foundation/addresses/organization.ts'
import type { PhishingSignal } from '../channels.ts'
import { isRelaxedAligned as sameSite } from '../shared/alignment.ts'
import { impersonatedBrand, isOfAnyBrand, isOfSameBrand, lookalikeOf } from './brandLikeness.ts'
import {
  CLICK_COUNTERS,
  CLOUD_HOSTING_PATTERNS,
  FORWARDING_SITES,
  LINK_PROTECTIONS,
  SUSPICIOUS_TLDS,
  THROWAWAY_HOSTS,
  URL_SHORTENERS,
} from './knownHosts.ts'
import { type LinkTarget, linkTargets, namedDomains, readLinkText, shownDomain } from './linkReading.ts'
import type { SenderDomain } from './senderDomain.ts'
import { firstOfEachKind, signal } from './signals.ts'

const MAX_TEXT_LENGTH = 512
const MAX_SHOWN_USERNAME = 60

/** Two names of one site. */
const SECOND_NAMES = new Map([
  ['x.com', 'twitter.com'],
  ['youtu.be', 'youtube.com'],
])

/** How senders name the hosts that count their clicks. */
const COUNTER_LABEL =
  /^(?:t|r|l|e|ct|go|trk|track|tracking|tracker|clicks?|clk|links?|lnk|url|redirect|redir|ablink|e?mail|mailing|news|newsletter|email)\d*$/

type Check = (target: LinkTarget, shown: string | undefined) => PhishingSignal | undefined

/**
 * The added dots keep "notgoogle.com" from counting as below "google.com", while "google.com"
 * itself still does.
 */
const isBelow = (domain: string, hosts: string[]) => hosts.some(host => `.${domain}`.endsWith(`.${host}`))

const firstName = (domain: string) => SECOND_NAMES.get(domain) ?? domain

/** What speaks against a link that shows this text. Nothing for a link without a host. */
export function checkSingleLink(href: string, displayText = '', sender?: SenderDomain): PhishingSignal[] {
  const targets = linkTargets(href)
  const [link] = targets
  if (!link) return []
  const text = readLinkText(displayText).slice(0, MAX_TEXT_LENGTH)
  const shown = shownDomain(text, href)
  // A link that shows all of its address hides nothing.
  const leadsOn = isBelow(link.domain, FORWARDING_SITES)
    ? targets.slice(1).filter(({ domain }) => !text.includes(domain))
    : []
  const hidden = shown && [link, ...leadsOn].find(target => !leadsTo(shown, target, sender))
  const mismatch = hidden
    ? signal('linkMismatch', `Display: ${text} — Href: ${href}`, {
        displayDomain: shown,
        hrefDomain: hidden.domain,
      })
    : undefined
  // At most four targets meet seven checks, and those that find nothing leave undefined in the
  // list.
  return firstOfEachKind([mismatch, ...targets.flatMap(target => CHECKS.map(check => check(target, shown)))])
}

/**
 * Whether the link leads to the site that its text shows, if only by way of a click counter. Anybody can write an
 * honest address into a link that goes elsewhere, so it matters whose link it is.
 */
function leadsTo(shown: string, link: LinkTarget, sender: SenderDomain | undefined): boolean {
  const isShown = (domain: string) => sameSite(firstName(shown), firstName(domain))
  if (isShown(link.domain) || isOfSameBrand(shown, link.domain)) return true
  // A freemail domain proves nothing about whose link it is, as its users share it.
  const owner = sender?.isProven && !isFreemailDomain(sender.domain) ? sender.domain : undefined
  if (owner && organizationOf(shown) === organizationOf(owner)) return true
  // For a shown brand, a click counter is no excuse: isCounter is then false for each domain.
  const isBrand = isOfAnyBrand(shown)
  const isCounter = (domain: string) => !isBrand && isBelow(domain, CLICK_COUNTERS)
  const named = namedDomains(link.url)
  // One foreign address is enough to refuse. An empty list passes here, which is why the next line
  // asks for a length.
  if (!named.every(domain => isShown(domain) || isCounter(domain))) return false
  if (named.length > 0 && isBelow(link.domain, [...LINK_PROTECTIONS, ...FORWARDING_SITES])) return true
  if (isCounter(link.domain) || (!isBrand && isBelow(link.domain, LINK_PROTECTIONS))) return true
  // Last, a counter on a host of its own: "click3.example.net" passes for a shown "example.org" if
  // its address also names example.org.
  return !isBrand && named.some(isShown) && link.domain.split('.').some(label => COUNTER_LABEL.test(label))
}

const checkUserinfo: Check = ({ url, host, username }) => {
  // Has to come before the test for an empty name: undefined means no sign-in data, empty means a
  // password alone.
  if (username === undefined) return undefined
  if (!username) return signal('linkUserinfoNoName', url, { host })
  const shown =
    username.length > MAX_SHOWN_USERNAME ? `${username.slice(0, MAX_SHOWN_USERNAME)}...` : username
  return signal('linkUserinfo', url, { host, shown })
}

const checkUrlShortener: Check = ({ url, domain }) =>
  URL_SHORTENERS.includes(domain) ? signal('linkShortener', url, { domain }) : undefined

/**
 * The host of an IPv6 address stands in brackets, which isIP does not accept.
 */
const checkIpUrl: Check = ({ url, host }) =>
  isIP(host) || host.startsWith('[') ? signal('linkIpAddress', url) : undefined

const checkSuspiciousTld: Check = ({ url, domain }) => {
  const tld = SUSPICIOUS_TLDS.find(tld => domain.endsWith(tld))
  return tld ? signal('linkSuspiciousTld', url, { tld }) : undefined
}

const checkHosting: Check = ({ url, domain }, shown) => {
  // A link to an HTML page is settled in this branch, even when no provider fits, and never
  // reaches the throwaway hosts.
  if (/\.html?(\?|$)/i.test(url)) {
    const provider = CLOUD_HOSTING_PATTERNS.find(([pattern]) => pattern.test(domain))?.[1]
    return provider ? signal('linkCloudHosted', url, { provider, domain }) : undefined
  }
  const hoster = THROWAWAY_HOSTS.find(({ suffix }) => domain.endsWith(suffix))
  if (!hoster || sameSite(shown, domain)) return undefined
  const labels = domain.slice(0, -hoster.suffix.length).split('.')
  // A label with "--" is passed over whole; otherwise one generated label among several is enough.
  const isGenerated = labels.some(
    label =>
      !label.includes('--') && (hoster.generatedName?.test(label) || label.split('-').some(looksRandom)),
  )
  return isGenerated ? signal('linkThrowawayHosting', url, { provider: hoster.provider, domain }) : undefined
}

/** Changes between letters and digits at least four times. */
function looksRandom(word: string): boolean {
  // More than four runs means at least four changes: "a1b2c3" has six runs, "web2024" only two.
  return /^[a-z0-9]{6,}$/.test(word) && word.match(/[a-z]+|\d+/g)!.length > 4
}

/**
 * Judges the site's name as a whole, so "paypa1.com" is found here and also by the next check,
 * under another kind.
 */
const checkLookalikeDomain: Check = ({ url, domain }) => {
  const brand = lookalikeOf(domain)
  return brand ? signal('linkLookalike', url, { domain, brand }) : undefined
}

/**
 * Finds the name among luring words too, as in "paypal-login.com", which is too far from "paypal"
 * to be a slip.
 */
const checkBrandImpersonation: Check = ({ url, domain }) => {
  const brand = impersonatedBrand(domain)
  return brand ? signal('linkBrandImpersonation', url, { domain, brand }) : undefined
}

const CHECKS = [
  checkUserinfo,
  checkUrlShortener,
  checkIpUrl,
  checkSuspiciousTld,
  checkHosting,
  checkLookalikeDomain,
  checkBrandImpersonation,
]
