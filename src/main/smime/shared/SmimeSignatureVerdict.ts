import { parseFromHeader } from '#main/foundation/addresses/addressHeaders.ts'
import type { Revocation, TrustStatus } from '../channels.ts'

// A mail stores only what its check found. The verdict is judged again each time, so a certificate that is confirmed,
// rejected or revoked later reaches the stored mail too.

const COMPROMISES = ['keyCompromise', 'cACompromise', 'aACompromise']

type SmimeSignerFacts =
  | { found: false }
  | {
      found: true
      trust_status: TrustStatus | null
      emails: string[]
      is_private: boolean
      revocation?: Revocation | null
    }

export interface SmimeVerdictInput {
  status: string | null | undefined
  signatureValid: boolean | number | null | undefined
  signedBy: string | null | undefined
  /** Missing while the caller still waits for it. */
  signer?: SmimeSignerFacts | null
  senderAddress: string | null | undefined
  /** The mail's date in milliseconds. */
  receivedAt?: number | null
}

export type SmimeVerdict =
  | { kind: 'none' | 'invalid' | 'unchecked' | 'loading' | 'verified'; reason: null }
  | { kind: 'unconfirmed'; reason: 'cert-not-stored' | 'cert-unconfirmed' }
  | { kind: 'revoked'; reason: 'cert-revoked' | 'issuer-revoked' }
  | { kind: 'mismatch'; reason: 'cert-rejected' | 'sender-mismatch' }

export function isVouchedFor(trust: TrustStatus | null | undefined): boolean {
  return trust === 'trusted' || trust === 'auto-collected'
}

export function describeSmimeSignature(mail: SmimeVerdictInput): SmimeVerdict {
  const { status, signatureValid, signer } = mail
  if (status !== 'signed' && status !== 'signed+encrypted') return { kind: 'none', reason: null }
  if (signatureValid === false || signatureValid === 0) return { kind: 'invalid', reason: null }
  if (signatureValid !== true && signatureValid !== 1) return { kind: 'unchecked', reason: null }
  if (!mail.signedBy || signer?.found === false) return { kind: 'unconfirmed', reason: 'cert-not-stored' }
  if (!signer) return { kind: 'loading', reason: null }

  const { revocation } = signer
  if (revocation?.status === 'revoked' && revocationAffectsSignature(revocation, mail.receivedAt))
    return {
      kind: 'revoked',
      reason: revocation.revokedCert === 'issuer' ? 'issuer-revoked' : 'cert-revoked',
    }
  if (signer.trust_status === 'rejected') return { kind: 'mismatch', reason: 'cert-rejected' }
  const sender = parseFromHeader(mail.senderAddress).address.toLowerCase()
  if (!sender || !signer.emails.includes(sender)) return { kind: 'mismatch', reason: 'sender-mismatch' }
  if (signer.is_private || isVouchedFor(signer.trust_status)) return { kind: 'verified', reason: null }
  return { kind: 'unconfirmed', reason: 'cert-unconfirmed' }
}

/** A routine revocation leaves earlier mail alone. A stolen key could have signed with any date. */
function revocationAffectsSignature(revocation: Revocation, receivedAt: number | null | undefined): boolean {
  if (COMPROMISES.includes(revocation.reason ?? '') || !receivedAt) return true
  const since = [revocation.revokedAt, revocation.invalidSince]
    .filter(time => time !== null)
    .filter(time => time > 0)
  return since.length === 0 || Math.min(...since) * 1000 <= receivedAt
}

/** A mail's date, however a row or a page holds it, in milliseconds. */
export function receivedAtOf(date: unknown): number | null {
  const isWritten = typeof date === 'string' && Number.isNaN(Number(date))
  const ms = isWritten ? Date.parse(date) : Number(date)
  return Number.isFinite(ms) && ms > 0 ? ms : null
}
