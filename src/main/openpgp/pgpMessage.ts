import { isAscii, isUtf8 } from 'node:buffer'
import type { Message } from 'openpgp'
import { decodeWithCharset, normalizeCharsetLabel } from '#main/foundation/charsets.ts'
import { findArmoredMessageBlock, openingArmoredMessage } from '#main/mime/parts/armoredMessage.ts'
import { hasAddedText, isPgpContainerTakenApart } from '#main/mime/parts/cryptoStructure.ts'
import { CUT_MARK } from '#main/mime/parts/mailContent.ts'
import { MAX_SHOWN_BYTES } from '#main/mime/parts/partRoles.ts'
import {
  decodedLeaf,
  extractMimePart,
  type MimePart,
  readMimeParts,
  toImapflowBodyStructure,
} from '#main/mime/raw/RawMimeWalk.ts'
import { loadOpenPgp, unpackingLimit } from './library.ts'

// Where a mail's own OpenPGP message stands, and what its content is.

const ARMOR_BEGIN = '-----BEGIN PGP MESSAGE-----'
const PGP_ENCRYPTED = 'application/pgp-encrypted'
const PGP_ENCRYPTED_MARKERS = ['pgp-encrypted', 'PGP-ENCRYPTED', 'Pgp-Encrypted']
/** Symmetrically encrypted, integrity protected, and AEAD encrypted data. */
const ENCRYPTED_DATA_TAGS = [9, 18, 20]
const ENTITY_HEAD_BYTES = 4096

export interface LocatedPgpMessage {
  kind: 'pgp-mime' | 'inline'
  /** Armored text, or packets. */
  content: string | Buffer
  /** The charset of the text part that the armor was in. */
  charset: string | null
  /** The mail has no part beside it. */
  isWholeMail: boolean
  /** A text was added below it, and nothing else. */
  hasNote?: boolean
  /** What the mail says below the armor, in the same text or in others. */
  textBelow?: string
}

export async function locatePgpMessage(
  raw: Buffer,
  parsedText: string | null | undefined,
): Promise<LocatedPgpMessage | null> {
  const hasArmor = raw.includes(ARMOR_BEGIN) || parsedText?.includes(ARMOR_BEGIN)
  if (!hasArmor && !PGP_ENCRYPTED_MARKERS.some(marker => raw.includes(marker))) return null
  const parts = readMimeParts(raw)

  const structure = toImapflowBodyStructure(parts)
  const isTakenApart = isPgpContainerTakenApart(structure)
  const container = isTakenApart ? parts[0] : parts.find(part => isPgpMimeContainer(part, parts))
  const payload =
    container &&
    parts.find(
      part =>
        part.parentPartId === container.partId &&
        !part.multipart &&
        part.contentType !== PGP_ENCRYPTED &&
        !(isTakenApart && part.contentType === 'text/plain'),
    )
  const bytes = payload && extractMimePart(raw, payload.partId)
  if (bytes?.length) {
    const content = findArmoredMessageBlock(bytes.toString('latin1'))?.armored ?? bytes
    return {
      kind: 'pgp-mime',
      content,
      charset: null,
      isWholeMail: container === parts[0] || parts[0]!.contentType === 'multipart/signed',
      hasNote: hasAddedText(structure),
    }
  }

  const [first, ...others] = plainTextsOf(raw, parts)
  const block = openingArmoredMessage(first ? first.bytes.toString('latin1') : parsedText)
  if (!block) return null
  const after = first ? decodePgpPlaintext(Buffer.from(block.after, 'latin1'), first.charset) : block.after
  return {
    kind: 'inline',
    content: block.armored,
    charset: first?.charset ?? null,
    isWholeMail: false,
    textBelow: [after, ...others.map(({ text }) => text)].join('\n').trim(),
  }
}

const BYTE_ORDER_MARK = Buffer.from('\ufeff')

/** Those with something to read. A named one is listed as a file. */
function plainTextsOf(raw: Buffer, parts: readonly MimePart[]) {
  return parts
    .filter(part => part.contentType === 'text/plain' && part.disposition !== 'attachment' && !part.filename)
    .map(({ source, charset }) => {
      const written = decodedLeaf(raw, source)?.buf ?? Buffer.alloc(0)
      const isMarked = written.subarray(0, BYTE_ORDER_MARK.length).equals(BYTE_ORDER_MARK)
      const bytes = isMarked ? written.subarray(BYTE_ORDER_MARK.length) : written
      return { bytes, charset, text: decodePgpPlaintext(bytes, charset) }
    })
    .filter(({ text }) => text.trim() !== '')
}

function isPgpMimeContainer(
  { contentType, protocol, partId }: MimePart,
  parts: readonly MimePart[],
): boolean {
  if (contentType !== 'multipart/encrypted') return false
  return (
    protocol === PGP_ENCRYPTED ||
    parts.some(part => part.parentPartId === partId && part.contentType === PGP_ENCRYPTED)
  )
}

/** Throws for broken armor or packets. A message can be decrypted only once, so each try reads it again. */
export async function readLocatedMessage({
  content,
}: LocatedPgpMessage): Promise<Message<Uint8Array | string>> {
  const { readMessage } = await loadOpenPgp()
  const config = unpackingLimit(content)
  return typeof content === 'string'
    ? readMessage({ armoredMessage: content, config })
    : readMessage({ binaryMessage: content, config })
}

export function isEncryptedMessage(message: Message<Uint8Array | string>): boolean {
  return message.packets.filterByTag(...ENCRYPTED_DATA_TAGS).length > 0
}

/** Header lines with a Content-Type, then an empty line. A text that begins with "Note:" stays text. */
export function looksLikeMimeEntity(bytes: Buffer): boolean {
  const lines = bytes.toString('latin1', 0, ENTITY_HEAD_BYTES).split(/\r?\n/).slice(0, -1)
  const header = lines.slice(0, Math.max(0, lines.indexOf('')))
  const isFieldLine = (line: string, index: number) =>
    /^[!-9;-~]+:/.test(line) || (index > 0 && /^[ \t]/.test(line))
  return header.every(isFieldLine) && header.some(line => /^content-type:/i.test(line))
}

/**
 * Current programs write UTF-8, older ones the charset of the part that the armor stands in. A text is cut where that of any
 * mail ends: a few kilobytes can unpack to more than fits into memory as a page.
 */
export function decodePgpPlaintext(whole: Buffer, charset: string | null): string {
  const bytes = whole.subarray(0, shownLengthOf(whole))
  const label = normalizeCharsetLabel(charset)
  // ISO-2022-JP has seven bits, and would pass as UTF-8 with its escapes left in.
  const isJapanese = /^(?:jis$|(?:cs)?iso2022jp|cp5022[012]$)/.test(label) && isAscii(bytes)
  const declared = charset && !['utf8', 'usascii', 'ascii'].includes(label) ? charset : 'windows-1252'
  const text = !isJapanese && isUtf8(bytes) ? bytes.toString() : decodeWithCharset(bytes, declared)
  const shown = (text ?? bytes.toString('latin1')).replaceAll('\r\n', '\n')
  return bytes.length < whole.length ? shown + CUT_MARK : shown
}

function shownLengthOf(text: Buffer): number {
  let length = Math.min(text.length, MAX_SHOWN_BYTES)
  // Within a character, the text would no longer pass as UTF-8.
  while ((text[length]! & 0xc0) === 0x80) length--
  return length
}
