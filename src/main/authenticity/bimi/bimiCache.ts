import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { getDomain } from 'tldts'
import { hasColumn } from '#main/database/schemaProbes.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isFreemailDomain } from '#main/foundation/addresses/freemail.ts'
import { organizationOf } from '#main/foundation/addresses/organization.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { app } from '#platform/app.ts'
import type { BimiLookupResult } from '../channels.ts'
import { domainOfAuthValue } from '../shared/alignment.ts'
import { SVG_DATA_URI_PREFIX } from './BimiVmcChain.ts'

// One row and one file for each organization. Logos are public, so they lie in plain files.

const DAY_MS = 86_400_000
const CACHE_TTL_FOUND_MS = 30 * DAY_MS
const CACHE_TTL_NEGATIVE_MS = 7 * DAY_MS
/** Raised when the rules for mark certificates change. */
const VALIDATION_VERSION = 2

export interface BimiOutcome {
  status: BimiLookupResult['status']
  logoUrl?: string
  vmcUrl?: string | null
  svg?: Buffer
  verified?: boolean
  error?: string
}

interface CacheRow {
  status: 'found' | 'not_found' | 'error'
  vmc_url: string | null
  checked_at: number
  vmc_verified: number
  validation_version: number
}

export function answerOf({ status, vmcUrl = null, svg, verified = false }: BimiOutcome): BimiLookupResult {
  return { status, logoDataUrl: svg ? SVG_DATA_URI_PREFIX + svg.toString('base64') : null, vmcUrl, verified }
}

/**
 * All that is ever asked for: a subdomain may name the single recipient. Neither a hosting platform nor a free mail
 * service speaks for its customers.
 */
export function bimiLookupDomain(name: string): string | undefined {
  const domain = domainOfAuthValue(name)
  const registered = isFreemailDomain(domain) ? null : getDomain(domain)
  return registered === organizationOf(domain) ? registered : undefined
}

export function ensureBimiCacheTable(): void {
  // A table in the form of an older version holds nothing that cannot be fetched again.
  if (!hasColumn(db, 'bimi_cache', 'validation_version')) db.exec('DROP TABLE IF EXISTS bimi_cache')
  db.exec(`
    CREATE TABLE IF NOT EXISTS bimi_cache (
      domain TEXT PRIMARY KEY,
      status TEXT NOT NULL DEFAULT 'not_found',
      logo_url TEXT,
      vmc_url TEXT,
      cached_svg_path TEXT,
      checked_at INTEGER NOT NULL,
      error TEXT,
      vmc_verified INTEGER NOT NULL DEFAULT 0,
      validation_version INTEGER NOT NULL DEFAULT 0
    )
  `)
}

/** Never the path in the row, which may have come with a backup from anywhere. */
const logoFileOf = (domain: string) =>
  join(app.getPath('userData'), 'bimi_cache', `${domain.replace(/[^a-z0-9.-]/g, '_')}.svg`)

export async function readCachedBimi(domain: string, atAnyAge = false): Promise<BimiOutcome | undefined> {
  const row = db.prepare<[string], CacheRow>('SELECT * FROM bimi_cache WHERE domain = ?').get(domain)
  if (!row) return undefined
  const { status, vmc_url: vmcUrl } = row
  const lifetime = status === 'found' ? CACHE_TTL_FOUND_MS : CACHE_TTL_NEGATIVE_MS
  if (!atAnyAge && wallAgeMs(row.checked_at) > lifetime) return undefined
  if (status !== 'found') return { status, vmcUrl }
  if (vmcUrl && row.validation_version < VALIDATION_VERSION) return undefined
  const svg = await readFile(logoFileOf(domain)).catch(() => undefined)
  return svg?.length ? { status, vmcUrl, svg, verified: row.vmc_verified === 1 } : undefined
}

export async function cacheBimiResult(domain: string, outcome: BimiOutcome): Promise<void> {
  const { status, logoUrl = null, vmcUrl = null, svg, verified = false, error = null } = outcome
  const file = logoFileOf(domain)
  if (svg) {
    await mkdir(dirname(file), { recursive: true })
    await writeFile(file, svg)
  }
  db.prepare(`
    INSERT OR REPLACE INTO bimi_cache
      (domain, status, logo_url, vmc_url, cached_svg_path, checked_at, error, vmc_verified, validation_version)
    VALUES (@domain, @status, @logoUrl, @vmcUrl, @file, @now, @error, @verified, ${VALIDATION_VERSION})
  `).run({
    domain,
    logoUrl,
    vmcUrl,
    error,
    status: status === 'ineligible' ? 'not_found' : status,
    file: svg ? file : null,
    now: Date.now(),
    verified: Number(verified),
  })
}
