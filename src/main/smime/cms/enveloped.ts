/*
 * Encrypts a MIME body for one or more RSA certificates as CMS enveloped data, and opens such
 * messages again. One random content key encrypts the body once, and that key is then encrypted
 * separately for each recipient. Decryption goes the other way: it looks up the recipient entry
 * for the given certificate, recovers the content key with the private key, and picks plain or
 * authenticated decryption by the OID of the content cipher. What is written uses AES-256-CBC and
 * PKCS#1 v1.5 padding for the key, while reading also takes OAEP and the ciphers of both tables.
 */
import {
  type CipherGCMTypes,
  constants,
  createCipheriv,
  createDecipheriv,
  privateDecrypt,
  publicEncrypt,
  randomBytes,
  X509Certificate,
} from 'node:crypto'
import {
  type Asn1Node,
  contextChild,
  isContext,
  type MaybeNode,
  nodeContent,
  octetStringValue,
  octetsOf,
  oidOf,
  parseAsn1,
  universal,
} from '../asn1/Asn1Tlv.ts'
import { element, NULL, octetString, oid, sequence, set, smallInteger, tagged } from '../asn1/derWriter.ts'
import { rsaCertificate } from '../certificates/SmimeX509.ts'
import { AUTHENTICATED_CIPHERS, CIPHERS, OID, paddingHash } from './algorithms.ts'
import { issuerAndSerial, matchesSid } from './identifiers.ts'

/** A shorter one could be guessed. */
const MIN_TAG_BYTES = 12

/** With AES-256-CBC. Throws for a certificate without an RSA key. */
export function encryptEnveloped(input: { mimeBody: Buffer; recipientCertPems: readonly string[] }): {
  p7mDer: Buffer
} {
  if (input.recipientCertPems.length === 0)
    throw new Error('At least one recipient certificate is required to encrypt.')
  const key = randomBytes(32)
  const iv = randomBytes(16)
  const recipients = input.recipientCertPems
    .map(rsaCertificate)
    .map(cert =>
      sequence(
        smallInteger(0),
        issuerAndSerial(cert),
        sequence(oid(OID.rsaEncryption), NULL),
        octetString(publicEncrypt({ key: cert.publicKey, padding: constants.RSA_PKCS1_PADDING }, key)),
      ),
    )
  const cipher = createCipheriv('aes-256-cbc', key, iv)
  // The arguments run from left to right, so update() comes before final() adds the padding; a
  // body of 16 bytes gives 32 bytes of ciphertext. Tag 0x80 is an implicit [0] that replaces the
  // tag of the octet string.
  const content = sequence(
    oid(OID.data),
    sequence(oid(OID.aes256Cbc), octetString(iv)),
    element(0x80, cipher.update(input.mimeBody), cipher.final()),
  )
  return {
    p7mDer: sequence(
      oid(OID.envelopedData),
      tagged(0, sequence(smallInteger(0), set(...recipients), content)),
    ),
  }
}

/** Null when the message is not for this certificate. Throws when it does not open. */
export function decryptEnveloped(input: {
  p7mDer: Buffer
  recipientCertPem: string
  privateKeyPem: string
}): Buffer | null {
  const [type, wrapper] = parseAsn1(input.p7mDer).children
  const fields = wrapper?.children[0]?.children ?? []
  // Found by tag and not by position, because optional fields may stand between the version and
  // the recipients.
  const recipients = fields.find(field => universal(field, 'SET'))
  const content = fields.find(field => universal(field, 'SEQUENCE'))
  const ciphertext = contextChild(content, 0)
  const isEnveloped = oidOf(type) === OID.envelopedData || oidOf(type) === OID.authEnvelopedData
  if (!isEnveloped || !recipients || !ciphertext) throw new Error('The message holds no enveloped data.')

  const cert = new X509Certificate(input.recipientCertPem)
  const recipient = recipients.children.find(({ children }) => matchesSid(cert, children[1]))
  if (!recipient) {
    // One that agrees on a key names its certificates elsewhere; only a certificate without an RSA key is meant so.
    if (recipients.children.some(entry => !universal(entry, 'SEQUENCE')))
      rsaCertificate(input.recipientCertPem)
    return null
  }
  const algorithm = content?.children[1]
  const cipher = oidOf(algorithm?.children[0]) ?? ''
  // Checked outside the try block, so that an unknown cipher keeps its own message and is not
  // reported as damage.
  if (!(cipher in CIPHERS) && !(cipher in AUTHENTICATED_CIPHERS))
    throw new Error(`Unsupported content cipher ${cipher}`)
  try {
    const key = contentKey(recipient, input.privateKeyPem)
    const decipher =
      cipher in CIPHERS
        ? createDecipheriv(CIPHERS[cipher]!, key, octetsOf(algorithm?.children[1]) ?? null)
        : authenticatedDecipher(AUTHENTICATED_CIPHERS[cipher]!, key, algorithm?.children[1], fields)
    // For an authenticated cipher final() checks the tag and throws when it does not match, so no
    // plaintext from update() leaves before that.
    return Buffer.concat([decipher.update(octetStringValue(ciphertext)), decipher.final()])
  } catch (cause) {
    // One text for every cause: which padding was wrong is what an attacker would like to learn.
    throw new Error('The message is damaged and cannot be decrypted.', { cause })
  }
}

/** RFC 5083 and 5084: the tag stands behind the content, and the attributes between them are covered too. */
function authenticatedDecipher(
  cipher: CipherGCMTypes,
  key: Buffer,
  parameters: MaybeNode,
  fields: readonly Asn1Node[],
) {
  const tag = octetsOf(fields.findLast(field => universal(field, 'OCTET_STRING')))
  const nonce = octetsOf(parameters?.children[0])
  if (!nonce || !tag || tag.length < MIN_TAG_BYTES) throw new Error('The authentication tag is missing.')
  // Node accepts GCM tags of up to 16 bytes, so together with the check above 12 to 16 bytes pass.
  const decipher = createDecipheriv(cipher, key, nonce, { authTagLength: tag.length })
  const attributes = fields.find(field => isContext(field, 1))
  // The attributes are stored under the implicit tag [1], but the sender authenticated them as a
  // SET, so the outer tag is swapped back before they are fed in.
  if (attributes) decipher.setAAD(set(nodeContent(attributes)))
  return decipher.setAuthTag(tag)
}

function contentKey({ children: [, , algorithm, encryptedKey] }: Asn1Node, key: string): Buffer {
  const padding =
    oidOf(algorithm?.children[0]) === OID.rsaOaep
      ? { padding: constants.RSA_PKCS1_OAEP_PADDING, oaepHash: paddingHash(algorithm?.children[1]) }
      : { padding: constants.RSA_PKCS1_PADDING }
  return privateDecrypt({ key, ...padding }, octetsOf(encryptedKey) ?? Buffer.alloc(0))
}
