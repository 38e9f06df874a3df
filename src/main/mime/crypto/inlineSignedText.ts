const BEGIN_MESSAGE = '-----BEGIN PGP SIGNED MESSAGE-----'
const BEGIN_SIGNATURE = '-----BEGIN PGP SIGNATURE-----'
const END_SIGNATURE = '-----END PGP SIGNATURE-----'
const ARMOR_HEADER = /^[A-Za-z][A-Za-z0-9-]*: /

export interface UnwrappedInlineText {
  /** The whole text without the armor of the signed block. */
  text: string
  /** Text stands outside the block, which the signature does not cover. */
  partial: boolean
  /** In canonical form, to compare what was shown with what was checked. */
  signedText: string
}

/** Finds the first complete cleartext-signed block (RFC 4880, section 7); null without one. */
export function unwrapInlineSignedText(text: string | null | undefined): UnwrappedInlineText | null {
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

    const signed = lines.slice(blank + 1, signature).map(line => line.replace(/^- /, ''))
    const [before, after] = [lines.slice(0, begin), lines.slice(end + 1)]
    const canonical = signed.map(line => line.trimEnd())
    return {
      text: [...before, ...signed, ...after].join('\n'),
      partial: [...before, ...after].some(line => line.trim() !== ''),
      signedText: canonical
        .slice(Math.max(0, canonical.findIndex(Boolean)), canonical.findLastIndex(Boolean) + 1)
        .join('\n'),
    }
  }
  return null
}
