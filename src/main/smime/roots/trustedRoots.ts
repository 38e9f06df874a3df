import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { settings } from '#main/foundation/settings.ts'
import { type ChainAnchor, trustedAnchors, validateChain } from '../certificates/chain.ts'
import {
  intermediatesOf,
  list,
  revalidate,
  type SmimeCertificate,
  setTrustStatusOfMany,
} from '../certificates/SMIMECertificateDAO.ts'
import { analyzeCertificate, readCerts, tryCert } from '../certificates/SmimeX509.ts'
import {
  insertTrustedCA,
  listTrustedCAs,
  removeTrustedCA,
  setTrustedCAEnabled,
  updateTrustedCABundle,
} from '../certificates/TrustedCADAO.ts'
import type { Seeding } from '../channels.ts'
import { forgetChainlessResults } from '../revocation/SmimeRevocationStatus.ts'
import { BUILT_IN_SOURCE, TLS_ROOTS_SOURCE } from '../shared/authoritySources.ts'

const VERSION_KEY = 'smimeRootsBundleVersion'
const REMOVED_KEY = 'smimeRootsRemoved'
const TLS_RETIRED_KEY = 'smimeTlsRootsRetired'

/** As script/smimeRoots.ts writes it. */
interface Root {
  label: string
  fingerprint: string
  distrustAfter: number | null
  pem: string
}

const removedRoots = () => parseRowJsonArray<string>(settings().get(REMOVED_KEY))

/** Brings the table up to a new edition of the built-in roots. `force` also brings back those the user removed. */
export async function seedSystemRootCAs({ force = false } = {}): Promise<Seeding> {
  const { version, roots } = (await import('./smimeRoots.json', { with: { type: 'json' } })).default
  // A new database beside old settings has no roots either.
  const isCurrent =
    settings().get(VERSION_KEY) === version && listTrustedCAs().length + removedRoots().length > 0
  if (isCurrent && !force) return { seeded: 0, skipped: 0 }
  if (force) settings().set(REMOVED_KEY, [])

  const seeded = db.transaction(() => storeRoots(roots))()
  const skipped = roots.length - seeded
  settings().set(TLS_RETIRED_KEY, true)
  settings().set(VERSION_KEY, version)
  if (seeded > 0)
    console.info(
      `[S/MIME] ${seeded} bundled e-mail root CAs stored (${skipped} already there or removed by the user).`,
    )
  reevaluateCollectedCertificates()
  return { seeded, skipped }
}

/** A stored root keeps its switch. Returns how many were added. */
function storeRoots(roots: readonly Root[]): number {
  const removed = removedRoots()
  const unmatched = new Map(listTrustedCAs().map(row => [row.fingerprint, row]))
  let seeded = 0
  for (const { label, fingerprint, distrustAfter, pem } of roots) {
    const row = unmatched.get(fingerprint)
    unmatched.delete(fingerprint)
    if (row) {
      updateTrustedCABundle(
        row.id,
        !row.source || row.source === TLS_ROOTS_SOURCE ? BUILT_IN_SOURCE : row.source,
        distrustAfter,
      )
    } else if (!removed.includes(fingerprint)) {
      guarded(`[S/MIME] bundled root ${label} could not be stored:`, () => {
        const facts = analyzeCertificate(pem)
        insertTrustedCA({
          ...facts,
          subject_cn: facts.subject_cn ?? label,
          source: BUILT_IN_SOURCE,
          distrust_after: distrustAfter,
        })
        seeded++
      })
    }
  }
  for (const { id, source } of unmatched.values()) {
    if (source === BUILT_IN_SOURCE) removeTrustedCA(id)
    if (source === TLS_ROOTS_SOURCE && settings().get(TLS_RETIRED_KEY) !== true)
      setTrustedCAEnabled(id, false)
  }
  return seeded
}

/** A built-in root stays away until the user restores the defaults. */
export function removeAuthority(id: number): void {
  const row = removeTrustedCA(id)
  if (row?.source === BUILT_IN_SOURCE)
    settings().set(REMOVED_KEY, [...new Set([...removedRoots(), row.fingerprint])])
  reevaluateCollectedCertificates()
}

/** After the authorities changed. What the user trusted or rejected is left alone. */
export function reevaluateCollectedCertificates(): void {
  forgetChainlessResults()
  const anchors = trustedAnchors()
  const idsWhere = (rows: SmimeCertificate[], vouched: boolean) =>
    rows.filter(row => chainsToAnchor(row, anchors) === vouched).map(({ id }) => id)
  const confirmed = idsWhere(list({ is_private: 0, trust_status: 'pending', source: 'incoming-mail' }), true)
  const withdrawn = idsWhere(list({ is_private: 0, trust_status: 'auto-collected' }), false)
  setTrustStatusOfMany(confirmed, 'auto-collected')
  setTrustStatusOfMany(withdrawn, 'pending')
  if (confirmed.length > 0)
    console.info(`[S/MIME] ${confirmed.length} collected certificates now chain to a trusted CA`)
  if (withdrawn.length > 0)
    console.info(`[S/MIME] ${withdrawn.length} collected certificates no longer chain to a trusted CA`)
}

/** Judged within its own lifetime: an expired certificate still vouches for the mail that it signed. */
function chainsToAnchor(row: SmimeCertificate, anchors: ChainAnchor[]): boolean {
  const leaf = tryCert(row.cert_pem)
  if (!leaf) return false
  const intermediates = readCerts(intermediatesOf(row))
  const start = leaf.validFromDate.getTime()
  const latest = Math.max(start, Math.min(Date.now(), leaf.validToDate.getTime()))
  return [latest, start].some(at => validateChain(leaf, intermediates, anchors, at).valid)
}

/** Fills the facts of certificates that were stored without them. */
export function backfillCertValidation(): void {
  const rows = list().filter(row => row.key_algorithm === null)
  if (rows.length === 0) return
  console.info(`[S/MIME] Backfilling validation for ${rows.length} certificates...`)
  for (const row of rows)
    guarded(`[S/MIME] Backfill failed for cert ${row.fingerprint}:`, () => revalidate(row))
  console.info('[S/MIME] Cert validation backfill complete')
}
