import { isSyncKeyFile } from '#main/mime/crypto/cryptoStructure.ts'
import {
  allNodes,
  isEmbeddedMessagePart,
  partContentType,
  type Structure,
  type StructureNode,
  structurePartFilename,
} from './EmbeddedMessageFilter.ts'

/** A larger file never travels just for the key import. */
const MAX_KEY_FILE_BYTES = 512 * 1024
const REPORT_TYPES = ['message/delivery-status', 'message/disposition-notification']

/** The sections from which a message is shown without its source. Charsets and encodings are in lower case. */
export interface TextPartChoice {
  textPartId?: string
  textCharset?: string
  textEncoding?: string
  textFormat?: string
  textDelSp?: string
  htmlPartId?: string
  htmlCharset?: string
  htmlEncoding?: string
  /** The machine-readable parts of bounces and read receipts. */
  dsnPartIds: string[]
  keyPartIds: string[]
}

/** Whether a text part is text of the mail and not a file. Its file name plays no part. */
function isBodyTextDisposition(disposition: unknown): boolean {
  return typeof disposition !== 'string' || ['', 'inline'].includes(disposition.trim().toLowerCase())
}

/** The first plain and the first HTML body part win; nothing inside a forwarded message is chosen. */
export function extractTextPartIds(structure: Structure): TextPartChoice {
  const choice: TextPartChoice = { dsnPartIds: [], keyPartIds: [] }

  function visit(node: StructureNode, isEncrypted: boolean): void {
    const type = partContentType(node)
    if (!node.childNodes?.length && node.part) {
      // Inside an encrypted mail, a file named like a key is the encrypted message itself.
      if (!isEncrypted && isKeyPart(node)) choice.keyPartIds.push(node.part)
      if (REPORT_TYPES.includes(type)) choice.dsnPartIds.push(node.part)
      else offerAsBody(choice, node, node.part)
    }
    if (isEmbeddedMessagePart(node)) return
    for (const child of node.childNodes ?? []) visit(child, isEncrypted || type === 'multipart/encrypted')
  }

  if (structure && isSinglePart(structure)) offerAsBody(choice, structure, '1')
  else if (structure) visit(structure, false)
  return choice
}

function isSinglePart(root: StructureNode): boolean {
  return !root.part && !root.childNodes?.length
}

function isKeyPart(node: StructureNode): boolean {
  const file = { contentType: partContentType(node), filename: structurePartFilename(node) }
  return (node.size ?? 0) <= MAX_KEY_FILE_BYTES && isSyncKeyFile(file)
}

function offerAsBody(choice: TextPartChoice, node: StructureNode, section: string): void {
  if (!isBodyTextDisposition(node.disposition)) return
  const type = partContentType(node)
  const parameter = (name: string) => node.parameters?.[name]?.toLowerCase()
  const encoding = node.encoding?.toLowerCase() ?? ''
  if (type === 'text/plain' && !choice.textPartId) {
    choice.textPartId = section
    choice.textCharset = parameter('charset')
    choice.textEncoding = encoding
    choice.textFormat = parameter('format')
    choice.textDelSp = parameter('delsp')
  } else if (type === 'text/html' && !choice.htmlPartId) {
    choice.htmlPartId = section
    choice.htmlCharset = parameter('charset')
    choice.htmlEncoding = encoding
  }
}

/** The root of a single-part message answers to "1". The search goes into embedded messages. */
export function findStructurePart(structure: Structure, section: string): StructureNode | null {
  if (structure && isSinglePart(structure)) return section === '1' ? structure : null
  return allNodes(structure).find(node => node.part === section) ?? null
}
