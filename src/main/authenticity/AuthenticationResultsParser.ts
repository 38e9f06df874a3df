import { organizationOf } from '#main/foundation/addresses/organization.ts'
import type { HeaderLine } from '#main/mime/parser/parsedMessage.ts'
import {
  type AuthStatement,
  METHOD_RESULTS,
  readAuthResultsHeader,
  storedDomainValue,
} from './AuthResultsGrammar.ts'
import { cameFromOutside, placeOf, withoutComments } from './fieldPlace.ts'
import { type FieldWriter, type Trust, trustIn } from './ownServers.ts'
import { isRelaxedAligned } from './shared/alignment.ts'

export const AUTH_RESULT_COLUMN_NAMES = [
  'auth_spf_result',
  'auth_spf_domain',
  'auth_dkim_result',
  'auth_dkim_domain',
  'auth_dkim_selector',
  'auth_dkim_count',
  'auth_dmarc_result',
  'auth_dmarc_domain',
  'auth_dmarc_policy',
  'auth_checked',
] as const

type TrustAt = (index: number, authServId: string) => Trust

/**
 * What the receiving server found, by the columns of `mails`. `headers` are in the message's order; fields that
 * `trustOf` does not believe say nothing.
 */
export function parseAuthenticationResults(
  headers: readonly HeaderLine[],
  trustOf: (writer: FieldWriter) => Trust,
) {
  const own = headersOfLastHop(headers)
  const trustAt = (index: number, authServId: string) => trustOf({ authServId, ...placeOf(headers, index) })
  const block = topmostBlock(own, trustAt)
  const stated = (method: string) =>
    block
      .map(field => field.filter(statement => statement.method === method))
      .find(found => found.length > 0) ?? []

  const spf = agreedStatement(stated('spf')) ?? receivedSpf(own, trustAt)
  const dmarc = agreedStatement(stated('dmarc'))
  const signatures = stated('dkim')
  const passed = signatures.filter(({ result }) => result === 'pass')
  const dkim =
    passed.find(({ domain }) => isRelaxedAligned(domain, dmarc?.domain)) ?? passed[0] ?? signatures[0]
  return {
    auth_spf_result: spf.result ?? null,
    auth_spf_domain: spf.domain ?? null,
    auth_dkim_result: dkim?.result ?? null,
    auth_dkim_domain: dkim?.domain ?? null,
    auth_dkim_selector: dkim?.selector ?? null,
    auth_dkim_count: signatures.length,
    auth_dmarc_result: dmarc?.result ?? null,
    auth_dmarc_domain: dmarc?.domain ?? null,
    auth_dmarc_policy: dmarc?.policy ?? null,
    auth_checked: 1,
  }
}

/** Undefined without headers: the row then stays unchecked until a later fetch brings them. */
export function authResultColumns(accountId: number, headers: readonly HeaderLine[] | undefined) {
  return headers?.length
    ? parseAuthenticationResults(headers, writer => trustIn(accountId, writer))
    : undefined
}

/**
 * A server takes away forged fields at most where they bear exactly its own name. So the search ends where the mail came
 * in from outside, behind the first results; filters on the same machine hand it over once more.
 */
function headersOfLastHop(headers: readonly HeaderLine[]): readonly HeaderLine[] {
  const first = headers.findIndex(({ key }) => key.toLowerCase() === 'authentication-results')
  const end = headers.findIndex((header, index) => first >= 0 && index > first && cameFromOutside(header))
  return end < 0 ? headers : headers.slice(0, end)
}

/** The fields that the user's own provider put on top. Anybody, the sender too, may have written those below. */
function topmostBlock(headers: readonly HeaderLine[], trustAt: TrustAt): AuthStatement[][] {
  const block: AuthStatement[][] = []
  let server: string | undefined
  let trust: Trust = 'none'
  for (const [index, { key, value }] of headers.entries()) {
    if (key.toLowerCase() !== 'authentication-results' || !value) continue
    const { authServId, malformed, statements } = readAuthResultsHeader(value)
    if (server === undefined) trust = trustAt(index, authServId)
    else if (!isSameServer(authServId, server)) break
    if (trust === 'none') break
    server ??= authServId
    block.push(trust === 'full' ? statements : statements.filter(isDisowning))
    if (malformed) break
  }
  return block
}

const isDisowning = ({ method, result }: AuthStatement) => method === 'dmarc' && result === 'fail'

/** Some providers have a name for each method, such as "dmarc.example.com" and "spf.example.com". */
function isSameServer(one: string, other: string): boolean {
  return (
    one === other ||
    (/(?:^|[.-])(?:spf|dkim|dmarc|bimi|arc)[.-]/.test(other) && organizationOf(one) === organizationOf(other))
  )
}

/** Where a field contradicts itself, its weakest result stands, for no domain. */
function agreedStatement(statements: AuthStatement[]): AuthStatement | undefined {
  const [first] = statements
  if (!first) return undefined
  if (statements.every(({ result, domain }) => result === first.result && domain === first.domain))
    return { ...first, policy: statements.find(({ policy }) => policy)?.policy }
  const { method, result } = statements.find(({ result }) => result !== 'pass') ?? first
  return { method, result }
}

function receivedSpf(headers: readonly HeaderLine[], trustAt: TrustAt): Partial<AuthStatement> {
  const index = headers.findIndex(({ key, value }) => key.toLowerCase() === 'received-spf' && value)
  const value = headers[index]?.value ?? ''
  const properties = withoutComments(value)
  const writer = (/\breceiver=([^\s;)]+)/i.exec(properties) ?? /^\s*\w+\s*\(([\w.-]+):/.exec(value))?.[1]
  if (!writer || trustAt(index, writer.toLowerCase()) !== 'full') return {}
  const text = value.trim().toLowerCase()
  const from = (/envelope-from=([^\s;)]+)/i.exec(properties) ?? /sender=([^\s;)]+)/i.exec(properties))?.[1]
  return {
    result: METHOD_RESULTS.spf.find(result => text.startsWith(result)),
    domain: from && storedDomainValue(from.replace(/[<>"]/g, ''), false),
  }
}
