import { createPrivateKey, type KeyObject, type PrivateKeyInput, type X509Certificate } from 'node:crypto'
import { t } from '#main/i18n/mainI18n.ts'
import { integerOf, oidOf, tryAsn1 } from '../asn1/Asn1Tlv.ts'
import { PBES2, readPkcs12, WrongPassword } from './pkcs12.ts'
import { type CertificateFacts, certificateBlocks, factsOf, readCerts, tryCert } from './SmimeX509.ts'

const PRIVATE_KEY_BLOCKS =
  /-----BEGIN ((?:RSA |EC |ENCRYPTED )?PRIVATE KEY)-----(?:[^-]|-(?!-))+-----END \1-----/g
const ENCRYPTED_KEY = /BEGIN ENCRYPTED PRIVATE KEY|Proc-Type:\s*4,ENCRYPTED/
const SCRYPT = '1.3.6.1.4.1.11591.4.11'
/** Node.js opens a key on the main thread, and the file says for how many rounds; these take half a second. */
const MAX_ROUNDS = 2_000_000

export interface ImportedKeyMaterial {
  cert: CertificateFacts
  /** Not encrypted: the caller seals it. */
  privateKeyPem: string
  /** The certificates of the file that are not the user's own. */
  intermediates: string[]
}

/** The own certificates with their RSA keys, at least one, from PKCS#12 or PEM. Throws with a text for the user. */
export async function importKeyFile(file: Buffer, password: string): Promise<ImportedKeyMaterial[]> {
  const text = file.toString('latin1')
  return /-----BEGIN [A-Z0-9 ]+-----/.test(text)
    ? importPemKeyFile(text, password)
    : importPKCS12(file, password)
}

async function importPKCS12(file: Buffer, password: string): Promise<ImportedKeyMaterial[]> {
  const { certificates, keys } = await readPkcs12(file, password).catch(cause => {
    const isLocked = cause instanceof WrongPassword
    throw new Error(t(isLocked ? 'smime.errors.invalidPassphrase' : 'smime.errors.keyFileNotUsable'), {
      cause,
    })
  })
  const certs = certificates.flatMap(der => tryCert(der) ?? [])
  if (certs.length === 0) throw new Error(t('smime.errors.noCertData'))
  if (keys.length === 0) throw new Error(t('smime.errors.noPrivateKey'))
  const rsaKeys = keys.map(key => tryKey({ key, format: 'der', type: 'pkcs8' })).filter(isRsa)
  if (rsaKeys.length === 0) throw new Error(t('smime.errors.keyFileNotUsable'))
  return pair(rsaKeys, certs)
}

function importPemKeyFile(text: string, passphrase: string): ImportedKeyMaterial[] {
  const blocks = certificateBlocks(text)
  if (blocks.length === 0) throw new Error(t('smime.errors.noCertData'))
  const keyBlocks = text.match(PRIVATE_KEY_BLOCKS) ?? []
  if (keyBlocks.length === 0) throw new Error(t('smime.errors.noPrivateKey'))
  if (keyBlocks.reduce((rounds, block) => rounds + roundsOf(block), 0) > MAX_ROUNDS)
    throw new Error(t('smime.errors.keyFileNotUsable'))
  const keys = keyBlocks.map(key => tryKey({ key, passphrase }))
  const rsaKeys = keys.filter(isRsa)
  if (rsaKeys.length === 0 && keyBlocks.some((block, index) => !keys[index] && ENCRYPTED_KEY.test(block)))
    throw new Error(t('smime.errors.invalidPassphrase'))
  return pair(rsaKeys, readCerts(blocks))
}

/** How often a key file wants its password stretched. */
function roundsOf(keyBlock: string): number {
  const der = Buffer.from(keyBlock.replace(/-----[^-]+-----/g, ''), 'base64')
  const [type, parameters] = tryAsn1(der)?.children[0]?.children ?? []
  const derivation = oidOf(type) === PBES2 ? parameters?.children[0] : undefined
  const [first = 0, ...others] =
    (derivation?.children[1] ?? parameters)?.children.flatMap(node => integerOf(node) ?? []) ?? []
  return oidOf(derivation?.children[0]) === SCRYPT ? others.slice(0, 2).reduce((a, b) => a * b, first) : first
}

function tryKey(input: PrivateKeyInput): KeyObject | undefined {
  try {
    return createPrivateKey(input)
  } catch {
    return undefined
  }
}

const isRsa = (key: KeyObject | undefined): key is KeyObject => key?.asymmetricKeyType === 'rsa'

/** A certificate of another key is refused: mail encrypted to it, the own copies too, could never be read. */
function pair(keys: readonly KeyObject[], certs: readonly X509Certificate[]): ImportedKeyMaterial[] {
  const pairs = certs.map(cert => ({ cert, key: keys.find(key => cert.checkPrivateKey(key)) }))
  const intermediates = pairs.flatMap(({ cert, key }) => (key ? [] : cert.toString()))
  const own = pairs.flatMap(({ cert, key }) => {
    const privateKeyPem = key?.export({ type: 'pkcs1', format: 'pem' }).toString()
    return privateKeyPem ? { cert: factsOf(cert), privateKeyPem, intermediates } : []
  })
  if (own.length === 0) throw new Error(t('smime.errors.keyFileNotUsable'))
  return own
}
