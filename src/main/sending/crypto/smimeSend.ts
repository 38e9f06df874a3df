import type { SendCryptoOptions } from '../channels.ts'
import { cryptoSendError } from '../shared/cryptoSendErrors.ts'
import type { CryptoParties } from './cryptoParties.ts'

// No certificate can be used yet, so every wish for S/MIME is refused as it is for a user who has none.

export async function resolveSmimeSendCerts(
  parties: CryptoParties,
  options: SendCryptoOptions,
): Promise<never> {
  throw options.sign
    ? cryptoSendError('SMIME_NO_SIGNING_CERT')
    : cryptoSendError('SMIME_MISSING_CERTS', [...parties.recipients, parties.from])
}
export const applySMIMEToRawMessage = (
  parties: CryptoParties,
  _raw: Buffer,
  options: SendCryptoOptions,
): Promise<Buffer> => resolveSmimeSendCerts(parties, options)
export const hasOwnSmimeCertificate = (_accountId: number, _from: string) => false
