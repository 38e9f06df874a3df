import { piecesOf } from '../browser/wire.ts'

/**
 * Returns what hands over texts in their order, each with the long texts that belong to it. Those go ahead in pieces, and
 * keys and clicks get in between. A piece begins with "+" when more of its text follows, and with "=" when it ends it.
 * JSON begins with neither.
 */
export function inPieces(
  hand: (piece: string) => void,
): (text: string, longTexts: readonly string[]) => void {
  const waiting: string[] = []
  let isLeaving = false
  // A timer would wait for a second in a window that nobody sees.
  const { port1: next, port2: turns } = new MessageChannel()
  const handNext = () => {
    do hand(waiting.shift()!)
    while (isLeaving && waiting.length > 0)
    if (waiting.length > 0) next.postMessage(null)
  }
  turns.onmessage = () => waiting.length > 0 && handNext()
  // Nothing arrives any more from a page that has been left.
  addEventListener('beforeunload', () => {
    isLeaving = true
    setTimeout(() => (isLeaving = false))
    if (waiting.length > 0) handNext()
  })

  return (text, longTexts) => {
    const isIdle = waiting.length === 0
    for (const long of longTexts) {
      const pieces = [...piecesOf(long)]
      waiting.push(...pieces.map((piece, i) => (i < pieces.length - 1 ? '+' : '=') + piece))
    }
    waiting.push(text)
    if (isIdle) handNext()
  }
}
