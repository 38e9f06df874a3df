import { isReactionPart } from '../parser/ReactionParser.ts'
import { isSyncKeyFile } from '../parts/cryptoStructure.ts'
import { textPartsOf } from '../parts/mailContent.ts'
import { isReportType, leavesOf, type MessagePart, partsOfStructure } from '../parts/partRoles.ts'
import { isMediaType } from '../raw/MimeRaw.ts'
import { isTNEFAttachment } from '../tnef/tnefParts.ts'
import {
  allNodes,
  ownNodes,
  partContentType,
  type Structure,
  type StructureNode,
  structurePartFilename,
} from './EmbeddedMessageFilter.ts'

/** A larger file never travels just for the key import. */
const MAX_KEY_FILE_BYTES = 512 * 1024
/** A FETCH names every section that it wants. */
export const MAX_TEXT_SECTIONS = 50

/** The parts from which a message is shown without its source. */
interface TextPartChoice {
  texts: MessagePart[]
  /** The machine-readable parts of bounces and read receipts. */
  reports: MessagePart[]
  keys: MessagePart[]
}

export function chooseTextParts(structure: Structure): TextPartChoice {
  if (!structure) return { texts: [], reports: [], keys: [] }
  const root = partsOfStructure(structure)
  const leaves = leavesOf(root)
  return {
    texts: textPartsOf(root)
      .filter(({ node }) => !isUnreadPart(node))
      .slice(0, MAX_TEXT_SECTIONS),
    reports: leaves.filter(({ type }) => isReportType(type)).slice(0, MAX_TEXT_SECTIONS),
    keys: leaves.filter(part => part.role === 'file' && isKeyPart(part)).slice(0, MAX_TEXT_SECTIONS),
  }
}

function isUnreadPart(node: StructureNode): boolean {
  return !node.childNodes && !isMediaType(partContentType(node))
}

/** A server gives no type that it could not read. The message itself may tell what such a part is. */
export function hasUnreadPart(structure: Structure): boolean {
  return allNodes(structure).some(isUnreadPart)
}

/**
 * Whether a message shows more than its text parts tell: a winmail.dat holds text and files of its own, and a reaction
 * its emoji.
 */
export function needsWholeMessage(structure: Structure): boolean {
  const tellsMore = (node: StructureNode) =>
    isTNEFAttachment(structurePartFilename(node), partContentType(node)) ||
    isReactionPart(partContentType(node), node.disposition)
  return hasUnreadPart(structure) || ownNodes(structure).some(tellsMore)
}

function isKeyPart({ node, type }: MessagePart): boolean {
  const file = { contentType: type, filename: structurePartFilename(node) }
  return (node.size ?? 0) <= MAX_KEY_FILE_BYTES && isSyncKeyFile(file)
}

/** The root of a single-part message answers to "1", also one that is another message. The search goes into those. */
export function findStructurePart(structure: Structure, section: string): StructureNode | null {
  if (structure && section === '1' && ownNodes(structure).length === 1) return structure
  return allNodes(structure).find(node => node.part === section) ?? null
}
