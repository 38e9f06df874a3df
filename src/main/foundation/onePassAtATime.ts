/** Any number of calls during a pass lead to one more pass, and resolve when that has ended. */
export function onePassAtATime(pass: () => Promise<void>): () => Promise<void> {
  let running: Promise<void> | null = null
  let isWanted = false

  async function loop(): Promise<void> {
    try {
      while (isWanted) {
        isWanted = false
        await pass()
      }
    } finally {
      running = null
    }
  }

  return () => {
    isWanted = true
    running ??= Promise.resolve().then(loop)
    return running
  }
}
