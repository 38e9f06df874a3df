import { getDomain } from 'tldts'
import { isLoopbackHost } from '../LoopbackHost.ts'

/** The registrable domain. Two customers of one hosting platform are two organizations. */
export function organizationOf(domain: string): string {
  return getDomain(domain, { allowPrivateDomains: true }) ?? domain
}

/**
 * Whether one company runs both mail servers, as far as their names tell. Names without a domain lie in the user's own
 * network.
 */
export function isSameCompany(oneServer: string, otherServer: string): boolean {
  const [one, other] = [oneServer, otherServer].map(server => {
    const host = server.trim().toLowerCase()
    return isLoopbackHost(host) || !/[.:]/.test(host) ? '' : organizationOf(host)
  })
  return one === other
}
