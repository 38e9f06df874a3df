import type { EllipticCurveName, Key, PrivateKey } from 'openpgp'
import { emailOfUserId } from '#main/connections/web/KeyserverLookup.ts'
import { inThreadIf } from '#main/mime/parser/messageThreads.ts'
import type { KeyToGenerate } from '../channels.ts'
import { loadOpenPgp } from '../library.ts'
import type { KeyRow } from './PGPKeyDAO.ts'

const MIN_RSA_BITS = 2048
/** Each may cost a signature check, and a merge compares all with all. */
const MAX_KEY_PACKETS = 5_000
/** Room for as many of them. Reading the text holds the app. */
const MAX_ARMORED_LENGTH = 3_000_000
/** Passes over the memory times its size in KiB: four times the most that RFC 9106 recommends. */
const MAX_ARGON2_WORK = 2 ** 23

/** A thread knows no language, so who shows it translates it. */
export const WRONG_PASSPHRASE = 'The provided passphrase is invalid for this private key.'

/** What is stored of a key's condition, under the names of its columns. */
export type KeyValidation = Pick<
  KeyRow,
  'expiration_time' | 'algorithm' | 'key_bits' | 'key_curve' | 'is_revoked' | 'is_weak'
> & {
  validation_warnings: string
}

export interface KeyAnalysis {
  fingerprint: string
  keyID: string
  userIDs: string[]
  /** In lower case, without those that somebody else may have appended. */
  addresses: string[]
  primaryUserId: string | undefined
  primaryEmail: string | undefined
  isPassphraseProtected: boolean
  publicKeyArmored: string
  /** Only of a private key; locked, if it came locked. */
  privateKeyArmored: string | undefined
  validation: KeyValidation
}

export const fingerprintOf = (key: Key) => key.getFingerprint().toUpperCase()
export const hexKeyId = (id: { toHex(): string }) => id.toHex().toUpperCase()

/** Throws for a text that is no key. */
export async function readArmoredKey(armoredKey: string): Promise<Key> {
  if (armoredKey.length > MAX_ARMORED_LENGTH) throw new Error('The key is too large.')
  return (await loadOpenPgp()).readKey({ armoredKey: armoredKey.trim() })
}

export async function readArmoredPrivateKey(armoredKey: string): Promise<PrivateKey> {
  return (await loadOpenPgp()).readPrivateKey({ armoredKey })
}

function extractPrimaryEmail(userIds: readonly string[]): string | undefined {
  return userIds.map(userId => /<([^<>]+)>/.exec(userId)?.[1]?.trim()).find(Boolean)
}

/** What a key is stored under. Many keys name nothing but the address, without a name and brackets. */
export function addressOfKey({ primaryEmail, primaryUserId, userIDs }: KeyAnalysis): string | undefined {
  return primaryEmail ?? [primaryUserId ?? '', ...userIDs].flatMap(id => emailOfUserId(id) ?? [])[0]
}

/** What a key calls the owner of this address; it may name others as well. */
export const userIdFor = (email: string, userIds: readonly string[]): string =>
  userIds.find(id => emailOfUserId(id) === email) ?? email

/** `address` in lower case. Anybody can append a name to a key, so only one counts that the key signed and did not revoke. */
export async function keyNamesAddress(key: Key, address: string | null): Promise<boolean> {
  const naming = key.users.filter(({ userID }) => address && userID?.email.trim().toLowerCase() === address)
  return Promise.any(naming.map(user => user.verify())).then(
    () => true,
    () => false,
  )
}

async function addressesNamedBy(key: Key): Promise<string[]> {
  const named = key.users.map(user =>
    user.verify().then(
      () => emailOfUserId(user.userID?.userID ?? '') ?? [],
      () => [],
    ),
  )
  return [...new Set((await Promise.all(named)).flat())]
}

/** Of a stored key; null for one that cannot be read. A stranger's key may have thousands of names. */
export const storedKeyNamesAddress = inThreadIf(
  () => true,
  'storedKeyNamesAddress',
  (armored: string, address: string): Promise<boolean | null> =>
    readArmoredKey(armored).then(
      key => keyNamesAddress(key, address),
      () => null,
    ),
)

/**
 * The keys of a text, each by itself: a file may have several blocks, and a block several keys. Of an own key, whose
 * public part often stands before it, only the private one. What cannot be read comes back as it is.
 */
export const separateKeys = inThreadIf(
  () => true,
  'separateKeys',
  async (text: string): Promise<string[]> => {
    if (text.length > MAX_ARMORED_LENGTH) return [text]
    const { readKeys } = await loadOpenPgp()
    const blocks = text
      .split(/(?=-----BEGIN PGP (?:PUBLIC|PRIVATE) KEY BLOCK-----)/)
      .filter(block => block.startsWith('-----BEGIN PGP'))
    const keys = new Map<string, Key>()
    const unreadable: string[] = []
    for (const armoredKeys of blocks) {
      const found = await readKeys({ armoredKeys }).catch(() => null)
      if (!found) unreadable.push(armoredKeys)
      for (const key of found ?? [])
        if (key.isPrivate() || !keys.has(fingerprintOf(key))) keys.set(fingerprintOf(key), key)
    }
    return blocks.length > 1 || keys.size > 1
      ? [...Array.from(keys.values(), key => key.armor()), ...unreadable]
      : [text]
  },
)

/** Of the key or, if that is earlier, of the part that takes encryption: many extend the one and forget the other. */
async function expiryOf(key: Key): Promise<Date | null> {
  const encryptionPart = await key
    .getEncryptionKey()
    .catch(() => key.getEncryptionKey(undefined, null))
    .catch(() => key)
  const ends = await Promise.all(
    [key, encryptionPart].map(part => part.getExpirationTime().catch(() => null)),
  )
  return ends.filter(end => end instanceof Date).sort((a, b) => Number(a) - Number(b))[0] ?? null
}

/** An expiry or a revocation that cannot be read counts as none. */
export async function validateKey(key: Key): Promise<KeyValidation> {
  const expiry = await expiryOf(key)
  const isRevoked = key.revocationSignatures.length > 0 && (await key.isRevoked().catch(() => false))
  const { algorithm = 'unknown', bits, curve } = key.getAlgorithmInfo()
  const isWeak = algorithm === 'rsaEncryptSign' && (bits ?? 0) < MIN_RSA_BITS
  const warnings = [
    expiry && expiry < new Date() && `Key expired on ${expiry.toISOString().slice(0, 10)}`,
    isRevoked && 'Key has been revoked',
    isWeak && `Weak RSA key: ${bits ?? '?'} bits (minimum recommended: ${MIN_RSA_BITS})`,
  ]
  return {
    expiration_time: expiry && Math.floor(expiry.getTime() / 1000),
    algorithm,
    key_bits: bits ?? null,
    key_curve: curve ?? null,
    is_revoked: Number(isRevoked),
    is_weak: Number(isWeak),
    validation_warnings: JSON.stringify(warnings.filter(Boolean)),
  }
}

/** Of the key and its subkeys. Throws for a text that is no key. */
export const keyIdsOf = inThreadIf(
  () => true,
  'keyIdsOf',
  async (armored: string) => (await readArmoredKey(armored)).getKeyIDs().map(hexKeyId),
)

/** A passphrase is only tried on a locked key; a wrong one is thrown, as is a text that is no key. */
export const analyzeArmoredKey = inThreadIf(() => true, 'analyzeArmoredKey', analyzeKey)

/** A key together with what another copy of it says. */
interface UnitedKey {
  armored: string
  publicArmored: string
  addresses: string[]
  validation: KeyValidation
  /** The secret parts are those of the copy, and so is their passphrase. */
  hasSecretsOfCopy: boolean
}

/** Null when the stored key holds everything already. Throws for another key. */
export const uniteKeys = inThreadIf(
  () => true,
  'uniteKeys',
  async (storedArmored: string, incomingArmored: string): Promise<UnitedKey | null> => {
    const stored = await readArmoredKey(storedArmored)
    const read = await readArmoredKey(incomingArmored)
    const incoming = stored.isPrivate() ? read : read.toPublic()
    let hasSecretsOfCopy = addsSecretParts(incoming, stored)
    let united = await (hasSecretsOfCopy ? incoming.update(stored) : stored.update(incoming))
    // Anybody can add names and signatures to a copy, until the key can't be read any more. Only its owner can revoke it.
    if (united.toPacketList().length > MAX_KEY_PACKETS) {
      Object.assign(incoming, { users: [], subkeys: [], directSignatures: [] })
      hasSecretsOfCopy = false
      united = await stored.update(incoming)
    }
    if (Buffer.compare(united.write(), stored.write()) === 0) return null
    return {
      armored: united.armor(),
      publicArmored: united.toPublic().armor(),
      addresses: await addressesNamedBy(united),
      validation: await validateKey(united),
      hasSecretsOfCopy,
    }
  },
)

/**
 * Whether a copy has all the secret parts of a key and more. Since the passphrase may be another one by now, new parts
 * beside the old ones could leave a key that no passphrase opens.
 */
function addsSecretParts(copy: Key, key: Key): boolean {
  const secretParts = (of: Key) =>
    new Set(
      of.getKeys().flatMap(part => {
        const { keyPacket } = part
        const hasSecret = 'isMissingSecretKeyMaterial' in keyPacket && !keyPacket.isMissingSecretKeyMaterial()
        return hasSecret ? part.getFingerprint() : []
      }),
    )
  const [brought, known] = [secretParts(copy), secretParts(key)]
  return brought.size > known.size && known.isSubsetOf(brought)
}

async function analyzeKey(armored: string | undefined, passphrase?: string): Promise<KeyAnalysis> {
  const text = armored?.trim()
  if (!text) throw new Error('No PGP key data was provided.')
  const key = await readArmoredKey(text)
  if (key.toPacketList().length > MAX_KEY_PACKETS) throw new Error('The key holds too many signatures.')
  const isLocked = key.isPrivate() && !key.isDecrypted()
  if (isLocked && passphrase) {
    await ensurePrivateKeyDecrypted(key, passphrase).catch(() => {
      throw new Error(WRONG_PASSPHRASE)
    })
  }
  const userIDs = key.getUserIDs()
  const primaryUserId = await key.getPrimaryUser().then(
    ({ user }) => user.userID?.userID,
    () => userIDs[0],
  )
  return {
    fingerprint: fingerprintOf(key),
    keyID: hexKeyId(key.getKeyID()),
    userIDs,
    addresses: await addressesNamedBy(key),
    primaryUserId,
    primaryEmail: extractPrimaryEmail(primaryUserId ? [primaryUserId] : userIDs),
    isPassphraseProtected: isLocked,
    // Armored again: the text may hold more than this key, such as its private block behind the public one.
    publicKeyArmored: key.toPublic().armor(),
    privateKeyArmored: key.isPrivate() ? text : undefined,
    validation: await validateKey(key),
  }
}

export async function generateKeyPair(options: KeyToGenerate): Promise<KeyAnalysis> {
  const { passphrase, keyType = 'ecc', curve = 'curve25519', rsaBits = 3072 } = options
  const [name, email] = [options.name?.trim(), options.email?.trim()]
  if (!name) throw new Error('Name is required to generate a key.')
  if (!email) throw new Error('Email is required to generate a key.')
  // The library calls the form of Curve25519 that every other program reads "legacy".
  const curveName = (curve === 'curve25519' ? 'curve25519Legacy' : curve) as EllipticCurveName
  const { privateKey } = await (await loadOpenPgp()).generateKey({
    ...(keyType === 'ecc' ? { type: 'ecc', curve: curveName } : { type: 'rsa', rsaBits }),
    userIDs: [{ name, email }],
    passphrase: passphrase || undefined,
    format: 'armored',
  })
  return analyzeArmoredKey(privateKey)
}

/** The caller must go on with the returned key: the given one stays locked. Throws for a wrong passphrase. */
export async function ensurePrivateKeyDecrypted(
  privateKey: PrivateKey,
  passphrase: string | null | undefined,
): Promise<PrivateKey> {
  if (privateKey.isDecrypted()) return privateKey
  if (!passphrase) throw new Error('A passphrase is required to unlock this private key.')
  if (privateKey.getKeys().some(({ keyPacket }) => unlockingWork(keyPacket) > MAX_ARGON2_WORK))
    throw new Error('Unlocking this private key would take too long.')
  // Blanks around it may be part of the passphrase, or may have come along when it was pasted.
  return (await loadOpenPgp()).decryptKey({
    privateKey,
    passphrase: [...new Set([passphrase, passphrase.trim()])],
  })
}

/** The same for who needs its packets alone. Many programs stretch a passphrase for a second, which would hold every window. */
export const unlockPrivateKey = inThreadIf(
  () => true,
  'unlockPrivateKey',
  async (armored: string, passphrase: string | null | undefined): Promise<Uint8Array> =>
    (await ensurePrivateKeyDecrypted(await readArmoredPrivateKey(armored), passphrase)).write(),
)

/** The file says how often and over how much memory its passphrase is stretched; the library asks for no limit. */
function unlockingWork(packet: object): number {
  const { t = 0, encodedM = 0 } = (packet as { s2k?: { t?: number; encodedM?: number } }).s2k ?? {}
  return t * 2 ** encodedM
}
