export interface ImageFormat {
  ext: string
  mime: string
}

/** Each matched against the first bytes, read as Latin-1. */
const SIGNATURES: [RegExp, ImageFormat][] = [
  [/^RIFF.{4}WEBP/s, { ext: '.webp', mime: 'image/webp' }],
  [/^\x89PNG\r\n\x1a\n/, { ext: '.png', mime: 'image/png' }],
  [/^\xff\xd8\xff/, { ext: '.jpg', mime: 'image/jpeg' }],
  [/^GIF8[79]a/, { ext: '.gif', mime: 'image/gif' }],
  [/^BM.{12}/s, { ext: '.bmp', mime: 'image/bmp' }],
  [/^\0\0\x01\0(?!\0\0)../s, { ext: '.ico', mime: 'image/x-icon' }],
]
const SIGNATURE_BYTES = 14

/** What the bytes are, whatever their name or type claims. Null for anything else, SVG included. */
export function imageFormatFromBytes(bytes: Uint8Array): ImageFormat | null {
  const start = String.fromCharCode(...bytes.subarray(0, SIGNATURE_BYTES))
  return SIGNATURES.find(([signature]) => signature.test(start))?.[1] ?? null
}
