/** More takes a while to come, and an ordinary mail is never that long. */
const LONGEST = 400_000
/** What a tag counts for beside its own letters. */
const WEIGHT_OF_TAG = 20
/** Where the end of a newsletter's style sheets is looked for. */
const STYLES = 120_000
const BEGINNING = 60_000
const PICTURE_DATA = /data:image\/[^"')\s>]{1000,}/g

/** All of it unless its markup is very long; pictures inside cost little. */
export function beginningOf(html: string, longest = LONGEST): string {
  if (weightOf(html) <= longest || weightOf(html.replace(PICTURE_DATA, '')) <= longest) return html
  // A newsletter's style sheets alone may be as long.
  const styles = html.slice(0, STYLES).toLowerCase().lastIndexOf('</style>')
  let end = Math.max(0, styles) + BEGINNING
  const open = html.slice(0, end).toLowerCase().lastIndexOf('<style')
  if (open > styles) end = endOfStyles(html, open) + BEGINNING
  // Never within a tag: a text may go on for long without any.
  const tag = html.lastIndexOf('<', end - 1)
  return html.slice(0, tag > html.lastIndexOf('>', end - 1) ? tag : end)
}

function weightOf(html: string): number {
  let tags = 0
  for (let at = html.indexOf('<'); at >= 0; at = html.indexOf('<', at + 1)) tags++
  return html.length + WEIGHT_OF_TAG * tags
}

function endOfStyles(html: string, start: number): number {
  const close = /<\/style/gi
  close.lastIndex = start
  return close.exec(html)?.index ?? start
}
