/**
 * The browser lays out all lines of a paragraph anew when something is added to it. So a very long one is cut: an empty
 * block between two lines spares those before it.
 */

/** Beside its letters. */
const WEIGHT_OF_ELEMENT = 40
/** Of a line's end or a tab in the text. */
const WEIGHT_OF_BREAK = 5
/** Where a letter that runs to the left is followed by one that runs to the right, or by a number. */
const TURN = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc](?=\s?[\da-z\u00c0-\u058f])/gi
const WEIGHT_OF_TURN = 20
/** A word with its reading above it is two elements, and people write many of them. */
const WEIGHT_OF_RUBY = 30
/** Of letters in vertical lines, which the browser measures anew each time, and of small capitals. */
const WEIGHT_OF_SLOW = 4
/** From here on, which people hardly write, a paragraph is cut where one of its lines ends. Nobody sees that. */
const LONG = 12_000
/** Where none ends for long, one ends a little early: behind a word, or anywhere if there are no words. */
const VERY_LONG = 14_000
const WITHOUT_WORDS = 16_000

/** Such an element stands in a line. */
const IN_LINE = /^(?:inline|ruby$|contents$)/
/** What is in such an element stands in the lines around it. */
const WITHOUT_BOX = /^(?:inline|ruby|contents)$/
export const HOLDS_BLOCKS = /^(?:block|list-item|flow-root|inline-block|table-cell|table-caption)$/

/** An element that holds some of another one's content, in boxes of its own. No mail has styles for it. */
export const INNER_HOST = 'mail-content'

const RUBY = 'ruby, rt, rp, rb'

/** What gives new nodes their place, without which they have no style. */
export const beforeStyles = new WeakMap<Document, () => void>()

export function styleOf(node: Node): CSSStyleDeclaration {
  beforeStyles.get(node.ownerDocument!)?.()
  return node.ownerDocument!.defaultView!.getComputedStyle(node as Element)
}

const hasNoBox = (node: Node) => WITHOUT_BOX.test(flowOf(node).display)
const keepsBlanks = (node: Node) => flowOf(node).whiteSpaceCollapse !== 'collapse'

/** What decides how an element and its lines are laid out. */
const FLOW = [
  'display',
  'float',
  'position',
  'whiteSpaceCollapse',
  'unicodeBidi',
  'writingMode',
  'fontVariantCaps',
] as const
type Flow = Pick<CSSStyleDeclaration, (typeof FLOW)[number]>
const DECIDES_FLOW = ['id', 'class', 'align', 'data-history']

/** Of elements that are written alike, and so are all that they are in. */
interface Kind {
  flow?: Flow
  inner: Map<string, Kind>
}
const kinds = new WeakMap<Node, Kind>()

function kindOf(node: Node): Kind {
  let kind = kinds.get(node)
  if (kind) return kind
  // Each mail has a body of its own.
  if (node.parentNode && node.nodeName !== 'BODY') {
    const { inner } = kindOf(node.parentNode)
    const element = node as Element
    // None of what is asked for is a number.
    const style = element.getAttribute('style')?.replace(/[\d.]+/g, '')
    const key = [element.nodeName, style, ...DECIDES_FLOW.map(name => element.getAttribute(name))].join('\n')
    kind = inner.get(key) ?? { inner: new Map() }
    inner.set(key, kind)
  }
  kind ??= { inner: new Map() }
  kinds.set(node, kind)
  return kind
}

/**
 * Before it tells a style, the browser goes through all that is there and new. So it is asked only once for each kind of
 * element.
 */
export function flowOf(node: Node): Flow {
  const kind = kindOf(node)
  if (!kind.flow) {
    const style = styleOf(node)
    kind.flow = Object.fromEntries(FLOW.map(name => [name, style[name]])) as Flow
    if ((node as Element).localName === INNER_HOST) kind.flow.display = 'block'
  }
  return kind.flow
}

function factorOf(parent: Node): number {
  const { writingMode, fontVariantCaps } = flowOf(parent)
  return writingMode.startsWith('vertical') || fontVariantCaps !== 'normal' ? WEIGHT_OF_SLOW : 1
}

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
    while (end.lastChild && end.lastChild.nodeName !== 'RT') end = end.lastChild
    const isEndOfLine = endsLine(end) && paragraphOf(end) === paragraphOf(last)
    if (!isEndOfLine && sinceCut < VERY_LONG) return
    const isBlankNext =
      next.nodeType === Node.TEXT_NODE && /^\s/.test(next.nodeValue!) && !endsWithBlank(last)
    const isEndOfWord = isBlankNext || endsWithOneBlank(end)
    if (!isEndOfLine && !isEndOfWord && (sinceCut < WITHOUT_WORDS || /^\s/.test(next.textContent!))) return
    sinceCut = weightOfLines(last, factorOf(open.at(-1)!))
    if (sinceCut < LONG) return
    sinceCut = 0

    let level = open.length - 1
    while (level > 0 && hasNoBox(open[level]!)) level--
    const paragraph = open[level] as HTMLElement
    const { display, unicodeBidi } = flowOf(paragraph)
    if (!HOLDS_BLOCKS.test(display) || paragraphOf(last) !== paragraph) return
    if (!isBlankNext && paragraphOf(end) !== paragraph) return
    if (!isEndOfLine) {
      // The rest runs the same way, whatever it begins with.
      if (unicodeBidi === 'plaintext' && !paragraph.dir) {
        paragraph.dir = 'auto'
        // Or the browser would look for the first letter again with each element that comes.
        paragraph.dir = styleOf(paragraph).direction
      }
      if (isEndOfWord && !keepsBlanks(open.at(-1)!)) {
        if (!isBlankNext) end.nodeValue = end.nodeValue!.trimEnd()
        open.at(-1)!.appendChild(keptBlank(paragraph.ownerDocument))
      }
    }
    // Of all blocks, a drawing is the one that does not break the line where the text is copied.
    const cut = paragraph.ownerDocument.createElementNS('http://www.w3.org/2000/svg', 'svg')
    cut.ariaHidden = 'true'
    paragraph.appendChild(cut)
    for (level++; level < open.length; level++) {
      const ended = open[level] as HTMLElement
      const copy = ended.cloneNode(false) as HTMLElement
      ended.dataset.goesOn = ''
      copy.dataset.wentOn = ''
      open[level] = open[level - 1]!.appendChild(copy)
    }
  }

  return next => {
    if (last && sinceCut >= LONG && !open.includes(last)) cutBetween(last, next)
    last = next
    sinceCut += weightOf(next) * factorOf(open.at(-1)!)
  }
}

export const weightOfText = (text: string): number =>
  text.length +
  WEIGHT_OF_BREAK * (text.match(/[\n\t]/g)?.length ?? 0) +
  WEIGHT_OF_TURN * (text.match(TURN)?.length ?? 0)

function weightOf(node: Node): number {
  const length = weightOfText(node.textContent!)
  if (node.nodeType !== Node.ELEMENT_NODE) return length
  const element = node as Element
  const ruby = element.querySelectorAll(RUBY).length + Number(element.matches(RUBY))
  const elements = 1 + element.querySelectorAll('*').length - ruby
  return length + WEIGHT_OF_ELEMENT * elements + WEIGHT_OF_RUBY * ruby
}

function paragraphOf(node: Node): Node {
  let parent = node.parentNode!
  while (parent.parentNode && hasNoBox(parent)) parent = parent.parentNode
  return parent
}

/** Of what is laid out together with `last`, up to it, if each letter counts for `factor`. */
function weightOfLines(last: Node, factor: number): number {
  let weight = 0
  for (let node: Node | null = last; node && weight < LONG; ) {
    if (node.nodeType === Node.ELEMENT_NODE && node.nodeName !== 'BR') {
      const { display, float, position } = flowOf(node)
      if (!IN_LINE.test(display) && float === 'none' && !/absolute|fixed/.test(position)) break
    }
    weight += weightOf(node) * factor
    while (node && !node.previousSibling) node = hasNoBox(node.parentNode!) ? node.parentNode : null
    node = node?.previousSibling ?? null
  }
  return weight
}

export const endsLine = (node: Node) =>
  node.nodeName === 'BR' || (/\n$/.test(node.nodeValue ?? '') && keepsBlanks(node.parentNode!))

function endsWithBlank(last: Node): boolean {
  let node: Node | null = last
  // What floats stands beside the lines.
  while (node?.nodeType === Node.ELEMENT_NODE && flowOf(node).float !== 'none') node = node.previousSibling
  return /\s$/.test(node?.textContent ?? '')
}

const endsWithOneBlank = (text: Node) =>
  text.nodeType === Node.TEXT_NODE &&
  /\S\s+$/.test((text.previousSibling?.textContent ?? '').slice(-1) + text.nodeValue)

/** The browser drops an ordinary blank at the end of a block, and a copied text would lack it. */
function keptBlank(document: Document): HTMLElement {
  const blank = document.createElement('span')
  blank.style.whiteSpace = 'pre-wrap'
  blank.append(' ')
  return blank
}
