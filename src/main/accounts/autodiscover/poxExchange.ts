/*
 * Builds an XML question for an Autodiscover service, posts it over HTTPS and reads mail servers
 * or a redirection from the reply. The steps stay separate: buildPoxRequest makes a body for
 * postXml, and the body that comes back is what parsePoxResponse takes apart. Redirections are
 * handed back as data, from the HTTP header as well as from the XML, so the caller decides where
 * to ask next. An endpoint is produced only for a host that normalizeHost accepts, and it has
 * exactly one of implicit TLS and STARTTLS set.
 */
import { request } from 'node:https'
import { discardBody, readBodyWithLimit } from '#main/connections/web/GuardedHttps.ts'
import { findElements, findText, parseXml, type XmlElement } from '#main/foundation/xml.ts'
import type { ServerEndpoint } from '../channels.ts'

/** One question to an Autodiscover service in its XML form, and what its answers say. */

const AUTODISCOVER_TIMEOUT_MS = 5_000
const MAX_ANSWER_BYTES = 1_048_576

const REQUEST_SCHEMA = 'http://schemas.microsoft.com/exchange/autodiscover/outlook/requestschema/2006'
const RESPONSE_SCHEMA = 'http://schemas.microsoft.com/exchange/autodiscover/outlook/responseschema/2006a'

const IMPLICIT_TLS_PORTS = [993, 465, 995]
const STARTTLS_PORTS = [143, 587, 25, 110]

export interface PoxAnswer {
  status: number
  body: string
  /** Absolute; no redirect is followed by itself. */
  redirectUrl?: string
  /** The service asks for a user name and password. */
  basicChallenge: boolean
}

/** What an answer names; all of it is the answering host's word alone. */
export interface PoxSettings {
  redirectUrl?: string
  redirectAddr?: string
  incoming?: ServerEndpoint
  outgoing?: ServerEndpoint
}

export function buildPoxRequest(email: string): string {
  // The ampersand must go first: replaced second, it would also hit the one in a freshly written
  // &lt; and turn it into &amp;lt;.
  const address = email.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
  return `<?xml version="1.0" encoding="utf-8"?>
<Autodiscover xmlns="${REQUEST_SCHEMA}">
  <Request>
    <EMailAddress>${address}</EMailAddress>
    <AcceptableResponseSchema>${RESPONSE_SCHEMA}</AcceptableResponseSchema>
  </Request>
</Autodiscover>`
}

/** Rejects when the network or the certificate fails, and after 5 s with "timeout". */
export async function postXml(
  url: string,
  body: string,
  auth?: { username: string; password: string },
): Promise<PoxAnswer> {
  const deadline = AbortSignal.timeout(AUTODISCOVER_TIMEOUT_MS)
  const headers: Record<string, string | number> = {
    'Content-Type': 'text/xml; charset=utf-8',
    'Content-Length': Buffer.byteLength(body),
    'User-Agent': 'Pendravell-Autodiscover/1.0',
  }
  if (auth) {
    headers.Authorization = `Basic ${Buffer.from(`${auth.username}:${auth.password}`).toString('base64')}`
  }
  try {
    const { promise, resolve, reject } = Promise.withResolvers<PoxAnswer>()
    request(url, { method: 'POST', headers, signal: deadline }, response => {
      const { statusCode: status = 0, headers } = response
      // A relative Location is resolved against the URL just asked; one that cannot be parsed
      // counts as no redirect.
      const redirectUrl = headers.location && URL.parse(headers.location, url)?.href
      // Finds the scheme at the start or after a comma, so "Negotiate, Basic realm=x" counts and
      // "X-Basic" does not.
      const basicChallenge = /(?:^|,\s*)basic\b/i.test(headers['www-authenticate'] ?? '')
      // Only a 3xx status ends here without a body. A 200 that carries a Location still delivers
      // its body, with redirectUrl beside it.
      if (redirectUrl && status >= 300 && status < 400) {
        discardBody(response)
        return resolve({ status, body: '', redirectUrl, basicChallenge: false })
      }
      readBodyWithLimit(response, MAX_ANSWER_BYTES).then(
        bytes => resolve({ status, body: bytes.toString(), redirectUrl, basicChallenge }),
        reject,
      )
    })
      .on('error', reject)
      .end(body)
    return await promise
  } catch (error) {
    // Once the deadline has passed, whatever error the abort caused is replaced, so callers can
    // tell slowness from other failures by the message.
    throw deadline.aborted ? new Error('timeout') : error
  }
}

export function parsePoxResponse(xml: string): PoxSettings {
  const answer = parseXml(xml)
  const protocols = findElements(answer, 'Protocol').map(protocol => ({
    type: findText(protocol, 'Type').toUpperCase(),
    endpoint: endpointOf(protocol),
  }))
  // Takes the first block of the type that has a usable endpoint; an IMAP block without a valid
  // Server is passed over for a later one.
  const endpoint = (type: string) =>
    protocols.find(protocol => protocol.type === type && protocol.endpoint)?.endpoint
  return {
    redirectUrl: findText(answer, 'RedirectUrl') || undefined,
    redirectAddr: findText(answer, 'RedirectAddr') || undefined,
    incoming: endpoint('IMAP'),
    outgoing: endpoint('SMTP'),
  }
}

function endpointOf(protocol: XmlElement): ServerEndpoint | undefined {
  const host = findText(protocol, 'Server')
  if (!normalizeHost(host)) return undefined
  const announced = Number.parseInt(findText(protocol, 'Port'), 10)
  const usual = findText(protocol, 'Type').toUpperCase() === 'IMAP' ? 993 : 587
  // A missing port parses to NaN, which fails both comparisons like 0 or 70000 does, so IMAP gets
  // 993 and everything else 587.
  const port = announced >= 1 && announced <= 65_535 ? announced : usual
  return {
    host,
    port,
    ...transportSecurity(port, findText(protocol, 'SSL'), findText(protocol, 'Encryption')),
  }
}

/** Never without encryption, whatever was announced. */
function transportSecurity(
  port: number,
  ssl: string,
  encryption: string,
): Pick<ServerEndpoint, 'secure' | 'starttls'> {
  const kind = encryption.toUpperCase()
  // Known implicit ports win over any announcement: 993 with "TLS" stays implicit. Port 587 with
  // SSL "on" becomes STARTTLS, while 1993 with SSL "on" and no Encryption becomes implicit.
  const isImplicit =
    IMPLICIT_TLS_PORTS.includes(port) ||
    kind === 'SSL' ||
    (kind !== 'TLS' && !STARTTLS_PORTS.includes(port) && ssl.toLowerCase() === 'on')
  return { secure: isImplicit, starttls: !isImplicit }
}

/** The form in which two host names are compared; the empty text for what is none. */
export function normalizeHost(value: unknown): string {
  // These characters would let the URL parser read part of the text as path, user or port, so
  // "mail.example.test:993" gives the empty text.
  if (typeof value !== 'string' || value === '' || /[\s/\\?#@:]/.test(value)) return ''
  // The parser lowercases the name, and the final dot goes: "Mail.Example.test." becomes
  // "mail.example.test".
  return URL.parse(`https://${value}`)?.hostname.replace(/\.$/, '') ?? ''
}
