import type { AppWindow } from './app.ts'
import { type AppWithMailOptions, startAppWithMail } from './appWithMail.ts'

/** The app with mail, worked with the display's real mouse and keyboard. */
export async function startDesktopApp(options: AppWithMailOptions) {
  const started = await startAppWithMail(options)
  const { xdotool, main } = started

  /** `element` is an expression; the click goes to its middle, or so many pixels from its lower right corner. */
  async function click(
    element: string,
    { button = 1, count = 1, window = main, inset = 0 } = {},
  ): Promise<void> {
    await window.until(element)
    const place = await window.evaluate<number[]>(`(element => {
      element.scrollIntoView({ block: 'nearest' })
      const { x, y, width, height } = element.getBoundingClientRect()
      const frame = element.ownerDocument.defaultView.frameElement?.getBoundingClientRect() ?? { x: 0, y: 0 }
      const border = (outerWidth - innerWidth) / 2
      return [
        screenX + border + frame.x + x + (${inset} ? width - ${inset} : width / 2),
        screenY + outerHeight - innerHeight - border + frame.y + y + (${inset} ? height - ${inset} : height / 2),
      ]
    })(${element})`)
    xdotool('mousemove', ...place.map(value => String(Math.round(value))))
    // As long as a finger rests on the button: a menu opens meanwhile.
    const press = ['mousedown', `${button}`, 'sleep', button === 3 ? '0.3' : '0.02', 'mouseup', `${button}`]
    // In one process: starting another can take longer than a double click may.
    xdotool(...Array.from({ length: count }, () => press).flat())
  }

  /** Follows a path through the open menu. */
  async function choose(labels: string[], window: AppWindow = main): Promise<void> {
    for (const label of labels) await window.click('menuitem', label)
  }

  return { ...started, click, choose }
}

/** An expression for the first element of a kind that shows the text. */
export const showing = (selector: string, text: string): string =>
  `[...document.querySelectorAll('${selector}')].find(element => element.textContent.includes('${text}'))`

export function plainMail(subject: string): string {
  const id = subject.replace(/\W/g, '')
  const head = [
    'From: Bob Builder <bob@example.org>',
    'To: alice@example.test',
    `Subject: ${subject}`,
    `Message-ID: <${id}@example.org>`,
  ]
  return [...head, `Date: ${new Date().toUTCString()}`, '', `The text of ${subject}.`, ''].join('\r\n')
}
