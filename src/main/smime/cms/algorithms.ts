/*
 * Maps the object identifiers found in CMS and PKCS#12 structures to the names Node.js uses for
 * hashes and ciphers, and verifies signatures with them. Verification picks its path by the
 * algorithm's identifier: Ed25519 and RSA-PSS have their own, the others go through a table of key
 * type and hash. An unlisted identifier yields undefined from the tables, which callers have to
 * handle.
 */
import { type CipherGCMTypes, constants, type KeyObject, verify } from 'node:crypto'
import { isQuickToCheck } from '#main/foundation/quickKeys.ts'
import { contextChild, integerOf, type MaybeNode, oidOf } from '../asn1/Asn1Tlv.ts'

export const OID = {
  data: '1.2.840.113549.1.7.1',
  signedData: '1.2.840.113549.1.7.2',
  envelopedData: '1.2.840.113549.1.7.3',
  encryptedData: '1.2.840.113549.1.7.6',
  authEnvelopedData: '1.2.840.113549.1.9.16.1.23',
  contentType: '1.2.840.113549.1.9.3',
  messageDigest: '1.2.840.113549.1.9.4',
  signingTime: '1.2.840.113549.1.9.5',
  rsaEncryption: '1.2.840.113549.1.1.1',
  rsaOaep: '1.2.840.113549.1.1.7',
  rsaPss: '1.2.840.113549.1.1.10',
  ed25519: '1.3.101.112',
  sha256: '2.16.840.1.101.3.4.2.1',
  aes256Cbc: '2.16.840.1.101.3.4.1.42',
} as const

export const DIGESTS: Record<string, string> = {
  '1.3.14.3.2.26': 'sha1',
  '2.16.840.1.101.3.4.2.4': 'sha224',
  [OID.sha256]: 'sha256',
  '2.16.840.1.101.3.4.2.2': 'sha384',
  '2.16.840.1.101.3.4.2.3': 'sha512',
}

export const CIPHERS: Record<string, string> = {
  '2.16.840.1.101.3.4.1.2': 'aes-128-cbc',
  '2.16.840.1.101.3.4.1.22': 'aes-192-cbc',
  [OID.aes256Cbc]: 'aes-256-cbc',
  '1.2.840.113549.3.7': 'des-ede3-cbc',
}

/** They also prove that nothing was changed. */
export const AUTHENTICATED_CIPHERS: Record<string, CipherGCMTypes> = {
  '2.16.840.1.101.3.4.1.6': 'aes-128-gcm',
  '2.16.840.1.101.3.4.1.26': 'aes-192-gcm',
  '2.16.840.1.101.3.4.1.46': 'aes-256-gcm',
}

/** The key type and the hash of each algorithm; one that names no hash uses the signer's digest. */
const SIGNATURES: Record<string, [keyType: string, hash?: string]> = {
  [OID.rsaEncryption]: ['rsa'],
  '1.2.840.113549.1.1.5': ['rsa', 'sha1'],
  '1.2.840.113549.1.1.14': ['rsa', 'sha224'],
  '1.2.840.113549.1.1.11': ['rsa', 'sha256'],
  '1.2.840.113549.1.1.12': ['rsa', 'sha384'],
  '1.2.840.113549.1.1.13': ['rsa', 'sha512'],
  '1.2.840.10045.2.1': ['ec'],
  '1.2.840.10045.4.1': ['ec', 'sha1'],
  '1.2.840.10045.4.3.1': ['ec', 'sha224'],
  '1.2.840.10045.4.3.2': ['ec', 'sha256'],
  '1.2.840.10045.4.3.3': ['ec', 'sha384'],
  '1.2.840.10045.4.3.4': ['ec', 'sha512'],
}
/**
 * In bytes, the standard's default when the PSS parameters leave out the salt length.
 */
const DEFAULT_PSS_SALT_BYTES = 20

export interface Signature {
  /** The AlgorithmIdentifier. */
  algorithm: MaybeNode
  value: Buffer
  /**
   * Needed only where the algorithm names no hash itself.
   */
  digestOid?: string
}

/** The hash that the parameters of PSS and OAEP name. */
export function paddingHash(parameters: MaybeNode): string {
  // The hash sits under the explicit tag [0]. The standard lets it be left out when it is SHA-1.
  return DIGESTS[oidOf(contextChild(parameters, 0)?.children[0]?.children[0]) ?? ''] ?? 'sha1'
}

/** Never throws. `unsupported` names the algorithm or digest that is not known. */
export function verifyWithAlgorithm(
  signer: { publicKey: KeyObject },
  { algorithm, value, digestOid }: Signature,
  data: Buffer,
): { ok: boolean; unsupported?: string } {
  const oid = oidOf(algorithm?.children[0]) ?? ''
  const parameters = algorithm?.children[1]
  try {
    const key = signer.publicKey
    // Stands before every verify call, so that a key that is costly to check is refused without
    // the work. The caller sees a plain failure, not an unsupported algorithm.
    if (!isQuickToCheck(key)) return { ok: false }
    // Ed25519 does its own hashing, hence the null. With null the algorithm depends on the key, so
    // the key type is compared first.
    if (oid === OID.ed25519)
      return { ok: key.asymmetricKeyType === 'ed25519' && verify(null, data, key, value) }
    if (oid === OID.rsaPss) {
      const saltLength = integerOf(contextChild(parameters, 2)?.children[0]) ?? DEFAULT_PSS_SALT_BYTES
      const padded = { key, padding: constants.RSA_PKCS1_PSS_PADDING, saltLength }
      return { ok: verify(paddingHash(parameters), data, padded, value) }
    }
    // The signer's digest steps in only if the table entry has no hash: plain rsaEncryption with a
    // SHA-256 digest gives sha256, while an entry with sha1 keeps sha1 whatever the digest says.
    const [keyType, hash = DIGESTS[digestOid ?? '']] = SIGNATURES[oid] ?? []
    if (!keyType) return { ok: false, unsupported: `signature algorithm ${oid}` }
    if (!hash) return { ok: false, unsupported: `digest ${digestOid ?? 'missing'}` }
    // The key must be of the type the algorithm names; otherwise the result is false without a
    // verification.
    return { ok: key.asymmetricKeyType === keyType && verify(hash, data, key, value) }
  } catch {
    // Node.js throws for some unusable keys and parameters; that counts as a signature that does
    // not verify.
    return { ok: false }
  }
}
