/*
 * Turns the bytes of a winmail.dat into a body, a list of files and a meeting. `parseTNEF` has
 * `readRecords` cut the bytes into records, and `assemble` sorts them by level: those of the
 * message give the body and the meeting, those of attachments become files through
 * `attachmentEntries` and `filesOf`. The code page comes out of the records before a property or
 * title is read, since the one `readText` built on it serves them all. No state outlives a call.
 */
import { decodeUndeclared, decodeWithCharset } from '#main/foundation/charsets.ts'
import { guarded } from '#main/foundation/failures.ts'
import { sanitizeUntrustedFilename } from '#main/foundation/fileNames.ts'
import { asBuffer, parseMimeParams } from '../raw/MimeRaw.ts'
import { type MapiPropertyMap, parseMapiProps, textProperty, withoutEndingNuls } from './mapiProperties.ts'
import { extractBodyFromRtf } from './rtfBody.ts'
import { extractMeetingFromProps, type TnefMeeting } from './tnefMeeting.ts'
import { MAX_TNEF_CONTAINER_BYTES } from './tnefParts.ts'

// Reads a winmail.dat (MS-OXTNEF): its body, its files and its meeting. Every length in it is the sender's
// claim and is checked against the bytes that are there.

const SIGNATURE = 0x223e9f78
/**
 * Four bytes of signature and two that are skipped unread.
 */
const FILE_HEADER_BYTES = 6
/**
 * One byte of level, two of id, two that are not read, and four of length, which is why the length
 * is read at offset 5.
 */
const RECORD_HEADER_BYTES = 9
const CHECKSUM_BYTES = 2

const MAX_RECORDS = 10_000
const MAX_BAD_CHECKSUM_SHARE = 0.2
const MAX_FILES = 200
const MAX_TOTAL_FILE_BYTES = 50 * 1024 * 1024

const LEVEL = { message: 1, attachment: 2 }
const ATTRIBUTE = {
  messageClass: 0x8008,
  messageProps: 0x9003,
  codePages: 0x9007,
  attachStart: 0x9002,
  attachData: 0x800f,
  attachTitle: 0x8010,
  attachProps: 0x9005,
}
const PROPERTY = {
  messageClass: 0x001a,
  body: 0x1000,
  rtfCompressed: 0x1009,
  bodyHtml: 0x1013,
  displayName: 0x3001,
  attachFilename: 0x3704,
  attachMethod: 0x3705,
  attachLongFilename: 0x3707,
  attachMimeTag: 0x370e,
  attachContentId: 0x3712,
}
/** By value, and an embedded message. */
const KEPT_ATTACH_METHODS = [1, 5]

const OFFICE = 'application/vnd.openxmlformats-officedocument'
/**
 * The extension looked up here comes from the sender. In a Map a name such as "x.constructor"
 * finds nothing, while a plain object would answer with an inherited member.
 */
const EXT_MIME = new Map(
  Object.entries({
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    png: 'image/png',
    gif: 'image/gif',
    bmp: 'image/bmp',
    webp: 'image/webp',
    svg: 'image/svg+xml',
    ico: 'image/x-icon',
    pdf: 'application/pdf',
    txt: 'text/plain',
    csv: 'text/csv',
    htm: 'text/html',
    html: 'text/html',
    rtf: 'application/rtf',
    ics: 'text/calendar',
    zip: 'application/zip',
    doc: 'application/msword',
    xls: 'application/vnd.ms-excel',
    ppt: 'application/vnd.ms-powerpoint',
    docx: `${OFFICE}.wordprocessingml.document`,
    xlsx: `${OFFICE}.spreadsheetml.sheet`,
    pptx: `${OFFICE}.presentationml.presentation`,
    msg: 'application/vnd.ms-outlook',
  }),
)
const RENDERABLE_TYPE = /^(?:image|text|video|audio)\//

export interface TnefFile {
  filename: string
  contentType: string
  content: Buffer
  cid: string | null
}

export interface TnefResult {
  html: string | null
  text: string | null
  attachments: TnefFile[]
  messageClass: string | null
  meeting: TnefMeeting | null
  /** Some files could not be taken out. */
  truncated: boolean
}

/**
 * `data` is a view into the container's bytes, not a copy.
 */
interface TnefRecord {
  level: number
  id: number
  data: Buffer
}

interface AttachmentEntry {
  data?: Buffer
  title?: string
  properties: MapiPropertyMap
}

/** Null for bytes that are no container, too damaged, or hold nothing to show. Never throws. */
export function parseTNEF(bytes: Uint8Array): TnefResult | null {
  return guarded('[TNEF] parse failed:', () => assemble(readRecords(asBuffer(bytes))), null)
}

/** A record that is cut short ends the list. */
function readRecords(bytes: Buffer): TnefRecord[] {
  // An empty list is the answer to a wrong size or signature; `assemble` then finds nothing to
  // show and gives null.
  if (bytes.length < FILE_HEADER_BYTES || bytes.length > MAX_TNEF_CONTAINER_BYTES) return []
  if (bytes.readUInt32LE() !== SIGNATURE) return []
  const records: TnefRecord[] = []
  let badChecksums = 0
  let offset = FILE_HEADER_BYTES
  while (offset + RECORD_HEADER_BYTES <= bytes.length && records.length < MAX_RECORDS) {
    const start = offset + RECORD_HEADER_BYTES
    // A first record of 10 data bytes has its header at 6, its data from 15 to 25 and its checksum
    // up to 27, where the next header begins. A length of zero is valid.
    const end = start + bytes.readUInt32LE(offset + 5)
    if (end + CHECKSUM_BYTES > bytes.length) break
    const record = {
      level: bytes[offset]!,
      id: bytes.readUInt16LE(offset + 1),
      data: bytes.subarray(start, end),
    }
    // A record with a wrong checksum is still kept, so that slight damage does not cost the whole
    // message.
    if (checksumOf(record.data) !== bytes.readUInt16LE(end)) badChecksums++
    if (record.level === LEVEL.message || record.level === LEVEL.attachment) records.push(record)
    // Moves on for a record of another level too, which is left out of the list but must be
    // stepped over.
    offset = end + CHECKSUM_BYTES
  }
  // With 10 records kept, 2 bad checksums pass and 3 reject the container. With none of either, 0
  // / 0 is NaN, the comparison is false and the empty list is returned.
  return badChecksums / records.length > MAX_BAD_CHECKSUM_SHARE ? [] : records
}

/**
 * The sum of the bytes modulo 65536, to match the two bytes stored behind the data: ff and 02 give
 * 0x0101.
 */
function checksumOf(data: Buffer): number {
  let sum = 0
  for (let index = 0; index < data.length; index++) sum = (sum + data[index]!) & 0xffff
  return sum
}

function assemble(records: TnefRecord[]): TnefResult | null {
  // `filter` makes a new array, so the `reverse` further down, which works in place, leaves
  // `records` in its order. `attachmentEntries` depends on that order.
  const streams = records.filter(({ level, id }) => level === LEVEL.message && id === ATTRIBUTE.messageProps)
  const ofMessage = (wanted: number) =>
    records.find(({ level, id }) => level === LEVEL.message && id === wanted)?.data
  const codePages = ofMessage(ATTRIBUTE.codePages)
  // Reading four bytes from a shorter buffer would throw and lose the whole container, so a short
  // attribute counts as 0.
  const codePage = codePages && codePages.length >= 4 ? codePages.readUInt32LE() : 0
  const readText = (bytes: Buffer) =>
    withoutEndingNuls(decodeWithCharset(bytes, `cp${codePage}`) ?? decodeUndeclared(bytes))
  // The values of the first stream win.
  const properties: MapiPropertyMap = new Map(
    streams.reverse().flatMap(({ data }) => [...parseMapiProps(data, readText)]),
  )
  const rtf = properties.get(PROPERTY.rtfCompressed)
  const fromRtf = rtf instanceof Buffer ? extractBodyFromRtf(rtf) : null
  const htmlBytes = properties.get(PROPERTY.bodyHtml)
  // Many writers name it in only one of the two places.
  const messageClass =
    textProperty(properties, PROPERTY.messageClass) ??
    (readText(ofMessage(ATTRIBUTE.messageClass) ?? Buffer.alloc(0)) || null)
  // HTML and text are chosen separately: the RTF goes first for both, but if it yields only one of
  // them, the other still comes from its own property.
  const result: TnefResult = {
    html:
      fromRtf?.html ??
      (htmlBytes instanceof Buffer
        ? decodeUndeclared(htmlBytes) || null
        : textProperty(properties, PROPERTY.bodyHtml)),
    text: fromRtf?.text ?? textProperty(properties, PROPERTY.body),
    messageClass,
    meeting: extractMeetingFromProps(properties, messageClass),
    ...filesOf(attachmentEntries(records, readText)),
  }
  // A message class alone, or files that were all skipped, is not worth a result.
  return result.html || result.text || result.meeting || result.attachments.length > 0 ? result : null
}

/**
 * Attachment records carry no number of their file; only their order tells which belong together.
 * Start, title, data, start, data makes two entries.
 */
function attachmentEntries(records: TnefRecord[], readText: (bytes: Buffer) => string): AttachmentEntry[] {
  const entries: AttachmentEntry[] = []
  for (const { level, id, data } of records) {
    if (level !== LEVEL.attachment) continue
    // Records ahead of the first start get an entry as well, so `at(-1)` below finds one in every
    // case.
    if (id === ATTRIBUTE.attachStart || entries.length === 0) entries.push({ properties: new Map() })
    const entry = entries.at(-1)!
    if (id === ATTRIBUTE.attachData) entry.data = data
    if (id === ATTRIBUTE.attachTitle) entry.title = readText(data).trim()
    if (id !== ATTRIBUTE.attachProps) continue
    for (const [key, value] of parseMapiProps(data, readText)) entry.properties.set(key, value)
  }
  return entries
}

function filesOf(entries: AttachmentEntry[]): Pick<TnefResult, 'attachments' | 'truncated'> {
  const attachments: TnefFile[] = []
  let total = 0
  let truncated = false
  for (const [index, { data, title, properties }] of entries.entries()) {
    const method = properties.get(PROPERTY.attachMethod)
    // A file without a method is kept if it has data. Skipped ones set `truncated`, which makes
    // `applyTNEFToParsed` keep the container in the list.
    if (!data?.length || (typeof method === 'number' && !KEPT_ATTACH_METHODS.includes(method))) {
      truncated = true
      continue
    }
    // Counted before the check, so the file that would exceed the total is not copied. It also
    // ends the list: smaller files behind it are not tried.
    total += data.length
    if (attachments.length === MAX_FILES || total > MAX_TOTAL_FILE_BYTES)
      return { attachments, truncated: true }
    const text = (key: number) => textProperty(properties, key)
    const name =
      text(PROPERTY.attachLongFilename) ??
      text(PROPERTY.attachFilename) ??
      text(PROPERTY.displayName) ??
      title
    // The number is the position among all entries, skipped ones included: the third is
    // attachment_3.bin even if the second was dropped.
    const filename = sanitizeUntrustedFilename(name, `attachment_${index + 1}.bin`)
    // `Buffer.from` copies the view, so the file shares no memory with the container. A content id
    // "<a@b>" is kept as "a@b", and an empty one becomes null.
    attachments.push({
      filename,
      contentType: resolveContentType(text(PROPERTY.attachMimeTag), filename),
      content: Buffer.from(data),
      cid: text(PROPERTY.attachContentId)?.replace(/^<|>$/g, '').trim() || null,
    })
  }
  return { attachments, truncated }
}

/** The extension decides, so that a program declared as a picture never reaches a preview as one. */
function resolveContentType(declared: string | null, filename: string): string {
  const claim = parseMimeParams(declared).value
  // Takes what follows the last dot: "Photo.JPG" is image/jpeg whatever was declared. An unlisted
  // extension such as "exe" declared as image/png becomes application/octet-stream, while a
  // declared application type is kept.
  const byExtension = EXT_MIME.get(/\.([^.]*)$/.exec(filename.toLowerCase())?.[1] ?? '')
  return byExtension ?? (claim === '' || RENDERABLE_TYPE.test(claim) ? 'application/octet-stream' : claim)
}
