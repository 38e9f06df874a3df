import { decodeWithCharset } from './CharsetLabels.ts'
import { decodeBodyPart } from './partDecoding.ts'

/** The text of a file, or of its beginning. A byte order mark outranks the declared charset. */
export function decodeAttachmentText(bytes: Buffer, charset?: string | null): string {
  const mark = bytes.toString('hex', 0, 3)
  if (mark === 'efbbbf') return bytes.toString('utf8', 3)
  if (mark.startsWith('fffe')) return new TextDecoder('utf-16le').decode(bytes)
  if (mark.startsWith('feff')) return new TextDecoder('utf-16be').decode(bytes)
  return (charset ? decodeWithCharset(bytes, charset) : null) ?? utf8OrWindows1252(bytes)
}

function utf8OrWindows1252(bytes: Buffer): string {
  try {
    // As a stream, since the bytes may end inside a character.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })
  } catch {
    return decodeBodyPart(bytes, 'windows-1252')
  }
}
