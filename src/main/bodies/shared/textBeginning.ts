/** The browser would need seconds to lay out more, and the window could do nothing else meanwhile. */
const LONGEST_AT_ONCE = 250_000
const BEGINNING = 60_000
const PICTURE_DATA = /data:image\/[^"')\s>]{1000,}/g

/** All of it unless its markup is very long; pictures inside cost little. */
export function beginningOf(html: string): string {
  if (html.length <= LONGEST_AT_ONCE || html.replace(PICTURE_DATA, '').length <= LONGEST_AT_ONCE) return html
  // A newsletter's style sheets alone may be as long.
  const styles = html.slice(0, LONGEST_AT_ONCE).toLowerCase().lastIndexOf('</style>')
  const end = Math.max(0, styles) + BEGINNING
  // Never within a tag. Plain text without any is cut where it stands.
  return html.slice(0, html.lastIndexOf('>', end) + 1 || end)
}
