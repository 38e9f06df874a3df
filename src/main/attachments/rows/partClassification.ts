import {
  isAttachmentLeaf,
  isEmbeddedMessagePart,
  partContentType,
  type StructureNode,
  structurePartFilename,
} from '#main/bodies/content/EmbeddedMessageFilter.ts'
import { normalizeDisposition } from '#main/mime/InlineAttachmentRule.ts'

const NEVER_A_FILE = [
  'application/pgp-signature',
  'application/pgp-encrypted',
  'application/pkcs7-signature',
  'application/x-pkcs7-signature',
]

/** Types whose subtype is their extension. */
const SUBTYPE_IS_EXTENSION =
  /^(?:image\/(?:png|gif|bmp|webp|tiff?|hei[cf]|avif|apng|jxl|jp2|jpg)|audio\/(?:wav|ogg|opus|flac|aac|mp4|webm|amr|midi|aiff|m4a)|video\/(?:mp4|webm|ogg|mpeg|3gpp2?))$/

const EXTENSIONS = new Map(
  Object.entries({
    'image/jpeg': 'jpg',
    'image/pjpeg': 'jpg',
    'image/svg+xml': 'svg',
    'image/x-icon': 'ico',
    'image/vnd.microsoft.icon': 'ico',
    'image/x-ms-bmp': 'bmp',
    'image/x-png': 'png',
    'application/pdf': 'pdf',
    'application/zip': 'zip',
    'application/x-zip-compressed': 'zip',
    'application/gzip': 'gz',
    'application/x-gzip': 'gz',
    'application/x-7z-compressed': '7z',
    'application/vnd.rar': 'rar',
    'application/x-rar-compressed': 'rar',
    'application/json': 'json',
    'application/xml': 'xml',
    'application/rtf': 'rtf',
    'application/msword': 'doc',
    'application/vnd.ms-excel': 'xls',
    'application/vnd.ms-powerpoint': 'ppt',
    'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'docx',
    'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'xlsx',
    'application/vnd.openxmlformats-officedocument.presentationml.presentation': 'pptx',
    'application/vnd.oasis.opendocument.text': 'odt',
    'application/vnd.oasis.opendocument.spreadsheet': 'ods',
    'application/ics': 'ics',
    'application/pgp-keys': 'asc',
    'audio/mpeg': 'mp3',
    'video/quicktime': 'mov',
  }),
)

/** A line of 76 characters and its line end carry 57 bytes. */
const BASE64_DECODED_PER_ENCODED = 57 / 78

export function mimeTypeOnly(contentType: string | null | undefined): string {
  return (contentType ?? '').split(';', 1)[0]!.trim().toLowerCase()
}

export function isInlineCidImagePart(part: StructureNode): boolean {
  return Boolean(part.id?.trim()) && isAttachmentLeaf(part) && partContentType(part).startsWith('image/')
}

/** A file that its sender gave no name. Texts, reports and signatures are none. */
function isUnnamedFilePart(part: StructureNode): boolean {
  if (!isAttachmentLeaf(part) || structurePartFilename(part)) return false
  const type = partContentType(part)
  if (/^(?:$|text\/|multipart\/|message\/)/.test(type)) return isEmbeddedMessagePart(part)
  return !NEVER_A_FILE.includes(type) && !isInlineCidImagePart(part)
}

/** Whether a node gets an attachment row. */
export function isStoredAttachmentPart(
  part: StructureNode,
  { includeCalendar = false, includeCidImages = false, includeUnnamedFiles = false } = {},
): boolean {
  if (!isAttachmentLeaf(part)) return false
  const disposition = normalizeDisposition(part.disposition) ?? 'inline'
  return (
    disposition === 'attachment' ||
    (disposition === 'inline' && structurePartFilename(part) !== '') ||
    (includeCalendar && partContentType(part) === 'text/calendar') ||
    (includeCidImages && isInlineCidImagePart(part)) ||
    (includeUnnamedFiles && isUnnamedFilePart(part))
  )
}

/** Such as "attachment-2.pdf" or "image-1.2.png". Stored, so never translated. */
export function unnamedPartFallbackName(
  contentType: string | null | undefined,
  partId?: string | null,
): string {
  const type = mimeTypeOnly(contentType)
  const base = type.startsWith('image/') ? 'image' : 'attachment'
  const extension = SUBTYPE_IS_EXTENSION.test(type) ? type.split('/')[1] : EXTENSIONS.get(type)
  return base + (partId ? `-${partId}` : '') + (extension ? `.${extension}` : '')
}

/** An estimate; the exact size is recorded with the first download. */
export function decodedPartSize({ size = 0, encoding }: StructureNode): number {
  if (!(size > 0)) return 0
  return encoding?.trim().toLowerCase() === 'base64' ? Math.floor(size * BASE64_DECODED_PER_ENCODED) : size
}

/** The signature or envelope of an S/MIME mail, which the user sees as a verdict and not as a file. */
export function isSMIMEPayloadAttachment(file: {
  filename?: string | null
  contentType?: string | null
}): boolean {
  return (
    /\.p7[ms]$/i.test(file.filename ?? '') ||
    /^application\/(?:x-)?pkcs7-(?:signature|mime)/i.test(file.contentType ?? '')
  )
}
