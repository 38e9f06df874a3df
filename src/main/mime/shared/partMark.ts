/**
 * Stands in a stored body between parts of its message that were pages of their own: what one of them styles or leaves
 * open must not reach the next. Whoever does not know it reads a line break.
 */
export const PART_MARK = '<!--next part--><br>'

/** For the HTML of a sender, who could write the mark too. */
export function withoutPartMarks(html: string): string {
  return html.replaceAll(PART_MARK, '<br>')
}
