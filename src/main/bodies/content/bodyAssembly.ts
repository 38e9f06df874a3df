import { findArmoredMessageBlock } from '#main/mime/crypto/armoredMessage.ts'
import { unwrapInlineSignedText } from '#main/mime/crypto/inlineSignedText.ts'
import type { HeaderLine } from '#main/mime/parser/parsedMessage.ts'
import { decodeBytes } from '#main/mime/raw/MimeRaw.ts'
import { plainTextToHtml, unflowText } from '../shared/PlainTextToHtml.ts'
import { allNodes, partContentType, type Structure, structurePartFilename } from './EmbeddedMessageFilter.ts'
import { parseHeadersBuffer } from './headerValues.ts'
import { decodeBodyPart, looksLikeRawMimeContent } from './partDecoding.ts'
import { extractTextPartIds, findStructurePart, type TextPartChoice } from './textParts.ts'

const CRYPTO_TYPES = new Set([
  'multipart/encrypted',
  'multipart/signed',
  'application/pkcs7-mime',
  'application/pkcs7-signature',
  'application/x-pkcs7-mime',
  'application/x-pkcs7-signature',
])

/** Section number to the bytes that the server sent for it, still transfer-encoded. */
type PartMap = ReadonlyMap<string, Buffer>

interface SelectivelyFetched {
  bodyStructure?: Structure
  bodyParts?: PartMap | null | undefined
  headers?: Buffer | null | undefined
}

interface AssemblyOptions {
  uid?: number
  /** The last chance to get a body: the plain text then stands in for a missing HTML part. */
  isBackgroundHydration?: boolean
  debugLog?: (line: string) => void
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

interface AssembledBody {
  /** The body to store. */
  html: string | null
  /** Null when the assembly failed. */
  parsed: SelectiveParse | null
  /** The structure names an HTML part, but none could be extracted. */
  deferredForBackground: boolean
}

/** The decoded text and HTML part; null for one that is missing or came as raw MIME. */
function decodeChosenParts(
  choice: TextPartChoice,
  parts: PartMap,
  { uid, debugLog }: AssemblyOptions = {},
): { text: string | null; html: string | null } {
  function decode(kind: string, section?: string, charset?: string, encoding?: string): string | null {
    if (!section) return null
    const bytes = [parts.get(section), parts.get(`${section}.1`)].find(found => found?.length)
    const text = decodeBodyPart(bytes, charset, encoding)
    if (!looksLikeRawMimeContent(text)) return text || null
    debugLog?.(`[Sync] Rejected raw MIME content as ${kind} body for uid=${uid}, partId=${section}`)
    return null
  }
  return {
    text: decode('text', choice.textPartId, choice.textCharset, choice.textEncoding),
    html: decode('HTML', choice.htmlPartId, choice.htmlCharset, choice.htmlEncoding),
  }
}

function flowOptionsOf(choice: TextPartChoice): { flowed: boolean; delSp: boolean } {
  return { flowed: choice.textFormat === 'flowed', delSp: choice.textDelSp === 'yes' }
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
  const choice = extractTextPartIds(bodyStructure)
  const flow = flowOptionsOf(choice)
  const decoded = decodeChosenParts(choice, bodyParts, options)
  const signed = decoded.text ? unwrapInlineSignedText(decoded.text) : null
  const text = signed ? signed.text : decoded.text
  const htmlPart = signed ? null : decoded.html

  const lacksHtml = !signed && !htmlPart && choice.htmlPartId !== undefined
  const deferredForBackground = lacksHtml && !options.isBackgroundHydration
  if (deferredForBackground) {
    options.debugLog?.(
      `[Sync] HTML part ${choice.htmlPartId} expected but not extracted for uid=${options.uid}, deferring to on-demand fetch`,
    )
  } else if (lacksHtml) {
    console.warn(
      `[Background Hydration] HTML part ${choice.htmlPartId} not extractable for uid=${options.uid}, using text fallback`,
    )
  }
  const html = htmlPart ?? (text !== null && !deferredForBackground ? plainTextToHtml(text, flow) : null)

  const fetched = (sections: string[]) =>
    sections.flatMap(section => {
      const bytes = bodyParts.get(section)
      const node = findStructurePart(bodyStructure, section)
      if (!bytes?.length || !node) return []
      const content = decodeBytes(node.encoding?.toLowerCase() ?? null, bytes)
      return [{ node, contentType: partContentType(node), content }]
    })
  const parsed: SelectiveParse = {
    html: htmlPart,
    text: text && flow.flowed ? unflowText(text, flow.delSp) : text,
    attachments: [],
    reportParts: fetched(choice.dsnPartIds).map(({ node, contentType, content }) => ({
      contentType,
      content: decodeBodyPart(content, node.parameters?.charset),
    })),
    keyParts: fetched(choice.keyPartIds).map(({ node, ...key }) => ({
      ...key,
      filename: structurePartFilename(node),
    })),
    headers: html === null ? [] : parseHeadersBuffer(headers),
  }
  if (signed)
    parsed.pgpInlineSigned = { partial: signed.partial, attachments: false, signedText: signed.signedText }
  return { html, parsed, deferredForBackground }
}

/** Inline OpenPGP is invisible in the structure, and is decrypted and verified over the source. */
export function shouldFallBackToSource({ parsed, deferredForBackground }: AssembledBody): boolean {
  if (!parsed || deferredForBackground) return true
  return Boolean(parsed.pgpInlineSigned || (parsed.text && findArmoredMessageBlock(parsed.text)))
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
  const { textPartId, htmlPartId } = extractTextPartIds(structure)
  const sections = [textPartId, htmlPartId].filter(section => section !== undefined)
  if (sections.length === 0 || allNodes(structure).some(node => CRYPTO_TYPES.has(partContentType(node)))) {
    return size <= threshold ? 'source' : 'metadata'
  }
  const textBytes = sections.reduce(
    (sum, section) => sum + (findStructurePart(structure, section)?.size ?? size),
    0,
  )
  return textBytes <= threshold ? 'selective' : 'metadata'
}
