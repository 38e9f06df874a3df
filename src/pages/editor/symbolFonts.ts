/** Each letter that a word processor writes in such a font, with the sign that it shows there. */
const SIGNS = new Map(
  Object.entries({
    wingdings: 'à→ ß← á↑ â↓ è➔ ó⇔ ð⇨ Ø➢ ü✓ û✗ þ☑ ý☒ ¨☐ §▪ n■ l● J☺ L☹',
    symbol: '£≤ ³≥ ¹≠ »≈ ¥∞ ·• ®→ ¬← «↔ Þ⇒',
  }).map(([font, pairs]) => [font, new Map(pairs.split(' ').map(([letter, sign]) => [letter, sign]))]),
)

/** Writes the signs themselves: phones lack these fonts, and show the letters. A text with any other letter stays. */
export function writeSignsOut(pasted: DocumentFragment): void {
  for (const element of pasted.querySelectorAll<HTMLElement>('[style*="font-family" i]')) {
    const signs = SIGNS.get(element.style.fontFamily.replace(/["']/g, '').toLowerCase())
    if (!signs) continue
    const texts = textsIn(element).filter(text => whereFontIsSet(text) === element)
    const isSign = (letter: string) => !letter.trim() || signs.has(letter)
    if (!texts.every(({ data }) => [...data].every(isSign))) continue
    element.style.fontFamily = ''
    for (const text of texts) text.data = [...text.data].map(letter => signs.get(letter) ?? letter).join('')
  }
}

function textsIn(element: HTMLElement): Text[] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  return texts
}

function whereFontIsSet({ parentElement }: Node): Element | null {
  return !parentElement || parentElement.style.fontFamily ? parentElement : whereFontIsSet(parentElement)
}
