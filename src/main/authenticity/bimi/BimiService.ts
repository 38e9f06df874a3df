/*
 * Finds the brand logo that a sender's domain publishes by BIMI. A lookup first settles what needs
 * no network (DMARC result, setting, organization, cache), then asks DNS for the record and
 * prefers the logo inside a mark certificate to the bare SVG file. Failures on the way become a
 * status, and what the network gave is stored under the organization's domain. Callers that want
 * the same domain at the same time share one lookup.
 */
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { discardBody, readBodyWithLimit, requestGuardedHttps } from '#main/connections/web/GuardedHttps.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { readSetting } from '#main/foundation/settings.ts'
import type { BimiLookupResult } from '../channels.ts'
import { publishedTexts } from '../DnsRecordLookup.ts'
import { parseDkimTagList } from '../dkim/dkimMessage.ts'
import { authenticitySettings } from '../settings.ts'
import { MAX_LOGO_BYTES, verifyMarkCertificate } from './BimiVmcChain.ts'
import { answerOf, type BimiOutcome, bimiLookupDomain, cacheBimiResult, readCachedBimi } from './bimiCache.ts'

const DOWNLOAD_TIMEOUT_MS = 10_000
/**
 * Leaves room for a full-sized logo: 32,768 bytes that do not compress grow by a third twice in
 * base64, to about 58,000 characters, and the other certificates come on top.
 */
const MAX_VMC_BYTES = 102_400

/** The mail of several accounts is checked at the same time, and often has the same senders. */
const lookups = new Map<string, Promise<BimiOutcome>>()

const isEnforcing = (policy: string | null | undefined) => policy === 'quarantine' || policy === 'reject'

/** The logo for a mail that passed DMARC under an enforcing policy. Never rejects. */
export async function lookupBimi(
  fromDomain: string,
  dmarcResult?: string | null,
  dmarcPolicy?: string | null,
): Promise<BimiLookupResult> {
  if (dmarcResult !== 'pass') return answerOf({ status: 'ineligible' })
  if (!readSetting(authenticitySettings.showBrandLogos)) return answerOf({ status: 'disabled' })
  const domain = bimiLookupDomain(fromDomain)
  if (!domain) return answerOf({ status: 'ineligible' })
  // No await stands between get and set, so two callers cannot both start a lookup. One that joins
  // gets the outcome reached with the first caller's policy.
  const lookup = lookups.get(domain) ?? lookUp(domain, dmarcPolicy).finally(() => lookups.delete(domain))
  lookups.set(domain, lookup)
  return answerOf(await lookup)
}

/** Only what an earlier lookup stored, however old. */
export async function lookupBimiCacheOnly(name: string): Promise<BimiLookupResult> {
  if (!readSetting(authenticitySettings.showBrandLogos)) return answerOf({ status: 'disabled' })
  const domain = bimiLookupDomain(name)
  const outcome = domain && (await guarded('[BIMI] Cache read failed:', () => readCachedBimi(domain, true)))
  // A stored “not_found” or error is reported as unknown, since it may be long out of date.
  return answerOf(outcome && outcome.status === 'found' ? outcome : { status: 'unknown' })
}

async function lookUp(domain: string, statedPolicy: string | null | undefined): Promise<BimiOutcome> {
  const known = await guarded('[BIMI] Cache read failed:', () => readCachedBimi(domain))
  if (known) return known
  // Not stored: it would keep the logo away for a week.
  if (!networkMonitor.isOnline) return { status: 'error' }
  const outcome = await askNetwork(domain, statedPolicy).catch(
    (error): BimiOutcome => ({ status: 'error', error: errorMessage(error) }),
  )
  // Errors are stored as well and keep the domain from being asked again for seven days.
  // “ineligible” is stored as “not_found”.
  await guarded('[BIMI] Cache write failed:', () => cacheBimiResult(domain, outcome))
  return outcome
}

async function askNetwork(domain: string, statedPolicy: string | null | undefined): Promise<BimiOutcome> {
  if (!isEnforcing(statedPolicy) && !(await enforcesDmarc(domain))) return { status: 'ineligible' }
  const record = (await publishedTexts(`default._bimi.${domain}`)).find(text => /^v=bimi1/i.test(text))
  const tags = parseDkimTagList(record ?? '')
  const [logoUrl, vmcUrl] = ['l', 'a'].map(name => /^https:\/\/\S+/.exec(tags.get(name) ?? '')?.[0])
  if (!logoUrl) return { status: 'not_found', vmcUrl }

  // A certificate that is refused or cannot be fetched does not end the lookup: the bare SVG is
  // tried next, and verified is then false.
  const certified = vmcUrl
    ? await guarded(`[BIMI] VMC download failed for ${domain}:`, () => certifiedLogo(vmcUrl, domain))
    : undefined
  const svg =
    certified ??
    (await guarded(`[BIMI] SVG download failed for ${domain}:`, () =>
      download(logoUrl, MAX_LOGO_BYTES, /svg|xml/),
    ))
  if (!svg?.length) return { status: 'error', logoUrl, vmcUrl, error: 'SVG download failed' }
  return { status: 'found', logoUrl, vmcUrl, svg, verified: certified !== undefined }
}

async function enforcesDmarc(domain: string): Promise<boolean> {
  // A failed DNS query counts as no policy. “p=reject; sp=none” is not enough either, because mail
  // from subdomains gets the same logo and sp=none leaves them unprotected.
  const records = await publishedTexts(`_dmarc.${domain}`).catch(() => [])
  const tags = records
    .map(text => parseDkimTagList(text.toLowerCase()))
    .find(tags => tags.get('v') === 'dmarc1' && tags.has('p'))
  return isEnforcing(tags?.get('p')) && tags?.get('sp') !== 'none'
}

async function certifiedLogo(url: string, domain: string): Promise<Buffer | undefined> {
  const verdict = verifyMarkCertificate((await download(url, MAX_VMC_BYTES)).toString(), domain)
  if (verdict.verified) return verdict.logoSvg
  console.warn(`[BIMI] VMC refused for ${domain}: ${verdict.reason}`)
  return undefined
}

async function download(url: string, maxBytes: number, wantedType?: RegExp): Promise<Buffer> {
  const response = await requestGuardedHttps(url, { timeoutMs: DOWNLOAD_TIMEOUT_MS })
  const type = response.headers['content-type'] ?? ''
  if (response.statusCode === 200 && (wantedType?.test(type) ?? true))
    return readBodyWithLimit(response, maxBytes)
  // A response that is neither read nor discarded can keep its connection occupied, so this comes
  // before the throw.
  discardBody(response)
  throw new Error(
    response.statusCode === 200 ? `Invalid content type: ${type}` : `HTTP ${response.statusCode}`,
  )
}
