/*
 * Unpacks a password-protected key file into raw certificates and private keys. The outer
 * structure is parsed first and its MAC checked if it has one, then each container is opened and
 * its bags are sorted by type. Decryption derives its key either by PBES2 or by the older PKCS#12
 * scheme, which the MAC uses too. One Opening object travels through all these steps, so that
 * every derivation draws on the same allowance of iterations.
 */
import { createDecipheriv, createHash, createHmac, getCipherInfo, pbkdf2 } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { promisify } from 'node:util'
import {
  type Asn1Node,
  contextChild,
  integerOf,
  type MaybeNode,
  nodeBytes,
  octetStringValue,
  octetsOf,
  oidOf,
  parseAsn1,
  universal,
} from '../asn1/Asn1Tlv.ts'
import { CIPHERS, DIGESTS, OID } from '../cms/algorithms.ts'

// Opens a PKCS#12 file (RFC 7292), under the old ciphers as well as under PBES2. Certificates come out byte for
// byte, whatever their key type.

const KEY_BAG = '1.2.840.113549.1.12.10.1.1'
const SHROUDED_KEY_BAG = '1.2.840.113549.1.12.10.1.2'
const CERTIFICATE_BAG = '1.2.840.113549.1.12.10.1.3'
export const PBES2 = '1.2.840.113549.1.5.13'
/**
 * The key sizes are in bytes. The name "rc2" is no cipher for Node.js here: decrypt sends it to
 * decryptRc2.
 */
const OLD_CIPHERS: Record<string, { cipher: string; keyBytes: number }> = {
  '1.2.840.113549.1.12.1.3': { cipher: 'des-ede3-cbc', keyBytes: 24 },
  '1.2.840.113549.1.12.1.4': { cipher: 'des-ede-cbc', keyBytes: 16 },
  '1.2.840.113549.1.12.1.5': { cipher: 'rc2', keyBytes: 16 },
  '1.2.840.113549.1.12.1.6': { cipher: 'rc2', keyBytes: 5 },
}
const HMAC_HASHES: Record<string, string> = {
  '1.2.840.113549.2.8': 'sha224',
  '1.2.840.113549.2.9': 'sha256',
  '1.2.840.113549.2.10': 'sha384',
  '1.2.840.113549.2.11': 'sha512',
}
const PURPOSE = { key: 1, iv: 2, mac: 3 }
/**
 * The file says how long its password is stretched; this is for all its parts together. Each certificate of a backup takes
 * more than a million.
 */
const MAX_ITERATIONS = 50_000_000
const ITERATIONS_PER_TURN = 5_000

/**
 * Lets a caller tell a password that does not fit from a broken or unknown file, which throws a
 * plain Error.
 */
export class WrongPassword extends Error {}

interface Opening {
  password: string
  iterationsLeft: number
}

/** The certificates and the PKCS#8 keys as DER, in the file's order. Throws for a file that does not open. */
export async function readPkcs12(
  file: Buffer,
  password: string,
): Promise<{ certificates: Buffer[]; keys: Buffer[] }> {
  const opening = { password, iterationsLeft: MAX_ITERATIONS }
  const [, authenticated, mac] = parseAsn1(file).children
  const safe = required(octetsOf(wrapped(authenticated)))
  // The MAC is optional. Without it a wrong password shows only when something is decrypted.
  if (mac) await checkMac(mac, safe, opening)

  const certificates: Buffer[] = []
  const keys: Buffer[] = []
  for (const container of parseAsn1(safe).children) {
    for (const bag of await bagsOf(container, opening)) {
      const type = oidOf(bag.children[0])
      const value = required(wrapped(bag))
      if (type === CERTIFICATE_BAG) certificates.push(required(octetsOf(wrapped(value))))
      if (type === KEY_BAG) keys.push(nodeBytes(value))
      // The bag holds an algorithm and a ciphertext; what comes out is the same PKCS#8 structure
      // that a plain key bag holds openly.
      if (type === SHROUDED_KEY_BAG) keys.push(await decrypt(value.children[0], value.children[1], opening))
    }
  }
  return { certificates, keys }
}

/**
 * Steps through an explicit [0] tag to the one element inside, or gives undefined if there is
 * none.
 */
function wrapped(node: MaybeNode): MaybeNode {
  return contextChild(node, 0)?.children[0]
}

function required<T>(value: T | undefined): T {
  if (value === undefined) throw new Error('unknown structure or algorithm')
  return value
}

/**
 * Charged before the work starts. Of 50,000,000, three parts with 20,000,000 each leave
 * 30,000,000, then 10,000,000, and the third throws. A missing count means 1, the default of the
 * format.
 */
function spendIterations(node: MaybeNode, opening: Opening): number {
  const count = integerOf(node) ?? 1
  opening.iterationsLeft -= count
  if (opening.iterationsLeft < 0) throw new Error('too many iterations')
  return count
}

async function checkMac(
  { children: [digestInfo, salt, count] }: Asn1Node,
  safe: Buffer,
  opening: Opening,
): Promise<void> {
  const [algorithm, expected] = digestInfo?.children ?? []
  const hash = required(DIGESTS[oidOf(algorithm?.children[0]) ?? ''])
  const stretching = {
    hash,
    password: opening.password,
    salt: required(octetsOf(salt)),
    count: spendIterations(count, opening),
  }
  // The MAC key is as long as the hash's output, 20 bytes for SHA-1.
  const key = await deriveKey(stretching, PURPOSE.mac, createHash(hash).digest().length)
  if (!octetsOf(expected)?.equals(createHmac(hash, key).update(safe).digest())) throw new WrongPassword()
}

async function bagsOf(container: Asn1Node, opening: Opening): Promise<readonly Asn1Node[]> {
  const type = oidOf(container.children[0])
  if (type === OID.data) return parseAsn1(required(octetsOf(wrapped(container)))).children
  // Containers of other types are passed over, not refused.
  if (type !== OID.encryptedData) return []
  const [, algorithm, ciphertext] = wrapped(container)?.children[1]?.children ?? []
  return parseAsn1(await decrypt(algorithm, ciphertext, opening)).children
}

async function decrypt(algorithm: MaybeNode, ciphertext: MaybeNode, opening: Opening): Promise<Buffer> {
  const [type, parameters] = algorithm?.children ?? []
  const settings = required(parameters).children
  const { cipher, key, iv } =
    oidOf(type) === PBES2 ? await pbes2Key(settings, opening) : await oldKey(oidOf(type), settings, opening)
  // The ciphertext is an OCTET STRING in a key bag but carries an implicit [0] tag in an encrypted
  // container.
  const bytes = octetStringValue(required(ciphertext))
  if (cipher === 'rc2') return decryptRc2(bytes, key, iv)
  const decipher = createDecipheriv(cipher, key, iv)
  try {
    return Buffer.concat([decipher.update(bytes), decipher.final()])
  } catch (cause) {
    // With a wrong key the padding rarely comes out right, so a failure here is put down to the
    // password.
    throw new WrongPassword('', { cause })
  }
}

async function pbes2Key([derivation, scheme]: readonly Asn1Node[], opening: Opening) {
  const [salt, count, ...optional] = derivation?.children[1]?.children ?? []
  // The optional key length and PRF come last. If the last one is an INTEGER, or nothing is there,
  // no PRF was named and the default is HMAC with SHA-1.
  const hash = HMAC_HASHES[oidOf(universal(optional.at(-1), 'SEQUENCE')?.children[0]) ?? ''] ?? 'sha1'
  const cipher = required(CIPHERS[oidOf(scheme?.children[0]) ?? ''])
  // The key length follows from the cipher, 32 bytes for aes-256-cbc, and not from the file's
  // optional field.
  const { keyLength } = required(getCipherInfo(cipher))
  const key = await promisify(pbkdf2)(
    opening.password,
    required(octetsOf(salt)),
    spendIterations(count, opening),
    keyLength,
    hash,
  )
  return { cipher, key, iv: required(octetsOf(scheme?.children[1])) }
}

async function oldKey(type: string | undefined, [salt, count]: readonly Asn1Node[], opening: Opening) {
  const { cipher, keyBytes } = required(OLD_CIPHERS[type ?? ''])
  const stretching = {
    hash: 'sha1',
    password: opening.password,
    salt: required(octetsOf(salt)),
    count: spendIterations(count, opening),
  }
  // Key and IV come from the same salt, password and count; only the purpose byte keeps them
  // apart. The IV has 8 bytes because these ciphers work on 64-bit blocks.
  return {
    cipher,
    key: await deriveKey(stretching, PURPOSE.key, keyBytes),
    iv: await deriveKey(stretching, PURPOSE.iv, 8),
  }
}

/** Node.js no longer has this cipher, and older exports still put their certificates under it. */
async function decryptRc2(bytes: Buffer, key: Buffer, iv: Buffer): Promise<Buffer> {
  const { default: forge } = await import('node-forge')
  // Forge takes binary strings, and latin1 maps each byte to one character. The second argument is
  // the effective key size in bits, 40 for a key of 5 bytes.
  const cipher = forge.rc2.createDecryptionCipher(key.toString('latin1'), key.length * 8)
  cipher.start(iv.toString('latin1'))
  cipher.update(forge.util.createBuffer(bytes.toString('latin1')))
  if (!cipher.finish()) throw new WrongPassword()
  return Buffer.from(cipher.output.getBytes(), 'latin1')
}

/** RFC 7292, appendix B.2. */
async function deriveKey(
  { hash, password, salt, count }: { hash: string; password: string; salt: Buffer; count: number },
  purpose: number,
  length: number,
): Promise<Buffer> {
  const block = hash === 'sha384' || hash === 'sha512' ? 128 : 64
  const repeated = (bytes: Buffer) => Buffer.alloc(Math.ceil(bytes.length / block) * block, bytes)
  // The password goes in as big-endian UTF-16 with a closing zero character. Salt and password are
  // each repeated to whole blocks, so a salt of 8 bytes fills 64.
  const input = Buffer.concat([repeated(salt), repeated(Buffer.from(`${password}\0`, 'utf16le').swap16())])
  let key = Buffer.alloc(0)
  // Each pass adds one digest. A 24-byte key under SHA-1 takes two passes, 40 bytes, of which the
  // first 24 are kept.
  while (key.length < length) {
    let digest = Buffer.concat([Buffer.alloc(block, purpose), input])
    for (let round = 1; round <= count; round++) {
      digest = createHash(hash).update(digest).digest()
      // These hashes run on the main thread, so the loop lets other events through every 5,000
      // rounds.
      if (round % ITERATIONS_PER_TURN === 0) await nextTurn()
    }
    key = Buffer.concat([key, digest])
    // Each block of the input becomes itself + the digest + 1, as big-endian numbers.
    for (let start = 0; start < input.length; start += block) {
      // The carry starts at 1, which is the "+ 1". A last byte 0xff with digest byte 0x02 gives
      // 0x102: 0x02 is stored and 1 carried to the left. What runs over the first byte is dropped.
      for (let at = block - 1, carry = 1; at >= 0; at--, carry >>= 8) {
        carry += input[start + at]! + digest[at % digest.length]!
        input[start + at] = carry & 0xff
      }
    }
  }
  return key.subarray(0, length)
}
