import {
  allNodes,
  embeddedMessageFilename,
  isAttachmentLeaf,
  isEmbeddedMessagePart,
  ownNodes,
  partContentType,
  type Structure,
  type StructureNode,
  structurePartFilename,
} from '#main/bodies/content/EmbeddedMessageFilter.ts'
import { isPgpMimeSignedStructure } from '#main/mime/crypto/cryptoStructure.ts'
import { normalizeDisposition } from '#main/mime/InlineAttachmentRule.ts'
import type { ParsedAttachment } from '#main/mime/parser/parsedMessage.ts'
import { MAX_ATTACHMENT_ROWS } from '#main/mime/raw/limits.ts'
import { buildTNEFChildPartId, isTNEFAttachment } from '#main/mime/tnef/tnefParts.ts'
import { replaceReservedNameChars } from '../shared/AttachmentRisk.ts'
import { withoutCidBrackets } from '../shared/cidImages.ts'
import {
  decodedPartSize,
  isSMIMEPayloadAttachment,
  isStoredAttachmentPart,
  mimeTypeOnly,
  unnamedPartFallbackName,
} from './partClassification.ts'

// Which parts of a mail become attachment rows, under which names and part numbers. Nothing is stored here.

const INVITATION_NAME = 'invite.ics'
const ALL_FILES = { includeCalendar: true, includeCidImages: true, includeUnnamedFiles: true }

export interface NewAttachmentRow {
  filename: string
  size: number
  mimeType: string | null
  partId: string | null
  cid: string | null
  disposition: string | null
}

export interface DecidedRow extends NewAttachmentRow {
  /** The sender gave no name; older versions stored such a file as "attachment". */
  isUnnamed?: boolean
  /** Set for a file out of a winmail.dat, which cannot be downloaded by its part number. */
  content?: Buffer | null | undefined
}

/** From the parser's list where there is one, else from the server's structure alone. */
export function decideAttachmentRows(
  structure: Structure,
  parsed: readonly ParsedAttachment[] | null | undefined,
): DecidedRow[] {
  if (!parsed?.length) return rowsFromStructure(structure).slice(0, MAX_ATTACHMENT_ROWS)
  const listed = parsed.slice(0, MAX_ATTACHMENT_ROWS)
  return [...rowsFromParser(structure, listed), ...invitationRows(structure, listed)].slice(
    0,
    MAX_ATTACHMENT_ROWS,
  )
}

export function rowOfNode(
  node: StructureNode,
  filename: string,
  partId = node.part ?? null,
): NewAttachmentRow {
  return {
    filename: replaceReservedNameChars(filename),
    size: decodedPartSize(node),
    mimeType: partContentType(node),
    partId,
    cid: node.id || null,
    disposition: normalizeDisposition(node.disposition),
  }
}

function rowsFromStructure(structure: Structure): DecidedRow[] {
  const signature = isPgpMimeSignedStructure(structure) ? structure?.childNodes?.[1] : null
  return ownNodes(structure)
    .filter(node => node !== signature && isStoredAttachmentPart(node, ALL_FILES))
    .map(node => {
      const type = partContentType(node)
      const name = isEmbeddedMessagePart(node) ? embeddedMessageFilename(node) : structurePartFilename(node)
      const partId = node.part ?? (name ? null : '1')
      const fallback = type === 'text/calendar' ? INVITATION_NAME : unnamedPartFallbackName(type, partId)
      return { ...rowOfNode(node, name || fallback, partId), isUnnamed: !name }
    })
    .filter(({ filename, mimeType }) => !isSMIMEPayloadAttachment({ filename, contentType: mimeType }))
}

function rowsFromParser(structure: Structure, parsed: readonly ParsedAttachment[]): DecidedRow[] {
  const signature = isPgpMimeSignedStructure(structure)
    ? parsed.findLast(({ contentType }) => mimeTypeOnly(contentType) === 'application/pgp-signature')
    : null
  // A winmail.dat from which nothing could be taken stays a file, or its content would be out of reach.
  const isExpanded = parsed.some(entry => entry.isTNEFChild)
  const files = parsed.filter(
    entry =>
      entry !== signature &&
      !isSMIMEPayloadAttachment(entry) &&
      !(isExpanded && isTNEFAttachment(entry.filename, entry.contentType)),
  )

  const unclaimed = ownNodes(structure).filter(isAttachmentLeaf)
  let tnefIndex = 0
  return files.map(entry => {
    const cid = withoutCidBrackets(entry.cid ?? '') || null
    const mimeType = entry.contentType || null
    if (entry.isTNEFChild) {
      const { content } = entry
      const partId = buildTNEFChildPartId(entry.containerPartId, tnefIndex++)
      return {
        filename: entry.filename || 'attachment',
        size: content?.length ?? entry.size,
        mimeType,
        partId,
        cid,
        disposition: null,
        content,
      }
    }
    const node = claimNode(unclaimed, entry, cid)
    const isMessage = mimeTypeOnly(mimeType) === 'message/rfc822'
    const isUnnamed = !entry.filename && !isMessage
    const partId = node?.part ?? (node && isUnnamed ? '1' : null)
    const fallback = partId ? unnamedPartFallbackName(mimeType, partId) : 'attachment'
    return {
      filename: entry.filename || (isMessage ? embeddedMessageFilename(node) : fallback),
      size: entry.size || 0,
      mimeType,
      partId,
      cid,
      disposition: normalizeDisposition(node ? node.disposition : entry.rawDisposition),
      isUnnamed,
    }
  })
}

/** Takes an entry's node out of `unclaimed`, so that two files with one name or Content-ID get a part each. */
function claimNode(
  unclaimed: StructureNode[],
  { filename, contentType }: ParsedAttachment,
  cid: string | null,
): StructureNode | undefined {
  const type = mimeTypeOnly(contentType)
  const isFileOfType = (node: StructureNode) =>
    partContentType(node) === type && isStoredAttachmentPart(node, ALL_FILES)
  const tests: ((node: StructureNode) => boolean)[] = [
    node => withoutCidBrackets(node.id ?? '') === cid,
    node => filename !== '' && structurePartFilename(node) === filename,
    node => isEmbeddedMessagePart(node) && isFileOfType(node),
    node => !filename && !cid && !node.id && !structurePartFilename(node) && isFileOfType(node),
  ]
  for (const test of tests) {
    const index = unclaimed.findIndex(test)
    if (index >= 0) return unclaimed.splice(index, 1)[0]
  }
  return undefined
}

/** The parser takes some invitations for text of the mail. */
function invitationRows(structure: Structure, parsed: readonly ParsedAttachment[]): DecidedRow[] {
  if (parsed.some(({ contentType }) => mimeTypeOnly(contentType) === 'text/calendar')) return []
  return calendarParts(structure).map(node => ({ ...rowOfNode(node, INVITATION_NAME), cid: null }))
}

export function calendarParts(structure: Structure): StructureNode[] {
  return allNodes(structure).filter(
    node => !node.childNodes?.length && partContentType(node) === 'text/calendar',
  )
}
