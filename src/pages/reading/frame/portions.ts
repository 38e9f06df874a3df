/**
 * Laying out a long mail in one go holds its window for a moment that a person notices. So a long body is taken apart,
 * and comes back a portion after the other, as it would from a slow network: its nodes stay the same.
 */

/** Of text, and what an element counts for. */
const SHORT_BODY = 12_000
const WEIGHT_OF_ELEMENT = 80
/** The smallest part that comes by itself. */
const PIECE = 2_000
const FIRST_PIECES = 6
/** What may come after a portion that took longer or less long is half or twice as much. */
const PORTION_MS = 16
const MAX_SLOW_MS = 150

interface Piece {
  parent: Node
  nodes: Node[]
  weight: number
}

/** `isLines`: the body holds nothing but lines of text and quotes. */
export function takeApart(body: HTMLElement, isLines: boolean): Piece[] {
  const weights = new Map<Node, number>()
  const weigh = (node: Node): number => {
    let weight = node.nodeType === Node.TEXT_NODE ? (node as Text).length : WEIGHT_OF_ELEMENT
    for (let child = node.firstChild; child; child = child.nextSibling) weight += weigh(child)
    weights.set(node, weight)
    return weight
  }
  if (weigh(body) <= SHORT_BODY) return []

  const pieces: Piece[] = []
  const add = (parent: Node, node: Node, weight: number) => {
    const last = pieces.at(-1)
    if (last?.parent === parent && last.weight < PIECE) {
      last.nodes.push(node)
      last.weight += weight
    } else pieces.push({ parent, nodes: [node], weight })
  }
  const visit = (parent: Node) => {
    const groups = isLines ? groupLines(parent, weights) : null
    const children = [...parent.childNodes]
    for (const child of children) {
      const weight = weights.get(child)!
      const isHeavy = weight > PIECE && child.hasChildNodes() && !groups?.has(child)
      add(parent, child, isHeavy ? WEIGHT_OF_ELEMENT : weight)
      if (isHeavy) visit(child)
    }
    for (const child of children) parent.removeChild(child)
  }
  visit(body)
  return pieces
}

/** All lines of one block are laid out together, however few are new. */
function groupLines(parent: Node, weights: Map<Node, number>): Set<Node> {
  const groups = new Set<Node>()
  let group: HTMLElement | null = null
  for (const node of [...parent.childNodes]) {
    if (node.nodeName === 'BLOCKQUOTE') {
      group = null
      continue
    }
    if (!group) {
      group = parent.ownerDocument!.createElement('div')
      groups.add(group)
      weights.set(group, 0)
      parent.insertBefore(group, node)
    }
    group.append(node)
    weights.set(group, weights.get(group)! + weights.get(node)!)
    if (node.nodeName !== 'BR' || weights.get(group)! < PIECE) continue
    if (node.previousSibling?.nodeType !== Node.TEXT_NODE) continue
    // The end of the block breaks the line.
    node.remove()
    group = null
  }
  return groups
}

export interface Filling {
  stop(): void
  /** Puts back at once what is missing. */
  finish(): void
}

/**
 * `layOut` runs after each portion, and must lay out the body. `change` runs what puts a portion back, for somebody who
 * watches the nodes.
 */
export function putBack(
  pieces: readonly Piece[],
  layOut: (isLast: boolean) => void,
  change = (put: () => void) => put(),
): Filling {
  let next = 0
  let count = FIRST_PIECES
  let slow = 0
  let timer = 0
  const putPortion = () => {
    const started = performance.now()
    const end = Math.min(next + count, pieces.length)
    change(() => {
      for (; next < end; next++) {
        const { parent, nodes } = pieces[next]!
        ;(parent as Element).append(...nodes)
      }
    })
    const isLast = next >= pieces.length
    layOut(isLast)
    const took = performance.now() - started
    if (took < PORTION_MS / 2) count *= 2
    // Where little takes long, the browser works on all that is there, and ever smaller portions would take minutes.
    else if (took > PORTION_MS) {
      slow += took
      count = count > 1 && slow < MAX_SLOW_MS ? count >> 1 : pieces.length
    }
    if (!isLast) timer = window.setTimeout(putPortion)
  }
  putPortion()
  const stop = () => clearTimeout(timer)
  return {
    stop,
    finish() {
      stop()
      if (next >= pieces.length) return
      count = pieces.length
      putPortion()
    },
  }
}
