import { smimeCertCoversAddress } from '#main/openpgp/CryptoIdentity.ts'
import {
  chooseRecipientCertificates,
  getById,
  getEncryptionCertForIdentity,
  getSigningCertForIdentity,
  intermediatesOf,
  isExpired,
  privateKeyOf,
  type SmimeCertificate,
} from '#main/smime/certificates/SMIMECertificateDAO.ts'
import { refreshRevocation } from '#main/smime/revocation/SmimeRevocation.ts'
import { certificateRevoked } from '#main/smime/revocation/SmimeRevocationStatus.ts'
import { isVouchedFor } from '#main/smime/shared/SmimeSignatureVerdict.ts'
import type { SendCryptoOptions } from '../channels.ts'
import { cryptoSendError } from '../shared/cryptoSendErrors.ts'
import { type CryptoParties, refuseFor } from './cryptoParties.ts'
import { protectWithSmime } from './protectedForms.ts'

interface SendCertificates {
  signing?: { certificate: SmimeCertificate; privateKeyPem: string }
  /** Each once, the sender's among them. */
  recipients?: SmimeCertificate[]
}

const isTrusted = ({ trust_status }: SmimeCertificate) => isVouchedFor(trust_status)

export function hasOwnSmimeCertificate(accountId: number, from: string): boolean {
  return Boolean(getEncryptionCertForIdentity(accountId, from)?.cert_pem)
}

/** Waits a few seconds for fresh revocation lists. Throws a typed error. */
export async function resolveSmimeSendCerts(
  parties: CryptoParties,
  options: SendCryptoOptions,
): Promise<SendCertificates> {
  const resolve = (): SendCertificates => ({
    signing: options.sign ? resolveSmimeSigningCert(parties, options) : undefined,
    recipients: options.encrypt ? resolveSmimeRecipientCerts(parties) : undefined,
  })
  const known = resolve()
  const used = [known.signing?.certificate ?? [], known.recipients ?? []].flat()
  return (await refreshRevocation(used.map(({ fingerprint }) => fingerprint))) ? resolve() : known
}

function resolveSmimeSigningCert(
  { accountId, from }: CryptoParties,
  { signingKeyId, allowFromMismatch }: SendCryptoOptions,
) {
  const certificate = (signingKeyId && getById(signingKeyId)) || getSigningCertForIdentity(accountId, from)
  if (!certificate?.is_private) throw cryptoSendError('SMIME_NO_SIGNING_CERT')
  if (certificateRevoked(certificate)) throw cryptoSendError('SMIME_SIGNING_CERT_REVOKED')
  if (isExpired(certificate)) throw cryptoSendError('SMIME_SIGNING_CERT_EXPIRED')
  if (!allowFromMismatch && !smimeCertCoversAddress(certificate, from))
    throw cryptoSendError('SMIME_SIGN_FROM_MISMATCH', [from])
  const privateKeyPem = privateKeyOf(certificate).value
  if (!privateKeyPem) throw cryptoSendError('SMIME_KEY_UNAVAILABLE')
  return { certificate, privateKeyPem }
}

function resolveSmimeRecipientCerts({ accountId, from, recipients }: CryptoParties): SmimeCertificate[] {
  const choices = [
    ...chooseRecipientCertificates(recipients),
    { address: from, chosen: getEncryptionCertForIdentity(accountId, from), named: [] },
  ]
  const lacking = choices.filter(({ chosen }) => !chosen)
  refuseFor(
    'SMIME_UNTRUSTED_CERTS',
    lacking.flatMap(({ address, named }) => (named.every(isTrusted) ? [] : address)),
  )
  refuseFor(
    'SMIME_MISSING_CERTS',
    lacking.map(({ address }) => address),
  )
  return [...new Map(choices.map(({ chosen }) => [chosen!.fingerprint, chosen!])).values()]
}

/** Signs first, and encrypts the whole signed message. The options ask for one or both. */
export async function applySMIMEToRawMessage(
  parties: CryptoParties,
  raw: Buffer,
  options: SendCryptoOptions,
): Promise<Buffer> {
  const { signing, recipients } = await resolveSmimeSendCerts(parties, options)
  return protectWithSmime(raw, {
    signing: signing && {
      signingCertPem: signing.certificate.cert_pem,
      privateKeyPem: signing.privateKeyPem,
      intermediates: intermediatesOf(signing.certificate),
    },
    recipientCertPems: recipients?.map(({ cert_pem }) => cert_pem),
  })
}
