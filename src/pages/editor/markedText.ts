import type { EditorWindow } from './editorFrame.ts'

/** Outside of a quote, which has a light page, and with no other colors inside. */
const MARKED = ':is([style*="background"], [bgcolor]):not([data-quote] *, :has([style*="color"], [color]))'

/**
 * Words that somebody has marked yellow would be white in the dark theme. A highlight makes them as dark as their readers
 * see them; the browser would write a color of the elements into what is typed next.
 */
export function showMarked(frame: EditorWindow, text: HTMLElement): void {
  const { color } = getComputedStyle(text)
  const marked = new frame.Highlight()
  if (isLight(color))
    for (const element of text.querySelectorAll(MARKED)) {
      const style = getComputedStyle(element)
      if (style.color !== color || !isLight(style.backgroundColor)) continue
      const range = frame.document.createRange()
      range.selectNodeContents(element)
      marked.add(range)
    }
  frame.CSS.highlights.set('marked', marked)
}

/** Not where something shows through. */
function isLight(color: string): boolean {
  const [red = 0, green = 0, blue = 0, alpha = 1] = color.match(/[\d.]+/g)!.map(Number)
  return alpha === 1 && 0.3 * red + 0.6 * green + 0.1 * blue > 128
}
