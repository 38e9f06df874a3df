import { decodeAttachmentText } from '#main/mime/content/CharsetDecode.ts'
import { dataUrlForPage } from '#platform/longAnswers.ts'
import type { AttachmentPreview, AttachmentText } from '../channels.ts'
import { mimeTypeOnly } from '../rows/partClassification.ts'
import { type AttachmentBytes, readAttachmentBytes } from './attachmentBytes.ts'
import { type AttachmentReadRow, attachmentReadRow } from './readRows.ts'

export const MAX_TEXT_BYTES = 512 * 1024
const MAX_PREVIEW_BYTES = 5 * 1024 * 1024
const TEXT_PREVIEW_BYTES = 16 * 1024
const TEXT_PREVIEW_CHARS = 4096
const MARKUP_TYPES = ['text/html', 'text/xml', 'application/xhtml+xml']

/** The beginning of a file as text; null when its bytes cannot be had. */
export async function getAttachmentText(
  id: number,
  maxBytes = MAX_TEXT_BYTES,
): Promise<AttachmentText | null> {
  const read = await readAttachmentBytes(id, { caller: 'getAttachmentText' })
  if (read.kind !== 'bytes') return null
  return {
    mime: read.row.mime_type || 'text/plain',
    text: decodeAttachmentText(read.buf.subarray(0, maxBytes), read.charset),
  }
}

/** Null for an attachment that is gone. A file that has no preview is not downloaded for one. */
export async function getAttachmentPreview(id: number): Promise<AttachmentPreview | null> {
  const row = attachmentReadRow(id)
  if (!row) return null
  const kind = previewKindOf(row)
  if (kind === 'none') return { kind }
  const limit = kind === 'text' ? { maxDownloadBytes: MAX_PREVIEW_BYTES } : { maxBytes: MAX_PREVIEW_BYTES }
  const read = await readAttachmentBytes(id, { ...limit, caller: 'getAttachmentPreview' })
  if (read.kind === 'unavailable') return { kind: 'none', isUnavailable: true }
  if (read.kind !== 'bytes') return { kind: 'none' }

  const mime = row.mime_type || 'text/plain'
  if (kind !== 'text') return { kind, mime, dataUrl: dataUrlOf(read) }
  const text = decodeAttachmentText(read.buf.subarray(0, TEXT_PREVIEW_BYTES), read.charset)
  return { kind, mime, text: text.slice(0, TEXT_PREVIEW_CHARS) }
}

function previewKindOf({ mime_type, filename }: AttachmentReadRow): AttachmentPreview['kind'] {
  const type = mimeTypeOnly(mime_type)
  if (type.startsWith('image/')) return 'image'
  if (type === 'application/pdf') return 'pdf'
  const isMarkup = MARKUP_TYPES.includes(type) || /(?:^|\.)(?:html?|xhtml|xml)$/i.test(filename)
  return !isMarkup && (type === '' || type.startsWith('text/')) ? 'text' : 'none'
}

/** The sender wrote the type, so only what a type may consist of gets into the URL. */
export function dataUrlOf({ row, buf }: AttachmentBytes): string {
  return dataUrlForPage(mimeTypeOnly(row.mime_type).replace(/[^a-z0-9.+/-]/g, ''), buf)
}
