const TYPING_PAUSE_MS = 700

/**
 * Finds a row by typing the beginning of its name, or else of any word in it. The same letter again goes on to the next
 * name that begins with it. `fold` makes names and keys comparable.
 */
export function createTypeAhead(fold: (text: string) => string) {
  let typed = ''
  let typedAt = 0
  let typedIn: unknown

  /** The place to go to from `at`, or -1. */
  return (
    { key, timeStamp, currentTarget }: { key: string; timeStamp: number; currentTarget: unknown },
    at: number,
    count: number,
    nameOf: (place: number) => string,
  ): number => {
    const letter = fold(key)
    const goesOn = currentTarget === typedIn && timeStamp - typedAt < TYPING_PAUSE_MS && typed !== letter
    typed = goesOn ? typed + letter : letter
    typedAt = timeStamp
    typedIn = currentTarget
    const from = typed === letter ? at + 1 : Math.max(at, 0)
    const places = Array.from({ length: count }, (_, step) => (from + step) % count)
    const names = places.map(place => fold(nameOf(place)))
    const found = names.findIndex(name => name.startsWith(typed))
    return places[found < 0 ? names.findIndex(name => name.includes(` ${typed}`)) : found] ?? -1
  }
}
