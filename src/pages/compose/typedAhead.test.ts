/*
 * Sends key presses through xdotool, because typed-ahead keys are caught only from trusted events,
 * and looks for them in the recipient field of the new window.
 */
import { after, test } from 'node:test'
import { startAppWithMail } from '#test/appWithMail.ts'

const world = await startAppWithMail({ mails: [] })
const { app, xdotool } = world
after(world.close)

test('what is typed before a new window is there lands in its fields', async () => {
  const main = await app.window()
  await main.until('document.hasFocus()')
  xdotool('key', '--delay', '0', 'ctrl+n', 'b', 'o')
  const compose = await app.window('#/compose-mail')
  await compose.until(`document.querySelector('[id$=-to]')?.value.startsWith('b')`)
})
