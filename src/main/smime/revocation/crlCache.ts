import { createHash, type X509Certificate } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { discardBody, readBodyWithLimit, requestGuardedHttps } from '#main/connections/web/GuardedHttps.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { moveFile } from '#main/foundation/moveFile.ts'
import { wasThreadEnded } from '#main/mime/parser/messageThreads.ts'
import { app } from '#platform/app.ts'
import { epochSeconds } from '../certificates/SmimeX509.ts'
import { isSignedCrl, type ParsedCrl, parseCrl } from './SmimeCrl.ts'

// Revocation lists are public, so they lie in plain files also beside an encrypted database.

export const RETRY_UNREACHABLE_MS = 3_600_000
const CRL_REFETCH_MS = 86_400_000
const CRL_MAX_BYTES = 30 * 1024 * 1024
const FETCH_TIMEOUT_MS = 30_000
const MAX_PROBLEM_LENGTH = 200

interface CacheRow {
  next_update: number | null
  fetched_at: number | null
  failed_at: number | null
  failure: string | null
}

/** A time in the future is not recent: the clock was set back. */
export function isRecent(seconds: number | null | undefined, lifeMs: number): boolean {
  const age = Date.now() - (seconds ?? 0) * 1000
  return age >= 0 && age < lifeMs
}

const fileNameOf = (url: string) => `${createHash('sha256').update(url).digest('hex').slice(0, 32)}.crl`
const pathOf = (url: string) => join(app.getPath('userData'), 'smime_crl_cache', fileNameOf(url))

/** The list at an address, or why there is none. An earlier download serves for as long as it is current. */
export async function loadCrl(
  url: string,
  issuer: X509Certificate,
  allowPrivateAddresses: boolean,
): Promise<Buffer | string> {
  const row = db.prepare<[string], CacheRow>('SELECT * FROM smime_crl_cache WHERE url = ?').get(url)
  const cached = row && (await cachedList(url, row))
  if (cached && isRecent(row.fetched_at, CRL_REFETCH_MS)) return cached
  if (isRecent(row?.failed_at, RETRY_UNREACHABLE_MS)) return cached ?? row?.failure ?? 'unreachable: error'

  let der: Buffer | undefined
  let crl: ParsedCrl
  try {
    der = await download(url, allowPrivateAddresses)
    crl = parseCrl(der)
    if (!(await isSignedCrl(der, issuer.raw))) throw new Error('CRL signature does not verify')
  } catch (error) {
    if (wasThreadEnded(error)) throw error
    const problem = `${der ? 'invalid CRL' : 'unreachable'}: ${errorMessage(error).slice(0, MAX_PROBLEM_LENGTH)}`
    await noteFailure(url, problem)
    return cached ?? problem
  }
  await store(url, der, crl)
  return der
}

async function cachedList(
  url: string,
  { fetched_at: fetchedAt, next_update: until }: CacheRow,
): Promise<Buffer | undefined> {
  if (!fetchedAt || (until && until < epochSeconds())) return undefined
  try {
    const der = await readFile(pathOf(url))
    parseCrl(der)
    return der
  } catch {
    return undefined
  }
}

async function download(url: string, allowPrivateAddresses: boolean): Promise<Buffer> {
  const response = await requestGuardedHttps(url, {
    timeoutMs: FETCH_TIMEOUT_MS,
    allowHttp: true,
    allowPrivateAddresses,
    headers: { Accept: 'application/pkix-crl, application/x-pkcs7-crl, */*' },
  })
  if (response.statusCode !== 200) {
    discardBody(response)
    throw new Error(`HTTP ${response.statusCode}`)
  }
  const body = await readBodyWithLimit(response, CRL_MAX_BYTES)
  if (!body.subarray(0, 64).includes('-----BEGIN')) return body
  const base64 = /-----BEGIN X509 CRL-----([^-]+)-----END X509 CRL-----/.exec(body.toString('latin1'))?.[1]
  if (!base64) throw new Error('PEM without a CRL')
  return Buffer.from(base64, 'base64')
}

async function store(url: string, der: Buffer, crl: ParsedCrl): Promise<void> {
  const path = pathOf(url)
  const temporary = `${path}.${process.pid}.tmp`
  await mkdir(dirname(path), { recursive: true })
  await writeFile(temporary, der)
  await moveFile(temporary, path)
  await dbAsync.run(
    `INSERT OR REPLACE INTO smime_crl_cache (url, file, this_update, next_update, fetched_at)
    VALUES (@url, @file, @thisUpdate, @nextUpdate, @fetchedAt)`,
    [
      {
        url,
        file: fileNameOf(url),
        thisUpdate: epochSeconds(crl.thisUpdate),
        nextUpdate: crl.nextUpdate === undefined ? null : epochSeconds(crl.nextUpdate),
        fetchedAt: epochSeconds(),
      },
    ],
  )
}

async function noteFailure(url: string, problem: string): Promise<void> {
  console.warn(`[SmimeRevocation] CRL ${url}: ${problem}`)
  await dbAsync.run(
    `INSERT INTO smime_crl_cache (url, failed_at, failure) VALUES (@url, @now, @problem)
    ON CONFLICT (url) DO UPDATE SET failed_at = @now, failure = @problem`,
    [{ url, now: epochSeconds(), problem }],
  )
}
