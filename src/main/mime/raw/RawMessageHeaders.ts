import { asBuffer, findHeaderBodySeparator } from './MimeRaw.ts'

const MAX_HEADER_SCAN_BYTES = 1024 * 1024

/** The first field of that name, unfolded and trimmed. Comments, brackets and encoded words stay as written. */
export function extractHeaderField(message: Uint8Array | null | undefined, name: string): string | null {
  const wanted = name.trim().toLowerCase()
  if (!message || wanted === '') return null
  const head = asBuffer(message).subarray(0, MAX_HEADER_SCAN_BYTES)
  const block = head.toString('latin1', 0, findHeaderBodySeparator(head)?.headerEnd)
  for (const line of block.replace(/\r?\n(?=[ \t])/g, '').split(/\r?\n/)) {
    const colon = line.indexOf(':')
    if (colon > 0 && line.slice(0, colon).trimEnd().toLowerCase() === wanted)
      return line.slice(colon + 1).trim()
  }
  return null
}
