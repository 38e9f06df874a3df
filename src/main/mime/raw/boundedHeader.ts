import { asBuffer, findHeaderBodySeparator, splitHeaderBlocks } from './MimeRaw.ts'

const SHORT_BYTES = 16 * 1024
const MAX_FIELDS = 1_000
const MAX_FIELD_BYTES = 16 * 1024
/** A mail to all people of a company, or the ids of its longest conversation. */
const MAX_LIST_BYTES = 256 * 1024
const LIST_FIELD = /^(?:to|cc|bcc|references)\b/i
/** What comes behind them is not read. */
export const MAX_HEADER_BYTES = 512 * 1024
const [LF, SPACE, TAB] = [0x0a, 0x20, 0x09]

/**
 * A message's header without what no honest one has that much of. A stranger can write megabytes of it, and each of
 * those who look for a field would go through them.
 */
export function boundedHeader(bytes: Uint8Array): Buffer {
  const header = asBuffer(bytes).subarray(0, MAX_HEADER_BYTES)
  if (header.length <= SHORT_BYTES) return header
  const kept: Buffer[] = []
  let start = 0
  for (let fields = 0; start < header.length && fields < MAX_FIELDS; fields++) {
    const room = LIST_FIELD.test(header.toString('latin1', start, start + 12))
      ? MAX_LIST_BYTES
      : MAX_FIELD_BYTES
    let end = start
    /** Where the last line ends that still has room. */
    let cut = 0
    do {
      while (end < header.length && header[end] !== LF) end++
      end++
      if (end - start <= room) cut = end
    } while (header[end] === SPACE || header[end] === TAB)
    if (cut > 0) kept.push(header.subarray(start, cut))
    start = end
  }
  return Buffer.concat(kept)
}

export const topLevelContentType = (message: Uint8Array) => topLevelField(message, 'content-type')

/** Of a whole message, or of a header alone. */
export function headerOf(message: Uint8Array): Buffer {
  const start = message.subarray(0, MAX_HEADER_BYTES)
  return boundedHeader(start.subarray(0, findHeaderBodySeparator(start)?.headerEnd))
}

export function topLevelField(message: Uint8Array, name: string): string | null {
  const fields = splitHeaderBlocks(headerOf(message).toString('latin1'))
  return fields.find(({ lowerName }) => lowerName === name)?.value ?? null
}
