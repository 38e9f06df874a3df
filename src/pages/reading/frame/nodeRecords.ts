import { closedStyles, isCleanAttribute } from './cleanMail.ts'

/** A clean element with its level in the tree, and its attributes as names and values in turns; or a text. */
export type NodeRecord = [level: number, name: string, attributes: string[]] | [level: number, text: string]

/** Of texts, and what an element counts for. The window builds as much in a few milliseconds. */
const PORTION = 60_000
const WEIGHT_OF_ELEMENT = 60
/** A longer text comes in several, each of which ends with a word if it can. */
const TEXTS = new RegExp(`[^]{1,${PORTION}}(?:(?<!\\S)|$)|[^]{1,${PORTION}}`, 'gu')

const ELEMENTS = new Set(
  `a abbr acronym address area article aside b bdi bdo big blink blockquote body br canvas caption center cite code col
  colgroup content data datalist dd decorator del details dfn dir div dl dt element em fieldset figcaption figure font
  footer h1 h2 h3 h4 h5 h6 head header hgroup hr html i img ins kbd label legend li main map mark marquee menu menuitem
  meter nav nobr ol optgroup option output p picture pre progress q rp rt ruby s samp search section shadow slot small
  spacer span strike strong style sub summary sup table tbody td tfoot th thead time tr tt u ul var wbr`.split(
    /\s+/,
  ),
)

/** The parser takes more than `setAttribute` does. */
const NAME = /^[a-z][\w.:-]*$/i

export function* portionsOf(root: HTMLElement): Generator<NodeRecord[]> {
  let portion: NodeRecord[] = []
  let weight = 0
  for (const record of recordsOf(root)) {
    const [, content, attributes = []] = record
    portion.push(record)
    weight += [content, ...attributes].reduce((sum, { length }) => sum + length, WEIGHT_OF_ELEMENT)
    if (weight < PORTION) continue
    yield portion
    portion = []
    weight = 0
  }
  yield portion
}

function* recordsOf(root: HTMLElement): Generator<NodeRecord> {
  for (const [level, node] of nodesWithin(root)) {
    if (node instanceof Element)
      yield [
        level,
        node.nodeName.toLowerCase(),
        [...node.attributes].flatMap(({ name, value }) => [name, value]),
      ]
    else if (node.parentNode!.nodeName === 'STYLE') yield [level, node.nodeValue!]
    else for (const [text] of node.nodeValue!.matchAll(TEXTS)) yield [level, text]
  }
}

function* nodesWithin(root: Node): Generator<[level: number, node: Node]> {
  let level = 0
  for (let node: Node | null = root; node; ) {
    yield [level, node]
    if (node.firstChild) {
      level++
      node = node.firstChild
      continue
    }
    while (node && node !== root && !node.nextSibling) {
      level--
      node = node.parentNode
    }
    node = node === root ? null : (node?.nextSibling ?? null)
  }
}

/** Builds the tree again, in a document that loads nothing, and of nothing but what a clean mail may hold. */
export function nodeBuilder() {
  const inert = document.implementation.createHTMLDocument()
  const top = inert.createDocumentFragment()
  const parents: Node[] = [top]
  return {
    add(records: readonly NodeRecord[]): void {
      for (const [level, content, attributes] of records) {
        const parent = parents[level]!
        const node = attributes
          ? elementOf(inert, content, attributes)
          : inert.createTextNode(parent.nodeName === 'STYLE' ? closedStyles(content) : content)
        parent.appendChild(node)
        parents[level + 1] = node
      }
    },
    root: () => top.firstChild as HTMLElement,
  }
}

function elementOf(inert: Document, name: string, attributes: readonly string[]): HTMLElement {
  const element = inert.createElement(ELEMENTS.has(name) ? name : 'span')
  for (let at = 0; at < attributes.length; at += 2) {
    const [attribute, value] = [attributes[at]!, attributes[at + 1]!]
    if (NAME.test(attribute) && isCleanAttribute(element, attribute, value))
      element.setAttribute(attribute, value)
  }
  return element
}
