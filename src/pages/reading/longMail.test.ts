import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { showing, startDesktopApp } from '#test/desktopApp.ts'
import { mailFrom, textPart } from '#test/mail/cryptoMail.ts'
import { eventually } from '#test/pages/hands.ts'

const LINES = Array.from({ length: 700 }, (_, n) => `<p id="line${n}">Line ${n} of a long letter</p>`)
const LETTER = `<p><a href="https://plan.example/">The plan</a></p>\r\n${LINES.join('\r\n')}`

const { main, app, click, shows, openMail, xdotool, close } = await startDesktopApp({
  mails: ['Long', 'Next'].map(subject => mailFrom('bob@example.org', textPart(LETTER, 'text/html'), subject)),
})
after(close)

/** Where something in the mail is on the screen. */
async function placeOf(selector: string): Promise<[x: number, y: number]> {
  const inside = `(element => element && (({ x, y, height }) => [x + 20, y + height / 2])(element.getBoundingClientRect()))(document.querySelector('${selector}'))`
  const [x, y] = (await main.inFrames<[number, number] | null>(inside)).find(Boolean)!
  return main.evaluate(`(frame => {
    const border = (outerWidth - innerWidth) / 2
    return [screenX + border + frame.x + ${x}, screenY + outerHeight - innerHeight - border + frame.y + ${y}].map(Math.round)
  })(document.querySelector('.mail-frame iframe').getBoundingClientRect())`)
}

async function point(selector: string, ...then: string[]): Promise<void> {
  xdotool('mousemove', ...(await placeOf(selector)).map(String), ...then)
}

test('what is typed on after Ctrl+R in a mail in a process of its own stands in the reply', async () => {
  await openMail('Long')
  await eventually(async () => (await main.frameTexts()).join().includes('Line 699'), 'the mail is shown')
  await main.evaluate(`document.querySelector('.mail-frame iframe').focus()`)
  xdotool('key', '--delay', '25', 'ctrl+r', 'Return', 'a', 'b', 'Delete', 'c')
  const reply = await app.window('compose-mail')
  await reply.until(
    String.raw`document.querySelector('iframe')?.contentDocument?.body.innerText.startsWith('\n\nabc')`,
  )
  await reply.close()
  await eventually(() => !app.windows().some(({ url }) => url.includes('compose-mail')), 'it is closed')
})

test('a mail in a process of its own takes the real mouse and keyboard', async () => {
  await shows('Long')
  await click(showing('[role=option]', 'Long'))
  await eventually(async () => (await main.frameTexts()).join().includes('Line 699'), 'the mail is shown')
  await main.until(`document.querySelector('.mail-frame iframe').offsetHeight > 10_000`)
  const scrolled = () => main.evaluate<number>(`document.querySelector('.scroller').scrollTop`)

  await point('a', 'mousedown', '3', 'sleep', '0.3', 'mouseup', '3')
  await main.sees('menuitem', 'Copy link address')
  const [x, y] = await placeOf('a')
  const menu = `document.elementsFromPoint(${x} - screenX + 9, ${y} - screenY + 9)[0].localName`
  assert.notEqual(await main.evaluate(menu), 'iframe', 'the menu opens at the pointer')
  xdotool('key', 'Escape')

  // Down to below the window.
  await point('#line3', 'mousedown', '1')
  await point('#line5', 'sleep', '0.1', 'mousemove_relative', '0', '900', 'sleep', '0.1')
  await eventually(async () => (await scrolled()) > 1_000, 'the pane scrolls along')
  xdotool('mouseup', '1')
  assert.ok(await main.evaluate('document.hasFocus()'), 'the window counts as the one in front')
  const selected = (await main.inFrames<string>('String(getSelection())')).join()
  assert.match(selected, /letter\s+Line 4 .*Line 40 /s)

  xdotool('key', 'Home')
  await eventually(async () => (await scrolled()) === 0, 'the beginning is back')
  xdotool('key', 'ctrl+comma')
  await app.window('#/settings')
})

test('a long mail does not wait for the one before, which still holds the process of both', async () => {
  void main.inFrames('while (true);')
  await openMail('Next')
  const shown = `document.querySelector('.conversation-view .subject')?.textContent === 'Next' && document.querySelector('.mail-frame iframe')`
  await main.until(`(${shown})?.offsetHeight > 10_000`)
  assert.equal(await main.evaluate(`(${shown}).sandbox.value`), 'allow-scripts', 'it did not come as text')
})
