/**
 * Laying out a long mail in one go holds its window for a moment that a person notices. So a copy of it comes a portion
 * after the other, as it would from a slow network.
 */

/** Of text, and what an element counts for. */
const FIRST_PORTION = 12_000
const LEAST_PORTION = 4_000
/** Of what is there already: the browser goes through that for each portion, so a long mail must not have too many. */
const LEAST_SHARE = 1 / 32
const WEIGHT_OF_ELEMENT = 80
const WEIGHT_OF_PICTURE = 500
/** The smallest part that comes by itself. */
const PIECE = 2_000
/** A longer text comes in several, which the browser lays out as one. */
const LONG_TEXT = 6_000
const WORDS = new RegExp(`[^]{1,${LONG_TEXT}}(?:(?<!\\S)|$)|[^]{1,${LONG_TEXT}}`, 'gu')
/** What may come after a portion that took longer or less long is half or twice as much. */
const PORTION_MS = 16
/** Where even the least takes long, the browser works on all that is there, and portions would take minutes. */
const SLOW_MS = 50
const MAX_SLOW_MS = 10_000

interface Piece {
  parent: Node
  node: Node
  weight: number
}

/** Copies what is in `source` into `target`; `isLines`: that is nothing but lines of text and quotes. */
function* piecesOf(source: Node, target: Node, isLines: boolean): Generator<Piece> {
  const document = target.ownerDocument!
  let lines: Piece | null = null
  for (let child = source.firstChild; child; child = child.nextSibling) {
    const weight = weightOf(child)
    if (isLines && child.nodeName !== 'BLOCKQUOTE') {
      // All lines of one block are laid out together, however few are new.
      lines ??= { parent: target, node: document.createElement('div'), weight: 0 }
      const isEnd = child.nodeName === 'BR' && child.previousSibling?.nodeType === Node.TEXT_NODE
      if (isEnd && lines.weight > PIECE) {
        // The end of the block breaks the line.
        yield lines
        lines = null
      } else {
        lines.node.appendChild(document.importNode(child, true))
        lines.weight += weight
      }
      continue
    }
    if (lines) yield lines
    lines = null
    if (child.nodeType === Node.TEXT_NODE && weight > LONG_TEXT) {
      for (const [text] of child.nodeValue!.matchAll(WORDS))
        yield { parent: target, node: document.createTextNode(text), weight: text.length }
      continue
    }
    const isTaken = weight > PIECE && child.hasChildNodes() && child.nodeName !== 'STYLE'
    const node = document.importNode(child, !isTaken)
    yield { parent: target, node, weight: isTaken ? WEIGHT_OF_ELEMENT : weight }
    if (isTaken) yield* piecesOf(child, node, isLines)
  }
  if (lines) yield lines
}

/** Stops counting once it is more than `most`. */
function weightOf(node: Node, most = PIECE): number {
  if (node.nodeType === Node.TEXT_NODE) return (node as Text).length
  let weight = node.nodeName === 'IMG' ? WEIGHT_OF_PICTURE : WEIGHT_OF_ELEMENT
  for (let child = node.firstChild; child && weight <= most; child = child.nextSibling)
    weight += weightOf(child, most - weight)
  return weight
}

export interface Filling {
  stop(): void
  /** Puts in at once what is missing. */
  finish(): void
}

interface FillingOptions {
  /** `source` holds nothing but lines of text and quotes. */
  isLines?: boolean
  /** Runs after each portion, and must lay out `target`. */
  layOut(isLast: boolean): void
  /** Runs what puts a portion in, for somebody who watches the nodes. */
  change?(put: () => void): void
}

/** Fills `target` with a copy of what is in `source`, which must stay as it is meanwhile. The first portion comes at once. */
export function fillInPortions(
  source: Node,
  target: Node,
  { isLines = false, layOut, change = put => put() }: FillingOptions,
): Filling {
  const isLong = weightOf(source, FIRST_PORTION) > FIRST_PORTION
  const pieces = piecesOf(source, target, isLines && isLong)
  let amount = isLong ? FIRST_PORTION : Infinity
  let total = 0
  let slow = 0
  let isLast = false
  let timer = 0
  const putPortion = () => {
    const started = performance.now()
    change(() => {
      for (const end = total + amount; total < end && !isLast; ) {
        const { done, value } = pieces.next()
        if (done) isLast = true
        else {
          value.parent.appendChild(value.node)
          total += value.weight
        }
      }
    })
    layOut(isLast)
    const took = performance.now() - started
    const least = Math.max(LEAST_PORTION, total * LEAST_SHARE)
    if (took > SLOW_MS && amount <= least) slow += took
    if (slow > MAX_SLOW_MS) amount = Infinity
    else if (took < PORTION_MS / 2) amount *= 2
    else if (took > PORTION_MS) amount /= 2
    amount = Math.max(least, amount)
    if (!isLast) timer = window.setTimeout(putPortion)
  }
  putPortion()
  const stop = () => clearTimeout(timer)
  return {
    stop,
    finish() {
      stop()
      if (isLast) return
      amount = Infinity
      putPortion()
    },
  }
}
