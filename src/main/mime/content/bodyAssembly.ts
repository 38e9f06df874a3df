import type { HeaderLine } from '../parser/parsedMessage.ts'
import { beginsArmored, findArmoredMessageBlock } from '../parts/armoredMessage.ts'
import { isEncryptedContainerStructure } from '../parts/cryptoStructure.ts'
import { readableContentOf, textPartsOf } from '../parts/mailContent.ts'
import { leavesOf, type MessagePart, partsOfStructure, shownBytesOf } from '../parts/partRoles.ts'
import { decodeBytes } from '../raw/MimeRaw.ts'
import { plainTextToHtml } from '../shared/PlainTextToHtml.ts'
import type { BodyDescription } from '../shownBody.ts'
import { TEXTLESS_MAIL_BODY } from '../TextlessMailBody.ts'
import { allNodes, type Structure, structurePartFilename } from './EmbeddedMessageFilter.ts'
import { parseHeadersBuffer } from './headerValues.ts'
import { decodeBodyPart, looksLikeRawMimeContent } from './partDecoding.ts'
import { chooseTextParts, MAX_TEXT_SECTIONS, needsWholeMessage } from './textParts.ts'

const RAW_MIME_SCAN_BYTES = 2_000
/** Of a report or a key: no honest one is as long. */
const MAX_READ_BYTES = 1024 * 1024
/** A larger message is not fetched whole for a single part. */
const MAX_SOURCE_BYTES = 10 * 1024 * 1024

/** Section number to the bytes that the server sent for it, still transfer-encoded. */
type PartMap = ReadonlyMap<string, Buffer>

export interface SelectivelyFetched {
  bodyStructure?: Structure
  bodyParts?: PartMap | null | undefined
  headers?: Buffer | null | undefined
}

export interface AssemblyOptions {
  uid?: number
  /** The parts that came then stand alone. */
  isLastChance?: boolean
}

/** What the parse of the whole source would have given, as far as the fetched parts tell. */
interface SelectiveParse {
  html: string | null
  text: string | null
  attachments: never[]
  reportParts: { contentType: string; content: string }[]
  keyParts: { contentType: string; filename: string; content: Buffer }[]
  headers: HeaderLine[]
  pgpInlineSigned?: { partial: boolean; attachments: false; signedText: string }
}

export interface AssembledBody {
  /** The body to store. */
  html: string | null
  /** Only from a parser thread. */
  description?: BodyDescription
  /** Null when the assembly failed. */
  parsed: SelectiveParse | null
  /** The structure names a text part that could not be extracted whole. */
  deferredForBackground: boolean
}

/** Null for a part that did not come, or came as raw MIME. */
function bytesOf({ id, node }: MessagePart, parts: PartMap, { uid }: AssemblyOptions): Buffer | null {
  const bytes = [parts.get(id), parts.get(`${id}.1`)].find(found => found?.length)
  if (!bytes) return node.size === 0 ? Buffer.alloc(0) : null
  const start = decodeBytes(node.encoding?.toLowerCase() ?? null, bytes.subarray(0, RAW_MIME_SCAN_BYTES))
  if (!looksLikeRawMimeContent(start.toString('latin1'))) return bytes
  console.info(`[Sync] Rejected raw MIME content as body for uid=${uid}, partId=${id}`)
  return null
}

const sizeOf = (structure: Structure) => allNodes(structure).reduce((sum, { size = 0 }) => sum + size, 0)

/** Of a long text only the beginning is fetched, which may end inside a picture. */
function lacksPicture({ type, node }: MessagePart, bytes: Buffer | undefined): boolean {
  if (type !== 'text/html' || !bytes || bytes.length !== shownBytesOf(type) + 1) return false
  return decodeBytes(node.encoding?.toLowerCase() ?? null, bytes).includes('data:image/')
}

/**
 * Whether nothing can hide behind text parts that are empty, as in a scan that somebody sent without a word. Of a message
 * whose boundary is broken, a server finds a single part.
 */
function isKnownToBeRead(structure: Structure): boolean {
  if (!structure || needsWholeMessage(structure) || isEncryptedContainerStructure(structure)) return false
  const root = partsOfStructure(structure)
  const { length } = textPartsOf(root)
  return leavesOf(root).length > 1 && length > 0 && length <= MAX_TEXT_SECTIONS && !isProtected(root)
}

/** Never throws. Ask `shouldFallBackToSource` before storing the result. */
export function assembleBodyFromBodyParts(
  message: SelectivelyFetched,
  options: AssemblyOptions = {},
): AssembledBody {
  try {
    return assemble(message, options)
  } catch (error) {
    console.error(`[Sync] Selective parse failed for uid=${options.uid}:`, error)
    return { html: null, parsed: null, deferredForBackground: false }
  }
}

function assemble(
  { bodyStructure, bodyParts, headers }: SelectivelyFetched,
  options: AssemblyOptions,
): AssembledBody {
  if (!bodyParts) throw new Error('The server sent no body parts')
  const { texts, reports, keys } = chooseTextParts(bodyStructure)
  const found = texts.map(part => [part.id, bytesOf(part, bodyParts, options)] as const)
  const fetched = new Map(found.flatMap(([id, bytes]) => (bytes ? [[id, bytes]] : [])))
  const isIncomplete = fetched.size < texts.length
  const deferredForBackground =
    texts.some(part => lacksPicture(part, fetched.get(part.id))) ||
    (needsWholeMessage(bodyStructure) && sizeOf(bodyStructure) <= MAX_SOURCE_BYTES) ||
    (isIncomplete && !options.isLastChance)
  if (isIncomplete && !deferredForBackground) {
    console.warn(
      `[Background Hydration] Text parts not extractable for uid=${options.uid}, using the others alone`,
    )
  }

  const {
    html: ownHtml,
    text,
    signed,
  } = bodyStructure
    ? readableContentOf(partsOfStructure(bodyStructure), fetched)
    : { html: null, text: null, signed: null }
  const shown = ownHtml ?? (plainTextToHtml(text) || null)
  const hasNoText = !shown && !isIncomplete && isKnownToBeRead(bodyStructure)
  const html = deferredForBackground ? null : hasNoText ? TEXTLESS_MAIL_BODY : shown

  const contentsOf = (parts: readonly MessagePart[]) =>
    parts.flatMap(({ id, node, type }) => {
      const bytes = bodyParts.get(id)?.subarray(0, MAX_READ_BYTES)
      if (!bytes?.length) return []
      return [{ node, contentType: type, content: decodeBytes(node.encoding?.toLowerCase() ?? null, bytes) }]
    })
  const parsed: SelectiveParse = {
    html: ownHtml,
    text,
    attachments: [],
    reportParts: contentsOf(reports).map(({ node, contentType, content }) => ({
      contentType,
      content: decodeBodyPart(content, node.parameters?.charset),
    })),
    keyParts: contentsOf(keys).map(({ node, ...key }) => ({ ...key, filename: structurePartFilename(node) })),
    headers: html === null ? [] : parseHeadersBuffer(headers),
  }
  if (signed) parsed.pgpInlineSigned = { ...signed, attachments: false }
  return { html, parsed, deferredForBackground }
}

/** Inline OpenPGP is invisible in the structure, and is decrypted and verified over the source. */
export function shouldFallBackToSource({ parsed, deferredForBackground }: AssembledBody): boolean {
  if (!parsed || deferredForBackground) return true
  const { pgpInlineSigned, text } = parsed
  return Boolean(pgpInlineSigned || beginsArmored(text) || findArmoredMessageBlock(text))
}

/** Signed and encrypted content is read from the source alone; an attached file of that kind is a file. */
function isProtected({ role, type, parts }: MessagePart): boolean {
  return (
    role === 'envelope' ||
    type === 'multipart/signed' ||
    type === 'multipart/encrypted' ||
    parts.some(isProtected)
  )
}

/**
 * How to get the body of a message of `size` bytes without downloading more than `threshold`:
 * its text parts, its whole source, or not at all for now.
 */
export function classifyLiveMessage(
  structure: Structure,
  size: number,
  threshold: number,
): 'source' | 'selective' | 'metadata' {
  const { texts } = chooseTextParts(structure)
  const needsSource =
    texts.length === 0 ||
    (needsWholeMessage(structure) && size <= threshold) ||
    (texts.length === MAX_TEXT_SECTIONS && size <= threshold) ||
    (structure && isProtected(partsOfStructure(structure)))
  if (needsSource) return size <= threshold ? 'source' : 'metadata'
  const textBytes = texts.reduce((sum, { node }) => sum + (node.size ?? size), 0)
  return textBytes <= threshold ? 'selective' : 'metadata'
}
