import type { CryptoMethod, SendCryptoOptions } from '../channels.ts'
import { normalizeEmailAddress } from '../outgoingAddresses.ts'
import type { SendRequest } from '../sendRequest.ts'
import { cryptoSendError } from '../shared/cryptoSendErrors.ts'

/**
 * The only door from sending and from drafts to OpenPGP and S/MIME. No key or certificate can
 * be used yet, so every wish for crypto is refused as it is for a user who has none.
 */

export type MailParties = Pick<SendRequest, 'mail_account_id' | 'from' | 'to' | 'cc' | 'bcc'>

/** Throws the typed error that the send would end with. */
export async function preflightCrypto(parties: MailParties, options: SendCryptoOptions): Promise<void> {
  if (options.sign || options.encrypt) throw missingKeys(parties, options)
}

/** The signed or encrypted form of a compiled message. Throws a typed error; never answers the plain bytes. */
export async function applyCryptoToRawMessage(
  parties: MailParties,
  _raw: Buffer,
  options: SendCryptoOptions,
): Promise<Buffer> {
  throw missingKeys(parties, options)
}

export function canEncryptToSelf(_method: CryptoMethod, _accountId: number, _from: string): boolean {
  return false
}

/** A compiled draft, encrypted to its sender alone. Throws a typed error. */
export async function encryptDraftToSelf(
  _accountId: number,
  _raw: Buffer,
  method: CryptoMethod,
  from: string,
): Promise<Buffer> {
  throw cryptoSendError(method === 'smime' ? 'SMIME_MISSING_CERTS' : 'PGP_MISSING_KEYS', [
    normalizeEmailAddress(from),
  ])
}

function missingKeys(
  { from, to, cc = [], bcc = [] }: MailParties,
  { method, sign }: SendCryptoOptions,
): Error {
  if (sign) return cryptoSendError(method === 'smime' ? 'SMIME_NO_SIGNING_CERT' : 'PGP_NO_SIGNING_KEY')
  const addresses = new Set([...to, ...cc, ...bcc, from].map(normalizeEmailAddress))
  return cryptoSendError(method === 'smime' ? 'SMIME_MISSING_CERTS' : 'PGP_MISSING_KEYS', [...addresses])
}
