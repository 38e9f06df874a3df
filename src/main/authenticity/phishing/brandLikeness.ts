import { parse } from 'tldts'
import { BRANDS, type Brand } from './brands.ts'

// A warning that is mostly wrong is soon ignored, so a stranger's domain is said to borrow a brand's name only for what
// no honest one does: the name misspelt, or among nothing but words that lure. "apple-valley" is a place.

const LURE = new RegExp(
  `^(?:${`
  login logon signin sign in log on secure security sicher sicherheit verify verification verifizierung verifizieren
  confirm confirmation bestaetigung account accounts konto konten kundenkonto id ident my mein meine user update updates
  aktualisierung service services support help hilfe helpdesk customer kunde kunden kundenservice kundencenter center
  billing payment payments pay zahlung rechnung invoice refund wallet online banking bank netbanking ebanking tan pushtan
  photo app mobile web portal net com de info alert alerts notice notification mail email message delivery tracking track
  parcel package paket sendung lieferung zoll customs redelivery unlock recovery restore reset password passwort resolve
  www locked express fee zustellung sendungsverfolgung aktivierung activation premium securego tan2go bestsign download
  meeting kaeuferschutz steuererstattung resolution limited suspended auth authenticate validation validate access secured official original prime gift bonus
  reward rewards document documents 24 365 247`
    .trim()
    .split(/\s+/)
    .join('|')})+$`,
)

/** There each customer's name stands before the platform's. */
const CUSTOMER_PLATFORMS = `
  zendesk.com qualtrics.com salesforce.com force.com atlassian.net okta.com service-now.com freshdesk.com statuspage.io
  myworkdayjobs.com workday.com greenhouse.io lever.co hubspot.com exacttarget.com surveymonkey.com typeform.com
  smartrecruiters.com uservoice.com wordpress.com medium.com slack.com box.com egnyte.com stackexchange.com icims.com
  eightfold.ai avature.net custhelp.com`
  .trim()
  .split(/\s+/)
/** Others' names that lie a slip of the pen away from a brand's. */
const HONEST_NEIGHBOURS = ['shopify', 'gitlab', 'paypay', 'cloud', 'dcloud', 'transfer']

/** Shorter names stand in many words, and any short name is close to another. */
const MIN_LENGTH_WITHIN_WORDS = 5
const MIN_LENGTH_FOR_SLIPS = 6
const MIN_LENGTH_FOR_TWO_SLIPS = 9
const LEET_MAP: Record<string, string> = {
  0: 'o',
  1: 'l',
  3: 'e',
  4: 'a',
  5: 's',
  7: 't',
  8: 'b',
  '@': 'a',
  '!': 'i',
  $: 's',
}

const withLetters = (text: string) => [...text].map(character => LEET_MAP[character] ?? character).join('')
const isSpelt = (text: string, name: string) =>
  [text, withLetters(text), text.replace(/\d+$/, '')].includes(name)

/** Those who rent a place below a hosting service have a site of their own. */
const readDomain = (domain: string) => {
  const {
    domainWithoutSuffix,
    subdomain,
    domain: site,
    isPrivate,
  } = parse(domain, { allowPrivateDomains: true })
  return { name: domainWithoutSuffix ?? '', below: subdomain?.split('.') ?? [], site, isRented: isPrivate }
}

/** Whether the brand itself stands behind that domain. */
export function isDomainOf(brand: Brand, domain: string): boolean {
  const { name, isRented } = readDomain(domain)
  if (isRented) return brand.domains.includes(domain)
  return (
    brand.domains.some(own => domain === own || domain.endsWith(`.${own}`)) ||
    brand.tokens.includes(name) ||
    (brand.isRegional && isMemberOf(brand, name))
  )
}

/** "sparkasse-hannover", but not "sparkasse-login". */
function isMemberOf({ tokens }: Brand, name: string): boolean {
  const place = tokens
    .filter(token => name.startsWith(token) || name.endsWith(token))
    .map(token =>
      name
        .replace(token, '')
        .replace(/\bbank\b/, '')
        .split('-')
        .filter(Boolean),
    )[0]
  return Boolean(place?.length) && !place!.some(part => LURE.test(part))
}

export const isOfAnyBrand = (domain: string) => BRANDS.some(brand => isDomainOf(brand, domain))

/** "paypal.de" and "www.paypal.com". Under other suffixes a stranger may have the brand's name. */
export function isOfSameBrand(shown: string, domain: string): boolean {
  return BRANDS.some(brand => {
    const certain = [...brand.domains, ...brand.tokens.map(token => `${token}.com`)]
    return isDomainOf(brand, shown) && certain.some(own => `.${domain}`.endsWith(`.${own}`))
  })
}

/** The brand that a reader could take the domain for. */
export function lookalikeOf(domain: string): string | undefined {
  const { name } = readDomain(domain)
  if (!name || isOfAnyBrand(domain) || HONEST_NEIGHBOURS.includes(name)) return undefined
  return BRANDS.find(({ tokens }) => tokens.some(token => looksLike(name, token)))?.name
}

function looksLike(name: string, token: string): boolean {
  const isForeign = (character: string) => character > '~'
  // Letters of other scripts stand in for those that look the same.
  if ([...name].some(isForeign) && name.length === token.length)
    return [...name].every((character, index) => character === token[index] || isForeign(character))
  if (token.length < MIN_LENGTH_FOR_SLIPS) return false
  if (name.replaceAll('rn', 'm').replaceAll('vv', 'w') === token) return true
  const limit = token.length < MIN_LENGTH_FOR_TWO_SLIPS ? 1 : 2
  return Math.abs(name.length - token.length) <= limit && editDistance(name, token) <= limit
}

/** The brand whose name a stranger's domain borrows. */
export function impersonatedBrand(domain: string): string | undefined {
  const { name: siteName, below, site } = readDomain(domain)
  if (!siteName || isOfAnyBrand(domain)) return undefined
  const labels = [...below, siteName]
  const borrowsFrom = ({ tokens, isTool }: Brand) =>
    tokens.some(token =>
      labels.some((label, index) => {
        if (label !== token) return borrows(label, token)
        // "paypal.com.evil.example" pretends; "outlook.company.example" is a company's own server.
        if (/^(?:(?:com|de|net|org|co)$|(?:com|gov)-)/.test(labels[index + 1] ?? '')) return true
        return !isTool && token.length >= MIN_LENGTH_WITHIN_WORDS && !CUSTOMER_PLATFORMS.includes(site ?? '')
      }),
    )
  return BRANDS.find(borrowsFrom)?.name
}

function borrows(label: string, token: string): boolean {
  if (withLetters(label) === token) return true
  const parts = label.split('-')
  const others = parts.filter(part => !isSpelt(part, token))
  if (others.length < parts.length) return others.every(part => LURE.test(part))
  const [joined, name] = [label.replaceAll('-', ''), token.replaceAll('-', '')]
  const at = withLetters(joined).indexOf(name)
  if (name.length < MIN_LENGTH_WITHIN_WORDS || at < 0) return false
  const rest = joined.slice(0, at) + joined.slice(at + name.length)
  return rest === '' || LURE.test(rest)
}

/** Each letter that is added, left out, changed, or swapped with its neighbour counts one. */
function editDistance(a: string, b: string): number {
  const rows = [Array.from({ length: b.length + 1 }, (_, index) => index)]
  for (let i = 1; i <= a.length; i++) {
    const [above, row] = [rows[i - 1]!, [i]]
    for (let j = 1; j <= b.length; j++) {
      const changed = above[j - 1]! + Number(a[i - 1] !== b[j - 1])
      const isSwapped = i > 1 && j > 1 && a[i - 1] === b[j - 2] && a[i - 2] === b[j - 1]
      const swapped = isSwapped ? rows[i - 2]![j - 2]! + 1 : changed
      row.push(Math.min(row[j - 1]! + 1, above[j]! + 1, changed, swapped))
    }
    rows.push(row)
  }
  return rows[a.length]![b.length]!
}
