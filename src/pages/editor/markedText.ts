import type { EditorWindow } from './editorFrame.ts'

/** Outside of a quote, which has a light page. */
const MARKED = ':is([style*="background"], [bgcolor]):not([data-quote] *)'
const COLORED = '[style*="color"], [color]'
/** The browser works through all of them at every key, and the cells of a long table would be felt. */
const MOST_MARKED = 500

/**
 * Words that somebody has marked yellow would be white in the dark theme. A highlight makes them as dark as their readers
 * see them; the browser would write a color of the elements into what is typed next.
 */
export function showMarked(frame: EditorWindow, text: HTMLElement): void {
  const { color } = getComputedStyle(text)
  const marked = new frame.Highlight()
  if (isLight(color))
    for (const element of [...text.querySelectorAll(MARKED)].slice(0, MOST_MARKED)) {
      const style = getComputedStyle(element)
      if (style.color !== color || !isLight(style.backgroundColor) || element.querySelector(COLORED)) continue
      const range = frame.document.createRange()
      range.selectNodeContents(element)
      marked.add(range)
    }
  frame.CSS.highlights.set('marked', marked)
}

/** Not where something shows through. */
export function isLight(color: string): boolean {
  const [red = 0, green = 0, blue = 0, alpha = 1] = color.match(/[\d.]+/g)!.map(Number)
  return alpha === 1 && 0.3 * red + 0.6 * green + 0.1 * blue > 128
}
