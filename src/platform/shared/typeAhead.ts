const TYPING_PAUSE_MS = 700

/**
 * Finds a row by typing the beginning of its name. The same letter again goes on to the next
 * name that begins with it. `fold` makes names and keys comparable.
 */
export function createTypeAhead(fold: (text: string) => string) {
  let typed = ''
  let typedAt = 0

  /** The place to go to from `at`, or -1. */
  return (
    { key, timeStamp }: { key: string; timeStamp: number },
    at: number,
    count: number,
    nameOf: (place: number) => string,
  ): number => {
    const letter = fold(key)
    typed = timeStamp - typedAt < TYPING_PAUSE_MS && typed !== letter ? typed + letter : letter
    typedAt = timeStamp
    const from = typed === letter ? at + 1 : Math.max(at, 0)
    for (let step = 0; step < count; step++) {
      const place = (from + step) % count
      if (fold(nameOf(place)).startsWith(typed)) return place
    }
    return -1
  }
}
