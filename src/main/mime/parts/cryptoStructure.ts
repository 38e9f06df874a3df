import type { FetchMessageObject } from 'imapflow'
import { type StructureNode, structurePartFilename } from '../content/EmbeddedMessageFilter.ts'
import { normalizeDisposition } from '../InlineAttachmentRule.ts'
import { topLevelContentType, topLevelField } from '../raw/boundedHeader.ts'
import { asBuffer, type MimeParams, parseMimeParams } from '../raw/MimeRaw.ts'
import { isTNEFChildPartId } from '../tnef/tnefParts.ts'

// Whether a message is signed or encrypted, judged by its own top-level type alone: an attached or forwarded
// part says nothing about the mail that carries it.

/** Begins the part id of a file inside an encrypted mail. */
export const ENCRYPTED_PART_PREFIX = 'ENC:'

const MAX_KEY_FILE_BYTES = 5 * 1024 * 1024

/** Such as "invoice.xml.p7m", which may be all that a mail consists of. */
const SIGNED_FILE = /\.(?!eml\.)\w+\.p7m$/
const PKCS7_MIME = ['application/pkcs7-mime', 'application/x-pkcs7-mime']
const PKCS7_SIGNATURE = ['application/pkcs7-signature', 'application/x-pkcs7-signature']

type Structure = StructureNode | null | undefined
type Message = { bodyStructure?: Structure; source?: FetchMessageObject['source'] | null }
type SmimeSignedKind = 'detached' | 'opaque'

function typeOfStructure(structure: Structure): MimeParams {
  const type = { value: parseMimeParams(structure?.type).value, params: structure?.parameters ?? {} }
  return labelled(type, structure?.dispositionParameters)
}

/** Of a message's own bytes. */
export function ownCryptoType(source: Uint8Array | null | undefined): MimeParams {
  if (!source) return parseMimeParams(null)
  const disposition = parseMimeParams(topLevelField(source, 'content-disposition'))
  return labelled(parseMimeParams(topLevelContentType(source)), disposition.params)
}

/** Some gateways send an S/MIME message as a file that only its name tells. */
function labelled(type: MimeParams, disposition: Record<string, string> = {}): MimeParams {
  const name = (type.params.name || disposition.filename)?.toLowerCase() ?? ''
  if (type.value === 'application/octet-stream' && name === 'smime.p7m')
    return { ...type, value: 'application/pkcs7-mime' }
  return SIGNED_FILE.test(name) ? { ...type, value: 'application/octet-stream' } : type
}

function parameter({ params }: MimeParams, name: string): string {
  return parseMimeParams(params[name]).value
}

function isEncryptedContainer(type: MimeParams): boolean {
  if (type.value === 'multipart/encrypted') return parameter(type, 'protocol') === 'application/pgp-encrypted'
  return (
    PKCS7_MIME.includes(type.value) &&
    ['', 'enveloped-data', 'authenveloped-data', 'signed-data'].includes(parameter(type, 'smime-type'))
  )
}

function isPgpMimeSigned(type: MimeParams): boolean {
  return type.value === 'multipart/signed' && parameter(type, 'protocol') === 'application/pgp-signature'
}

function smimeSignedKind(type: MimeParams): SmimeSignedKind | null {
  if (type.value === 'multipart/signed' && PKCS7_SIGNATURE.includes(parameter(type, 'protocol')))
    return 'detached'
  return PKCS7_MIME.includes(type.value) && parameter(type, 'smime-type') === 'signed-data' ? 'opaque' : null
}

/** The content exists only once the container is opened; that holds for an opaque S/MIME signature too. */
export function isEncryptedContainerStructure(structure: Structure): boolean {
  return holdsEnvelope(structure) || isPgpContainerTakenApart(structure)
}

function holdsEnvelope(structure: Structure): boolean {
  return isEncryptedContainer(typeOfStructure(structure)) || envelopeWithin(structure) !== null
}

/** The encrypted content of a signed message: some gateways sign all that leaves them. */
function signedEnvelope(structure: Structure): StructureNode | null {
  const content = structure?.childNodes?.[0]
  const isSigned = typeOfStructure(structure).value === 'multipart/signed'
  return content && isSigned && holdsEnvelope(content) ? content : null
}

/** What was there before a gateway or a mailing list signed it or added to it. Others may have done so before. */
export function envelopeWithin(structure: Structure): StructureNode | null {
  return wrappedEnvelope(structure) ?? signedEnvelope(structure)
}

/** Whether a text stands beside the encrypted content, perhaps within the signature of a mailing list. */
export function hasAddedText(structure: Structure): boolean {
  if (wrappedEnvelope(structure)) return true
  const content = signedEnvelope(structure)
  return content !== null && hasAddedText(content)
}

const PARTS_OF_EXCHANGE = /^(?:text\/plain,)?application\/pgp-encrypted,application\/octet-stream$/
/** Of a text that says nothing. */
export const MAX_BLANK_BYTES = 4

/** Exchange calls an OpenPGP message a mail with two files, and often puts an empty text before them. */
export function isPgpContainerTakenApart(structure: Structure): boolean {
  const parts = structure?.childNodes ?? []
  return (
    typeOfStructure(structure).value === 'multipart/mixed' &&
    PARTS_OF_EXCHANGE.test(parts.map(({ type }) => parseMimeParams(type).value).join()) &&
    (parts.length === 2 || (parts[0]?.size ?? 0) <= MAX_BLANK_BYTES)
  )
}

/**
 * The encrypted content of a message to which a mailing list or a gateway has added texts of its own below. An encrypted
 * file that somebody attached stands below a text, beside another file or under a name of its own.
 */
export const wrappedEnvelope = (structure: Structure) => partAboveNotes(structure, holdsEnvelope)

/** The same of a mail that is signed by OpenPGP. */
export const wrappedSigned = (structure: Structure) => partAboveNotes(structure, isPgpMimeSignedStructure)

function partAboveNotes(structure: Structure, isContent: (part: Structure) => boolean): StructureNode | null {
  if (typeOfStructure(structure).value !== 'multipart/mixed') return null
  const [first, ...others] = structure?.childNodes ?? []
  const isOwn = ['', 'smime.p7m'].includes(structurePartFilename(first).toLowerCase())
  const isNote = (part: StructureNode) =>
    /^text\/(?:plain|html)$/i.test(part.type) &&
    normalizeDisposition(part.disposition) !== 'attachment' &&
    structurePartFilename(part) === ''
  return first && isOwn && others.every(isNote) && isContent(first) ? first : null
}

/** The header block alone will do, and so no texts below the container are seen. */
export function isEncryptedContainerSource(source: Uint8Array | null | undefined): boolean {
  return isEncryptedContainer(ownCryptoType(source))
}

export function isEncryptedContainerMessage({ bodyStructure, source }: Message): boolean {
  return bodyStructure ? isEncryptedContainerStructure(bodyStructure) : isEncryptedContainerSource(source)
}

function isPgpMimeSignedStructure(structure: Structure): boolean {
  return isPgpMimeSigned(typeOfStructure(structure))
}

export function isPgpMimeSignedMessage({ bodyStructure, source }: Message): boolean {
  return isPgpMimeSignedStructure(bodyStructure) || isPgpMimeSigned(ownCryptoType(source))
}

export function smimeSignedKindOfStructure(structure: Structure): SmimeSignedKind | null {
  return smimeSignedKind(typeOfStructure(structure))
}

export function smimeSignedKindOfMessage({ bodyStructure, source }: Message): SmimeSignedKind | null {
  return smimeSignedKindOfStructure(bodyStructure) ?? smimeSignedKind(ownCryptoType(source))
}

/** A file inside an encrypted mail or a winmail.dat: the server must not be asked for it. */
export function isSyntheticPartId(partId: unknown): boolean {
  return isTNEFChildPartId(partId) || (typeof partId === 'string' && partId.startsWith(ENCRYPTED_PART_PREFIX))
}

/** Whether an attachment may hold an OpenPGP key. */
export function isSyncKeyFile(file: { contentType?: string | null; filename?: string | null }): boolean {
  const type = parseMimeParams(file.contentType).value
  if (type === 'application/pgp-signature' || type === 'application/pgp-encrypted') return false
  return type === 'application/pgp-keys' || /\.(?:asc|pgp|gpg)$/i.test(file.filename ?? '')
}

/** Whether the key import reads a parsed file: a key file, or a text with a key in it. */
export function mayHoldKey(file: {
  contentType: string
  filename: string
  content?: Uint8Array | null
}): boolean {
  if (!file.content || file.content.length > MAX_KEY_FILE_BYTES) return false
  if (isSyncKeyFile(file)) return true
  return (
    /text\/plain/i.test(file.contentType) && asBuffer(file.content).includes('BEGIN PGP PUBLIC KEY BLOCK')
  )
}
