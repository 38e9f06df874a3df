const REPORT_EVERY_MS = 10_000
const INPUT = ['keydown', 'pointerdown', 'pointermove', 'wheel'] as const

/** Tells the main process that somebody works here, so that the app doesn't lock itself meanwhile. A frame's input needs a call of its own. */
export function reportActivity(
  target: Window = window,
  tell = () => window.securityAPI.reportActivity(),
): void {
  let reportedAt = Number.NEGATIVE_INFINITY
  const report = () => {
    const now = performance.now()
    if (now - reportedAt < REPORT_EVERY_MS) return
    reportedAt = now
    tell()
  }
  for (const type of INPUT) target.addEventListener(type, report, { capture: true, passive: true })
}
