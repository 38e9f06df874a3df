import { createHash, createPublicKey, type KeyObject, verify } from 'node:crypto'
import { errorMessage } from '#main/foundation/failures.ts'
import { isQuickToCheck } from '#main/foundation/quickKeys.ts'
import type { DkimSignatureResult } from '../channels.ts'
import type { PublishedKey } from './dkimKeys.ts'
import { type DkimMessage, type DkimSignature, signedBody, signedHeader } from './dkimMessage.ts'

/** The type of key that each takes. "rsa-sha1" can be forged and proves nothing any more (RFC 8301). */
const KEY_TYPES = new Map([
  ['rsa-sha256', 'rsa'],
  ['ed25519-sha256', 'ed25519'],
])
/** Shorter keys can be broken, so a signature made with one may be anybody's (RFC 8301). */
const MIN_RSA_BITS = 1024
/** Makes a SubjectPublicKeyInfo of the bare key. */
const ED25519_PREFIX = Buffer.from('302a300506032b6570032100', 'hex')

interface VerifyOptions {
  /** In seconds; an expiry counts only when this is given. */
  verifiedAt?: number
  /** For a header that was fetched without its body. */
  headersOnly?: boolean
}

export function signatureResult(
  { domain, selector, algorithm }: DkimSignature,
  status: DkimSignatureResult['status'],
  reason?: string,
  keysTried = 0,
): DkimSignatureResult {
  return { domain, selector, algorithm, status, reason, keysTried }
}

/** Passes when one of the keys fits: a selector has two while its key is being changed. Never throws. */
export function verifyDkimSignatureWithKeys(
  message: DkimMessage,
  signature: DkimSignature,
  keys: readonly PublishedKey[],
  { verifiedAt = 0, headersOnly = false }: VerifyOptions,
): DkimSignatureResult {
  const result = signatureResult.bind(null, signature)
  const neededType = KEY_TYPES.get(signature.algorithm)
  if (!neededType) return result('permerror', 'unsupported_algorithm')
  if (signature.expiration !== undefined && verifiedAt > signature.expiration)
    return result('fail', 'expired')
  if (keys.length === 0) return result('fail', 'key_not_found')
  const fitting = keys.filter(({ keyType }) => keyType === neededType)
  if (fitting.length === 0) return result('permerror', 'key_algorithm_mismatch')
  const usable = fitting.filter(key => (rsaKeyBits(key) ?? MIN_RSA_BITS) >= MIN_RSA_BITS)
  if (usable.length === 0) return result('fail', 'key_too_short')
  // A From field that was put above the signed one leaves the signature whole, and is the one that the reader sees.
  // Other programs forgive white space of any kind around its name.
  const senders = message.fields.filter(({ name }) => name.trim() === 'from').length
  if (senders > 1 || !signature.signedHeaders.includes('from')) return result('fail', 'from_not_signed')

  const digest = (bytes: Buffer) => createHash('sha256').update(bytes).digest()
  if (!headersOnly) {
    const body = signedBody(message, signature)
    if (!body) return result('fail', 'body_not_covered')
    if (!digest(body).equals(signature.bodyHash)) return result('fail', 'body_hash_mismatch')
  }

  const header = signedHeader(message, signature)
  const errors: unknown[] = []
  for (const [index, key] of usable.entries()) {
    try {
      const fits =
        key.keyType === 'rsa'
          ? verify('sha256', header, loadKey(key), signature.signature)
          : verify(null, digest(header), loadKey(key), signature.signature)
      if (fits) return result('pass', undefined, index + 1)
    } catch (error) {
      errors.push(error)
    }
  }
  return errors.length === usable.length
    ? result('permerror', `crypto_error: ${errorMessage(errors.at(-1))}`, usable.length)
    : result('fail', 'signature_invalid', usable.length)
}

function loadKey({ keyType, publicKey }: PublishedKey): KeyObject {
  const bytes = Buffer.from(publicKey, 'base64')
  const key = createPublicKey({
    key: keyType === 'rsa' ? bytes : Buffer.concat([ED25519_PREFIX, bytes]),
    format: 'der',
    type: 'spki',
  })
  if (!isQuickToCheck(key)) throw new Error('The key is too large')
  return key
}

/** Null for a key of another type, and for one that can't be read. */
export function rsaKeyBits(key: PublishedKey): number | null {
  if (key.keyType !== 'rsa') return null
  try {
    return loadKey(key).asymmetricKeyDetails?.modulusLength ?? null
  } catch {
    return null
  }
}
