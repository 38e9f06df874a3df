import { setTimeout as delay } from 'node:timers/promises'
import type { ComposePayload } from '#main/compose/channels.ts'
import type { AppWindow, TestApp } from './app.ts'
import { eventually } from './pages/hands.ts'

/** In the page of a window for writing: what is typed goes into the mail. */
export const TAKES_KEYS = `document.querySelector('main:not([inert])') && document.activeElement !== document.body`

/** Until then, a click in such a window might be the second one on "Reply", and does nothing. */
export const takesClicks = () => delay(1_000)

/** The windows for writing, and what their tests do with them from outside. */
export function composeWindowsOf(app: TestApp) {
  const inMain = async (expression: string) => (await app.window()).evaluate(expression)

  /** One that is open, or about to be, as soon as it takes what is typed. */
  async function composeWindow(): Promise<AppWindow> {
    const window = await app.window('compose-mail')
    await window.until(TAKES_KEYS)
    return window
  }

  return {
    composeWindow,

    async open(payload: ComposePayload): Promise<AppWindow> {
      await inMain(`windowAPI.openComposeMailWindow(${JSON.stringify(payload)})`)
      return composeWindow()
    },

    closed: () =>
      eventually(() => !app.windows().some(({ url }) => url.includes('compose-mail')), 'the window closes'),

    /** How long a mail can be held back after Send. */
    setDelay: (seconds: number) =>
      inMain(`channelAPI.invoke('store-set', 'appSettings.compose.undoSendDelay', ${seconds})`),
  }
}
