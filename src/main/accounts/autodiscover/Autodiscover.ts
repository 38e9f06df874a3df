import { resolveSrv } from '#main/authenticity/DnsRecordLookup.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type { AutodiscoverAnswer, AutodiscoverRequest } from '../channels.ts'
import { imapServer, smtpServers } from '../shared/mailProviders.ts'
import {
  buildPoxRequest,
  normalizeHost,
  type PoxAnswer,
  type PoxSettings,
  parsePoxResponse,
  postXml,
} from './poxExchange.ts'

/**
 * Finds the servers of a new account. DNS records, redirects and answers can name any host, and nothing
 * vouches for them: outside the mail domain a host is asked, and gets or serves as a place for the
 * password, only after the user agreed to it by name.
 */

/** Questions without a password, for each discovery. */
const MAX_HOPS = 5
const MAX_HOST_LIST = 20
const SRV_TIMEOUT_MS = 3_000
const DISCOVERY_PATH = '/autodiscover/autodiscover.xml'

const MICROSOFT_SERVERS = serversNamed('outlook.office365.com', 'smtp.office365.com')

type Consent = { host: string; reason: 'foreignHost' | 'credentials' }

type Discovery =
  | ({ outcome: 'found'; host: string } & Pick<PoxSettings, 'incoming' | 'outgoing'>)
  | ({ outcome: 'consent' } & Consent)
  | { outcome: 'none' }

export const autodiscoverRequests = {
  'autodiscover:discover': async (_event, request): Promise<AutodiscoverAnswer> => {
    try {
      return await discover(request)
    } catch (error) {
      return { ok: false, error: String(error) }
    }
  },
} satisfies Handlers

async function discover(request: AutodiscoverRequest): Promise<AutodiscoverAnswer> {
  const provider = String(request.provider ?? '').toLowerCase()
  if (provider === 'outlook' || provider === 'microsoft365') {
    return { ok: true, source: 'static', ...MICROSOFT_SERVERS }
  }
  if (provider !== 'exchange') return { ok: false, error: 'Unsupported provider for autodiscover' }

  const email = String(request.email ?? '').trim()
  const domain = mailDomain(email)
  if (!domain) return { ok: false, error: 'Email address required for autodiscover' }
  const guess = serversNamed(`imap.${domain}`, `smtp.${domain}`)
  const found = await tryPoxAutodiscover({
    email,
    domain,
    password: typeof request.password === 'string' ? request.password : '',
    approved: hostSet(request.approvedHosts),
    declined: hostSet(request.declinedHosts),
  })
  if (found.outcome === 'consent') {
    return { ok: false, needsConsent: { host: found.host, reason: found.reason } }
  }
  if (found.outcome === 'none') return { ok: true, source: 'heuristic', ...guess }
  const { host: sourceHost, incoming = guess.incoming, outgoing = guess.outgoing } = found
  return { ok: true, source: 'pox', sourceHost, incoming, outgoing }
}

function hostSet(hosts: unknown): Set<string> {
  const list: unknown[] = Array.isArray(hosts) ? hosts.slice(0, MAX_HOST_LIST) : []
  return new Set(list.map(normalizeHost).filter(Boolean))
}

function mailDomain(address: string): string {
  const at = address.lastIndexOf('@')
  return at > 0 ? normalizeHost(address.slice(at + 1)) : ''
}

function serversNamed(incoming: string, outgoing: string) {
  return { incoming: imapServer(incoming), outgoing: smtpServers(outgoing)[0]! }
}

interface Search {
  email: string
  /** The domain of the address that the user typed; a redirect to another address does not change it. */
  domain: string
  password: string
  approved: ReadonlySet<string>
  declined: ReadonlySet<string>
}

/** Every request that fails only fails its own candidate. */
async function tryPoxAutodiscover(search: Search): Promise<Discovery> {
  const queue = autodiscoverUrls(search.domain)
  const srvHost = await resolveAutodiscoverSrv(search.domain)
  if (srvHost) queue.push(discoveryUrl(srvHost))
  const tried = new Set<string>()
  let { email } = search
  for (let hops = 0; queue.length > 0 && hops < MAX_HOPS; ) {
    const url = queue.shift()!
    const host = httpsHost(url)
    if (tried.has(url) || !host || search.declined.has(host)) continue
    tried.add(url)
    if (!isTrusted(host, search)) return { outcome: 'consent', host, reason: 'foreignHost' }

    hops++
    const answer = await ask(url, host, email, search)
    if (answer === 'password-refused') return { outcome: 'consent', host, reason: 'credentials' }
    if (!answer) continue
    const { redirectUrl = '', redirectAddr, ...servers } = answer
    if (httpsHost(redirectUrl)) {
      queue.unshift(redirectUrl)
    } else if (redirectAddr) {
      const newDomain = mailDomain(redirectAddr)
      const wasRedirected = email !== search.email
      if (wasRedirected || !newDomain) continue
      email = redirectAddr
      queue.unshift(...autodiscoverUrls(newDomain))
    } else {
      const discovery = judgeServers(host, servers, search)
      if (discovery) return discovery
    }
  }
  return { outcome: 'none' }
}

/** The set-up signs in to these servers next, so the user must know a foreign one. */
function judgeServers(
  host: string,
  servers: Pick<PoxSettings, 'incoming' | 'outgoing'>,
  search: Search,
): Discovery | undefined {
  const names = [servers.incoming, servers.outgoing].flatMap(server => normalizeHost(server?.host) || [])
  if (names.length === 0 || names.some(name => search.declined.has(name))) return undefined
  const foreign = names.find(name => !isTrusted(name, search))
  if (foreign) return { outcome: 'consent', host: foreign, reason: 'credentials' }
  return { outcome: 'found', host, ...servers }
}

/** The password goes only to a host that may have it, and only once the host asks for it. */
async function ask(
  url: string,
  host: string,
  email: string,
  { email: username, domain, password, approved }: Search,
): Promise<PoxSettings | 'password-refused' | undefined> {
  const question = buildPoxRequest(email)
  let answer: PoxAnswer
  try {
    answer = await postXml(url, question)
    if (answer.status === 401 && answer.basicChallenge && password) {
      if (!approved.has(host) && host !== `autodiscover.${domain}`) return 'password-refused'
      answer = await postXml(url, question, { username, password })
    }
  } catch {
    return undefined
  }
  const { status, body, redirectUrl } = answer
  if (body === '') return redirectUrl ? { redirectUrl } : undefined
  return status >= 200 && status < 400 ? parsePoxResponse(body) : undefined
}

function isTrusted(host: string, { domain, approved }: Search): boolean {
  return approved.has(host) || host === domain || host.endsWith(`.${domain}`)
}

/** The empty text for anything but an HTTPS address. */
function httpsHost(url: string): string {
  const { protocol, hostname = '' } = URL.parse(url) ?? {}
  return protocol === 'https:' ? hostname.replace(/\.$/, '') : ''
}

function autodiscoverUrls(domain: string): string[] {
  return [`autodiscover.${domain}`, domain].map(discoveryUrl)
}

function discoveryUrl(host: string): string {
  return `https://${host}${DISCOVERY_PATH}`
}

/** The host of the record that the domain prefers; the empty text without any. */
async function resolveAutodiscoverSrv(domain: string): Promise<string> {
  try {
    const lookup = resolveSrv(`_autodiscover._tcp.${domain}`)
    const records = await withTimeout(lookup, SRV_TIMEOUT_MS, () => [])
    records.sort((one, other) => one.priority - other.priority || other.weight - one.weight)
    return normalizeHost(records[0]?.name)
  } catch {
    return ''
  }
}
