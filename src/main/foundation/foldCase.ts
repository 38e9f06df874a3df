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

export function removeDiacritics(text: string): string {
  return text.normalize('NFD').replace(/[\u0300-\u036F]/g, '')
}
