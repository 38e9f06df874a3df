let open = true

/**
 * From the start of the process until the start-up migrations are done, the
 * main connection is the only one that writes. Checkpoints wait, and the worker
 * pool must not start.
 */
export function isStartupDbWindowOpen(): boolean {
  return open
}

/** Once a process; the window never opens again. */
export function endStartupDbWindow(): void {
  open = false
}
