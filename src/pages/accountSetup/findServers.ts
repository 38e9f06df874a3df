import type { AutodiscoverAnswer, ServerEndpoint } from '#main/accounts/channels.ts'
import { isLoopbackHost } from '#main/foundation/LoopbackHost.ts'
import { BRIDGE, domainOf, providerOf } from './providers.ts'

/** A pair of servers to try. */
export interface ServerPair {
  provider: string
  incoming: ServerEndpoint
  outgoing: ServerEndpoint
}

export type ConsentQuestion = Extract<AutodiscoverAnswer, { needsConsent: unknown }>['needsConsent']

/**
 * Where the mailbox of an address may be, the likeliest servers first. `agree` asks the user
 * before a server outside the address's domain is contacted or gets the password.
 */
export async function findServers(
  address: string,
  password: string,
  agree: (question: ConsentQuestion) => Promise<boolean>,
): Promise<ServerPair[]> {
  const known = providerOf(address)
  if (known) return [{ provider: known.id, incoming: known.incoming, outgoing: known.outgoing }]

  const approvedHosts: string[] = []
  const declinedHosts: string[] = []
  for (;;) {
    const answer = await window.autodiscover.discover({
      provider: 'exchange',
      email: address,
      password,
      approvedHosts,
      declinedHosts,
    })
    if ('needsConsent' in answer) {
      const { host } = answer.needsConsent
      const hosts = (await agree(answer.needsConsent)) ? approvedHosts : declinedHosts
      hosts.push(host)
    } else if (!answer.ok) {
      return []
    } else if (answer.source === 'heuristic') {
      return [answer, ...otherGuesses(domainOf(address))].map(pair => ({ ...pair, provider: 'imap' }))
    } else {
      return [{ provider: 'exchange', incoming: answer.incoming, outgoing: answer.outgoing }]
    }
  }
}

/** Other names that mail servers often have. */
function otherGuesses(domain: string): Pick<ServerPair, 'incoming' | 'outgoing'>[] {
  return [`mail.${domain}`, domain].map(host => ({
    incoming: { host, port: 993, secure: true, starttls: false },
    outgoing: { host, port: 587, secure: false, starttls: true },
  }))
}

/** The servers that the user entered, with the providers that they may belong to, the likeliest first. */
export function enteredServers(
  address: string,
  incoming: ServerEndpoint,
  outgoing: ServerEndpoint,
): ServerPair[] {
  const [here, there] = [incoming, outgoing].map(withLocalAddress) as [ServerEndpoint, ServerEndpoint]
  const known = providerOf(address)
  const isKnown = known !== undefined && known !== BRIDGE && known.incoming.host === incoming.host
  const asEntered = { provider: isKnown ? known.id : 'custom', incoming, outgoing }
  if (!isLoopbackHost(here.host) || !isLoopbackHost(there.host)) return [asEntered]
  // A bridge also serves addresses of the user's own domain, but it never has a trusted certificate.
  const asBridge = { provider: BRIDGE.id, incoming: here, outgoing: there }
  return known === BRIDGE ? [asBridge] : [asEntered, asBridge]
}

/** A name is not sure to lead to this computer, so a bridge is only known by its address. */
function withLocalAddress(endpoint: ServerEndpoint): ServerEndpoint {
  return endpoint.host === 'localhost' ? { ...endpoint, host: BRIDGE.incoming.host } : endpoint
}
