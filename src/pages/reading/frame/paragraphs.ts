/**
 * The browser lays out all lines of a paragraph anew when something is added to it. So a very long one is cut: an empty
 * block between two lines spares those before it.
 */

/** Beside its letters. */
const WEIGHT_OF_ELEMENT = 40
/** From here on, a paragraph is cut where one of its lines ends, which nobody sees. */
const LONG = 4_000
/** Where none ends for long, one ends a little early: behind a word, or anywhere if there are no words. */
const VERY_LONG = 6_000
const WITHOUT_WORDS = 8_000

const IN_LINE = /^(?:inline|ruby$|contents$)/
const HOLDS_BLOCKS = /^(?:block|list-item|flow-root|inline-block|table-cell|table-caption)$/

const styleOf = (node: Node) => node.ownerDocument!.defaultView!.getComputedStyle(node as Element)
const isInLine = (node: Node) => IN_LINE.test(styleOf(node).display)
const keepsBlanks = (text: Text) => styleOf(text.parentNode!).whiteSpaceCollapse !== 'collapse'

/** Call it before each node that is put in. */
export type ParagraphCutter = (next: Node) => void

/**
 * `open` are the elements that the next node may go into, from the outermost on: where a paragraph is cut, those within
 * its lines end, and copies of them go on.
 */
export function paragraphCutter(open: Node[]): ParagraphCutter {
  let last: Node | null = null
  let sinceCut = 0

  function cutBetween(last: Node, next: Node): void {
    let end = last
    while (end.lastChild) end = end.lastChild
    const text = end.nodeType === Node.TEXT_NODE ? (end as Text) : null
    const isEndOfWord = text !== null && /\s$/.test(text.data)
    const isEndOfLine = end.nodeName === 'BR' || (text?.data.endsWith('\n') && keepsBlanks(text))
    if (!isEndOfLine && sinceCut < (isEndOfWord ? VERY_LONG : WITHOUT_WORDS)) return
    if (!isEndOfLine && !isEndOfWord && /^\s/.test(next.textContent!)) return
    sinceCut = weightOfLines(last)
    if (sinceCut < LONG) return
    sinceCut = 0

    let level = open.length - 1
    while (level > 0 && isInLine(open[level]!)) level--
    const paragraph = open[level] as HTMLElement
    const { display, unicodeBidi } = styleOf(paragraph)
    if (!HOLDS_BLOCKS.test(display) || paragraphOf(last) !== paragraph) return
    if (!isEndOfLine) {
      // The rest runs the same way, whatever it begins with.
      if (unicodeBidi === 'plaintext') paragraph.dir = 'auto'
      if (isEndOfWord && !keepsBlanks(text)) keepBlankOf(text)
    }
    // Of all blocks, a drawing is the one that does not break the line where the text is copied.
    const cut = paragraph.ownerDocument.createElementNS('http://www.w3.org/2000/svg', 'svg')
    cut.ariaHidden = 'true'
    paragraph.appendChild(cut)
    for (level++; level < open.length; level++)
      open[level] = open[level - 1]!.appendChild(open[level]!.cloneNode(false))
  }

  return next => {
    if (last && sinceCut >= LONG && !open.includes(last)) cutBetween(last, next)
    last = next
    sinceCut += weightOf(next)
  }
}

function weightOf(node: Node): number {
  const elements =
    node.nodeType === Node.ELEMENT_NODE ? 1 + (node as Element).querySelectorAll('*').length : 0
  return node.textContent!.length + WEIGHT_OF_ELEMENT * elements
}

function paragraphOf(node: Node): Node {
  let parent = node.parentNode!
  while (isInLine(parent)) parent = parent.parentNode!
  return parent
}

/** Of what is laid out together with `last`, up to it. */
function weightOfLines(last: Node): number {
  let weight = 0
  for (let node: Node | null = last; node && weight < LONG; ) {
    if (node.nodeType === Node.ELEMENT_NODE && node.nodeName !== 'BR') {
      const { display, float, position } = styleOf(node)
      if (!IN_LINE.test(display) && float === 'none' && !/absolute|fixed/.test(position)) break
    }
    weight += weightOf(node)
    while (node && !node.previousSibling) node = isInLine(node.parentNode!) ? node.parentNode : null
    node = node?.previousSibling ?? null
  }
  return weight
}

/** The browser drops a blank at the end of a block, and a copied text would lack it. */
function keepBlankOf(text: Text): void {
  const blank = text.ownerDocument.createElement('span')
  blank.style.whiteSpace = 'pre-wrap'
  blank.append(' ')
  text.data = text.data.trimEnd()
  text.after(blank)
}
