import { getDomainWithoutSuffix } from 'tldts'
import { BRAND_DOMAINS } from './knownHosts.ts'

const MIN_BRAND_NAME_LENGTH = 5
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

const nameOf = (brand: string) => brand.slice(0, brand.indexOf('.'))

const isBrandDomainOrSubdomain = (domain: string) =>
  BRAND_DOMAINS.some(brand => domain === brand || domain.endsWith(`.${brand}`))

/** The brand domain that this one is a slip of the pen away from. */
export function lookalikeOf(domain: string): string | undefined {
  if (isBrandDomainOrSubdomain(domain)) return undefined
  return BRAND_DOMAINS.find(brand => {
    // Two letters make any short name of another.
    const limit = nameOf(brand).length < MIN_BRAND_NAME_LENGTH ? 1 : 2
    return Math.abs(brand.length - domain.length) <= limit && levenshtein(domain, brand) <= limit
  })
}

/** The brand whose name a stranger's domain carries, also with digits for letters. */
export function impersonatedBrand(domain: string): string | undefined {
  if (isBrandDomainOrSubdomain(domain)) return undefined
  const names = BRAND_DOMAINS.map(nameOf)
  // A brand's very name under another suffix is taken for its own, but excuses no other brand's name before it.
  const own = names.find(name => name === getDomainWithoutSuffix(domain)) ?? ''
  const base = domain.slice(0, Math.max(0, domain.lastIndexOf('.'))).replace(/[-._]/g, '')
  const spelled = [...base].map(character => LEET_MAP[character] ?? character).join('')
  return names.find(
    name =>
      name.length >= MIN_BRAND_NAME_LENGTH &&
      !own.includes(name) &&
      spelled.includes(name.replaceAll('-', '')),
  )
}

function levenshtein(a: string, b: string): number {
  let previous = Array.from({ length: b.length + 1 }, (_, index) => index)
  for (let i = 0; i < a.length; i++) {
    const row = [i + 1]
    for (let j = 0; j < b.length; j++)
      row.push(Math.min(row[j]! + 1, previous[j + 1]! + 1, previous[j]! + Number(a[i] !== b[j])))
    previous = row
  }
  return previous[b.length]!
}
