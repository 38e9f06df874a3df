/*
 * Turns an attachment into what a page can show: decoded text, a data URL, or a parsed mail with
 * its own file list. A preview first settles its kind from the stored row, then reads the bytes
 * under that kind's limits and shapes them. Both text paths cut the bytes before decoding, so a
 * huge file costs no huge decode.
 */
import { decodeAttachmentText } from '#main/mime/content/CharsetDecode.ts'
import { embeddedCidKeys } from '#main/mime/EmbeddedCidImages.ts'
import { listInnerAttachments } from '#main/mime/EncryptedInnerParts.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { cidKey } from '#main/mime/shared/cidImages.ts'
import { shownBodyOf } from '#main/mime/shownBody.ts'
import { dataUrlForPage, textForPage } from '#platform/longAnswers.ts'
import type { AttachedMail, AttachmentPreview, AttachmentText, FileId } from '../channels.ts'
import { mimeTypeOnly } from '../rows/partClassification.ts'
import { previewKindOf } from '../shared/previewKind.ts'
import { type AttachmentBytes, describeFile, readAttachmentBytes } from './attachmentBytes.ts'

export const MAX_TEXT_BYTES = 512 * 1024
const MAX_PREVIEW_BYTES = 5 * 1024 * 1024
const TEXT_PREVIEW_BYTES = 16 * 1024
const TEXT_PREVIEW_CHARS = 4096

/** The beginning of a file as text; null when its bytes cannot be had. */
export async function getAttachmentText(
  id: number,
  maxBytes = MAX_TEXT_BYTES,
): Promise<AttachmentText | null> {
  // The limit applies to what is decoded, after the read; `Infinity` gives the whole file, since
  // `subarray` stops at the end.
  const read = await readAttachmentBytes(id, { caller: 'getAttachmentText' })
  if (read.kind !== 'bytes') return null
  return {
    mime: read.row.mime_type || 'text/plain',
    text: decodeAttachmentText(read.buf.subarray(0, maxBytes), read.charset),
  }
}

/** Null for an attachment that is gone. A file that has no preview is not downloaded for one. */
export async function getAttachmentPreview(id: FileId): Promise<AttachmentPreview | null> {
  const row = await describeFile(id)
  if (!row) return null
  const kind = previewKindOf(row)
  if (kind === 'none') return { kind }
  // Only text is shortened after reading. An image or a PDF goes into its data URL whole, so its
  // size has to be limited here.
  const limit = {
    text: { maxDownloadBytes: MAX_PREVIEW_BYTES },
    // It is read, and not only looked at.
    mail: {},
    image: { maxBytes: MAX_PREVIEW_BYTES },
    pdf: { maxBytes: MAX_PREVIEW_BYTES },
  }[kind]
  const read = await readAttachmentBytes(id, { ...limit, caller: 'getAttachmentPreview' })
  if (read.kind === 'not-found') return null
  // Null stays reserved for an attachment that is gone; every other failure reaches the page as
  // the reason for having no preview.
  if (read.kind !== 'bytes') return { kind: 'none', reason: read.kind }
  if (kind === 'mail') return { kind, mail: await attachedMail(id, read.buf) }

  const mime = row.mime_type || 'text/plain'
  if (kind !== 'text') return { kind, mime, dataUrl: dataUrlOf(read) }
  // The byte cut can split the last character. With three-byte UTF-8, 16384 bytes give 5461 whole
  // characters and a broken one, which the cut at 4096 drops.
  const text = decodeAttachmentText(read.buf.subarray(0, TEXT_PREVIEW_BYTES), read.charset)
  return { kind, mime, text: text.slice(0, TEXT_PREVIEW_CHARS) }
}

async function attachedMail(id: FileId, mail: Buffer): Promise<AttachedMail> {
  const parsed = await parseMessage(mail)
  const { subject = '', date, from = [], to = [], cc = [] } = parsed
  const html = shownBodyOf(parsed).html ?? ''
  // Images that the body already shows by their cid are left out of the file list.
  const inText = embeddedCidKeys(html)
  // Part 2 of attachment 12 gets the id `12/2`, so an inner file can be traced to its outer one.
  const files = (await listInnerAttachments(mail))
    .filter(({ cid }) => !inText.has(cidKey(cid)))
    .map(({ partId, filename, mimeType: mime_type, size }) => ({
      id: `${id}/${partId}`,
      filename,
      mime_type,
      size,
    }))
  return {
    ...{ subject, from, to, cc, files },
    date: date?.getTime() ?? null,
    html: textForPage(Buffer.from(html)),
  }
}

/** The sender wrote the type, so only what a type may consist of gets into the URL. */
export function dataUrlOf({ row, buf }: AttachmentBytes): string {
  // A comma or semicolon left in would end the type early.
  return dataUrlForPage(mimeTypeOnly(row.mime_type).replace(/[^a-z0-9.+/-]/g, ''), buf)
}
