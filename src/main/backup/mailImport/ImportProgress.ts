const PROGRESS_INTERVAL_MS = 250

/** Sends at most one value in an interval. The latest of those held back goes out with `flush`, never by itself. */
export function throttledProgress<Value>(send: (value: Value) => void) {
  let sentAt = Number.NEGATIVE_INFINITY
  let heldBack: Value | undefined

  function flush(): void {
    if (heldBack === undefined) return
    send(heldBack)
    heldBack = undefined
    sentAt = performance.now()
  }

  function update(value: Value): void {
    heldBack = value
    if (performance.now() - sentAt >= PROGRESS_INTERVAL_MS) flush()
  }

  return { update, flush }
}
