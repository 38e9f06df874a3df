import { likelyCharset, looksLatin } from '#main/foundation/likelyCharset.ts'
import { decodeBodyPart } from './partDecoding.ts'
import { systemCodePage } from './systemCodePage.ts'

const LATIN = /125[02478]/

/** The text of a file, or of its beginning. A byte order mark outranks the declared charset. */
export function decodeAttachmentText(bytes: Buffer, charset?: string | null): string {
  const mark = bytes.toString('hex', 0, 3)
  if (mark === 'efbbbf') return withWholeCharacters(bytes.subarray(3)).toString('utf8')
  if (mark.startsWith('fffe')) return new TextDecoder('utf-16le').decode(bytes)
  if (mark.startsWith('feff')) return new TextDecoder('utf-16be').decode(bytes)
  const whole = withWholeCharacters(bytes)
  // Some programs call every text file ASCII.
  return charset && !/ascii/i.test(charset) ? decodeBodyPart(whole, charset) : decodeUnlabelled(whole)
}

/** Simple programs fold the lines of calendars and address cards in the middle of a character. */
function withWholeCharacters(bytes: Buffer): Buffer {
  if (!/^\s*BEGIN:V/i.test(bytes.toString('latin1', 0, 20))) return bytes
  return Buffer.from(bytes.toString('latin1').replace(/\r?\n[ \t](?=[\x80-\xbf])/g, ''), 'latin1')
}

function decodeUnlabelled(bytes: Buffer): string {
  try {
    // As a stream, since the bytes may end inside a character.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })
  } catch {
    return decodeBodyPart(bytes, likelyCharset(bytes) ?? usualCharset(bytes))
  }
}

/** That of the user's system, unless it is of another script than the text. */
function usualCharset(bytes: Buffer): string {
  const ofSystem = systemCodePage()
  return looksLatin(bytes) && !LATIN.test(ofSystem) ? 'windows-1252' : ofSystem
}
