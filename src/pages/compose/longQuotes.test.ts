/*
 * Forwards and writes very long mails in a running app and checks that what leaves by SMTP has
 * every numbered row once and in order. The tests share one app, one mailbox and one list of
 * received mails, so each has to be done with its window before the next begins; `sent` sees to
 * that by waiting for the arrival and for the closing. A draft is picked up again through
 * `newestDraft`, which looks into the Drafts mailbox from the main window. Code within backticks
 * runs in a page and can use nothing from here but what is pasted into it.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { AppWindow } from '#test/app.ts'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { composeWindowsOf } from '#test/composeWindows.ts'
import { eventually } from '#test/pages/hands.ts'
import { readWithPython } from '#test/sending.ts'

/** The first is shown in portions, the second as a mark, until the user opens it. */
const ROWS = { Short: 500, Long: 3_000 }
const mails = Object.entries(ROWS).map(([subject, rows]) => {
  // The semicolon ends the number: a search for "no. 1;" does not hit "no. 11;".
  const table = Array.from({ length: rows }, (_, n) => `<tr><td><b>Entry</b></td><td>no. ${n};</td></tr>\r\n`)
  return `From: bob@example.org\r\nTo: ${ALICE}\r\nSubject: ${subject}\r\nMessage-ID: <${subject}@example.org>\r\nContent-Type: text/html\r\n\r\n<table>${table.join('')}</table>`
})
const { app, main, smtp, shows, close } = await startAppWithMail({ mails })
const { composeWindow, open, closed, setDelay } = composeWindowsOf(app)
after(close)
// `forward` takes the pid from the mail that it finds by subject, and would throw if that mail
// were not in the inbox yet.
for (const subject in ROWS) await shows(subject)
await setDelay(0)

const FRAME = `document.querySelector('iframe').contentDocument`
const rowsShown = (count: number) => `${FRAME}.querySelectorAll('tr').length === ${count}`
/**
 * In the order of the text and with repetitions, so that comparing with `all` reveals a lost, a
 * doubled and a misplaced row alike.
 */
const numbersIn = (html: string) => [...html.matchAll(/no\. (\d+);/g)].map(([, n]) => Number(n))
const all = (subject: keyof typeof ROWS) => Array.from({ length: ROWS[subject] }, (_, n) => n)

/**
 * Returns with the caret's frame focused, so that the next `type` writes into the text. It does
 * not wait for the quote: rows may still be missing then, which several tests rely on. The subject
 * is pasted between single quotes and must not contain one.
 */
async function forward(subject: keyof typeof ROWS): Promise<AppWindow> {
  await main.evaluate(`emailAPI.loadMailAccountsFromDB().then(async ([{ id, mailboxes }]) => {
    const inbox = mailboxes.find(({ path }) => path.toLowerCase() === 'inbox')
    const { pid } = (await emailAPI.getMailsByMailboxIdPaged(inbox.id)).find(mail => mail.subject === '${subject}')
    await windowAPI.openComposeMailWindow({ type: 'forward', mailPid: pid, mailAccountId: id })
  })`)
  const window = await composeWindow()
  await window.type('carl@example.org')
  await window.press('Enter')
  await window.evaluate(`document.querySelector('iframe').contentWindow.focus()`)
  return window
}

/**
 * Gives an empty object while there is no Drafts mailbox or nothing in it, so it can be polled
 * before the first save.
 */
const newestDraft = async () =>
  (await app.window()).evaluate<{ pid?: number; mail_preview?: string }>(
    `emailAPI.loadMailAccountsFromDB().then(async ([{ mailboxes }]) => {
      const drafts = mailboxes.find(({ path }) => path === 'Drafts')
      return (drafts && (await emailAPI.getMailsByMailboxIdPaged(drafts.id))[0]) ?? {}
    })`,
  )

/**
 * Needs a draft that is already saved: callers first wait for the window to close or for the
 * preview to appear.
 */
async function openDraft(): Promise<AppWindow> {
  const { pid } = await newestDraft()
  return open({ type: 'editdraft', mailPid: pid! })
}

async function sent(window: AppWindow): Promise<string> {
  // Counted before the click: a mail that arrived before the count would be taken for an old one,
  // and the wait would not end.
  const before = smtp.received.length
  await window.click('button', 'Send')
  await eventually(() => smtp.received.length > before, 'the mail arrives')
  await closed()
  return readWithPython(smtp.received.at(-1)!.raw).parts.find(({ type }) => type === 'text/html')!.text
}

test('a forwarded mail leaves whole, however much of it the window has shown', async () => {
  for (const subject of ['Short', 'Long'] as const) {
    const window = await forward(subject)
    await window.type('See below')
    const html = await sent(window)
    assert.deepEqual(numbersIn(html), all(subject))
    assert.match(html, /See below/)
    // These attributes are the editor's own marks for a quote and must not reach the recipient.
    assert.doesNotMatch(html, /data-long-quote|data-quote-copy/)
  }
})

test('a long quote can be opened, changed and brought back', async () => {
  const window = await forward('Long')
  await window.type('Above')
  await window.click('button', 'Quoted text')
  await window.until(rowsShown(ROWS.Long))
  // Two cells to a row: indexes 0 and 1 belong to row 0, 2 and 3 to row 1, so index 3 is the cell
  // with "no. 1;".
  await window.evaluate(`{
    const { contentDocument: inside } = document.querySelector('iframe')
    inside.getSelection().selectAllChildren(inside.querySelectorAll('td')[3])
  }`)
  await window.press('Delete')
  await window.until(`!${FRAME}.body.innerText.includes('no. 1;')`)
  await window.press('Control+z')
  await window.until(`${FRAME}.body.innerText.includes('no. 1;')`)
  await window.press('Control+Shift+z')
  await window.until(`!${FRAME}.body.innerText.includes('no. 1;')`)
  const html = await sent(window)
  // Deleted, undone and redone, the change counts in the end: 2,999 numbers are left, from 0 to
  // 2,999 without 1.
  assert.deepEqual(
    numbersIn(html),
    all('Long').filter(n => n !== 1),
  )
  assert.match(html, /Above/)
})

test('what the user formats while a quote is still being shown holds for all of it', async () => {
  const window = await forward('Long')
  // The script lets go of `format` with `void`, so the wait for the first copied portion goes on
  // in the page. Its pauses are timers, which let the page add rows in between. Underline is
  // clicked as soon as one portion is there and selected, not after all rows.
  await window.evaluate(`{
    const pause = () => new Promise(done => setTimeout(done))
    const button = label => [...document.querySelectorAll('button')].find(one =>
      [one.ariaLabel, one.title, one.innerText.trim()].includes(label))
    const inside = document.querySelector('iframe').contentDocument
    button('Quoted text').click()
    const format = async () => {
      while (!inside.querySelector('[data-quote-copy]')) await pause()
      // As the browser does with others, but not always.
      self.ofPage = inside.querySelector('[data-quote-copy] td:last-child').firstChild
      Object.setPrototypeOf(ofPage, Text.prototype)
      inside.getSelection().selectAllChildren(inside.querySelector('[data-quote-copy]'))
      await pause()
      button('Underline').click()
    }
    void format()
  }`)
  await window.until(rowsShown(ROWS.Long))
  await window.until(`${FRAME}.querySelector('u')`)
  const html = await sent(window)
  assert.deepEqual(numbersIn(html), all('Long'))
  // One underlined element for each of the 3,000 number cells, including those that came after the
  // click.
  assert.equal(html.match(/<u\b[^>]*>no\. \d+;<\/u>/g)?.length, ROWS.Long)
})

test('what is written and closed while the quote is still on its way keeps all of it', async () => {
  const window = await forward('Long')
  await window.type('Written early')
  // No wait for the rows before this: the window closes with whatever state the quote has reached.
  await window.close()
  await closed()
  const html = await sent(await openDraft())
  assert.deepEqual(numbersIn(html), all('Long'))
  assert.match(html, /Written early/)
})

test("a long text of one's own comes back whole, and can be changed anywhere", async () => {
  const lines = Array.from({ length: 4_000 }, (_, n) => n)
  const window = await open({ type: 'new', to: ['carl@example.org'], subject: 'Own' })
  await window.evaluate(`{
    const { contentWindow: inside } = document.querySelector('iframe')
    inside.focus()
    const lines = ${JSON.stringify(lines)}.map(n => '<div>A line, no. ' + n + ';</div>').join('')
    inside.document.execCommand('insertHTML', false, lines)
  }`)
  await window.until(`${FRAME}.body.innerText.includes('no. 3999;')`)
  await window.close()
  await closed()

  const again = await openDraft()
  await again.until(`${FRAME}.body.innerText.includes('no. 3999;')`)
  await again.evaluate(`{
    const { contentWindow: inside } = document.querySelector('iframe')
    inside.focus()
    const line = [...inside.document.querySelectorAll('div')].find(one => one.textContent === 'A line, no. 2000;')
    inside.getSelection().setPosition(line, line.childNodes.length)
  }`)
  await again.type(' changed')
  const html = await sent(again)
  assert.deepEqual(numbersIn(html), lines)
  assert.match(html, /no\. 2000; changed/)
  assert.doesNotMatch(html, /data-long-quote|data-quote-copy/)
})

test('what is written is saved while the quote is still on its way, and the draft gets the quote after a crash', async () => {
  // The frame that cleans a long mail never opens.
  await (await app.preparedWindow()).evaluate('document.body.append = () => {}')
  const window = await forward('Long')
  await window.type('Written before the crash')
  // The text must be in the database before the kill, as nothing can be saved afterwards.
  await eventually(
    async () => (await newestDraft()).mail_preview?.includes('Written before the crash'),
    'the draft is saved',
  )
  // A process cannot handle SIGKILL, so no closing code runs that could complete the draft.
  await app.kill('SIGKILL')
  app.start()
  await shows('Inbox')
  const html = await sent(await openDraft())
  assert.deepEqual(numbersIn(html), all('Long'))
  assert.match(html, /Written before the crash/)
  assert.doesNotMatch(html, /data-quote-of/)
})
