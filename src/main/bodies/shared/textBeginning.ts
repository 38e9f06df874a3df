/** The browser would need seconds to lay out more, and the window could do nothing else meanwhile. */
const LONGEST_AT_ONCE = 500_000
const BEGINNING = 200_000
const PICTURE_DATA = /data:image\/[^"')\s>]{1000,}/g

/** All of it unless its markup is very long; pictures inside cost little. */
export function beginningOf(html: string): string {
  if (html.length <= LONGEST_AT_ONCE || html.replace(PICTURE_DATA, '').length <= LONGEST_AT_ONCE) return html
  // Never within a tag. Plain text without any is cut where it stands.
  return html.slice(0, html.lastIndexOf('>', BEGINNING) + 1 || BEGINNING)
}
