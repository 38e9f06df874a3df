import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { composeWindowsOf } from '#test/composeWindows.ts'
import { plainMail, showing, startDesktopApp } from '#test/desktopApp.ts'
import { eventually } from '#test/pages/hands.ts'

// On a small screen, the buttons of the windows lie above each other.
const world = await startDesktopApp({ mails: ['Oak', 'Ash', 'Elm'].map(plainMail), displaySize: '1280x720' })
const { app, main, smtp, xdotool } = world
after(world.close)
const { composeWindow, open, closed, setDelay } = composeWindowsOf(app)

const named = (name: string) =>
  `document.querySelector(':is(.toolbar, main > header) :is([aria-label^="${name}"], [title^="${name}"])')`

const tap = (element: string) =>
  `${element}.dispatchEvent(new PointerEvent('click', { pointerType: 'touch', detail: 1, bubbles: true, cancelable: true }))`

async function clickSlowlyTwice(name: string, window = main): Promise<void> {
  await world.click(named(name), { window })
  xdotool('sleep', '0.4', 'click', '1')
  // Whatever a second click may do has begun by then.
  await delay(1_000)
}

test('the second click of a slow double click opens nothing once more, shuts nothing, and files the next mail', async () => {
  await setDelay(30)
  await world.openMail('Ash')
  await clickSlowlyTwice('Reply')
  const letter = await composeWindow()
  await letter.until('document.hasFocus()')
  assert.equal(app.windows().length, 2)
  await clickSlowlyTwice('Send', letter)
  await closed()
  await world.click(showing('.toast button', 'Undo'))
  xdotool('sleep', '0.7', 'click', '1')
  await delay(1_000)
  const reopened = await composeWindow()
  await reopened.until('document.hasFocus()')
  // Whoever taps on the next mail right after this one means it.
  await reopened.evaluate(tap(`document.querySelector('button.more')`))
  await delay(400)
  await main.evaluate(tap(showing('.mail-list .row', 'Elm')))
  await main.until(`${showing('.mail-list .row', 'Elm')}.ariaSelected === 'true'`, 5_000)
  await reopened.close()
  await closed()

  await world.click(named('Reply'), { count: 2 })
  xdotool('type', '--delay', '20', 'At 9 I go')
  const next = await composeWindow()
  await next.until(`document.querySelector('iframe').contentDocument.body.innerText.startsWith('At 9 I go')`)
  await next.close()
  await closed()

  await clickSlowlyTwice('Flag')
  assert.ok(await main.evaluate(`document.querySelector('[role=menu]:popover-open')`))
  xdotool('key', 'Escape')
  await clickSlowlyTwice('Move to folder')
  assert.ok(await main.evaluate(`document.activeElement.matches('dialog[open] input')`))
  // "Close" on a sender's card may lie over "Decline" in the invitation behind.
  await main.evaluate(`(async () => {
    const click = element => element.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true, cancelable: true }))
    click(${showing('dialog[open] button', 'Cancel')})
    await new Promise(resolve => setTimeout(resolve, 400))
    click(${named('Archive')})
  })()`)

  await clickSlowlyTwice('Archive')
  await main.until(`document.querySelectorAll('.mail-list .row').length === 1`)
})

test('a new window takes no click on "Send" that may be the second one on "Reply", but every key and what is aimed at', async () => {
  await setDelay(0)
  // The real mouse stays out of the window.
  xdotool('mousemove', '0', '0')
  const letter = { type: 'new' as const, to: ['bob@example.org'] }
  const early = await open({ ...letter, clickedAt: Date.now() + 60_000 })
  await early.fill('Subject', 'By key')
  await early.click('button', 'Send', { isStill: true })
  assert.ok(await early.evaluate(`document.activeElement.matches('input')`))
  await world.click(`document.querySelector('button.more')`, { window: early })
  xdotool('mousemove_relative', '0', '40')
  await main.click('button', 'Order and grouping')
  await main.until(`document.querySelector('[role=menu]:popover-open')`)
  await early.fill('Cc', '', 'combobox')
  await early.press('Control+Enter')
  await eventually(() => smtp.received.length === 1, 'the key sends it')
  await closed()

  const late = await open({ ...letter, clickedAt: Date.now() - 1_000 })
  await late.fill('Subject', 'By click')
  await late.click('button', 'Send')
  await eventually(() => smtp.received.length === 2, 'the click sends it')
})
