/*
 * Gathers what is stored about the certificate of a signer, and reduces a mail's signature columns
 * to one kind of verdict. The second task uses the first only when the columns alone leave the
 * verdict at "loading".
 */
import { guarded } from '#main/foundation/failures.ts'
import { smimeCertAddresses } from '#main/openpgp/CryptoIdentity.ts'
import { getByFingerprintAny, isExpired } from './certificates/SMIMECertificateDAO.ts'
import type { SignerInfo } from './channels.ts'
import { revocationOf } from './revocation/SmimeRevocationStatus.ts'
import {
  describeSmimeSignature,
  type SmimeVerdict,
  type SmimeVerdictInput,
} from './shared/SmimeSignatureVerdict.ts'

/**
 * The literal `false` lets callers tell this from a `SignerInfo` by testing `found`.
 */
const NOT_FOUND = { found: false } as const

export function smimeSignerFacts(fingerprint: string): SignerInfo | typeof NOT_FOUND {
  const row = getByFingerprintAny(fingerprint)
  if (!row) return NOT_FOUND
  return {
    found: true,
    email: row.email,
    emails: smimeCertAddresses(row),
    subject_cn: row.subject_cn,
    not_after: row.not_after,
    is_expired: isExpired(row),
    trust_status: row.trust_status,
    is_private: row.is_private === 1,
    revocation: revocationOf(row.fingerprint),
  }
}

/** For rules and smart folders. Reads the certificate only when the columns do not decide; never "loading". */
export function smimeSignatureKindOf(mail: Omit<SmimeVerdictInput, 'signer'>): SmimeVerdict['kind'] {
  const { kind } = describeSmimeSignature(mail)
  if (kind !== 'loading') return kind
  // A lookup that throws counts as a certificate that was not found, so one bad row does not stop
  // a rule or a smart folder.
  const signer = guarded(
    '[SmimeSignerFacts] certificate lookup failed:',
    () => smimeSignerFacts(mail.signedBy ?? ''),
    NOT_FOUND,
  )
  return describeSmimeSignature({ ...mail, signer }).kind
}
