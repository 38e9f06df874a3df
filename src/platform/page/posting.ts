/** Handing more to the main process in one go holds the page for a moment that a person notices. */
const PIECE = 60_000

/**
 * Returns what hands over texts in their order. A long one goes in pieces, and keys and clicks get in between. All but
 * its last piece begin with "+", and that one with "="; a short text, which is JSON, never does.
 */
export function inPieces(hand: (piece: string) => void): (text: string) => void {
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

  return text => {
    const isIdle = waiting.length === 0
    if (text.length <= PIECE) waiting.push(text)
    for (let at = 0; text.length > PIECE && at < text.length; ) {
      let end = at + PIECE
      // Half a character would not arrive.
      if (/[\ud800-\udbff]/.test(text.charAt(end - 1))) end++
      waiting.push((end < text.length ? '+' : '=') + text.slice(at, end))
      at = end
    }
    if (isIdle) handNext()
  }
}
