/*
 * Drives the running desktop app with real clicks and key presses, and checks what the choices
 * made in its menus do in the windows. One app, started with four mails before the first test,
 * serves them all, so each test finds what the earlier ones left behind. Elements are named by
 * strings of page code, which the helpers build and the window under test evaluates. Choices work
 * in their own time, so the tests wait for a visible result before the next step.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { takesClicks } from '#test/composeWindows.ts'
import { plainMail, showing, startDesktopApp } from '#test/desktopApp.ts'
import { eventually } from '#test/pages/hands.ts'

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='
/**
 * One mail with something for several menus: a link, an inline image and an attachment. The img
 * with cid:dot is drawn from the part whose Content-ID is dot, so it needs no network. Mail lines
 * end in CRLF, hence the replacement over the finished text.
 */
const RICH_MAIL = `From: Carol <carol@example.org>
To: alice@example.test
Subject: Plans
Message-ID: <plans@example.org>
Date: Tue, 12 May 2020 10:00:00 +0000
Content-Type: multipart/mixed; boundary=a

--a
Content-Type: multipart/related; boundary=b

--b
Content-Type: text/html

<p>See <a href="https://example.org/plan">the plan</a></p><img src="cid:dot" width="80" height="80"><img src="https://tracker.example.org/t.png">
--b
Content-Type: image/png
Content-ID: <dot>
Content-Disposition: inline
Content-Transfer-Encoding: base64

${PIXEL}
--b--
--a
Content-Type: text/plain
Content-Disposition: attachment; filename=notes.txt

Notes
--a--
`.replaceAll('\n', '\r\n')

/**
 * Filled by the before hook, so it may be read inside a test or a helper's body, but not while the
 * module loads.
 */
let desk: Awaited<ReturnType<typeof startDesktopApp>>
before(async () => {
  desk = await startDesktopApp({ mails: [RICH_MAIL, ...['First', 'Second', 'Third'].map(plainMail)] })
  await desk.shows('Third')
  await desk.shows('Plans')
})
after(() => desk.close())

const row = (subject: string) => showing('[role=option]', subject)
const folder = (name: string) => showing('[role=group] [role=treeitem]', name)
/**
 * The mail is drawn in an iframe with its own document, which a selector on the outer page does
 * not reach. While the frame is missing the expression gives undefined instead of throwing, so a
 * wait can go on polling. The selector stands in single quotes and must not contain one.
 */
const inMail = (selector: string) =>
  `document.querySelector('iframe')?.contentDocument?.querySelector('${selector}')`
const rightClick = (element: string) => desk.click(element, { button: 3 })
const isOpen = (part: string) => desk.app.windows().some(({ url }) => url.includes(part))

test('the message menu flags, copies and archives a row without opening it', async () => {
  const { main, choose, shows } = desk
  await rightClick(row('First'))
  await choose(['Flag'])
  await main.click('menuitemradio', 'Blue')
  await main.until(showing('[role=treeitem]', 'Blue'))
  // No row is selected: the menu acted on the row under the pointer and left the selection alone.
  assert.equal(
    await main.evaluate(`document.querySelectorAll('[role=option][aria-selected=true]').length`),
    0,
  )

  await rightClick(row('First'))
  await choose(['Copy to folder…'])
  // The double click on the folder is enough to start the copy; no button is pressed before the
  // message appears.
  await main.click('option', 'Junk', { count: 2 })
  await shows('1 email was copied.')

  await rightClick(row('First'))
  await choose(['Archive'])
  // This row stays archived, so the later tests work with the other three mails.
  await main.until(`!${row('First')}`)
  await main.sees('button', 'Undo')
})

test('the menu key opens the menu of the row with the keyboard', async () => {
  const { main, click, xdotool } = desk
  // The click puts the keyboard on this row; the Menu key then has a row to open its menu for.
  await click(row('Second'))
  xdotool('key', 'Menu')
  await main.sees('menuitem', 'Pin to top')
  // The letters find the item by the start of its label, and Return chooses it.
  xdotool('key', 'p', 'i', 'Return')
  // querySelector gives the first row of the list, so this holds only once the pinned mail has
  // moved to the top.
  await main.until(`document.querySelector('[role=option]').textContent.includes('Second')`)
})

test('what the menus of a mail copy, the menu of a text field pastes; a folder is made and deleted', async () => {
  const { main, click, choose, shows } = desk
  await click(row('Plans'))
  await rightClick(inMail('a'))
  await choose(['Copy link address'])
  await rightClick(folder('Inbox'))
  await choose(['New folder…'])
  const field = `document.querySelector('dialog input')`
  // Nothing tells when the copy has reached the clipboard.
  const paste = async () => {
    await rightClick(field)
    await main.sees('menuitem', 'Cut Ctrl+X')
    await choose(['Paste Ctrl+V'])
    await delay(500)
    // A try that came too early may have pasted something else, and each new try pastes again. So
    // the field need only contain the link, not equal it.
    return main.evaluate(`${field}.value.includes('https://example.org/plan')`)
  }
  await eventually(paste, 'the link pasted')

  // Ctrl+A selects whatever was pasted, so the typed name replaces it. The line break at the end
  // confirms the dialog.
  desk.xdotool('key', 'ctrl+a', 'type', 'Projects\n')
  await rightClick(folder('Projects'))
  await choose(['Delete folder…'])
  await main.click('button', 'Delete folder')
  await shows('“Projects” was deleted.')
})

test('the menus of an attachment and of an address do their jobs', async () => {
  const { app, choose, click, shows } = desk
  await click(row('Plans'))
  await rightClick(showing('button.file', 'notes.txt'))
  await choose(['Save to Downloads'])
  await shows('Downloads')
  await rightClick(showing('h3 button', 'Carol'))
  await choose(['Create rule', 'For emails from carol@example.org…'])
  await desk.main.click('button', 'Cancel')
  await rightClick(showing('h3 button', 'Carol'))
  await choose(['Write email'])
  const compose = await app.window('#/compose-mail')
  await compose.until(`document.body?.innerText.includes('carol@example.org')`)
  await takesClicks()
  await click(`document.querySelector('[data-application-menu]')`, { window: compose })
  await choose(['Window'], compose)
  await compose.sees('menuitem', 'Close Ctrl+W')
  // End goes to the last item of the open menu. That the window closes shows that the item was
  // Close.
  desk.xdotool('key', 'End', 'Return')
  await eventually(() => !isOpen('compose-mail'), 'the window closed')
})

test('Ctrl+P opens the print dialog, whose window goes with it', async () => {
  const { app, click, xdotool } = desk
  await click(row('Plans'))
  // The mail has to be drawn in the reading pane before the shortcut has something to print.
  await desk.main.until(inMail('img'))
  xdotool('key', 'ctrl+p')
  await eventually(() => isOpen('document.pendravell'), 'the print window')
  // No key before the document has loaded and has the focus.
  await eventually(() => xdotool('getactivewindow', 'getwindowname').trim() === 'Plans', 'the document')
  // Nothing tells when the browser's dialog is up and takes keys.
  const cancel = async () => {
    xdotool('key', 'Escape')
    await delay(500)
    return !isOpen('document.pendravell')
  }
  await eventually(cancel, 'the print window closed')
  // Cancelling is not a failure, so it must leave no error in the log.
  assert.doesNotMatch(app.log(), /print-mail error/)
})

test('a double click opens a window with the conversation, its keys and the application menu', async () => {
  const { app, click, choose, xdotool, main } = desk
  await click(row('Third'), { count: 2 })
  const thread = await app.window('#/thread-window')
  await thread.sees('heading', 'Third')
  // The keys from xdotool go to whichever window has the focus, so the new one must have it first.
  await thread.until('document.hasFocus()')
  xdotool('key', 'F10')
  await choose(['Help'], thread)
  await choose(['Open-source licenses'], thread)
  await thread.until(showing('summary', 'imapflow'))
  xdotool('key', 'Escape')
  await thread.misses('dialog', 'Open-source licenses')
  xdotool('key', 'ctrl+e')
  await eventually(() => !isOpen('thread-window'), 'the window closed')
  // Archiving in the conversation window shows in the main window too: the row goes, and the undo
  // is offered there.
  await main.until(`!${row('Third')}`)
  await main.sees('button', 'Undo')
  // Taking the archiving back also returns the mail to the list that the later tests share.
  await main.press('Control+z')
  await main.until(row('Third'))
})

test('a changed shortcut works and is listed; a key that is taken is refused', async () => {
  const { app, click, choose, xdotool, main } = desk
  await click(row('Plans'))
  xdotool('key', 'ctrl+comma')
  const settings = await app.window('#/settings')
  await settings.click('button', 'Shortcuts')
  await settings.click('button', 'Keyboard shortcuts: Ctrl+/')
  await settings.press('Control+r')
  await settings.until(showing('p', 'is used for “Reply”'))
  // The refused key has not ended the recording: the next one is taken without another click on
  // the button.
  await settings.press('Control+Shift+k')
  await settings.sees('button', 'Keyboard shortcuts: Ctrl+Shift+K')
  await settings.click('button', 'Print…: Ctrl+P')
  // Backspace takes the shortcut away altogether, and the button then reads None.
  await settings.press('Backspace')
  await settings.sees('button', 'Print…: None')
  await settings.close()
  await main.until(`!document.querySelector('.scrim')`)

  await click(row('Plans'))
  xdotool('key', 'ctrl+shift+k')
  await main.until(showing('kbd', 'Ctrl+Shift+K'))
  await main.click('button', 'Close')
  await click(`document.querySelector('[data-application-menu]')`)
  await choose(['File'])
  await main.sees('menuitem', 'Print…')
  await choose(['Help', 'What’s new'])
  await main.until(showing('h3', 'Version 0.1.0'))
  xdotool('key', 'Escape')
})

test('at the edge of a small, zoomed window the menu stays whole and chooses nothing by itself', async () => {
  const { app, click, xdotool } = desk
  await click(row('Plans'), { count: 2 })
  const window = await app.window('#/thread-window')
  await window.until(`${inMail('img')} && document.hasFocus()`)
  // xdotool prints the window's id with a line break, which trim removes. The new height of 540 is
  // what the wait below 600 looks for.
  xdotool('windowsize', xdotool('getactivewindow').trim(), '720', '540')
  await window.until('outerHeight < 600')
  xdotool('key', 'ctrl+plus')
  await window.until('document.documentElement.currentCSSZoom > 1')
  await click(`document.querySelector('iframe')`, { window, button: 3, inset: 8 })
  await window.sees('menuitem', 'Print…')
  // The menu may open right under the pointer, so letting go of the button must not choose an
  // item. Printing starts only with the click that follows.
  assert.equal(isOpen('document.pendravell'), false)
  await window.click('menuitem', 'Print…')
  await eventually(() => isOpen('document.pendravell'), 'the print window')
})
