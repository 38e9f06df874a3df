import {
  fetchKeyserver,
  resolveKeyserverBase,
  userIdsContainEmail,
} from '#main/connections/web/KeyserverLookup.ts'
import { guarded } from '#main/foundation/failures.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { Answer, KeyserverResult } from '../channels.ts'
import { pgpSettings } from '../settings.ts'
import { storeArrivedPublicKey } from './arrivingKeys.ts'
import { analyzeArmoredKey, type KeyAnalysis } from './PGPManager.ts'
import { extractArmoredPublicKeyBlocks } from './publicKeyBlocks.ts'

// `server` is what the request names: nothing for the one in the settings, Proton, or an HTTPS address.

const KEYSERVER_TIMEOUT_MS = 10_000
const MAX_KEYSERVER_RESPONSE_BYTES = 5 * 1024 * 1024

const isProtonServer = (server: string) => /^proton$|protonmail/i.test(server)
const baseOf = (server: string) => resolveKeyserverBase(server || readSetting(pgpSettings.keyserver))
const protonUrl = (search: string) =>
  `${readSetting(pgpSettings.protonKeyserver)}?op=get&search=${encodeURIComponent(search)}`

/** A key ID is no fingerprint: anybody can make a key that has it. */
function fingerprintIn(query: string): string | null {
  const digits = query.replace(/\s|^0x/gi, '').toUpperCase()
  return /^(?:[0-9A-F]{40}|[0-9A-F]{64})$/.test(digits) ? digits : null
}

/** Null when the server has nothing. */
async function fetchArmored(url: string): Promise<string | null> {
  const response = await fetchKeyserver(url, { timeoutMs: KEYSERVER_TIMEOUT_MS })
  if (!response.ok) {
    await response.body?.cancel()
    return null
  }
  const chunks: Uint8Array[] = []
  let length = 0
  for await (const chunk of response.body ?? []) {
    length += chunk.length
    if (length > MAX_KEYSERVER_RESPONSE_BYTES)
      throw new Error(`Keyserver response exceeds ${MAX_KEYSERVER_RESPONSE_BYTES} byte limit`)
    chunks.push(chunk)
  }
  const text = Buffer.concat(chunks).toString()
  return text.includes('-----BEGIN PGP') ? text : null
}

async function resultsAt(url: string, source: string, query: string): Promise<KeyserverResult[]> {
  const found: KeyAnalysis[] = []
  for (const block of extractArmoredPublicKeyBlocks(await fetchArmored(url))) {
    const key = await guarded('Keyserver block analyze failed:', () => analyzeArmoredKey(block))
    if (key && !key.privateKeyArmored) found.push(key)
  }
  return found.map(key => ({
    fingerprint: key.fingerprint,
    key_id: key.keyID,
    primary_email: key.primaryEmail,
    user_ids: key.userIDs,
    armored: key.publicKeyArmored,
    source,
    ...(query.includes('@') && { query_email_match: userIdsContainEmail(key.userIDs, query) }),
  }))
}

/** Stores nothing. Throws when a server cannot be asked. */
export async function searchKeyserver(
  query: string,
  server: string,
): Promise<Answer<{ results: KeyserverResult[] }>> {
  if (!query) return { ok: false, error: 'Empty query.' }
  const isAtProton = readSetting(pgpSettings.protonDomains).some(domain =>
    query.toLowerCase().endsWith(`@${domain}`),
  )
  if (isProtonServer(server) || (!server && isAtProton)) {
    const results = await resultsAt(protonUrl(query), readSetting(pgpSettings.protonKeyserver), query)
    if (server || results.length > 0) return { ok: true, results }
  }
  const base = baseOf(server)
  const fingerprint = fingerprintIn(query)
  if (fingerprint) {
    const results = await resultsAt(`${base}/vks/v1/by-fingerprint/${fingerprint}`, base, query)
    return { ok: true, results: results.filter(result => result.fingerprint === fingerprint).slice(0, 1) }
  }
  const url = `${base}/vks/v1/by-email/${encodeURIComponent(query)}`
  const rank = (result: KeyserverResult) => Number(result.query_email_match === false)
  return { ok: true, results: (await resultsAt(url, url, query)).sort((a, b) => rank(a) - rank(b)) }
}

/** Throws when the server cannot be asked. */
export async function refreshKeyFromKeyserver(query: string, server: string): Promise<Answer> {
  const fingerprint = fingerprintIn(query)
  if (!fingerprint) return { ok: false, error: t('mainProcess.pgp.invalidFingerprint') }
  const atProton = isProtonServer(server)
  const armored = await fetchArmored(
    atProton ? protonUrl(fingerprint) : `${baseOf(server)}/vks/v1/by-fingerprint/${fingerprint}`,
  )
  if (!armored)
    return {
      ok: false,
      error: t(atProton ? 'mainProcess.pgp.keyNotOnProtonServer' : 'mainProcess.pgp.keyNotOnKeyserver'),
    }
  const key = await analyzeArmoredKey(armored)
  if (key.privateKeyArmored) return { ok: false, error: t('mainProcess.pgp.serverReturnedPrivateKey') }
  if (key.fingerprint !== fingerprint) return { ok: false, error: t('mainProcess.pgp.fingerprintMismatch') }
  await storeArrivedPublicKey(key)
  return { ok: true }
}
