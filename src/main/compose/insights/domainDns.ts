/*
 * Finds out whether a domain has MX records and an SPF policy, and keeps the answer in a database
 * table. A row that is recent enough is returned at once; otherwise both lookups run side by side
 * and their result replaces the row. The table has to be created before the first check for the
 * cache to work.
 */
import { resolveMx, resolveTxt } from '#main/authenticity/DnsRecordLookup.ts'
import { fieldsOf } from '#main/connections/errorFields.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'

const CACHE_TTL_SUCCESS = 24 * 3_600_000
const CACHE_TTL_ERROR = 3_600_000
const DNS_TIMEOUT = 5_000

/** 1 or 0; null where the resolver gave no clear answer. */
interface DomainIntel {
  has_mx: number | null
  has_spf: number | null
  checked_at: number
  error: string | null
}

const CREATE = `
  CREATE TABLE IF NOT EXISTS domain_intel_cache (
    domain TEXT PRIMARY KEY,
    has_mx INTEGER DEFAULT NULL,
    mx_records TEXT DEFAULT NULL,
    has_spf INTEGER DEFAULT NULL,
    spf_record TEXT DEFAULT NULL,
    checked_at INTEGER NOT NULL,
    error TEXT DEFAULT NULL
  )`

const REMEMBER = `
  INSERT OR REPLACE INTO domain_intel_cache (domain, has_mx, mx_records, has_spf, spf_record, checked_at, error)
  VALUES (@domain, @has_mx, @mx_records, @has_spf, @spf_record, @checked_at, @error)`

export function ensureDomainIntelTable(): void {
  db.exec(CREATE)
}

/** Whether the domain takes mail and whether it publishes SPF. */
export async function checkDomainDns(domain: string): Promise<DomainIntel> {
  const read = () =>
    db.prepare<[string], DomainIntel>('SELECT * FROM domain_intel_cache WHERE domain = ?').get(domain)
  const cached = guarded('[RecipientIntel] Cache read failed:', read)
  // One failed lookup of the two is enough to set the error, and such a row is asked for again
  // after an hour instead of a day.
  if (cached && wallAgeMs(cached.checked_at) <= (cached.error ? CACHE_TTL_ERROR : CACHE_TTL_SUCCESS))
    return cached

  const [mx, txt] = await Promise.all([lookUp(resolveMx(domain)), lookUp(resolveTxt(domain))])
  // A TXT record can come in several strings, which belong together without a space: "v=spf" and
  // "1 -all" make "v=spf1 -all".
  const spf = txt.records?.map(strings => strings.join('')).find(text => text.startsWith('v=spf1'))
  // An empty list gives 0 and a missing one null, so a failed lookup is not stored as a domain
  // without records.
  const intel = {
    domain,
    has_mx: mx.records ? Number(mx.records.length > 0) : null,
    mx_records: mx.records ? JSON.stringify(mx.records.map(({ exchange }) => exchange)) : null,
    has_spf: txt.records ? Number(spf !== undefined) : null,
    spf_record: spf ?? null,
    checked_at: Date.now(),
    error: mx.error ?? txt.error ?? null,
  }
  // The caller does not wait for the write, as the answer is already complete.
  void guarded('[RecipientIntel] Cache write failed:', () => dbAsync.run(REMEMBER, [intel]))
  return intel
}

async function lookUp<T>(query: Promise<T[]>): Promise<{ records?: T[]; error?: string }> {
  try {
    return await withTimeout(
      query.then(records => ({ records })),
      DNS_TIMEOUT,
      () => ({ error: 'DNS timeout' }),
    )
  } catch (error) {
    // These two codes are clear answers, that the name or its records do not exist, and become an
    // empty list. Other failures leave the question open.
    const { code } = fieldsOf(error)
    return code === 'ENODATA' || code === 'ENOTFOUND'
      ? { records: [] }
      : { error: errorMessage(error, 'DNS lookup failed') }
  }
}
