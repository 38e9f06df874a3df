import { asBuffer } from './MimeRaw.ts'

const SHORT_BYTES = 16 * 1024
const MAX_FIELDS = 1_000
/** A mail to all people of a company, or the ids of its longest conversation. */
const MAX_FIELD_BYTES = 256 * 1024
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
    let end = start
    /** Where the last line ends that still has room. */
    let cut = 0
    do {
      while (end < header.length && header[end] !== LF) end++
      end++
      if (end - start <= MAX_FIELD_BYTES) cut = end
    } while (header[end] === SPACE || header[end] === TAB)
    if (cut > 0) kept.push(header.subarray(start, cut))
    start = end
  }
  return Buffer.concat(kept)
}
