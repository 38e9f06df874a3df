/*
 * Finds the public keys that a domain publishes for a DKIM selector and remembers each outcome,
 * failures included, in an SQLite table. A lookup tries the table first, then asks the DNS, parses
 * the TXT records and writes the result back. How long a row counts depends on its status. The
 * cache is only a help: when reading or writing it fails, the lookup goes on without it.
 */
import { hasColumn } from '#main/database/schemaProbes.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { publishedTexts } from '../DnsRecordLookup.ts'
import { parseDkimTagList } from './dkimMessage.ts'

export interface PublishedKey {
  keyType: string
  /** Base64. */
  publicKey: string
  /**
   * The parts of the `t` tag: `y:s` becomes `y` and `s`.
   */
  flags: string[]
  revoked: false
}

/**
 * `keys` is empty unless the status is `found`.
 */
export interface KeyLookup {
  status: 'found' | 'not_found' | 'revoked' | 'error'
  keys: PublishedKey[]
  error?: string | null
}

/** A selector has two while its key is being changed. Each may be tried with each signature. */
const MAX_KEYS = 5
/**
 * In milliseconds: a day, an hour, an hour and five minutes. Needs an entry for each status, as
 * `readCache` picks by it. The verifier also uses `error` to decide when an open result is stale.
 */
export const CACHE_TTL_MS = { found: 86_400_000, not_found: 3_600_000, revoked: 3_600_000, error: 300_000 }

export function ensureDkimDnsCacheTable(): void {
  db.exec(`
    CREATE TABLE IF NOT EXISTS dkim_dns_cache (
      domain TEXT NOT NULL,
      selector TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'not_found',
      key_type TEXT,
      public_key_b64 TEXT,
      flags TEXT,
      checked_at INTEGER NOT NULL,
      error TEXT,
      keys_json TEXT,
      PRIMARY KEY (domain, selector)
    )
  `)
  // An existing table is left as it is by the statement above, so the column has to be added
  // separately.
  if (!hasColumn(db, 'dkim_dns_cache', 'keys_json'))
    db.exec('ALTER TABLE dkim_dns_cache ADD COLUMN keys_json TEXT')
}

export function clearDkimDnsCache(): void {
  db.exec('DELETE FROM dkim_dns_cache')
}

/** Never rejects. */
export async function lookupDkimPublicKey(domain: string, selector: string): Promise<KeyLookup> {
  const cached = guarded('[DKIM-DNS] Cache read failed:', () => readCache(domain, selector))
  if (cached) return cached
  // A failed query becomes `error`, not `not_found`, so that a network fault does not pass for a
  // missing key.
  const lookup = await publishedTexts(`${selector}._domainkey.${domain}`).then(
    parseDkimKeyRecord,
    (error): KeyLookup => ({ status: 'error', keys: [], error: errorMessage(error) }),
  )
  guarded('[DKIM-DNS] Cache write failed:', () => writeCache(domain, selector, lookup))
  return lookup
}

function parseDkimKeyRecord(texts: string[]): KeyLookup {
  // A record without a version counts as DKIM1; one with another version or without a `p` tag is
  // ignored.
  const records = texts
    .map(parseDkimTagList)
    .filter(tags => (tags.get('v') || 'DKIM1') === 'DKIM1' && tags.has('p'))
  // An empty key is a revoked one.
  const keys = records
    .filter(tags => tags.get('p'))
    .slice(0, MAX_KEYS)
    .map(
      (tags): PublishedKey => ({
        keyType: tags.get('k')?.toLowerCase() ?? 'rsa',
        publicKey: tags.get('p')!.replace(/\s/g, ''),
        flags: (tags.get('t') ?? '')
          .split(':')
          .map(flag => flag.trim())
          .filter(Boolean),
        revoked: false,
      }),
    )
  // One usable key outweighs any revoked ones beside it. A lone `v=DKIM1; p=` leaves a record but
  // no key, so it is `revoked`; no record at all is `not_found`.
  if (keys.length > 0) return { status: 'found', keys }
  return { status: records.length > 0 ? 'revoked' : 'not_found', keys }
}

function readCache(domain: string, selector: string): KeyLookup | undefined {
  const row = db
    .prepare<[string, string], Omit<KeyLookup, 'keys'> & { checked_at: number; keys_json: unknown }>(
      'SELECT status, error, checked_at, keys_json FROM dkim_dns_cache WHERE domain = ? AND selector = ?',
    )
    .get(domain, selector)
  if (!row || wallAgeMs(row.checked_at) > CACHE_TTL_MS[row.status]) return undefined
  const keys = parseRowJsonArray<PublishedKey>(row.keys_json)
  // Rows from before `keys_json` was added have no list there. They count as a miss, so that the
  // DNS is asked for all keys.
  return row.status === 'found' && keys.length === 0
    ? undefined
    : { status: row.status, keys, error: row.error }
}

/**
 * Replaces the selector's earlier row. The single-key columns hold just the first key; `readCache`
 * takes the keys from `keys_json` alone.
 */
function writeCache(domain: string, selector: string, { status, keys, error = null }: KeyLookup): void {
  const [first] = keys
  db.prepare(`
    INSERT OR REPLACE INTO dkim_dns_cache
      (domain, selector, status, key_type, public_key_b64, flags, checked_at, error, keys_json)
    VALUES (@domain, @selector, @status, @type, @key, @flags, @now, @error, @keys)
  `).run({
    domain,
    selector,
    status,
    error,
    type: first?.keyType ?? null,
    key: first?.publicKey ?? null,
    flags: first?.flags.join() ?? null,
    now: Date.now(),
    keys: first ? JSON.stringify(keys) : null,
  })
}
