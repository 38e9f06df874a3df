/**
 * The one case folding of user text. The SQL function `zv_lower` is this
 * function on every connection, so a query and the code around it agree. The
 * four forms of the Turkish i all fold to "i", however a name was typed.
 */
export function foldCase(value: string): string
export function foldCase(value: unknown): string | null
export function foldCase(value: unknown): string | null {
  if (value === null || value === undefined) return null
  const lower = String(value).toLowerCase()
  if (!lower.includes('\u0307') && !lower.includes('\u0131')) return lower
  return lower.replace(/i\u0307|\u0131/g, 'i')
}

/** As many marks as a letter has in any script, and more. */
const HEAP_OF_MARKS = /(\p{M}{30})\p{M}+/gu

/** For text of strangers: putting the marks of one letter in order takes the square of their number. */
export const normalizeText = (text: string, form: 'NFC' | 'NFD' | 'NFKC'): string =>
  text.replace(HEAP_OF_MARKS, '$1').normalize(form)

export function removeDiacritics(text: string): string {
  if (!/[^\0-\x7f]/.test(text)) return text
  return normalizeText(text, 'NFD').replace(/[\u0300-\u036F]/g, '')
}

/** Letters with a stroke, which is no mark of its own. */
const STROKED: Record<string, string> = { ł: 'l', ø: 'o', đ: 'd' }

/** As many type a name, in lower case. */
export const withoutAccents = (text: unknown): string =>
  removeDiacritics(foldCase(text) ?? '').replace(/[łøđ]/g, letter => STROKED[letter]!)

/** The text in lower case, with its accents and then without any. */
export function foldedSpellings(text: unknown): string {
  const [folded, plain] = [foldCase(text) ?? '', withoutAccents(text)]
  return plain === folded ? folded : `${folded} ${plain}`
}
