import {
  allNodes,
  embeddedMessageFilename,
  isEmbeddedMessagePart,
  partContentType,
  type Structure,
  type StructureNode,
  structurePartFilename,
} from '#main/mime/content/EmbeddedMessageFilter.ts'
import { normalizeDisposition } from '#main/mime/InlineAttachmentRule.ts'
import type { ParsedAttachment } from '#main/mime/parser/parsedMessage.ts'
import { filesOf, type MessagePart, partsOfStructure, reportedType } from '#main/mime/parts/partRoles.ts'
import { MAX_ATTACHMENT_ROWS } from '#main/mime/raw/limits.ts'
import { pictureIdOf } from '#main/mime/raw/RawMimeWalk.ts'
import { replaceReservedNameChars } from '#main/mime/shared/AttachmentRisk.ts'
import { withoutCidBrackets } from '#main/mime/shared/cidImages.ts'
import { buildTNEFChildPartId, isTNEFAttachment } from '#main/mime/tnef/tnefParts.ts'
import { decodedPartSize, unnamedPartFallbackName } from './partClassification.ts'

// Which parts of a mail become attachment rows, under which names and part numbers. Nothing is stored here.

const INVITATION_NAME = 'invite.ics'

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

/** The parser's list, where there is one, adds the files out of a winmail.dat and the exact sizes. */
export function decideAttachmentRows(
  structure: Structure,
  parsed: readonly ParsedAttachment[] | null | undefined,
): DecidedRow[] {
  const children = parsed?.filter(entry => entry.isTNEFChild) ?? []
  const sizes = new Map(parsed?.map(({ partId, size }) => [partId, size]))
  const root = structure && partsOfStructure(structure)
  const files = root ? filesOf(root) : []
  // A winmail.dat from which nothing could be taken stays a file, or its content would be out of reach.
  const isUnpacked = ({ id, node, type }: MessagePart) =>
    children.length > 0 && isTNEFAttachment(structurePartFilename(node), type) && !sizes.has(id)
  return [
    ...files
      .filter(part => !isUnpacked(part))
      .map(part => {
        const row = rowOfPart(part)
        return {
          ...row,
          size: sizes.get(part.id) ?? row.size,
          // A server gives it none.
          partId: part === root && !row.isUnnamed ? null : row.partId,
        }
      }),
    ...children.map(rowOfUnpacked),
  ].slice(0, MAX_ATTACHMENT_ROWS)
}

export function rowOfPart({ id, type, node }: MessagePart): DecidedRow {
  const name = isEmbeddedMessagePart(node) ? embeddedMessageFilename(node) : structurePartFilename(node)
  // The one file of a single-part mail is stored without a number when it has a name.
  const partId = node.part ?? (name ? null : id)
  const fallback = type === 'text/calendar' ? INVITATION_NAME : unnamedPartFallbackName(type, partId)
  return {
    filename: replaceReservedNameChars(name || fallback),
    size: decodedPartSize(node),
    mimeType: reportedType(type, name),
    partId,
    cid: pictureIdOf(node),
    disposition: normalizeDisposition(node.disposition),
    isUnnamed: !name,
  }
}

function rowOfUnpacked(entry: ParsedAttachment, index: number): DecidedRow {
  const { content } = entry
  return {
    filename: entry.filename || 'attachment',
    size: content?.length ?? entry.size,
    mimeType: entry.contentType || null,
    partId: buildTNEFChildPartId(entry.containerPartId, index),
    cid: withoutCidBrackets(entry.cid ?? '') || null,
    disposition: null,
    content,
  }
}

export function calendarParts(structure: Structure): StructureNode[] {
  return allNodes(structure).filter(
    node => !node.childNodes?.length && partContentType(node) === 'text/calendar',
  )
}
