/*
 * Counts, for each sender domain, how its evaluated mails of the last 90 days did in SPF, DKIM and
 * DMARC. Summaries stay in memory for ten minutes; one query fetches those that are absent or too
 * old, and the answer is then read from memory.
 */
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { LRUCache } from '#main/foundation/LRUCache.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'

const AUTH_HISTORY_WINDOW_MS = 90 * 86_400_000
const AUTH_HISTORY_TTL_MS = 600_000
const AUTH_HISTORY_MAX_DOMAINS = 500

/** How the mail from a domain has fared in SPF, DKIM and DMARC: three checks for each mail. */
interface AuthSummary {
  domain: string
  totalChecked: number
  spfPass: number
  dkimPass: number
  dmarcPass: number
  failedChecks: number
}

/**
 * Softfail is a failure for SPF alone. Results that are neither a pass nor a failure appear in no
 * count, so passes and failures need not add up to three per mail.
 */
const SUMMARIES = `
  SELECT sender_domain AS domain, COUNT(*) AS totalChecked,
    COUNT(*) FILTER (WHERE auth_spf_result = 'pass') AS spfPass,
    COUNT(*) FILTER (WHERE auth_dkim_result = 'pass') AS dkimPass,
    COUNT(*) FILTER (WHERE auth_dmarc_result = 'pass') AS dmarcPass,
    COUNT(*) FILTER (WHERE auth_spf_result IN ('fail', 'softfail')) + COUNT(*) FILTER (WHERE auth_dkim_result = 'fail')
      + COUNT(*) FILTER (WHERE auth_dmarc_result = 'fail') AS failedChecks
  FROM mails
  WHERE sender_domain IN (SELECT value FROM json_each(@domains)) AND auth_checked = 1 AND date > @since
  GROUP BY sender_domain`

const remembered = new LRUCache<string, { summary?: AuthSummary; at: number }>(AUTH_HISTORY_MAX_DOMAINS)

/** Leaves out the domains from which no evaluated mail came lately. */
export async function getDomainAuthHistories(domains: readonly string[]): Promise<AuthSummary[]> {
  const now = Date.now()
  // An unknown domain gets time 0, which makes it old enough to be queried.
  const missing = domains.filter(
    domain => wallAgeMs(remembered.get(domain)?.at ?? 0, now) >= AUTH_HISTORY_TTL_MS,
  )
  if (missing.length > 0) {
    await guarded('[RecipientIntel] Auth history query failed:', async () => {
      const rows = await dbAsync.all<AuthSummary>(SUMMARIES, [
        {
          domains: JSON.stringify(missing),
          since: now - AUTH_HISTORY_WINDOW_MS,
        },
      ])
      // A domain without a row is remembered too, with no summary, which spares it a new query
      // until the time is up.
      for (const domain of missing)
        remembered.set(domain, { summary: rows.find(row => row.domain === domain), at: now })
    })
  }
  // After a failed query, an outdated summary that is still in memory is used.
  return domains.flatMap(domain => remembered.get(domain)?.summary ?? [])
}
