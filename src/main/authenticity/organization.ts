import { getDomain } from 'tldts'

/** The registrable domain. Two customers of one hosting platform are two organizations. */
export function organizationOf(domain: string): string {
  return getDomain(domain, { allowPrivateDomains: true }) ?? domain
}
