/*
 * Tries the components of the gallery page as a user would, by keyboard, mouse and window size.
 * All tests share one page that is opened once, so each starts from what the one before has left,
 * and a dialog left open would disturb the next.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { openPages, type TestPage } from '#test/pages/openPages.ts'

let pages: Awaited<ReturnType<typeof openPages>>
let page: TestPage
before(async () => {
  pages = await openPages()
  page = await pages.open({ file: 'gallery/gallery.html' })
})
after(() => pages.close())

/**
 * The aria-label comes before the visible text, and `focus` looks buttons up by the same rule.
 */
const focused = () =>
  page.evaluate<string>('document.activeElement.ariaLabel ?? document.activeElement.textContent.trim()')
/**
 * The name lands between single quotes in a script, so it must not hold an apostrophe. If no
 * button has it, the call fails.
 */
const focus = (name: string) =>
  page.evaluate(
    `[...document.querySelectorAll('button')].find(b => (b.ariaLabel ?? b.textContent.trim()) === '${name}').focus()`,
  )
const answer = () => page.evaluate<string>(`document.querySelector('output').textContent`)

test('every component can be read and named, in both themes and with the largest text', async () => {
  for (const [theme, fontSize] of [
    ['light', 'xl'],
    ['dark', 'xs'],
  ]) {
    await page.push('app-settings-updated', { theme, ui: { fontSize } })
    // The page applies pushed settings in its own time, so the check must wait or it would judge
    // the old theme.
    await page.until(`document.documentElement.classList.contains('dark') === ${theme === 'dark'}`)
    assert.deepEqual(await page.accessibilityFaults(), [], theme)
  }
})

test('a menu works with the keyboard and gives the focus back', async () => {
  await focus('List order')
  await page.press('Enter')
  await page.until(`document.activeElement.textContent.trim() === 'Newest first'`)
  await page.press('ArrowUp')
  assert.equal(await focused(), 'Largest first', 'what is disabled is passed over')
  await page.press('o')
  assert.equal(await focused(), 'Oldest first')
  assert.deepEqual(await page.accessibilityFaults(), [])
  await page.press('Enter')
  assert.match(await answer(), /Oldest first/)
  assert.equal(await focused(), 'List order')
})

test('a question about a loss starts on the safe answer', async () => {
  await focus('Delete')
  await page.press('Enter')
  await page.sees('heading', 'Delete 214 mails for good?')
  await page.until("document.activeElement.innerText === 'Keep them'")
  // Only a piece of script: the page resolves it to the element that describes the dialog.
  const described = `document.getElementById(document.querySelector('dialog').getAttribute('aria-describedby'))`
  assert.match(await page.evaluate(`${described}.innerText`), /cannot be undone/)
  // Escape has to mean "keep" even after Tab has moved the focus on from the first answer.
  await page.press('Tab')
  await page.press('Tab')
  await page.press('Escape')
  await page.misses('heading', 'Delete 214 mails for good?')
  assert.match(await answer(), /kept/)
  assert.equal(await focused(), 'Delete')
  // The focus is back on Delete, so Enter asks the same question again, this time to be confirmed.
  await page.press('Enter')
  await page.click('button', 'Delete for good')
  await page.until(`document.querySelector('output').textContent.includes('deleted')`)
})

test('notices stay in reach of everybody while a dialog is open', async () => {
  await focus('Delete')
  await page.press('Enter')
  await page.sees('button', 'Undo')
  await page.resize(760, 280)
  // In so low a window a notice could cover the dialog's last button. The topmost element at the
  // button's centre must be the button or something within it.
  await page.until(`(button => {
    const { x, y, width, height } = button.getBoundingClientRect()
    return button.contains(document.elementFromPoint(x + width / 2, y + height / 2))
  })(document.querySelector('dialog .actions > :last-child'))`)
  await page.resize(1100, 760)
  await page.click('button', 'Undo')
  await page.until(`document.querySelector('output').textContent.includes('undone')`)
  await page.sees('heading', 'Delete 214 mails for good?')
  await page.until(`!document.body.innerText.includes('Sending in 5 seconds')`)
  await page.press('Escape')
  await page.sees('alert', '')
})

test('a list is one stop of the Tab key, and typing a name goes there', async () => {
  await page.evaluate(`document.querySelector('nav button[tabindex="0"]').focus()`)
  await page.press('i')
  await page.press('i')
  assert.match(await focused(), /^Inbox/, 'the same letter again goes on, and around')
  // Together with the "i" typed before, these letters spell "inv", which fits Invoices and no
  // longer Inbox.
  await page.press('n')
  await page.press('v')
  assert.match(await focused(), /^Invoices/)
  await page.press('Home')
  assert.match(await focused(), /^Inbox/)
  await page.press('ArrowDown')
  await page.press('Tab')
  assert.equal(await page.evaluate(`document.activeElement.closest('nav')`), null)
  await page.press('Shift+Tab')
  // ArrowDown had left Inbox, yet Shift+Tab returns to it: the arrows do not move the stop itself.
  assert.match(await focused(), /^Inbox/)
})

test('the accent takes a colour of its own, and keeps the last good one', async () => {
  const accent = () => page.evaluate(`document.querySelector('.accent .control').value`)
  // A code without its # is accepted, and this one equals the Blue preset. The unfinished `#12` is
  // then dropped on leaving the field.
  await page.fill('Color code, such as #5b4cdb', '1d6fd1')
  await page.until(`document.querySelector('.colors input[type=radio]:checked').ariaLabel === 'Blue'`)
  await page.fill('Color code, such as #5b4cdb', '#12')
  await page.press('Tab')
  assert.equal(await accent(), '#1d6fd1')
})
