import { headerBlocksOf } from '#main/mime/raw/MimeRaw.ts'
import { ownPgpEncryptionKey } from '#main/openpgp/keys/PGPKeyDAO.ts'
import type { CryptoMethod, SendCryptoOptions } from '../channels.ts'
import { cryptoPartiesOf, type MailParties } from '../crypto/cryptoParties.ts'
import { applyPgpToRawMessage } from '../crypto/pgpSend.ts'
import { refuseKeyOfOtherSender, resolvePgpSendKeys } from '../crypto/pgpSendKeys.ts'
import { applySMIMEToRawMessage, hasOwnSmimeCertificate, resolveSmimeSendCerts } from '../crypto/smimeSend.ts'
import { withHeaderFields } from '../crypto/wrappers.ts'
import { envelopeOf } from '../messageAssembly.ts'
import type { SendRequest } from '../sendRequest.ts'
import type { Envelope } from '../writeMessage.ts'

// The only door from sending and from drafts to OpenPGP and S/MIME.

/** Throws the typed error that the send would end with. */
export async function preflightCrypto(mail: MailParties, options: SendCryptoOptions): Promise<void> {
  if (!options.sign && !options.encrypt) return
  const resolve = options.method === 'smime' ? resolveSmimeSendCerts : resolvePgpSendKeys
  await resolve(cryptoPartiesOf(mail, options.recipientEmails), options)
}

/** For a user who can still be asked: throws what he should know, though the mail could leave. */
export function refuseUnasked(mail: MailParties, options: SendCryptoOptions): void {
  if (options.method !== 'smime') refuseKeyOfOtherSender(cryptoPartiesOf(mail), options)
}

/** One delivery of a mail: what goes to these recipients alone. */
export interface Delivery {
  envelope: Envelope
  /** May encrypt the mail only now, so that a large one isn't held once for each recipient. */
  bytes(): Promise<Buffer>
}

/**
 * The signed or encrypted form of a compiled message; one to be signed must be compiled for that.
 * The first delivery is also the sender's copy, even if it goes to nobody. An encrypted message names the keys of all
 * who can read it, so each Bcc recipient gets one apart. Throws a typed error; never returns the plain bytes.
 */
export async function protectMessage(
  mail: MailParties & Pick<SendRequest, 'recipientNames'>,
  { raw, envelope }: { raw: Buffer; envelope: Envelope },
  options: SendCryptoOptions,
): Promise<[Delivery, ...Delivery[]]> {
  const { to: visible } = await envelopeOf({ ...mail, bcc: [] })
  const isVisible = (address: string) => visible.some(one => one.toLowerCase() === address.toLowerCase())
  const hidden = new Map<string, string>()
  for (const entry of options.encrypt ? (mail.bcc ?? []) : [])
    for (const address of (await envelopeOf({ ...mail, to: [entry], cc: [], bcc: [] })).to)
      if (!isVisible(address)) hidden.set(address, entry)
  // A key that is missing for one of them must stop the mail before anybody has it.
  if (hidden.size > 0) await preflightCrypto(mail, options)

  const first = await applyCryptoToRawMessage(hidden.size > 0 ? { ...mail, bcc: [] } : mail, raw, options)
  const apart = [...hidden].map(([address, entry]) => ({
    envelope: { ...envelope, to: [address] },
    bytes: () =>
      applyCryptoToRawMessage({ ...mail, to: [], cc: [], bcc: [entry] }, raw, {
        ...options,
        recipientEmails: undefined,
      }),
  }))
  return [
    {
      envelope: { ...envelope, to: envelope.to.filter(address => !hidden.has(address)) },
      bytes: async () => first,
    },
    ...apart,
  ]
}

function applyCryptoToRawMessage(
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

/**
 * A compiled draft, encrypted to its sender alone. It is not signed, which would need the passphrase. Its Bcc field
 * stays readable, as in a plain draft: another device reads the recipients from there. Throws a typed error.
 */
export async function encryptDraftToSelf(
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
  const encrypted = await applyCryptoToRawMessage({ mail_account_id: accountId, from, to: [] }, raw, options)
  const bcc = headerBlocksOf(raw).filter(({ lowerName }) => lowerName === 'bcc')
  return withHeaderFields(
    encrypted,
    bcc.map(field => field.raw),
  )
}
