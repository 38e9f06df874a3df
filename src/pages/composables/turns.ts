/** Lets keys and clicks get in before what is drawn next. */
export function turn(): Promise<void> {
  return new Promise(resolve => {
    if (!document.hidden) return setTimeout(resolve)
    // A timer would wait for a second in a window that nobody sees.
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(null)
  })
}

let lastTurn = Promise.resolve()

/** For what shows many things at once: each call gets a turn of its own, after those of all calls before. */
export function nextTurn(): Promise<void> {
  lastTurn = lastTurn.then(turn)
  return lastTurn
}

const STEPS_MS = 8

/** Runs work that is cut into small steps, and lets keys and clicks get in between. */
export async function inTurns(steps: Iterator<unknown>): Promise<void> {
  for (let started = performance.now(); !steps.next().done; ) {
    if (performance.now() - started < STEPS_MS) continue
    await turn()
    started = performance.now()
  }
}
