import { isIP } from 'node:net'
import type { PhishingSignal } from '../channels.ts'
import { isRelaxedAligned as sameSite } from '../shared/alignment.ts'
import { impersonatedBrand, lookalikeOf } from './brandLikeness.ts'
import { CLOUD_HOSTING_PATTERNS, SUSPICIOUS_TLDS, THROWAWAY_HOSTS, URL_SHORTENERS } from './knownHosts.ts'
import { type LinkTarget, linkTargets, readLinkText, shownDomain } from './linkReading.ts'
import { firstOfEachKind, signal } from './signals.ts'

const MAX_TEXT_LENGTH = 512
const MAX_SHOWN_USERNAME = 60

/** Two names of one site. */
const SECOND_NAMES = new Map([
  ['x.com', 'twitter.com'],
  ['youtu.be', 'youtube.com'],
])

type Check = (target: LinkTarget, shown: string | undefined) => PhishingSignal | undefined

const firstName = (domain: string) => SECOND_NAMES.get(domain) ?? domain

/** What speaks against a link that shows this text. Nothing for a link without a host. */
export function checkSingleLink(href: string, displayText = ''): PhishingSignal[] {
  const targets = linkTargets(href)
  const [link] = targets
  if (!link) return []
  const text = readLinkText(displayText).slice(0, MAX_TEXT_LENGTH)
  const shown = shownDomain(text, href)
  const mismatch =
    shown && !targets.some(({ domain }) => sameSite(firstName(shown), firstName(domain)))
      ? signal('linkMismatch', `Display: ${text} — Href: ${href}`, {
          displayDomain: shown,
          hrefDomain: link.domain,
        })
      : undefined
  return firstOfEachKind([mismatch, ...targets.flatMap(target => CHECKS.map(check => check(target, shown)))])
}

const checkUserinfo: Check = ({ url, host, username }) => {
  if (username === undefined) return undefined
  if (!username) return signal('linkUserinfoNoName', url, { host })
  const shown =
    username.length > MAX_SHOWN_USERNAME ? `${username.slice(0, MAX_SHOWN_USERNAME)}...` : username
  return signal('linkUserinfo', url, { host, shown })
}

const checkUrlShortener: Check = ({ url, domain }) =>
  URL_SHORTENERS.includes(domain) ? signal('linkShortener', url, { domain }) : undefined

const checkIpUrl: Check = ({ url, host }) =>
  isIP(host) || host.startsWith('[') ? signal('linkIpAddress', url) : undefined

const checkSuspiciousTld: Check = ({ url, domain }) => {
  const tld = SUSPICIOUS_TLDS.find(tld => domain.endsWith(tld))
  return tld ? signal('linkSuspiciousTld', url, { tld }) : undefined
}

const checkHosting: Check = ({ url, domain }, shown) => {
  if (/\.html?(\?|$)/i.test(url)) {
    const provider = CLOUD_HOSTING_PATTERNS.find(([pattern]) => pattern.test(domain))?.[1]
    return provider ? signal('linkCloudHosted', url, { provider, domain }) : undefined
  }
  const hoster = THROWAWAY_HOSTS.find(({ suffix }) => domain.endsWith(suffix))
  if (!hoster || sameSite(shown, domain)) return undefined
  const labels = domain.slice(0, -hoster.suffix.length).split('.')
  const isGenerated = labels.some(
    label =>
      !label.includes('--') && (hoster.generatedName?.test(label) || label.split('-').some(looksRandom)),
  )
  return isGenerated ? signal('linkThrowawayHosting', url, { provider: hoster.provider, domain }) : undefined
}

/** Changes between letters and digits at least four times. */
function looksRandom(word: string): boolean {
  return /^[a-z0-9]{6,}$/.test(word) && word.match(/[a-z]+|\d+/g)!.length > 4
}

const checkLookalikeDomain: Check = ({ url, domain }) => {
  const brand = lookalikeOf(domain)
  return brand ? signal('linkLookalike', url, { domain, brand }) : undefined
}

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
