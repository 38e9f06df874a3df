/**
 * Laying out a long quote in one go holds its window for a moment that a person notices. So a copy of it comes a portion
 * after the other, as it would from a slow network.
 */

/** What comes in one go. */
const SHORT = 12_000
const FIRST_PORTION = 6_000
const LEAST_PORTION = 2_000
/** What follows cheap content may take long. */
const LARGEST_PORTION = 16_000
/** Of what is there already: the browser goes through that for each portion, so a long quote must not have too many. */
const LEAST_SHARE = 1 / 32
const WEIGHT_OF_ELEMENT = 80
/** A picture, and the reading above a word, take as long as many others. */
const WEIGHTS: Record<string, number> = { IMG: 500, RT: 300 }
/** Of a line's end or a tab in the text. */
const WEIGHT_OF_BREAK = 5
/** Where a letter that runs to the left is followed by one that runs to the right, or by a number. */
const TURN = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc](?=\s?[\da-z\u00c0-\u058f])/gi
const WEIGHT_OF_TURN = 20
/** The smallest part that comes by itself. */
const PIECE = 2_000
/** A longer text comes in several. */
const LONG_TEXT = 2_000
/** Each ends with a line of the source if it can, else with a word. */
const LINES_OR_WORDS = new RegExp(
  `[^]{${LONG_TEXT / 2},${LONG_TEXT}}(?<=\\n)|[^]{1,${LONG_TEXT}}(?:(?<!\\S)|$)|[^]{1,${LONG_TEXT}}`,
  'gu',
)
/** After a portion that took longer, less comes, and up to twice as much after one that took less than half. */
const PORTION_MS = 16
/** Where even the least takes long the browser works on all that is there, and portions would take minutes. */
const SLOW_MS = 50
const MAX_SLOW_MS = 10_000

interface Piece {
  parent: Node
  node: Node
  weight: number
}

/** Copies what is in `source` into `parent`. */
function* piecesOf(source: Node, parent: Node): Generator<Piece> {
  const document = parent.ownerDocument!
  for (let child = source.firstChild; child; child = child.nextSibling) {
    const weight = weightOf(child)
    if (child.nodeType === Node.TEXT_NODE && weight > LONG_TEXT) {
      for (const [text] of child.nodeValue!.matchAll(LINES_OR_WORDS))
        yield { parent, node: document.createTextNode(text), weight: weightOfText(text) }
      continue
    }
    const isTaken = weight > PIECE && child.hasChildNodes() && child.nodeName !== 'STYLE'
    const node = document.importNode(child, !isTaken)
    yield { parent, node, weight: isTaken ? WEIGHT_OF_ELEMENT : weight }
    if (isTaken) yield* piecesOf(child, node)
  }
}

const weightOfText = (text: string): number =>
  text.length +
  WEIGHT_OF_BREAK * (text.match(/[\n\t]/g)?.length ?? 0) +
  WEIGHT_OF_TURN * (text.match(TURN)?.length ?? 0)

/** Stops counting once it is more than `most`. */
function weightOf(node: Node, most = PIECE): number {
  if (node.nodeType === Node.TEXT_NODE) {
    const text = node.nodeValue!
    return text.length > most ? text.length : weightOfText(text)
  }
  let weight = WEIGHTS[node.nodeName] ?? WEIGHT_OF_ELEMENT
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
  /** Runs after each portion, and must lay out `target`. */
  layOut(isLast: boolean): void
  /** Runs what puts a portion in, for somebody who watches the nodes. */
  change(put: () => void): void
}

/** Fills `target` with a copy of what is in `source`, which must stay as it is meanwhile. The first portion comes at once. */
export function fillInPortions(source: Node, target: Node, { layOut, change }: FillingOptions): Filling {
  const isLong = weightOf(source, SHORT) > SHORT
  const pieces = piecesOf(source, target)
  let amount = isLong ? FIRST_PORTION : Infinity
  let total = 0
  let slow = 0
  let isLast = false
  let timer = 0
  const putPortion = () => {
    // A frame that was replaced or moved is empty, and nobody waits for the rest.
    if (!target.ownerDocument!.defaultView) return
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
    else if (took < PORTION_MS / 2) amount = Math.min(amount * 2, LARGEST_PORTION)
    else if (took > PORTION_MS) amount *= PORTION_MS / took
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
