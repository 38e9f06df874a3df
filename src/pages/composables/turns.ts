/** Lets keys and clicks get in before what is drawn next. */
export const turn = () => new Promise<void>(resolve => setTimeout(resolve))

let lastTurn = Promise.resolve()

/** For what shows many things at once: each call gets a turn of its own, after those of all calls before. */
export function nextTurn(): Promise<void> {
  lastTurn = lastTurn.then(turn)
  return lastTurn
}
