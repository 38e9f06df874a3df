// How a browser tells tags, comments and text apart, whatever a sender wrote. Each pattern is tried at one place of the
// text alone, so that reading it takes time in proportion to its length.

export const COMMENT = /<!--(?:-?>|[\s\S]*?(?:--!?>|$))|<(?:[!?]|\/(?![a-z]))[^>]*(?:>|$)/iy
export const TAG_NAME = /<(\/?)([a-z][^\t\n\f\r />]*)/iy
/** A quote counts only where a value begins. */
export const ATTRIBUTE =
  /[\t\n\f\r /]*([^\t\n\f\r />][^\t\n\f\r />=]*)(?:[\t\n\f\r ]*=[\t\n\f\r ]*("[^"]*(?:"|$)|'[^']*(?:'|$)|[^\t\n\f\r >]*))?/y
export const TAG_END = /[\t\n\f\r /]*(>|$)/y
/** Up to their end tag they hold text alone. */
export const TEXT_ONLY = new Set('style script title textarea xmp iframe noembed noframes'.split(' '))

/** The end tag of such an element, or the end of the text. */
export function endOfTextOnly(html: string, name: string, start: number): number {
  const close = new RegExp(`</${name}(?=[\\s/>])`, 'gi')
  close.lastIndex = start
  return close.exec(html)?.index ?? html.length
}
