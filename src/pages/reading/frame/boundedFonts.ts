/** The browser asks the system for each name that it has not seen, which takes about a millisecond. */
const MAX_FONTS = 60

/** Takes lists of fonts as they stand in styles, and tells whether the browser may look for those in it. */
export type FontRoom = (families: string) => boolean

/** For all of a mail: the fonts that it names first. */
export function fontRoom(): FontRoom {
  const known = new Set<string>()
  return families =>
    families
      .toLowerCase()
      .split(',')
      .map(name => name.trim())
      .every(name => known.has(name) || (known.size < MAX_FONTS && known.add(name)))
}
