interface ArmoredMessageBlock {
  armored: string
  before: string
  after: string
}

/** The first OpenPGP message whose marker lines stand on lines of their own; a quoted one does not count. */
export function findArmoredMessageBlock(text: string | null | undefined): ArmoredMessageBlock | null {
  const start = text?.search(/^-----BEGIN PGP MESSAGE-----/m) ?? -1
  if (!text || start < 0) return null
  const endLine = /^-----END PGP MESSAGE-----(?=[ \t]*$)/m.exec(text.slice(start))
  if (!endLine) return null
  const end = start + endLine.index + endLine[0].length
  return { armored: text.slice(start, end), before: text.slice(0, start), after: text.slice(end) }
}

/** A block behind a greeting is quoted, not the mail's own. A footer may follow it. */
export function openingArmoredMessage(text: string | null | undefined): ArmoredMessageBlock | null {
  const block = findArmoredMessageBlock(text)
  return block?.before.trim() === '' ? block : null
}

/** Also for a long text, which is cut before the end of its block. */
export function beginsArmored(text: string | null | undefined): boolean {
  return /^\s*-----BEGIN PGP MESSAGE-----/.test(text ?? '')
}
