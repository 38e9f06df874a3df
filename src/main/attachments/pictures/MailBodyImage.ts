import { isSaveableDataImageUrl } from '#main/mime/shared/cidImages.ts'
import type { SaveResult } from '../channels.ts'
import { resolveSaveDestination } from '../handOver/SaveDestination.ts'
import { savedOne, writeMarkedFile } from '../handOver/saveAttachments.ts'
import { copyImageToClipboard } from './BoundedImageDecode.ts'
import { type ImageFormat, imageFormatFromBytes } from './ImageFormat.ts'

// Pictures that stand in the text of a mail as data URLs, and so have no attachment row.

const MAX_MAIL_BODY_IMAGE_BYTES = 20 * 1024 * 1024

/** The bytes decide the format, not what the URL claims. */
function decodeMailBodyImage(url: unknown): (ImageFormat & { bytes: Buffer }) | null {
  if (typeof url !== 'string') return null
  const payload = url.slice(url.indexOf(',') + 1)
  if (Math.floor((payload.length * 3) / 4) > MAX_MAIL_BODY_IMAGE_BYTES || !isSaveableDataImageUrl(url))
    return null
  const bytes = Buffer.from(payload, 'base64')
  const format = imageFormatFromBytes(bytes)
  return format && format.ext !== '.ico' ? { ...format, bytes } : null
}

export async function saveMailBodyImage(url: unknown, mode: unknown): Promise<SaveResult> {
  const image = decodeMailBodyImage(url)
  if (!image) {
    console.warn('saveMailBodyImage: not a picture that can be saved')
    return { status: 'error' }
  }
  const destination = await resolveSaveDestination(mode)
  if (destination.status !== 'ok') return destination
  return savedOne(await writeMarkedFile(destination.dir, `image${image.ext}`, image.bytes), destination.dir)
}

/** The page draws whatever it shows into a PNG first. */
export async function copyMailBodyImage(pngUrl: unknown): Promise<{ status: 'ok' | 'error' }> {
  const image = decodeMailBodyImage(pngUrl)
  if (image?.mime === 'image/png' && (await copyImageToClipboard(image.bytes))) return { status: 'ok' }
  console.warn('copyMailBodyImage: not a PNG that can be copied')
  return { status: 'error' }
}
