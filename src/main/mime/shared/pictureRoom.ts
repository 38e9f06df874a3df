/** The browser unpacks a picture to four bytes for each pixel, and the window waits for it. */
const MAX_EMPTY_PIXELS = 20_000_000
/** Even a screenshot of an empty page has fewer for each of its bytes. */
const PIXELS_WITH_CONTENT = 130
/** A photo is unpacked at the size at which it is shown. */
const PHOTO_SHARE = 1 / 4
/** A photo's own size may stand behind color profiles and previews. */
const HEAD_LENGTH = 2 ** 20
/** Where the size mostly stands; reading more of every picture takes long. */
const SHORT_HEAD_LENGTH = 2 ** 17
const ISPE = 0x69737065
const AVIF_BRANDS = [0x61766966, 0x61766973]

/**
 * Tells for one picture of a mail after the other, by its bytes or its `data:` address, whether there is room for it.
 * A few kilobytes can unpack to gigabytes. Drawings have none: they are programs of their own, and can take longer
 * than anybody waits. Nor has what no browser draws, such as a phone's HEIC.
 */
export function pictureRoom(): (picture: string | Uint8Array) => boolean {
  let empty = 0
  return picture => {
    const bytes = typeof picture === 'string' ? (picture.length * 3) / 4 : picture.length
    const more = Math.max(0, pixelsOf(picture) - bytes * PIXELS_WITH_CONTENT)
    if (empty + more > MAX_EMPTY_PIXELS) return false
    empty += more
    return true
  }
}

function pixelsOf(picture: string | Uint8Array): number {
  if (typeof picture !== 'string') return pixelsInHead(picture.subarray(0, HEAD_LENGTH))
  const pixels = pixelsInHead(headOf(picture, SHORT_HEAD_LENGTH))
  return pixels < Infinity ? pixels : pixelsInHead(headOf(picture, HEAD_LENGTH))
}

function pixelsInHead(head: Uint8Array): number {
  try {
    return sizeOf(new DataView(head.buffer, head.byteOffset, head.length))
  } catch {
    return Infinity
  }
}

function headOf(address: string, length: number): Uint8Array {
  const [, data] = /^\s*data:[^,]*;\s*base64\s*,([^%]*)/i.exec(address.slice(0, length)) ?? []
  const text = data?.replace(/[^\w+/]/g, '') ?? ''
  return Uint8Array.from(atob(text.slice(0, text.length & ~3)), c => c.charCodeAt(0))
}

/** By its first bytes, as the browser goes by them too. Throws where the head is too short. */
function sizeOf(bytes: DataView): number {
  const start = bytes.getUint32(0)
  if (bytes.getUint32(4) === 0x66747970) return isAvif(bytes) ? filmSize(bytes) : Infinity
  if (start === 0x89504e47) return bytes.getUint32(16) * bytes.getUint32(20)
  if (start === 0x47494638) return bytes.getUint16(6, true) * bytes.getUint16(8, true)
  if (start >>> 16 === 0x424d) return Math.abs(bytes.getInt32(18, true) * bytes.getInt32(22, true))
  if (start === 0x52494646) return webpSize(bytes)
  return start >>> 8 === 0xffd8ff ? photoSize(bytes) * PHOTO_SHARE : Infinity
}

/** HEIC begins alike. */
function isAvif(bytes: DataView): boolean {
  const end = Math.min(bytes.getUint32(0), bytes.byteLength) - 3
  for (let at = 8; at < end; at += 4) if (AVIF_BRANDS.includes(bytes.getUint32(at))) return true
  return false
}

/** AVIF tells the size of each of its pictures. */
function filmSize(bytes: DataView): number {
  let largest = 0
  for (let at = 8; at < Math.min(bytes.byteLength - 16, 65_536); at++)
    if (bytes.getUint32(at) === ISPE)
      largest = Math.max(largest, bytes.getUint32(at + 8) * bytes.getUint32(at + 12))
  return largest || Infinity
}

function webpSize(bytes: DataView): number {
  const kind = bytes.getUint8(15)
  if (kind === 0x58) return ((bytes.getUint32(23, true) >>> 8) + 1) * ((bytes.getUint32(26, true) >>> 8) + 1)
  if (kind === 0x20) return (bytes.getUint16(26, true) & 0x3fff) * (bytes.getUint16(28, true) & 0x3fff)
  const sides = bytes.getUint32(21, true)
  return ((sides & 0x3fff) + 1) * (((sides >>> 14) & 0x3fff) + 1)
}

function photoSize(bytes: DataView): number {
  for (let at = 2; ; at += 2 + bytes.getUint16(at + 2)) {
    while (bytes.getUint8(at + 1) === 0xff) at++
    const marker = bytes.getUint8(at + 1)
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isFrame) return bytes.getUint16(at + 5) * bytes.getUint16(at + 7)
  }
}
