/**
 * The browser draws letters as high as a house corner by corner, and a few words of them make a page of thousands of
 * screens. People write large ones, but none that fill a window.
 */

/** In pixels, but for tabs, which count in blanks too. */
const MOST: Record<string, number> = {
  'font-size': 200,
  'letter-spacing': 200,
  'line-height': 2_000,
  'tab-size': 100,
}
/** Beside a variable or in a sum, a size may be anything. */
const LENGTH = /([\d.]+(?:e\+?\d+)?)(%|[a-z]*)/gi
const PIXELS: Record<string, number> = { px: 1, pt: 1.3, in: 96, cm: 38, mm: 4, q: 1, '%': 0.16 }
/** Of the units that go by the letters around, or the window. */
const PIXELS_OF_OTHERS = 16
/** A style without these needs no closer look. */
export const MAY_BE_HUGE =
  /zoom|(?:font(?:-size)?|letter-spacing|line-height|tab-size)\s*:[^;]*(?:\d{3}(?!\d*%)|\d\d[\d.]*(?:r?em|v|in|[cm]m|pc)|e\+|calc)/i

/** How many times larger an element's letters may be than those of the mail. */
const MAX_ENLARGED = 8
/** The same for a longer text, which would take a line for each word. */
const MAX_ENLARGED_TEXT = 3
const LONG_TEXT = 2_000
const ENLARGED: Record<string, number> = { BIG: 1.2, H1: 2, H2: 1.5, H3: 1.2 }

export function isHuge(name: string, value: string): boolean {
  if (name === 'zoom') return Number.parseFloat(value) > (value.endsWith('%') ? 100 : 1)
  const most = MOST[name]
  if (!most) return false
  const factorOf = (unit: string) =>
    name === 'tab-size' && !unit ? 1 : (PIXELS[unit.toLowerCase()] ?? PIXELS_OF_OTHERS)
  return [...value.matchAll(LENGTH)].some(([, number, unit]) => Number(number) * factorOf(unit!) > most)
}

/** How many times larger than those around it a style makes an element's letters. */
export function enlargement({ fontSize }: CSSStyleDeclaration): number {
  if (fontSize === 'larger') return 1.2
  if (fontSize.includes('(')) return 2
  const [, number, unit] = /^([\d.]+)(%|em|ex|ch|ic|cap|lh)$/.exec(fontSize) ?? []
  return Number(number ?? 1) / (unit === '%' ? 100 : 1)
}

/** `enlarged` are the elements with letters larger than those around them, which grow with each level. */
export function boundEnlarged(root: HTMLElement, enlarged: Map<Element, number>): void {
  for (const element of root.querySelectorAll(Object.keys(ENLARGED).join()))
    if (!enlarged.has(element)) enlarged.set(element, ENLARGED[element.tagName]!)
  for (const element of enlarged.keys()) {
    let factor = 1
    for (let at: Element | null = element; at; at = at.parentElement) factor *= enlarged.get(at) ?? 1
    const isLong = factor > MAX_ENLARGED_TEXT && element.textContent.length > LONG_TEXT
    if (factor > (isLong ? MAX_ENLARGED_TEXT : MAX_ENLARGED)) flatten(element as HTMLElement)
  }
}

/** Each level that is in a line takes time in every line. */
function flatten(element: HTMLElement): void {
  if (element.nodeName === 'BIG' && element.attributes.length === 0)
    element.replaceWith(...element.childNodes)
  else element.style.setProperty('font-size', 'inherit', 'important')
}
