/*
 * Lists the files inside a decrypted entity, and gets the bytes of one of them back from its row.
 * Both ways go through `attachmentParts`, which picks the parts that count as files, and through
 * `tnefChildren` for a winmail.dat. They have to agree on the selection and its order, because a
 * file out of a container is found again by its index alone. Nothing is remembered in between:
 * each call reads the entity anew.
 */
import { detectMimeType } from 'nodemailer/lib/mime-funcs'
import { isSMIMEPayloadAttachment } from '#main/attachments/rows/partClassification.ts'
import { embeddedMessageFilename } from '#main/bodies/content/EmbeddedMessageFilter.ts'
import { ENCRYPTED_PART_PREFIX } from '#main/mime/crypto/cryptoStructure.ts'
import type { ParsedAttachment, ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { isReactionPart } from '#main/mime/parser/ReactionParser.ts'
import {
  type AttachmentRowFacts,
  extractMimePart,
  extractMimePartWithCharset,
  type MimePart,
  matchAttachmentPart,
  readMimeParts,
} from '#main/mime/raw/RawMimeWalk.ts'
import { applyTNEFToParsed } from '#main/mime/tnef/tnefExpansion.ts'
import { isTNEFAttachment } from '#main/mime/tnef/tnefParts.ts'

// The files inside a decrypted entity. Their rows have the part id "ENC:" and the part's number in that entity,
// followed by ":tnef:" and an index for a file out of a winmail.dat. Their bytes are stored nowhere.

const TNEF_CHILD_MARK = ':tnef:'
const BODY_TYPES = ['text/plain', 'text/html', 'message/delivery-status']

export interface InnerFile {
  partId: string
  filename: string
  mimeType: string
  size: number
  cid: string | null
  disposition: string | null
}

const nameOf = (part: MimePart) => part.filename ?? part.name ?? ''

/** As the parser reports it, so that a file has one type inside and outside an encryption. */
function reportedType(part: MimePart): string {
  // A nameless part keeps application/octet-stream, as there is no extension to go by;
  // "report.pdf" sent under that type becomes application/pdf.
  return part.contentType === 'application/octet-stream' && nameOf(part)
    ? detectMimeType(nameOf(part))
    : part.contentType
}

async function attachmentParts(entity: Uint8Array): Promise<MimePart[]> {
  const parts = readMimeParts(entity)
  const shownCids = new Set<string>()
  // Runs over every HTML part before the filter below, since a picture may stand ahead of the HTML
  // that shows it.
  for (const { partId } of parts.filter(part => part.contentType === 'text/html')) {
    // Latin-1 maps each byte to one character, so ASCII content ids survive whatever charset the
    // part has.
    const html = extractMimePart(entity, partId)?.toString('latin1') ?? ''
    for (const [, cid] of html.matchAll(/\bcid:([^'"\s]{1,256})/g)) shownCids.add(cid!)
  }
  const byId = new Map(parts.map(part => [part.partId, part]))
  const parentOf = ({ parentPartId }: MimePart) =>
    parentPartId === null ? undefined : byId.get(parentPartId)
  const isEnvelope = (part: MimePart) => {
    // The second child of a multipart/signed is its signature: "2" and "1.2" match, "12" does not.
    if (parentOf(part)?.contentType === 'multipart/signed' && /(?:^|\.)2$/.test(part.partId)) return true
    // Climbs to the root, so a part at any depth below a multipart/encrypted is left out.
    let ancestor = parentOf(part)
    while (ancestor && ancestor.contentType !== 'multipart/encrypted') ancestor = parentOf(ancestor)
    return ancestor !== undefined
  }
  return parts.filter(part => {
    const { contentType, disposition, cid } = part
    // A missing disposition counts as inline; a text/plain marked as an attachment remains a file.
    const isBodyText = BODY_TYPES.includes(contentType) && (disposition ?? 'inline') === 'inline'
    // A picture is hidden only if some HTML refers to its content id. The pattern does not match
    // image/svg+xml, so an SVG is listed even then.
    const isShownPicture = cid !== null && shownCids.has(cid) && /^image\/\w+$/.test(reportedType(part))
    if (part.multipart || isBodyText || isShownPicture || isReactionPart(contentType, disposition))
      return false
    return !isEnvelope(part) && !isSMIMEPayloadAttachment({ filename: nameOf(part), contentType })
  })
}

/** In the order in which the sync numbers them; the other files decide whether a meeting becomes an invitation. */
function tnefChildren(content: Buffer | null, files: readonly MimePart[]): ParsedAttachment[] {
  // The other files lend only their type, which is what the search for a calendar part looks at.
  const entry = (contentType: string) => ({
    filename: '',
    contentType,
    size: 0,
    contentDisposition: 'attachment',
  })
  // The container must come first, because `applyTNEFToParsed` expands the first winmail.dat it
  // finds and `files` may hold others.
  const attachments = [
    { ...entry('application/ms-tnef'), content },
    ...files.map(part => entry(part.contentType)),
  ]
  const parsed: ParsedMessage = { headers: [], attachments }
  applyTNEFToParsed(parsed)
  // Empty for a container without readable content. An invitation made from a meeting takes index
  // 0 and moves the files to 1 and up; with a text/calendar part among `files` there is none, and
  // they start at 0.
  return parsed.attachments.filter(file => file.isTNEFChild)
}

/** Throws when the entity cannot be read. */
export async function listInnerAttachments(entity: Uint8Array): Promise<InnerFile[]> {
  const files = await attachmentParts(entity)
  const listed: InnerFile[] = []
  for (const part of files) {
    const { cid, disposition, subject } = part
    const partId = ENCRYPTED_PART_PREFIX + part.partId
    const content = extractMimePart(entity, part.partId)
    const children = isTNEFAttachment(nameOf(part), part.contentType) ? tnefChildren(content, files) : []
    for (const [index, child] of children.entries()) {
      listed.push({
        partId: partId + TNEF_CHILD_MARK + index,
        filename: child.filename || 'attachment',
        mimeType: child.contentType || 'application/octet-stream',
        size: child.size,
        cid: child.cid || null,
        disposition: null,
      })
    }
    // The children stand in for their container, which is listed as a file itself only if it
    // yielded none.
    if (children.length > 0) continue
    const unnamed = part.isEmbeddedMessage
      ? embeddedMessageFilename({ type: part.contentType, envelope: { subject: subject ?? '' } }, part.partId)
      : 'attachment'
    listed.push({
      partId,
      filename: nameOf(part) || unnamed,
      mimeType: reportedType(part),
      size: content?.length ?? 0,
      cid,
      disposition,
    })
  }
  return listed
}

/** The file that a row stands for, or null rather than a neighbour: a later reading may number the parts differently. */
export async function extractInnerAttachment(
  entity: Uint8Array,
  row: AttachmentRowFacts & { part_id: string | null },
): Promise<{ buf: Buffer; charset: string | null } | null> {
  // "ENC:2.1:tnef:0" gives "2.1" and "0", "ENC:2.1" leaves the index undefined, and any other id,
  // or none, ends in null.
  const [, innerPartId, tnefIndex] = /^ENC:([\d.]+)(?::tnef:(\d+))?$/.exec(row.part_id ?? '') ?? []
  if (!innerPartId) return null
  const files = await attachmentParts(entity)
  if (tnefIndex === undefined) {
    const partId = matchAttachmentPart(files, { ...row, part_id: innerPartId })
    return partId ? extractMimePartWithCharset(entity, partId) : null
  }
  // Needs the same `files` as the listing, as they decide whether an invitation shifts the index.
  // An index past the end gives null.
  const buf = tnefChildren(extractMimePart(entity, innerPartId), files)[Number(tnefIndex)]?.content
  return buf ? { buf, charset: null } : null
}
