import { randomBytes } from 'node:crypto'
import { encode, wrap as inLines } from 'nodemailer/lib/base64'
import { findHeaderBodySeparator, headerBlocksOf, outerCryptoHeader } from '#main/mime/raw/MimeRaw.ts'

// The messages that carry a signed or encrypted mail. Their header repeats that of the compiled message, but for
// the fields that describe its content, and Bcc.

type Line = string | Buffer

const CRLF = Buffer.from('\r\n')

const newBoundary = (name: string) => `${name}-${Date.now().toString(16)}-${randomBytes(7).toString('hex')}`
const withCrlf = (armor: string) => armor.trim().replace(/\r?\n/g, '\r\n')

const chunkBase64 = (bytes: Uint8Array) => inLines(encode(Buffer.from(bytes)))

/** `lines` go on with the header, so an empty one must stand before the body. */
function wrap(compiled: Buffer, contentType: string, lines: readonly Line[]): Buffer {
  return Buffer.concat(
    [outerCryptoHeader(headerBlocksOf(compiled), contentType), ...lines].flatMap(line => [
      typeof line === 'string' ? Buffer.from(line, 'latin1') : line,
      CRLF,
    ]),
  )
}

function signedMessage(
  compiled: Buffer,
  entity: Buffer,
  type: { protocol: string; micalg: string; preamble: string },
  signature: readonly string[],
): Buffer {
  const boundary = newBoundary('signed')
  return wrap(
    compiled,
    `multipart/signed; micalg=${type.micalg}; protocol="${type.protocol}"; boundary="${boundary}"`,
    ['', type.preamble, `--${boundary}`, entity, `--${boundary}`, ...signature, `--${boundary}--`],
  )
}

export function pgpSignedMessage(
  compiled: Buffer,
  entity: Buffer,
  armoredSignature: string,
  micalg: string,
): Buffer {
  const preamble = 'This is an OpenPGP/MIME signed message (RFC 4880 and 3156)'
  return signedMessage(compiled, entity, { protocol: 'application/pgp-signature', micalg, preamble }, [
    'Content-Type: application/pgp-signature; name="OpenPGP_signature.asc"',
    'Content-Description: OpenPGP digital signature',
    'Content-Disposition: attachment; filename="OpenPGP_signature.asc"',
    '',
    withCrlf(armoredSignature),
  ])
}

export function pgpEncryptedMessage(compiled: Buffer, armoredMessage: string): Buffer {
  const boundary = newBoundary('pgp-encrypted')
  return wrap(compiled, `multipart/encrypted; protocol="application/pgp-encrypted"; boundary="${boundary}"`, [
    '',
    `--${boundary}`,
    'Content-Type: application/pgp-encrypted',
    'Content-Transfer-Encoding: 7bit',
    '',
    'Version: 1',
    '',
    `--${boundary}`,
    'Content-Type: application/octet-stream',
    'Content-Transfer-Encoding: 7bit',
    '',
    withCrlf(armoredMessage),
    '',
    `--${boundary}--`,
  ])
}

export function smimeSignedMessage(
  compiled: Buffer,
  entity: Buffer,
  signature: Uint8Array,
  micalg: string,
): Buffer {
  const preamble = 'This is an S/MIME signed message.'
  return signedMessage(compiled, entity, { protocol: 'application/pkcs7-signature', micalg, preamble }, [
    'Content-Type: application/pkcs7-signature; name="smime.p7s"',
    'Content-Transfer-Encoding: base64',
    'Content-Disposition: attachment; filename="smime.p7s"',
    'Content-Description: S/MIME Cryptographic Signature',
    '',
    chunkBase64(signature),
  ])
}

export function smimeEnvelopedMessage(compiled: Buffer, envelope: Uint8Array): Buffer {
  return wrap(compiled, 'application/pkcs7-mime; smime-type=enveloped-data; name="smime.p7m"', [
    'Content-Transfer-Encoding: base64',
    'Content-Disposition: attachment; filename="smime.p7m"',
    '',
    chunkBase64(envelope),
  ])
}

/** The message with these folded fields at the end of its header. */
export function withHeaderFields(raw: Buffer, fields: readonly string[]): Buffer {
  const headerEnd = fields.length > 0 && findHeaderBodySeparator(raw)?.headerEnd
  if (!headerEnd) return raw
  return Buffer.concat([
    raw.subarray(0, headerEnd),
    Buffer.from(`\r\n${fields.join('\r\n')}`),
    raw.subarray(headerEnd),
  ])
}
