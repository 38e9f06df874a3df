/** Each letter that a word processor writes in such a font, with the sign that it shows there. */
const SIGNS = new Map(
  Object.entries({
    wingdings: 'à→ ß← á↑ â↓ è➔ ó⇔ ð⇨ Ø➢ ü✓ û✗ þ☑ ý☒ ¨☐ §▪ n■ l● J☺ L☹',
    symbol: '£≤ ³≥ ¹≠ »≈ ¥∞ ·• ®→ ¬← «↔ Þ⇒',
  }).map(([font, pairs]) => [font, new Map(pairs.split(' ').map(([letter, sign]) => [letter, sign]))]),
)

/** Writes the signs themselves: phones lack these fonts, and show the letters. A text with any other letter stays. */
export function writeSignsOut(pasted: DocumentFragment): void {
  for (const element of pasted.querySelectorAll<HTMLElement>('[style*="font-family" i]:not(:has(img))')) {
    const signs = SIGNS.get(element.style.fontFamily.replace(/["']/g, '').toLowerCase())
    const written =
      signs && [...element.textContent].map(letter => (letter.trim() ? signs.get(letter) : letter))
    if (!written || written.includes(undefined)) continue
    element.style.fontFamily = ''
    element.textContent = written.join('')
  }
}
