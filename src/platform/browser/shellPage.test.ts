/*
 * Runs the shell against a real browser and checks what the app sees of its pages: printing,
 * crashes, context menus, keys, clipboard and titles. One shell is started for all tests; each
 * registers its documents with `shell.page`, opens them by name and acts through `shell.hands`.
 * Effects reach the main process or the page some time later, so most checks poll with
 * `eventually` or `until` instead of asserting at once.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { eventually } from '#test/pages/hands.ts'
import { type Shell, startShell } from '#test/shell.ts'
import { clipboard } from '../clipboard.ts'
import { session } from '../session.ts'
import type { EditorContext, KeyInput } from '../types.ts'
import { windows } from '../windows.ts'
import { offscreenBrowser } from './browsers.ts'

let shell: Shell
before(async () => {
  shell = await startShell()
})
after(() => shell.close())

test('a document nobody sees becomes a PDF and a picture', async () => {
  const window = windows.create({
    show: false,
    page: { offscreen: true, javascript: false },
    width: 400,
    height: 300,
  })
  // The 3000 words need more than one A4 page. If scripts ran, two words would replace them and
  // the page count below would fail as well.
  await window.loadHTML(`<style>@page { size: A4 }</style><p>${'Grüße '.repeat(3000)}</p>
    <script>document.body.textContent = 'scripts ran'</script>`)
  const pdf = await window.page.printToPDF()
  assert.equal(pdf.subarray(0, 5).toString(), '%PDF-')
  // The word boundary leaves out `/Type /Pages`, the node of the page tree, so only real pages
  // count. Latin-1 turns each byte into one character, which keeps binary parts from upsetting the
  // search.
  assert.ok(pdf.toString('latin1').match(/\/Type \/Page\b/g)!.length > 1)
  const picture = await window.page.capture()
  // A PNG starts with a byte that is no letter, so its name stands at positions 1 to 3.
  assert.equal(picture.subarray(1, 4).toString(), 'PNG')
  window.destroy()
})

test('the app goes on however many documents that nobody sees crash', async () => {
  for (let count = 1; count <= 5; count++) {
    const window = windows.create({ page: { offscreen: true, javascript: false } })
    await window.loadHTML('<p>Long</p>')
    // The window does not hand out its target, so it is looked up by the page attached to it.
    offscreenBrowser.targets.find(({ page }) => page === window.page)!.tell('Page.crash')
    // Each window must be gone before the next one opens, so the five crashes come one after
    // another.
    await eventually(() => window.isDestroyed(), `the end of document ${count}`)
  }
  shell.page('after', '<p>Still here</p>')
  // An ordinary window must still open and show its document after the crashes.
  await shell.hands(await shell.open('after')).until("document.body.innerText === 'Still here'")
})

test('a right-click tells what lies under it, and misspelled words with better ones', async () => {
  session.setSpellCheckerLanguages(['en-US'])
  shell.page(
    'edit',
    `<p>Some <a href="https://example.test/x">linked text</a></p>
     <div role="textbox" aria-label="Letter" contenteditable style="width: 200px">recieve</div>`,
  )
  const window = await shell.open('edit')
  const { click, evaluate } = shell.hands(window)
  const told: EditorContext[] = []
  window.page.on('context-menu', context => told.push(context))
  await click('link', 'linked text', { button: 'right' })
  // Waiting here keeps the order of `told` fixed: the link is entry 0 and the word entry 1.
  await eventually(() => told.length === 1, 'the link')
  assert.equal(told[0]?.isEditable, false)

  // Shrinks the field to its text, so that the click lands on the word and not on the empty space
  // beside it.
  await evaluate(`document.querySelector('div').style.width = 'fit-content'`)
  await click('textbox', 'Letter', { button: 'right' })
  await eventually(() => told.length === 2, 'the word')
  const { misspelledWord, dictionarySuggestions, isEditable } = told[1]!
  assert.deepEqual([isEditable, misspelledWord, dictionarySuggestions[0]], [true, 'recieve', 'receive'])
  // Works on the word under the last right-click, so it has to follow the click on the field.
  window.page.replaceMisspelling('receive')
  await eventually(
    async () => (await evaluate(`document.querySelector('div').textContent`)) === 'receive',
    'the right word',
  )
})

test('command keys are told before the page sees them, and typing is not', async () => {
  shell.page('field', '<input autofocus aria-label="Field">')
  const window = await shell.open('field')
  const { press, click } = shell.hands(window)
  const keys: KeyInput[] = []
  window.page.on('before-input', input => keys.push(input))
  await click('textbox', 'Field')
  await press('a')
  await press('Control+c')
  await press('Shift+A')
  await press('F5')
  // Four presses, two reports: `a` and `Shift+A` only type. F5 comes last, so a report of typing
  // would stand before it and break the comparison.
  await eventually(() => keys.length === 2, 'two keys')
  assert.deepEqual(
    keys.map(({ key, control }) => [key, control]),
    [
      ['c', true],
      ['F5', false],
    ],
  )
})

test('the clipboard takes texts and HTML, and fields paste them', async () => {
  shell.page('field', '<input aria-label="Field">')
  const window = await shell.open('field')
  const { click, evaluate } = shell.hands(window)
  await clipboard.writeText('Grüße 🎉')
  assert.equal(await clipboard.readText(), 'Grüße 🎉')
  await clipboard.writeHTML('<b>bold</b>', 'plain')
  // Reading gives the plain text that went along with the HTML, and the input field below receives
  // the same.
  assert.equal(await clipboard.readText(), 'plain')
  await click('textbox', 'Field')
  window.page.edit('paste')
  await eventually(
    async () => (await evaluate(`document.querySelector('input').value`)) === 'plain',
    'the text',
  )
})

test('the clipboard takes a picture', async () => {
  shell.page('field', '<input aria-label="Field">')
  const window = await shell.open('field')
  const { click, evaluate } = shell.hands(window)
  // `edit` returns before the paste has happened, so the page keeps the type of the first file on
  // `self` to be polled later.
  await evaluate(`addEventListener('paste', event => { self.pasted = event.clipboardData.files[0]?.type })`)
  await clipboard.writeImage(await window.page.capture())
  await click('textbox', 'Field')
  window.page.edit('paste')
  await eventually(async () => (await evaluate('self.pasted')) === 'image/png', 'the picture')
})

test('the title is kept over loads and marked until the window has the focus', async () => {
  shell.page('one', '<title>One</title>')
  const window = await shell.open('one')
  const title = () => shell.hands(window).evaluate<string>('document.title')
  window.setTitle('Inbox')
  await eventually(async () => (await title()) === 'Inbox', 'the title')
  // This mark vanishes with the old document. Without it, the old title would satisfy the next
  // wait before the reload had happened.
  await shell.hands(window).evaluate('self.isBeforeReload = true')
  window.page.reload()
  await shell.hands(window).until(`!self.isBeforeReload && document.title === 'Inbox'`)
  // Opening a second window takes the focus from the first, which is the state in which the title
  // gets its mark.
  const other = await shell.open('one')
  await eventually(() => other.isFocused() && !window.isFocused(), 'another focus')
  window.flashFrame(true)
  await eventually(async () => (await title()) === '● Inbox', 'the mark')
  window.focus()
  await eventually(async () => (await title()) === 'Inbox', 'no mark')
})
