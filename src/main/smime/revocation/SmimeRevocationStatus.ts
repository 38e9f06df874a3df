import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { normalizeFingerprint } from '../certificates/SmimeX509.ts'
import type { Revocation } from '../channels.ts'
import { smimeSettings } from '../settings.ts'

const STORED_RESULT = `
  SELECT iif(status IN ('good', 'revoked'), status, 'unknown') AS status, revoked_at AS revokedAt, reason,
    invalid_since AS invalidSince, revoked_cert AS revokedCert, problem, checked_at AS checkedAt
  FROM smime_cert_revocation WHERE fingerprint = ?`

export function revocationCheckEnabled(): boolean {
  return readSetting(smimeSettings.checkRevocation)
}

/** What the last check found; null without one, and while checks are switched off. */
export function revocationOf(fingerprint: string): Revocation | null {
  if (!revocationCheckEnabled()) return null
  return prepared<Revocation>(db, STORED_RESULT).get(normalizeFingerprint(fingerprint)) ?? null
}

/** After the authorities changed: a certificate that had no trusted chain, and so no check, may have one now. */
export function forgetChainlessResults(): void {
  db.prepare(`DELETE FROM smime_cert_revocation WHERE problem LIKE 'no trusted chain%'`).run()
}

/** The one rule for no longer signing with a certificate or encrypting to it. */
export function certificateRevoked(row: { fingerprint: string; is_revoked: number | null }): boolean {
  return Boolean(row.is_revoked) || revocationOf(row.fingerprint)?.status === 'revoked'
}
