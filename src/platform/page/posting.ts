/** Handing more to the main process in one go holds the page for a moment that a person notices. */
const PIECE = 60_000

/**
 * Returns what hands over texts in their order, each with the long texts that belong to it. They go in pieces, and keys
 * and clicks get in between. A piece begins with "+" when more of its text follows, else with "=" when it ends a long
 * text, and with "." when it ends the text that those belong to. What fits in one piece and is no long text is sent as
 * it is: JSON begins with none of these.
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

  function add(text: string, end: '=' | '.'): void {
    for (let at = 0; at < text.length; ) {
      let next = at + PIECE
      // Half a character would not arrive.
      while (/[\ud800-\udbff]/.test(text.charAt(next - 1))) next++
      waiting.push((next < text.length ? '+' : end) + text.slice(at, next))
      at = next
    }
  }

  return (text, longTexts) => {
    const isIdle = waiting.length === 0
    for (const long of longTexts) add(long, '=')
    if (text.length > PIECE) add(text, '.')
    else waiting.push(text)
    if (isIdle) handNext()
  }
}
