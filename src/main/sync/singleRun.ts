/**
 * One run at a time and at most one waiting behind it. Requests that arrive
 * during a run are merged into the waiting one, and each caller gets the
 * completion of the run that serves it.
 */
export function createSingleRun<R>(
  run: (request: R) => Promise<void>,
  merge: (waiting: R, next: R) => R,
): (request: R) => Promise<void> {
  let running: Promise<void> | null = null
  let waiting: { request: R; done: Promise<void> } | null = null

  const start = (request: R): Promise<void> => {
    running = run(request).finally(() => {
      // a waiting run takes over in the same breath, so nothing may start in between
      if (!waiting) running = null
    })
    return running
  }

  return request => {
    if (!running) return start(request)
    if (waiting) {
      waiting.request = merge(waiting.request, request)
      return waiting.done
    }
    const next: { request: R; done: Promise<void> } = {
      request,
      done: running.then((): Promise<void> => {
        waiting = null
        return start(next.request)
      }),
    }
    waiting = next
    return next.done
  }
}
