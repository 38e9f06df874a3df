import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { startAppWithMail } from '#test/appWithMail.ts'

const world = await startAppWithMail({ mails: [] })
const { app, xdotool } = world
after(world.close)

test('what is typed before a new window is there lands in its fields', async () => {
  const main = await app.window()
  await main.until('document.hasFocus()')
  const word = (text: string) => ['type', '--delay', '3', '--args', '1', text]
  xdotool(
    'key',
    'ctrl+n',
    ...word('b@x.org'),
    'key',
    'Tab',
    'key',
    'Tab',
    ...word('Hi'),
    'key',
    'Tab',
    ...word('Bo'),
  )
  const compose = await app.window('#/compose-mail')
  await compose.until(
    `document.querySelector('iframe')?.contentDocument.getElementById('text')?.innerText.startsWith('Bo')`,
  )
  const fields = await compose.evaluate(
    `[document.querySelector('.chip')?.innerText, document.querySelector('[id$=subject]')?.value].join()`,
  )
  assert.equal(fields, 'b@x.org,Hi')
})
