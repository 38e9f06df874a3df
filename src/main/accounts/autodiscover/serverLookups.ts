/*
 * Answers two page requests: which hosts take a domain's mail, and whether given servers accept a
 * connection. Failed lookups become an empty list and failed probes a result with ok false, so one
 * dead server does not spoil the answers for the others.
 */
import { resolveMx } from '#main/authenticity/DnsRecordLookup.ts'
import { reachServer } from '#main/connections/reachServer.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { imapFailureReason } from '../ConnectionTestResult.ts'
import type { ConnectionTestResult, ServerEndpoint } from '../channels.ts'
import { normalizeHost } from './poxExchange.ts'

/** The user waits for both, and an address with a slip in it often leads to a name where nobody answers. */
const MX_TIMEOUT_MS = 2_000
const REACH_TIMEOUT_MS = 3_000
const MAX_SERVERS = 20
const MAX_EXCHANGERS = 4

export const serverLookupRequests = {
  'autodiscover:mail-exchangers': async (_event, domain) => {
    try {
      const records = await withTimeout(resolveMx(normalizeHost(domain)), MX_TIMEOUT_MS, () => [])
      // Sorting comes before the cut, so the four that remain are those with the lowest priority
      // numbers, which MX prefers.
      records.sort((one, other) => one.priority - other.priority)
      // An exchanger without a valid host name becomes an empty list, which flatMap drops.
      return records.slice(0, MAX_EXCHANGERS).flatMap(({ exchange }) => normalizeHost(exchange) || [])
    } catch {
      return []
    }
  },
  'autodiscover:reach': (_event, servers) => Promise.all(servers.slice(0, MAX_SERVERS).map(reach)),
} satisfies Handlers

async function reach(server: ServerEndpoint): Promise<ConnectionTestResult> {
  try {
    await reachServer(server, REACH_TIMEOUT_MS)
    return { ok: true }
  } catch (error) {
    return { ok: false, error: errorMessage(error), reason: imapFailureReason(error) ?? 'timeout' }
  }
}
