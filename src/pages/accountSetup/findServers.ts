import type { AutodiscoverAnswer, ServerEndpoint } from '#main/accounts/channels.ts'
import {
  BRIDGE,
  domainOf,
  imapServer,
  type MailProvider,
  providerAt,
  providerOf,
  providerToSignInAt,
  smtpServers,
} from '#main/accounts/shared/mailProviders.ts'
import { organizationOf } from '#main/foundation/addresses/organization.ts'
import { isLoopbackHost } from '#main/foundation/LoopbackHost.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'

/** Where a mailbox may be. */
export interface MailServers {
  provider: string
  incoming: ServerEndpoint
  /** The likeliest first. */
  outgoing: ServerEndpoint[]
}

export type ConsentQuestion = Extract<AutodiscoverAnswer, { needsConsent: unknown }>['needsConsent']

/** Somebody waits for the answer, and most domains describe no servers. */
const DISCOVERY_LIMIT_MS = 4_000

/** Who keeps the mailboxes of an address's domain, as far as the servers that take its mail tell. */
export function providerBehind(address: string, exchangers: readonly string[]): MailProvider | undefined {
  const known = exchangers.map(providerAt).find(Boolean)
  return known?.signIn ? providerToSignInAt(known.signIn, address) : known
}

/**
 * Where the mailbox of an address may be whose provider is not known: the servers that are tried together, and then
 * those for which they were in vain. `agree` asks the user before a server outside the address's domain is contacted
 * or gets the password.
 */
export async function* findServers(
  address: string,
  password: string,
  exchangers: readonly string[],
  agree: (question: ConsentQuestion) => Promise<boolean>,
): AsyncGenerator<MailServers[]> {
  const domain = URL.parse(`https://${domainOf(address)}`)?.hostname ?? ''
  const approvedHosts: string[] = []
  const declinedHosts: string[] = []
  const discover = () => {
    const request = { provider: 'exchange', email: address, password, approvedHosts, declinedHosts }
    return withTimeout(window.autodiscover.discover(request), DISCOVERY_LIMIT_MS, () => undefined)
  }
  // Where nobody answers at all, each of them takes its whole time.
  const described = discover()
  const isOwn = (host: string) => isInDomain(host, domain)
  const hosters = exchangers.filter(host => !isOwn(host)).flatMap(serversOfHoster)
  const reached = window.autodiscover.reach(hosters.map(({ incoming }) => incoming))

  const own = [...serversIn(domain), ...exchangers.filter(isOwn).map(host => serversWith(host))]
  yield [...own, ...own.map(overStarttls)]

  const hoster = hosters[(await reached).findIndex(({ ok }) => ok)]
  if (hoster && (await agree({ host: hoster.incoming.host, reason: 'credentials' }))) yield [hoster]

  let answer = await described
  while (answer && 'needsConsent' in answer) {
    const { host } = answer.needsConsent
    const hosts = (await agree(answer.needsConsent)) ? approvedHosts : declinedHosts
    hosts.push(host)
    answer = await discover()
  }
  if (!answer?.ok || answer.source === 'heuristic') return
  yield [{ provider: 'exchange', incoming: answer.incoming, outgoing: [answer.outgoing] }]
}

export const isInDomain = (host: string, domain: string) => `.${host}`.endsWith(`.${domain}`)

/** The names that mail servers mostly have. */
function serversIn(domain: string): MailServers[] {
  const outgoing = [`smtp.${domain}`, `mail.${domain}`, domain].flatMap(smtpServers)
  return [`imap.${domain}`, `mail.${domain}`, domain].map(host => serversWith(host, outgoing))
}

const serversWith = (host: string, outgoing = smtpServers(host)): MailServers => ({
  provider: 'imap',
  incoming: imapServer(host),
  outgoing,
})

/** As universities and servers of one's own often have it alone. */
const overStarttls = ({ incoming, ...more }: MailServers): MailServers => ({
  ...more,
  incoming: { ...incoming, port: 143, secure: false, starttls: true },
})

/** Small ones take the mail with the server that keeps it. */
const serversOfHoster = (exchanger: string): MailServers[] => [
  serversWith(exchanger),
  ...serversIn(organizationOf(exchanger)),
]

/** The servers that the user entered, with the providers that they may belong to, the likeliest first. */
export function enteredServers(
  address: string,
  incoming: ServerEndpoint,
  outgoing: ServerEndpoint,
): MailServers[] {
  const [here, there] = [incoming, outgoing].map(withLocalAddress) as [ServerEndpoint, ServerEndpoint]
  const provider = providerBehind(address, [incoming.host])?.id ?? 'custom'
  // Its port is mostly the one that was proposed, and many servers answer only on the other usual one.
  const otherPorts = smtpServers(outgoing.host).filter(({ port }) => port !== outgoing.port)
  const asEntered = { provider, incoming, outgoing: [outgoing, ...otherPorts] }
  if (!isLoopbackHost(here.host) || !isLoopbackHost(there.host)) return [asEntered]
  // A bridge also serves addresses of the user's own domain, but it never has a trusted certificate.
  const asBridge = { provider: BRIDGE.id, incoming: here, outgoing: [there] }
  return providerOf(address) === BRIDGE ? [asBridge] : [asEntered, asBridge]
}

/** A name is not sure to lead to this computer, so a bridge is only known by its address. */
function withLocalAddress(endpoint: ServerEndpoint): ServerEndpoint {
  return endpoint.host === 'localhost' ? { ...endpoint, host: BRIDGE.incoming.host } : endpoint
}
