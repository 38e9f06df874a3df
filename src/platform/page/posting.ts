/**
 * Returns what hands over texts in their order, each with the long texts that belong to it. Those go ahead in pieces, and
 * keys and clicks get in between. A piece begins with "+" when more of its text follows, and with "=" when it ends it.
 * JSON begins with neither.
 */
export function inPieces(
  hand: (piece: string) => void,
): (text: string, longTexts: readonly Iterable<string>[]) => void {
  const waiting: Iterator<string>[] = []
  let isLeaving = false
  // A timer would wait for a second in a window that nobody sees.
  const { port1: next, port2: turns } = new MessageChannel()
  const handNext = () => {
    while (waiting.length > 0) {
      const { value, done } = waiting[0]!.next()
      if (done) {
        waiting.shift()
        continue
      }
      hand(value)
      if (!isLeaving) return next.postMessage(null)
    }
  }
  turns.onmessage = handNext
  // Nothing arrives any more from a page that has been left.
  addEventListener('beforeunload', () => {
    isLeaving = true
    setTimeout(() => (isLeaving = false))
    handNext()
  })

  return (text, longTexts) => {
    if (waiting.length === 0 && longTexts.length === 0) return hand(text)
    waiting.push(messagesOf(text, longTexts))
    if (waiting.length === 1) handNext()
  }
}

function* messagesOf(text: string, longTexts: readonly Iterable<string>[]): Generator<string> {
  for (const pieces of longTexts) {
    let last = ''
    for (const piece of pieces) {
      if (last) yield `+${last}`
      last = piece
    }
    yield `=${last}`
  }
  yield text
}
