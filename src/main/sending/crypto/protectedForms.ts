import { inThreadWhenLong } from '#main/mime/parser/messageThreads.ts'
import { loadOpenPgp } from '#main/openpgp/library.ts'
import { encryptEnveloped } from '#main/smime/cms/enveloped.ts'
import { signDetached } from '#main/smime/cms/signing.ts'
import { buildSignableEntity } from './SignableEntity.ts'
import {
  pgpEncryptedMessage,
  pgpSignedMessage,
  smimeEnvelopedMessage,
  smimeSignedMessage,
  withHeaderFields,
} from './wrappers.ts'

// The signed and encrypted forms of a compiled message. A long one is made in a thread, so keys come as bytes.

export const signWithPgp = inThreadWhenLong(
  'signWithPgp',
  async (raw: Buffer, unlockedKey: Uint8Array): Promise<Buffer> => {
    const openpgp = await loadOpenPgp()
    const entity = buildSignableEntity(raw)
    const armoredSignature = await openpgp.sign({
      message: await openpgp.createMessage({ text: entity.toString('latin1') }),
      signingKeys: await openpgp.readPrivateKey({ binaryKey: unlockedKey }),
      detached: true,
    })
    const [packet] = (await openpgp.readSignature({ armoredSignature })).packets
    const hash = openpgp.enums.read(openpgp.enums.hash, packet!.hashAlgorithm!)
    return pgpSignedMessage(raw, entity, armoredSignature, `pgp-${hash.replace('_', '-')}`)
  },
)

interface PgpEncryption {
  recipientKeys: readonly Uint8Array[]
  unlockedKey?: Uint8Array | undefined
  /** Header fields for the recipients alone. */
  innerFields: readonly string[]
}

export const encryptWithPgp = inThreadWhenLong(
  'encryptWithPgp',
  async (raw: Buffer, { recipientKeys, unlockedKey, innerFields }: PgpEncryption): Promise<Buffer> => {
    const openpgp = await loadOpenPgp()
    const armored = await openpgp.encrypt({
      message: await openpgp.createMessage({ binary: withHeaderFields(raw, innerFields) }),
      encryptionKeys: await Promise.all(recipientKeys.map(binaryKey => openpgp.readKey({ binaryKey }))),
      signingKeys: unlockedKey && (await openpgp.readPrivateKey({ binaryKey: unlockedKey })),
    })
    return pgpEncryptedMessage(raw, armored)
  },
)

interface SmimeProtection {
  signing?: Omit<Parameters<typeof signDetached>[0], 'mimeBody'> | undefined
  recipientCertPems?: string[] | undefined
}

/** Signs first, and encrypts the whole signed message. */
export const protectWithSmime = inThreadWhenLong(
  'protectWithSmime',
  (raw: Buffer, { signing, recipientCertPems }: SmimeProtection): Buffer => {
    let message = raw
    if (signing) {
      const mimeBody = buildSignableEntity(raw)
      const { p7sDer, micalg } = signDetached({ ...signing, mimeBody })
      message = smimeSignedMessage(raw, mimeBody, p7sDer, micalg)
    }
    if (!recipientCertPems) return message
    return smimeEnvelopedMessage(raw, encryptEnveloped({ mimeBody: message, recipientCertPems }).p7mDer)
  },
)

export const addHeaderFields = inThreadWhenLong('addHeaderFields', withHeaderFields)
