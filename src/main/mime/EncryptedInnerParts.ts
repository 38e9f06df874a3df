/*
 * Lists the files inside a decrypted entity and, given a row, cuts the bytes of one of them out
 * again. Both directions find their parts through `attachmentParts` and open a winmail.dat through
 * `unpackTNEF` with the same file list, so an index after ":tnef:" means the same child in both.
 * No state is kept between calls, so an extraction needs the whole entity again.
 */
import { embeddedMessageFilename } from '#main/mime/content/EmbeddedMessageFilter.ts'
import { inThreadWhenLong } from '#main/mime/parser/messageThreads.ts'
import type { ParsedAttachment, ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { ENCRYPTED_PART_PREFIX } from '#main/mime/parts/cryptoStructure.ts'
import { filesOf, partsOfStructure, reportedType } from '#main/mime/parts/partRoles.ts'
import { partContent } from '#main/mime/parts/splitSource.ts'
import {
  type AttachmentRowFacts,
  type MimePart,
  matchAttachmentPart,
  readMimeParts,
  toImapflowBodyStructure,
} from '#main/mime/raw/RawMimeWalk.ts'
import { applyTNEFToParsed } from '#main/mime/tnef/tnefExpansion.ts'
import { isTNEFAttachment } from '#main/mime/tnef/tnefParts.ts'

// The files inside a decrypted entity. Their rows have the part id "ENC:" and the part's number in that entity,
// followed by ":tnef:" and an index for a file out of a winmail.dat. Their bytes are stored nowhere.

const TNEF_CHILD_MARK = ':tnef:'

export interface InnerFile {
  partId: string
  filename: string
  mimeType: string
  size: number
  cid: string | null
  disposition: string | null
}

/**
 * Empty rather than null, so that callers can fall back with `||`.
 */
const nameOf = (part: MimePart) => part.filename ?? part.name ?? ''

function attachmentParts(entity: Uint8Array): MimePart[] {
  const parts = readMimeParts(entity)
  // Roles are decided on the structure tree, but only the flat parts carry the `source` that
  // `partContent` needs, so the ids lead back to them.
  const ids = new Set(filesOf(partsOfStructure(toImapflowBodyStructure(parts)!)).map(({ id }) => id))
  return parts.filter(({ partId }) => ids.has(partId))
}

/** In the order in which the sync numbers them; the other files decide whether a meeting becomes an invitation. */
function unpackTNEF(content: Buffer, files: readonly MimePart[]) {
  const entry = (contentType: string) => ({
    filename: '',
    contentType,
    size: 0,
    contentDisposition: 'attachment',
  })
  const container: ParsedAttachment = { ...entry('application/ms-tnef'), content }
  const attachments = [container, ...files.map(part => entry(part.contentType))]
  const parsed: ParsedMessage = { headers: [], attachments }
  // Works on `parsed` in place, so the results are read from `parsed.attachments` afterwards.
  applyTNEFToParsed(parsed)
  const children = parsed.attachments.filter(file => file.isTNEFChild)
  // Compared by identity: the container counts as emptied only if it left the list and gave at
  // least one child.
  return { children, isEmptied: children.length > 0 && !parsed.attachments.includes(container) }
}

export const listInnerAttachments = inThreadWhenLong('listInnerAttachments', listFiles)

function listFiles(entity: Uint8Array): InnerFile[] {
  const files = attachmentParts(entity)
  const listed: InnerFile[] = []
  for (const part of files) {
    const { cid, disposition, subject } = part
    const partId = ENCRYPTED_PART_PREFIX + part.partId
    const content = partContent(entity, part.source)
    const unpacked = isTNEFAttachment(nameOf(part), part.contentType) ? unpackTNEF(content, files) : null
    for (const [index, child] of unpacked?.children.entries() ?? []) {
      // Two children of part 2 become "ENC:2:tnef:0" and "ENC:2:tnef:1".
      listed.push({
        partId: partId + TNEF_CHILD_MARK + index,
        filename: child.filename || 'attachment',
        mimeType: child.contentType || 'application/octet-stream',
        size: child.size,
        cid: child.cid || null,
        disposition: null,
      })
    }
    // A winmail.dat that is not emptied stays listed itself, so its bytes remain reachable.
    if (unpacked?.isEmptied) continue
    // An unnamed message without a subject in part 2 becomes "embedded-message-2.eml".
    const unnamed = part.isEmbeddedMessage
      ? embeddedMessageFilename({ type: part.contentType, envelope: { subject: subject ?? '' } }, part.partId)
      : 'attachment'
    listed.push({
      partId,
      filename: nameOf(part) || unnamed,
      mimeType: reportedType(part.contentType, nameOf(part)),
      size: content.length,
      cid,
      disposition,
    })
  }
  return listed
}

/** The file that a row stands for, or null rather than a neighbour: a later reading may number the parts differently. */
export const extractInnerAttachment = inThreadWhenLong('extractInnerAttachment', extractFile)

function extractFile(
  entity: Uint8Array,
  row: AttachmentRowFacts & { part_id: string | null },
): { buf: Buffer; charset: string | null } | null {
  // "ENC:2.1:tnef:0" gives "2.1" and "0"; "ENC:2" leaves the index undefined, and a null or
  // foreign id matches nothing.
  const [, innerPartId, tnefIndex] = /^ENC:([\d.]+)(?::tnef:(\d+))?$/.exec(row.part_id ?? '') ?? []
  if (!innerPartId) return null
  const files = attachmentParts(entity)
  // The row of a child describes the child and not its winmail.dat, so the container is found by
  // number alone. Index "0" is a non-empty string and thus truthy.
  const partId = tnefIndex ? innerPartId : matchAttachmentPart(files, { ...row, part_id: innerPartId })
  const part = files.find(file => file.partId === partId)
  if (!part) return null
  const content = partContent(entity, part.source)
  if (tnefIndex === undefined) return { buf: content, charset: part.charset }
  // An index past the last child, or a child without content, ends as null.
  const buf = unpackTNEF(content, files).children[Number(tnefIndex)]?.content
  return buf ? { buf, charset: null } : null
}
