import type { Sharp } from 'sharp'
import { clipboard } from '#platform/clipboard.ts'
import { imageFormatFromBytes } from './ImageFormat.ts'

// The only place where the main process decodes a picture from outside. A small file can declare enough
// pixels to fill the memory, so the decoder checks the header against a budget first.

const MAX_DECODE_PIXELS = 250_000_000
const DECODED_TYPES = ['image/png', 'image/jpeg']
const JPEG_QUALITY = 85

/** Never scaled up. Null for what is no PNG or JPEG, passes the budget or does not decode. */
export function resizedImageBytes(
  bytes: Uint8Array,
  maxWidth: number,
  format: string,
): Promise<Buffer | null> {
  return convertWithinBudget(bytes, image => {
    const resized = image.resize({ width: maxWidth, withoutEnlargement: true })
    return format === 'png' ? resized.png() : resized.jpeg({ quality: JPEG_QUALITY })
  })
}

/** False for a picture that is refused. */
export async function copyImageToClipboard(bytes: Uint8Array): Promise<boolean> {
  const png = await convertWithinBudget(bytes, image => image.png())
  if (png) await clipboard.writeImage(png)
  return png !== null
}

async function convertWithinBudget(
  bytes: Uint8Array,
  convert: (image: Sharp) => Sharp,
): Promise<Buffer | null> {
  if (!DECODED_TYPES.includes(imageFormatFromBytes(bytes)?.mime ?? '')) return null
  const { default: sharp } = await import('sharp')
  // Nothing of a picture stays in memory once it is converted.
  sharp.cache(false)
  const image = sharp(bytes, { limitInputPixels: MAX_DECODE_PIXELS, autoOrient: true, failOn: 'error' })
  return convert(image)
    .toBuffer()
    .catch(() => null)
}
