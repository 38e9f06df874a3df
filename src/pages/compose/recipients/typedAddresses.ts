import {
  type AddressEntry,
  buildFromHeader,
  parseFromHeader,
} from '#main/foundation/addresses/addressHeaders.ts'
import { cleanDisplayText } from '#main/foundation/addresses/displayTexts.ts'

// Links in mails fill the fields, too, so a repeat that may start anywhere is bounded, or holds one "@" only.

/** Those of Arabic, Chinese and Japanese among them. */
export const SEPARATORS = ',;،，、；'
/** Between the names of one person. */
const COMMA = /^[,،，]$/

/** Up to a separator that stands outside quotes and angle brackets. A quote behind a letter is a part of the word, as in עו"ד. */
const PIECE = /(?:(?<![\p{L}\p{N}])"(?:\\.|[^"\\]){0,500}"|<[^>]{0,500}>|[^,;،，、；\r\n])+/gu
/** An address in brackets that another one follows, as where the line breaks of a list have become spaces. */
const FOLLOWED = /(?<![\p{L}\p{N}])"(?:\\.|[^"\\]){0,500}"|<[^<>@]*@[^<>@]*>(?=[^@]*@)/gu
/** "To:" or the name of a group, as both stand in front of a copied list. */
const LABEL = /^[^"<@:]+:\s+(?=.*@)/
/** An old way to name somebody: "jane@example.org (Jane Doe)". */
const NAMED_BEHIND = /^([^\s<>()"@]+@[^\s<>()"@]+)\s*\(([^()]+)\)$/
/** Some programs copy people as "'Jane Doe' <jane@example.org>", or an address as "<mailto:jane@example.org>". */
const QUOTED = /^'([^']+)'(?=$|\s*<)/
/** They stand beside whatever is copied from text that runs from right to left. */
const DIRECTION_MARKS = /[\u061C\u200E\u200F]/g
/** A row of a table: a name, and the address in the next cell. */
const ROW = /^([^\t\r\n"<@][^\t\r\n<@]*)\t+([^\s<>,;@]+@[^\s<>,;@]+)[^\S\n]*$/gm

/**
 * What was typed or pasted into an address field. Text that is no address stays, so that the field can mark it;
 * invisible characters, which come along from web pages, go.
 */
export function typedAddresses(text: string): AddressEntry[] {
  const entries: AddressEntry[] = []
  const separated = text
    .replace(DIRECTION_MARKS, '')
    .replace(ROW, (_, name, address) => buildFromHeader(name, address))
    .replace(FOLLOWED, part => (part.startsWith('<') ? `${part},` : part))
  const pieces = Array.from(separated.matchAll(PIECE), ({ 0: piece, index }) => ({
    text: cleanDisplayText(piece),
    start: index,
    end: index + piece.length,
  })).filter(({ text }) => text)
  for (let at = 0; at < pieces.length; at++) {
    let { text: piece, end } = pieces[at]!
    const next = pieces[at + 1]
    // "Doe, Jane <jane@example.org>" is one person. On a line of its own, a name has lost its address.
    const goesOn = next && COMMA.test(separated.slice(end, next.start)) && /^[^<"][^<]*</.test(next.text)
    if (goesOn && !piece.includes('@')) {
      piece += `, ${next.text}`
      at++
    }
    piece = piece
      .replace(LABEL, '')
      .replace(NAMED_BEHIND, (_, address, name) => buildFromHeader(name, address))
    const words = piece.split(/\s+/)
    const isList = !piece.includes('<') && words.every(word => word.includes('@'))
    for (const one of isList ? words : [piece])
      entries.push(parseFromHeader(one.replace(QUOTED, '$1').replace(/(?<=^|<)mailto:|\.$(?<=@\S+\.)/gi, '')))
  }
  return entries
}
