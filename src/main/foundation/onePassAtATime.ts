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
 * Starts a pass of every account that has work, none of which waits for another one's server. Resolves when the pass
 * of the given account has ended; without one, when all have.
 */
export function onePassPerAccount(
  accountsWithWork: () => Iterable<number>,
  pass: (accountId: number) => Promise<void>,
): (accountId?: number) => Promise<void> {
  const passes = new Map<number, () => Promise<void>>()
  return async accountId => {
    const running = new Map<number, Promise<void>>()
    for (const id of new Set(accountsWithWork())) {
      if (!passes.has(id))
        passes.set(
          id,
          onePassAtATime(() => pass(id)),
        )
      running.set(id, passes.get(id)!())
    }
    await (accountId === undefined ? Promise.all(running.values()) : running.get(accountId))
  }
}
