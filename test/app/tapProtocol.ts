/** Where the tap finds the test and the real browser: names of environment variables. */
export const TAP_SOCKET = 'TEST_TAP_SOCKET'
export const TAP_BROWSER = 'TEST_TAP_BROWSER'
/** Further switches for the browser, with blanks between them. */
export const TAP_SWITCHES = 'TEST_TAP_SWITCHES'

/** The app never gets as far with its own numbers. */
export const TEST_CALLS_FROM = 1_000_000_000

export interface Launch {
  app: number
  browser: number
}

/** The tap's first message, in the form of an event of the browser. */
export function launchedBy(app: number, browser: number): { method: string; params: Launch } {
  return { method: 'Tap.launched', params: { app, browser } }
}
