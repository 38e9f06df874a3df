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

/**
 * Starts a pass of every server that has work, mostly that of an account: none waits for another one. Resolves when the
 * pass of the given server has ended; without one, when all have.
 */
export function onePassPerServer<Server = number>(
  serversWithWork: () => Iterable<Server>,
  pass: (server: Server) => Promise<void>,
): (server?: Server) => Promise<void> {
  const passes = new Map<Server, () => Promise<void>>()
  return async server => {
    const running = new Map<Server, Promise<void>>()
    for (const id of new Set(serversWithWork())) {
      if (!passes.has(id))
        passes.set(
          id,
          onePassAtATime(() => pass(id)),
        )
      running.set(id, passes.get(id)!())
    }
    await (server === undefined ? Promise.all(running.values()) : running.get(server))
  }
}
