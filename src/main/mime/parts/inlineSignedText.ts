const BEGIN_MESSAGE = '-----BEGIN PGP SIGNED MESSAGE-----'
const BEGIN_SIGNATURE = '-----BEGIN PGP SIGNATURE-----'
const END_SIGNATURE = '-----END PGP SIGNATURE-----'
const ARMOR_HEADER = /^[A-Za-z][A-Za-z0-9-]*: /

interface UnwrappedInlineText {
  /** The whole text without the armor of the signed block. */
  text: string
  /** Text stands outside the block, which the signature does not cover. */
  partial: boolean
  /** In canonical form, to compare what was shown with what was checked. */
  signedText: string
}

/** The lines of the first complete cleartext-signed block (RFC 4880, section 7) and around it; null without one. */
function findInlineSignedBlock(text: string | null | undefined) {
  if (!text?.includes(BEGIN_MESSAGE)) return null
  const lines = text.split(/\r?\n/)
  const trimmed = lines.map(line => line.trimEnd())
  for (
    let begin = trimmed.indexOf(BEGIN_MESSAGE);
    begin >= 0;
    begin = trimmed.indexOf(BEGIN_MESSAGE, begin + 1)
  ) {
    let blank = begin + 1
    while (ARMOR_HEADER.test(lines[blank] ?? '')) blank++
    if (trimmed[blank] !== '') continue
    const signature = trimmed.indexOf(BEGIN_SIGNATURE, blank)
    const end = signature < 0 ? -1 : trimmed.indexOf(END_SIGNATURE, signature)
    if (end < 0) return null

    const [before, after] = [lines.slice(0, begin), lines.slice(end + 1)]
    return {
      before,
      signed: lines.slice(blank + 1, signature),
      after,
      armoredSignature: trimmed.slice(signature, end + 1).join('\n'),
      partial: [...before, ...after].some(line => line.trim() !== ''),
    }
  }
  return null
}

const dashUnescape = (line: string) => line.replace(/^- /, '')

/** Takes the text as it stands in the block. */
export function canonicalSignedText(signedText: string): string {
  const lines = signedText.split(/\r?\n/).map(line => dashUnescape(line).trimEnd())
  return lines.slice(Math.max(0, lines.findIndex(Boolean)), lines.findLastIndex(Boolean) + 1).join('\n')
}

export function unwrapInlineSignedText(text: string | null | undefined): UnwrappedInlineText | null {
  const block = findInlineSignedBlock(text)
  if (!block) return null
  const { before, signed, after, partial } = block
  return {
    text: [...before, ...signed.map(dashUnescape), ...after].join('\n'),
    partial,
    signedText: canonicalSignedText(signed.join('\n')),
  }
}

/** For a text that is cut: a block that it ends in gets an end, so that it is still read as one. */
export function withClosedSignedBlock(text: string): string {
  const ends = ['', `\n${END_SIGNATURE}`, `\n${BEGIN_SIGNATURE}\n${END_SIGNATURE}`]
  return ends.map(end => text + end).find(findInlineSignedBlock) ?? text
}

/** What the signature in a text part covers. The part is read byte by byte, whatever its charset. */
export function extractCleartextSignedBytes(part: Buffer) {
  const block = findInlineSignedBlock(part.toString('latin1'))
  if (!block) return null
  const bytesOf = (lines: string[]) => Buffer.from(lines.join('\r\n'), 'latin1')
  return {
    signedBytes: bytesOf(block.signed.map(line => dashUnescape(line).replace(/(?<![ \t])[ \t]+$/, ''))),
    /** The signed text as it stands in the part. */
    blockBytes: bytesOf(block.signed),
    armoredSignature: block.armoredSignature,
    partial: block.partial,
  }
}
