import type { X509Certificate } from 'node:crypto'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { guarded } from '#main/foundation/failures.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { certificatesChanged } from '../certificates/certificatesChanged.ts'
import { trustedAnchors, validateChain } from '../certificates/chain.ts'
import { getByFingerprintAny, intermediatesOf } from '../certificates/SMIMECertificateDAO.ts'
import { epochSeconds, normalizeFingerprint, readCerts, tryCert } from '../certificates/SmimeX509.ts'
import type { Revocation } from '../channels.ts'
import { isBuiltInAuthority } from '../shared/authoritySources.ts'
import { isRecent, loadCrl, RETRY_UNREACHABLE_MS } from './crlCache.ts'
import { type CrlCertStatus, checkCertificateAgainstCrl, crlUrlsOf } from './SmimeCrl.ts'
import { revocationCheckEnabled, revocationOf } from './SmimeRevocationStatus.ts'

// Only whole lists are fetched: a question about one certificate would tell its authority whose mail is being read.
// And only for a chain that leads to a trusted authority, so that no stranger can make the app request an address.

const RECHECK_MS = 86_400_000
const SEND_WAIT_MS = 6_000
const NO_DETAILS = { revokedAt: null, reason: null, invalidSince: null, revokedCert: null, problem: null }
const STORE_RESULT = `
  INSERT OR REPLACE INTO smime_cert_revocation
    (fingerprint, status, revoked_at, reason, invalid_since, revoked_cert, problem, checked_at)
  VALUES (@fingerprint, @status, @revokedAt, @reason, @invalidSince, @revokedCert, @problem, @checkedAt)`

type Judgement = CrlCertStatus & Partial<Pick<Revocation, 'revokedCert'>>

const queue = new Set<string>()
let run: Promise<void> | null = null

/** Returns at once; does nothing while the stored result is fresh. */
export function scheduleRevocationCheck(fingerprint: string): void {
  if (!needsCheck(fingerprint)) return
  queue.add(normalizeFingerprint(fingerprint))
  run ??= workOffQueue()
}

/** Before a send: waits a moment for fresh results, and tells whether one of the certificates is revoked. */
export async function refreshRevocation(
  fingerprints: readonly string[],
  limitMs = SEND_WAIT_MS,
): Promise<boolean> {
  const due = fingerprints.filter(needsCheck)
  for (const fingerprint of due) scheduleRevocationCheck(fingerprint)
  if (due.length > 0 && run) await withTimeout(run, limitMs, () => {})
  return fingerprints.some(fingerprint => revocationOf(fingerprint)?.status === 'revoked')
}

function needsCheck(fingerprint: string): boolean {
  if (!fingerprint || !revocationCheckEnabled()) return false
  const stored = revocationOf(fingerprint)
  return !isRecent(
    stored?.checkedAt,
    stored?.problem?.startsWith('unreachable') ? RETRY_UNREACHABLE_MS : RECHECK_MS,
  )
}

async function workOffQueue(): Promise<void> {
  for (const fingerprint of queue) {
    queue.delete(fingerprint)
    await guarded('[SmimeRevocation] check failed:', () => checkRevocationNow(fingerprint))
  }
  run = null
}

async function checkRevocationNow(fingerprint: string): Promise<void> {
  if (isLeaving() || !networkMonitor.isOnline || !needsCheck(fingerprint)) return
  const judgement = await judge(fingerprint)
  if (!judgement || isLeaving()) return
  const before = revocationOf(fingerprint)
  // Only a list takes a revocation back: not a server that is down, and not the certificate's expiry.
  const staysRevoked = before?.status === 'revoked' && judgement.status === 'unknown'
  const result: Revocation = {
    ...NO_DETAILS,
    ...(staysRevoked ? before : judgement),
    checkedAt: epochSeconds(),
  }
  await dbAsync.run(STORE_RESULT, [{ ...result, fingerprint }])

  const shown = ['status', 'revokedAt', 'reason', 'revokedCert', 'problem'] as const
  if (shown.every(field => before?.[field] === result[field])) return
  if (result.status === 'revoked') {
    console.warn(
      `[SmimeRevocation] certificate ${fingerprint.slice(0, 16)}… revoked (${result.reason ?? 'no reason'}, ${result.revokedCert})`,
    )
  }
  certificatesChanged(fingerprint)
}

async function judge(fingerprint: string): Promise<Judgement | undefined> {
  const row = getByFingerprintAny(fingerprint)
  const leaf = row && tryCert(row.cert_pem)
  if (!leaf) return undefined
  const { valid, reason, chain, anchor } = validateChain(
    leaf,
    readCerts(intermediatesOf(row)),
    trustedAnchors(),
  )
  if (!valid || !anchor || chain.length < 2)
    return { status: 'unknown', problem: `no trusted chain${reason ? ` (${reason})` : ''}` }

  // An authority that the user added may keep its lists in the company's network.
  const allowPrivateAddresses = !isBuiltInAuthority(anchor.authority)
  let own: CrlCertStatus | undefined
  for (let link = 0; link < chain.length - 1; link++) {
    const verdict = await verdictForLink(chain[link]!, chain[link + 1]!, allowPrivateAddresses)
    if (verdict.status === 'revoked')
      return { ...verdict, revokedCert: link === 0 ? 'certificate' : 'issuer' }
    own ??= verdict
  }
  return own
}

async function verdictForLink(
  cert: X509Certificate,
  issuer: X509Certificate,
  allowPrivateAddresses: boolean,
): Promise<CrlCertStatus> {
  let verdict: CrlCertStatus = { status: 'unknown', problem: 'no CRL named' }
  for (const url of crlUrlsOf(cert)) {
    const crl = await loadCrl(url, issuer, allowPrivateAddresses)
    verdict =
      typeof crl === 'string'
        ? { status: 'unknown', problem: crl }
        : await checkCertificateAgainstCrl(crl, cert.raw, issuer.raw)
    if (verdict.status !== 'unknown') break
  }
  return verdict
}
