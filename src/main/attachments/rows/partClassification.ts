/*
 * Derives what a mail part does not state outright: a bare media type, a file name for a part
 * without one, and its size once decoded. The name builder first normalizes the type, then looks
 * for an extension in the pattern and after that in the table, so both hold lower-case types
 * without parameters. The size estimate stands apart and reads only the structure node. Nothing
 * here keeps state.
 */
import type { StructureNode } from '#main/mime/content/EmbeddedMessageFilter.ts'

/** Types whose subtype is their extension. */
const SUBTYPE_IS_EXTENSION =
  /^(?:image\/(?:png|gif|bmp|webp|tiff?|hei[cf]|avif|apng|jxl|jp2|jpg)|audio\/(?:wav|ogg|opus|flac|aac|mp4|webm|amr|midi|aiff|m4a)|video\/(?:mp4|webm|ogg|mpeg|3gpp2?))$/

/**
 * For types whose subtype would make a wrong or unusual extension. As a Map it finds only its own
 * entries, whatever type a mail declares.
 */
const EXTENSIONS = new Map(
  Object.entries({
    'message/global': 'eml',
    'message/partial': 'eml',
    'image/jpeg': 'jpg',
    'image/pjpeg': 'jpg',
    'image/svg+xml': 'svg',
    'image/x-icon': 'ico',
    'image/vnd.microsoft.icon': 'ico',
    'image/x-ms-bmp': 'bmp',
    'image/x-png': 'png',
    'text/plain': 'txt',
    'text/html': 'html',
    'text/csv': 'csv',
    'text/rtf': 'rtf',
    'text/vcard': 'vcf',
    'text/x-vcard': 'vcf',
    'text/directory': 'vcf',
    'application/pkcs7-mime': 'p7m',
    'application/x-pkcs7-mime': 'p7m',
    'application/pkcs7-signature': 'p7s',
    'application/x-pkcs7-signature': 'p7s',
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

/**
 * " Text/HTML; charset=utf-8" gives "text/html"; null and undefined give an empty string.
 */
export function mimeTypeOnly(contentType: string | null | undefined): string {
  return (contentType ?? '').split(';', 1)[0]!.trim().toLowerCase()
}

/** Such as "attachment-2.pdf" or "image-1.2.png". Stored, so never translated. */
export function unnamedPartFallbackName(
  contentType: string | null | undefined,
  partId?: string | null,
): string {
  const type = mimeTypeOnly(contentType)
  const base = type.startsWith('image/') ? 'image' : 'attachment'
  // "image/png" matches the pattern and gives "png", while "image/jpeg" does not and takes "jpg"
  // from the table. An unknown type leaves this undefined, so the name ends without an extension.
  const extension = SUBTYPE_IS_EXTENSION.test(type) ? type.split('/')[1] : EXTENSIONS.get(type)
  return base + (partId ? `-${partId}` : '') + (extension ? `.${extension}` : '')
}

/** An estimate; the exact size is recorded with the first download. */
export function decodedPartSize({ size = 0, encoding }: StructureNode): number {
  // Written as a negation so that NaN gives 0 too, like zero and negative sizes.
  if (!(size > 0)) return 0
  // 1000 encoded bytes give 730, rounded down from 730.77. Any other encoding keeps its encoded
  // size.
  return encoding?.trim().toLowerCase() === 'base64' ? Math.floor(size * BASE64_DECODED_PER_ENCODED) : size
}
