import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { plainMail } from '#test/desktopApp.ts'
import { eventually } from '#test/pages/hands.ts'
import { readWithPython } from '#test/sending.ts'

const world = await startAppWithMail({ mails: [plainMail('Stairs')] })
const { app, main, imap, smtp, xdotool } = world
after(world.close)
await main.evaluate(`channelAPI.invoke('store-set', 'appSettings.compose.undoSendDelay', 0)`)

const LETTERS = '0123456789abcdefghijklmnopqrstuvwxyz'
// A quick typist's speed: each key stays down for a moment.
const type = (text: string) => ['type', '--delay', '120', '--args', '1', text]
const press = (...keys: string[]) => ['key', '--delay', '120', ...keys]

async function sentAfter(...keys: string[]) {
  await main.until('document.hasFocus()')
  const before = smtp.received.length
  xdotool(...keys)
  await eventually(() => smtp.received.length > before, 'the mail arrives')
  await eventually(() => app.windows().length === 1, 'the window closes')
  const { headers, parts } = readWithPython(smtp.received.at(-1)!.raw)
  return { headers, text: parts.find(({ type }) => type === 'text/plain')!.text.split('\r\n') }
}

test('a mail can be typed and sent without waiting for its window', async () => {
  const { headers, text } = await sentAfter(
    ...press('ctrl+n'),
    ...type('zoe@example.org'),
    ...press('Tab', 'Tab'),
    ...type('At nine'),
    ...press('Tab'),
    ...type(LETTERS),
    ...press('Return'),
    ...type('Alice'),
    ...press('ctrl+Return'),
  )
  assert.deepEqual([headers.to, headers.subject, text], ['zoe@example.org', 'At nine', [LETTERS, 'Alice']])
})

test('no key for an answer does anything in the list, wherever the focus was', async () => {
  const text = `[...document.querySelectorAll('iframe')].find(({ contentDocument }) =>
    contentDocument?.body?.innerText.includes('The text of'))`
  for (const focus of [`document.querySelector('.mail-list')`, text]) {
    await world.openMail('Stairs')
    await main.until(text)
    await main.evaluate(`${focus}.focus()`)
    const sent = await sentAfter(
      ...press('ctrl+r', 'Escape'),
      ...type(`x${LETTERS}`),
      ...press('Home', 'Delete', 'End', 'ctrl+e', 'ctrl+Return'),
    )
    assert.equal(sent.text[0], LETTERS)
    await main.until(`document.querySelector('.mail-list .row')?.innerText.includes('Stairs')`)
  }
})

test('what is pressed right behind "Send" means the list, and not the mail that was just answered', async () => {
  await imap.deliver(ALICE, plainMail('Doors'))
  await world.openMail('Doors')
  await sentAfter(...press('ctrl+r'), ...type('Ok.'), ...press('ctrl+Return', 'Down', 'ctrl+e'))
  await main.until(`document.querySelectorAll('.mail-list .row').length === 1`)
  assert.match(await main.text(), /Doors/)
  const archived = () => imap.doveadm('fetch', '-u', ALICE, 'hdr.subject', 'mailbox', 'Archive')
  await eventually(async () => (await archived()).includes('Stairs'), 'the next mail is archived')
})

test('what closes the window behind does nothing in the next one', async () => {
  await imap.deliver(ALICE, plainMail('Windows'))
  await world.openMail('Windows')
  xdotool('key', 'ctrl+o')
  const conversation = await app.window('#/thread-window')
  await conversation.until(`document.hasFocus() && document.querySelector('article')`)
  xdotool(...press('ctrl+r'), ...type('Ok.'), ...press('ctrl+Return', 'Delete'))
  await eventually(() => app.windows().length === 1, 'both windows close')
  const { headers } = await sentAfter(...press('ctrl+r'), ...type('Ok.'), ...press('ctrl+Return'))
  assert.equal(headers.subject, 'Re: Doors')
})

test('accents come with their letters, also while the windows change places', async () => {
  execFileSync('setxkbmap', ['pt'], { env: { ...process.env, ...app.env } })
  const words = ['O', 'l', 'dead_acute', 'a', 'space', 'J', 'o', 's', 'dead_acute', 'e', 'space']
  const { text } = await sentAfter(
    ...['key', '--delay', '20', 'ctrl+r', 'a', 'Return'],
    ...press(...words, 'x', 'Return', ...words, ...words, 'n', 'dead_tilde', 'a', 'o', 'ctrl+Return'),
  )
  assert.deepEqual(text.slice(0, 3), ['a', 'Olá José x', 'Olá José Olá José não'])

  const before = smtp.received.length
  xdotool('key', '--delay', '20', 'ctrl+r', 'a', 'ctrl+Return', 'ctrl+r', 'b', 'ctrl+Return')
  await eventually(() => smtp.received.length === before + 2, 'both answers arrive')
  assert.match(String(smtp.received.at(-1)!.raw), /^b\r$/m)
})
