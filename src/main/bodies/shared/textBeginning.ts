/** Cleaning and laying out more takes the window a moment that a person notices. */
const LONGEST_AT_ONCE = 120_000
const BEGINNING = 60_000
const PICTURE_DATA = /data:image\/[^"')\s>]{1000,}/g

/** All of it unless its markup is very long; pictures inside cost little. */
export function beginningOf(html: string): string {
  if (html.length <= LONGEST_AT_ONCE || html.replace(PICTURE_DATA, '').length <= LONGEST_AT_ONCE) return html
  // A newsletter's style sheets alone may be as long.
  const styles = html.slice(0, LONGEST_AT_ONCE).toLowerCase().lastIndexOf('</style>')
  let end = Math.max(0, styles) + BEGINNING
  const open = html.slice(0, end).toLowerCase().lastIndexOf('<style')
  if (open > styles) end = endOfStyles(html, open) + BEGINNING
  // Never within a tag: a text may go on for long without any.
  const tag = html.lastIndexOf('<', end - 1)
  return html.slice(0, tag > html.lastIndexOf('>', end - 1) ? tag : end)
}

function endOfStyles(html: string, start: number): number {
  const close = /<\/style/gi
  close.lastIndex = start
  return close.exec(html)?.index ?? start
}
