import { ownPgpEncryptionKey } from '#main/openpgp/keys/PGPKeyDAO.ts'
import type { CryptoMethod, SendCryptoOptions } from '../channels.ts'
import { cryptoPartiesOf, type MailParties } from './cryptoParties.ts'
import { applyPgpToRawMessage } from './pgpSend.ts'
import { resolvePgpSendKeys } from './pgpSendKeys.ts'
import { applySMIMEToRawMessage, hasOwnSmimeCertificate, resolveSmimeSendCerts } from './smimeSend.ts'

// The only door from sending and from drafts to OpenPGP and S/MIME.

/** Throws the typed error that the send would end with. */
export async function preflightCrypto(mail: MailParties, options: SendCryptoOptions): Promise<void> {
  if (!options.sign && !options.encrypt) return
  const resolve = options.method === 'smime' ? resolveSmimeSendCerts : resolvePgpSendKeys
  await resolve(cryptoPartiesOf(mail, options.recipientEmails), options)
}

/**
 * The signed or encrypted form of a compiled message; one to be signed must be compiled with `signingMailOptions`.
 * Throws a typed error; never returns the plain bytes.
 */
export function applyCryptoToRawMessage(
  mail: MailParties,
  raw: Buffer,
  options: SendCryptoOptions,
): Promise<Buffer> {
  const apply = options.method === 'smime' ? applySMIMEToRawMessage : applyPgpToRawMessage
  return apply(cryptoPartiesOf(mail, options.recipientEmails), raw, options)
}

export function canEncryptToSelf(method: CryptoMethod, accountId: number, from: string): boolean {
  return method === 'pgp'
    ? ownPgpEncryptionKey(accountId, from).status === 'ok'
    : hasOwnSmimeCertificate(accountId, from)
}

/** A compiled draft, encrypted to its sender alone. It is not signed, which would need the passphrase. Throws a typed error. */
export function encryptDraftToSelf(
  accountId: number,
  raw: Buffer,
  method: CryptoMethod,
  from: string,
): Promise<Buffer> {
  const options = {
    method,
    encrypt: true,
    sign: false,
    signingKeyId: null,
    passphrase: null,
    allowFromMismatch: false,
  }
  return applyCryptoToRawMessage({ mail_account_id: accountId, from, to: [] }, raw, options)
}
