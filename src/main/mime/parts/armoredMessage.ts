import { textOfHtml } from '../text/mailSearchText.ts'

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

/**
 * The text of a page that holds an OpenPGP message, for a mail that has no other; null for any other page. Its lines are
 * those that the reader sees, so the empty ones that separate the armor from its header are lost among others.
 */
export function textWithArmor(html: string | null): string | null {
  if (!html?.includes('-----BEGIN PGP MESSAGE-----')) return null
  const lines = textOfHtml(html)
    .split(/\r?\n/)
    .map(line => line.trim())
  const block = findArmoredMessageBlock(lines.join('\n'))
  if (!block) return null
  const armor = block.armored.split('\n').filter(Boolean)
  const dataStart = armor.findIndex((line, index) => index > 0 && !line.includes(': '))
  return block.before + armor.toSpliced(dataStart, 0, '').join('\n') + block.after
}
