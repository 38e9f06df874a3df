/*
 * Opens the compose page on a draft with prepared answers in place of a real mailbox, acts on it
 * with keys, clicks and pastes, and compares what then stands in the text. Each test gets a page
 * of its own from `openDraft`, while the `pages` behind them are shared and closed at the end. The
 * text lives in a frame, and keys go to what has the focus, so most tests focus that frame before
 * they type. `until` is for what may take a while; a plain `evaluate` in an assertion demands that
 * the result is there at once.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import sharp from 'sharp'
import { Mail } from '#main/foundation/records/Mail.ts'
import { Snippet } from '#main/foundation/records/Snippet.ts'
import { TAKES_KEYS } from '#test/composeWindows.ts'
import { eventually } from '#test/pages/hands.ts'
import { type Answers, openPages, type TestPage } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

const pages = await openPages()
after(() => pages.close())

/**
 * Source code, not an element: each script that it is pasted into looks the text up anew.
 */
const TEXT = `document.querySelector('main iframe').contentDocument.getElementById('text')`

/**
 * Resolves when the page takes keys; tests with a long text wait for its end themselves. `text`
 * goes into the mail as HTML, unescaped, and `answers` come last, so they replace the usual ones
 * of the same name.
 */
async function openDraft(text: string, { before = '', answers = {} as Answers } = {}) {
  const page = await pages.open({
    route: 'compose-mail',
    answers: {
      ...calmAnswers([accountRecord(1, 'Studio', {})]),
      'get-mail-for-mailpid': () =>
        new Mail({ pid: 1, mail_account_id: 1, date: 1, mail_body: `<div data-text="">${text}</div>` }),
      'get-draft-attachments-for-prefill': () => [],
      'update-draft-mail': () => ({ ok: true, pid: 1, adopted: [] }),
      ...answers,
    },
  })
  // Runs before the page is told what to open, so it can prepare the ground for the loading of the
  // draft. The 0 is there because `void` needs an operand.
  await page.evaluate(`void ${before || 0}`)
  await page.push('init-compose-mail-data', { type: 'editdraft', mailPid: 1, mailAccountId: 1 })
  await page.until(TAKES_KEYS)
  return page
}

/**
 * The keys of `copied` are MIME types. An event made by script inserts nothing by itself, so
 * whatever appears comes from the page's own paste handling. The constructors are those of the
 * frame, whose document receives the event.
 */
const paste = (page: TestPage, copied: Record<string, string>) =>
  page.evaluate(`{
    const { DataTransfer, ClipboardEvent } = document.querySelector('main iframe').contentWindow
    const clipboardData = new DataTransfer()
    for (const [type, data] of Object.entries(${JSON.stringify(copied)})) clipboardData.setData(type, data)
    ${TEXT}.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }`)

test('a draft keeps the scan of a nearly empty page, also where the user moves it', async () => {
  // Almost 35 million pixels of one color, which a palette PNG packs into very little data: the
  // picture is huge by its measures and small by its bytes.
  const paper = { width: 4_960, height: 7_016, channels: 3, background: 'white' } as const
  const scan = await sharp({ create: paper }).png({ palette: true, colours: 2 }).toBuffer()
  const address = `data:image/png;base64,${scan.toString('base64')}`
  // Plain words that look like the start of a picture's address; they have to survive as words,
  // next to the real picture.
  const words = 'It begins with data:image/png;base64,iVBORw0KGgo'
  const page = await openDraft(`<div>${words}</div><div><img src="${address}"></div>`)
  const isThere = `${TEXT}.querySelector('img')?.src === '${address}' && ${TEXT}.innerText.includes('${words}')`
  assert.ok(await page.evaluate(isThere))
  await page.evaluate(`document.querySelector('main iframe').contentWindow.focus()`)
  for (const key of ['Control+a', 'Control+x']) await page.press(key)
  // The cut must be through before the paste, or the old picture would pass for the pasted one.
  await page.until(`!${TEXT}.querySelector('img')`)
  await page.press('Control+v')
  await page.until(isThere)
})

test('what is moved within a mail keeps its pictures and backgrounds, also those that only its readers see', async () => {
  const addresses = ['table?a=1&b=2', 'cell', 'picture?a=1&b=2'].map(name => `https://shop.example/${name}`)
  // Escaped for the HTML of the draft. Reading the attributes gives the plain "&" again, so the
  // result is compared with `addresses`. One replacement is enough, as no address has more than
  // one "&".
  const [table, cell, picture] = addresses.map(address => address.replace('&', '&amp;'))
  const page = await openDraft(
    `<div>Hello</div><table background="${table}"><tbody><tr><td style="background: url(${cell})">Offer<img src="${picture}"></td></tr></tbody></table>`,
  )
  await page.evaluate(`document.querySelector('main iframe').contentWindow.focus()`)
  for (const key of ['Control+a', 'Control+x']) await page.press(key)
  await page.until(`!${TEXT}.innerText.includes('Offer')`)
  await page.press('Control+v')
  await page.until(`${TEXT}.innerText.includes('Offer')`)
  // The browser gives the background as url("…"): cutting 5 characters in front and 2 at the end
  // leaves the address.
  const looks = `[${TEXT}.querySelector('table').getAttribute('background'),
    ${TEXT}.querySelector('td').style.backgroundImage.slice(5, -2), ${TEXT}.querySelector('img')?.getAttribute('src')]`
  assert.deepEqual(await page.evaluate(looks), addresses)
})

test('text that is cut from the middle of one line into the next keeps the blanks at its ends', async () => {
  const page = await openDraft('<div>One two</div><div>three four</div><div>AB</div>')
  // The selection runs from behind "One" to before "four", so " two" and "three " are cut and
  // "Onefour" remains. The selector takes the innermost divs, as the draft wraps its lines in
  // another one.
  await page.evaluate(`{
    const frame = document.querySelector('main iframe').contentWindow
    frame.focus()
    const [first, second] = ${TEXT}.querySelectorAll('div:not(:has(div))')
    frame.getSelection().setBaseAndExtent(first.firstChild, 3, second.firstChild, 6)
  }`)
  await page.press('Control+x')
  await page.until(`${TEXT}.innerText.startsWith('Onefour')`)
  // Between A and B, where the blanks at both ends of the cut text become visible: "A two" and
  // "three B".
  await page.evaluate(`{
    const last = [...${TEXT}.querySelectorAll('div')].find(({ textContent }) => textContent === 'AB')
    document.querySelector('main iframe').contentWindow.getSelection().collapse(last.firstChild, 1)
  }`)
  await page.press('Control+v')
  await page.until(`${TEXT}.innerText.includes('three')`)
  assert.match(await page.evaluate(`${TEXT}.innerText`), /A two\n+three B/)
})

test('what is typed right behind an Escape in a menu above the text is written there', async () => {
  const page = await openDraft('<div>A</div>')
  await page.evaluate(`document.querySelector('main iframe').contentWindow.focus()`)
  for (const name of ['Emoji', 'Font', 'Font size']) {
    await page.click('button', name)
    // Escape has to reach the menu, so the focus must have moved there first.
    await page.until(`document.activeElement.closest('[popover]')`)
    await page.press('Escape')
    // Deliberately without a wait after Escape: the first letter must not get lost while the focus
    // returns.
    await page.type('b c')
  }
  // One "b c" for each of the three menus, directly behind one another. The pattern accepts a
  // no-break space as well.
  await page.until(`/(b\\sc){3}/.test(${TEXT}.innerText)`)
})

test('a draft of another program keeps a picture whose data fill several lines', async () => {
  const size = { width: 40, height: 30, channels: 3, background: 'teal' } as const
  const picture = await sharp({ create: size }).png().toBuffer()
  // A line break after every 76 characters, in the middle of the address.
  const lines = picture.toString('base64').replace(/.{76}/g, '$&\r\n')
  const page = await openDraft(`<div><img src="data:image/png;base64,${lines}"></div>`)
  // The width is known only once the picture is decoded, so this shows more than that the element
  // was kept.
  await page.until(`${TEXT}.querySelector('img')?.naturalWidth === 40`)
})

test('a long draft keeps its formatting although the process that cleans it dies each time', async () => {
  // The events already come every 10 ms when the draft starts to load, and do not stop, so a
  // repeated attempt meets them too.
  const page = await openDraft(`<div><b>Long</b></div>${'<div><i>Line</i></div>'.repeat(2_000)}`, {
    before: `setInterval(() => dispatchEvent(new Event('frame-ended')), 10)`,
  })
  // The bold word is in the first line and the italics in the 2,000 others: both ends of the text
  // have to keep their formatting.
  await page.until(`${TEXT}.querySelectorAll('i').length === 2_000 && ${TEXT}.querySelector('b')`)
})

test('a draft with much from a spreadsheet keeps the links below it', async () => {
  // Eight attributes each: 10,100 of these put 80,800 attributes in front of the link.
  const cell = '<br class="a" title="b" lang="en" dir="ltr" style="color: red" id="c" width="1" height="2">'
  const page = await openDraft(`${cell.repeat(10_100)}<div><a href="https://plans.example/">Plans</a></div>`)
  await page.until(`${TEXT}.querySelector('a')?.href === 'https://plans.example/'`)
})

test('words that are marked yellow are dark in the dark theme too, but not what has its own colors', async () => {
  const own = '<td style="background: #ed7d31; color: white">Sum</td><td style="background: navy">Net</td>'
  const page = await openDraft(
    `<div>Read <b style="background-color: yellow">this <i>first</i></b></div><table><tbody><tr>${own}</tr></tbody></table>`,
  )
  // Joins the texts of the highlighted ranges with commas. Spreading fails if no highlight of that
  // name is registered, so it has to exist in the light theme too, only empty.
  const darkened = `[...document.querySelector('main iframe').contentWindow.CSS.highlights.get('marked')].join()`
  assert.equal(await page.evaluate(darkened), '')
  await page.push('app-settings-updated', { theme: 'dark' })
  // One range across the nested italics. "Sum" and "Net" are missing from it, since their cells
  // bring their own backgrounds.
  await page.until(`${darkened} === 'this first'`)
  const sheet = `<tr>${'<td bgcolor="yellow">1</td>'.repeat(15)}</tr>`.repeat(200)
  await paste(page, { 'text/html': `<table>${sheet}</table>` })
  // The paste has 15 × 200 = 3,000 cells; the two of the draft lift the count above that.
  await page.until(`${TEXT}.querySelectorAll('td').length > 3_000`)
  // Splitting an empty string gives 1, hence the lower bound of more than 1. The upper bound keeps
  // the number of ranges well below the 3,000 yellow cells.
  const marks = await page.evaluate<number>(`${darkened}.split(',').length`)
  assert.ok(marks > 1 && marks < 1_000, `${marks} marked cells hold up each key`)
})

test('code from an editor can be read in a sentence, and does not hold what is written below it', async () => {
  const page = await openDraft('')
  // Imitates what a code editor copies: one block with colors and `white-space: pre`, and in it a
  // div with a colored span for each line.
  const code = (colors: string, ...lines: string[]) => ({
    'text/html': `<div style="${colors}; white-space: pre"><div>${lines
      .map(line => `<span style="color: #d4d4d4">${line}</span>`)
      .join('</div><div>')}</div></div>`,
  })
  const [dark, light] = [
    'color: #d4d4d4; background-color: #1e1e1e',
    'color: #3b3b3b; background-color: #fff',
  ]
  await page.evaluate(`document.querySelector('main iframe').contentWindow.focus()`)
  await paste(page, code(dark!, 'total'))
  await page.type(' is new:')
  // A single line joins the sentence without its colors or its block, and what is typed next
  // continues in the same div.
  assert.equal(await page.evaluate(`${TEXT}.firstElementChild.outerHTML`), '<div>total is new:</div>')
  for (const colors of [dark!, light!]) {
    await page.press('Enter')
    await paste(page, code(colors, 'let total', 'return total'))
    await page.type('Bye')
    // "Bye" has to be alone in the last element: were it still within the code, the lines above it
    // would be part of that text.
    await page.until(`${TEXT}.lastElementChild.innerText.trim() === 'Bye'`)
  }
  // Other colors are meant.
  await paste(page, {
    'text/html': '<p style="background-color: #ffff00">Not <span style="color: red">now</span></p>',
  })
  assert.equal(await page.evaluate(`${TEXT}.querySelector('[style*="red"]')?.textContent`), 'now')
  await paste(page, {
    'text/html': '<p style="background-color: #ed7d31"><span style="color: white">Sale</span></p>',
  })
  // The pattern wants a span without attributes around "Sale", so the white may not remain on it
  // as a style.
  assert.match(await page.evaluate(`${TEXT}.innerHTML`), /now<.*<span>Sale</)
})

test('a list that begins at "1." has no blank in its first point, and ends with a Backspace there; pasted lines stay in it', async () => {
  const page = await openDraft('')
  await page.evaluate(`document.querySelector('main iframe').contentWindow.focus()`)
  await page.press('Control+b')
  await page.type('Agenda')
  await page.press('Enter')
  await page.type('1.')
  await page.press('Space')
  await page.type('Roof')
  // The typed "1." and the blank became the list itself: the point holds "Roof" and nothing in
  // front of it.
  await page.until(`${TEXT}.querySelector('ol > li')?.textContent === 'Roof'`)
  await page.press('Home')
  await page.press('Backspace')
  await page.until(`${TEXT}.innerText.trim() === 'Agenda\\nRoof' && !${TEXT}.querySelector('ol')`)
  // What is typed replaces the whole text, so the bulleted list starts from an empty mail.
  await page.press('Control+a')
  await page.type('*')
  await page.press('Space')
  await paste(page, { 'text/plain': 'Oak\nAsh' })
  await page.press('Enter')
  await paste(page, { 'text/html': '<p>Elm</p><p>Fir</p>' })
  // One string for each list, so the comparison also shows that the pasted points did not open a
  // second list.
  const lists = `[...${TEXT}.querySelectorAll('ul')].map(({ children }) => [...children].map(point => point.innerText.trim()).join())`
  assert.deepEqual(await page.evaluate(lists), ['Oak,Ash,Elm,Fir'])
  await page.press('Control+Home')
  // Selects the first point, "Oak", which the two pasted lines replace: "Yew" takes its place and
  // "Box" follows as a new point.
  await page.press('Shift+End')
  await paste(page, { 'text/plain': 'Yew\nBox' })
  assert.deepEqual(await page.evaluate(lists), ['Yew,Box,Ash,Elm,Fir'])

  // In a table cell outside a list, the same kind of paste stays plain lines, and the empty one
  // between them is kept.
  const sheet = await openDraft('<table><tbody><tr><td>Trees:</td></tr></tbody></table>')
  await sheet.evaluate(`{
    const inside = document.querySelector('main iframe').contentWindow
    inside.focus()
    inside.getSelection().collapse(${TEXT}.querySelector('td'), 1)
  }`)
  await paste(sheet, { 'text/plain': 'Oak\n\nAsh' })
  assert.equal(await sheet.evaluate(`${TEXT}.querySelector('td').innerText.trim()`), 'Trees:Oak\n\nAsh')
})

test('the spelling is checked where the user writes, also at the end of a long text', async () => {
  const spelled = new Set<string>()
  const answers: Answers = {
    'spelling:misspelled': words => {
      for (const word of words) spelled.add(word)
      return []
    },
  }
  const page = await openDraft(`<div>Top</div>${'<div>one more line of words</div>'.repeat(1_200)}`, {
    answers,
  })
  // 1,200 occurrences split the text into 1,201 parts. Before all are there, Control+End would
  // lead to the end of an unfinished text.
  await page.until(`${TEXT}.innerText.split('one more line').length === 1_201`)
  await page.evaluate(`document.querySelector('main iframe').contentWindow.focus()`)
  await page.press('Control+End')
  await page.type(' Bottom')
  await eventually(() => spelled.has('Bottom'), 'the last word is checked')
})

test('answers within a quoted list or table leave its numbers and columns as they are', async () => {
  const list = '<ol><li>Stairs</li><li>Roof</li><li>Door</li></ol>'
  const table = '<table><tbody><tr><td>Floor</td><td>Oak</td><td>40</td></tr></tbody></table>'
  const page = await openDraft(
    `<div>Hello</div><div data-quote=""><blockquote>${list}${table}<p>Bye</p></blockquote></div>`,
  )
  const inside = `document.querySelector('main iframe').contentWindow`
  // The second value is the caret's offset: 6 in "Stairs" and 4 in "Roof" are the ends of the
  // words, 2 in "Door" and 1 in "Oak" lie within them.
  for (const [point, at] of [
    ['Stairs', 6],
    ['Roof', 4],
    ['Door', 2],
    ['Oak', 1],
    ['40', 2],
  ] as const) {
    await page.evaluate(`${inside}.focus()`)
    // Searched anew in each round, because the answer before has split the list or the table.
    await page.evaluate(`${inside}.getSelection().collapse(
      [...${TEXT}.querySelectorAll('li, td')].find(({ innerText }) => innerText.trim() === '${point}').firstChild, ${at})`)
    await page.press('Enter')
    await page.type('Yes')
  }
  const lists = `[...${TEXT}.querySelectorAll('ol')].map(({ start, innerText }) => start + ' ' + innerText.trim())`
  // Each part continues the count: the list behind "Stairs" starts at 2. "Door", split in the
  // middle, keeps its 3 on both halves. No "Yes" shows up here, so the answers stand outside the
  // lists.
  assert.deepEqual(await page.evaluate(lists), ['1 Stairs', '2 Roof', '3 Do', '3 or'])
  const rows = `[...${TEXT}.querySelectorAll('tr')].map(({ cells }) => [...cells].map(cell => cell.innerText).join())`
  // The rest of "Oak" moves to a new row behind an empty cell and so stays in the second column.
  // The caret at the end of "40" adds no further row.
  assert.deepEqual(await page.evaluate(rows), ['Floor,O', ',ak,40'])
})

test('a link leads where the user says, or is refused; it ends with the words that it was made of', async () => {
  const page = await openDraft('Plans')
  await page.evaluate(`document.querySelector('main iframe').contentWindow.focus()`)
  await page.press('Control+a')
  // An address that is pasted over selected words becomes their link and does not replace them.
  await paste(page, { 'text/plain': 'https://plans.example/' })
  await page.type('!')
  await page.until(`${TEXT}.innerHTML.includes('<a href="https://plans.example/">Plans</a>!')`)
  // An address without a scheme gets https. The one with a port is the tricky case, as a URL
  // parser takes "nas.example:" for the scheme. `null` stands for an address that is refused with
  // a message.
  for (const [entered, expected] of [
    ['ftp://nas.example/plans', 'ftp://nas.example/plans'],
    ['nas.example:8080/plans', 'https://nas.example:8080/plans'],
    ['smb://nas/plans', null],
    ['\\\\nas\\plans', null],
  ] as const) {
    await page.evaluate(`document.querySelector('main iframe').contentWindow.focus()`)
    for (const key of ['Control+a', 'Control+k']) await page.press(key)
    await page.fill('Link', entered)
    await page.press('Enter')
    if (expected) {
      await page.until(`${TEXT}.querySelector('a')?.href === '${expected}'`)
      await page.type('!')
    } else await page.until(`document.body.innerText.includes('That is not a web or email address.')`)
  }
  // One "!" from the paste above and one for each of the two accepted addresses; the refused ones
  // leave the words alone.
  assert.equal(await page.evaluate(`${TEXT}.innerText.trim()`), 'Plans!!!')
})

test('in an enlarged window there is room for the text, and a save that was asked for is told', async () => {
  const file = { filePath: '/home/test/plan.pdf', filename: 'plan.pdf', size: 1, ext: 'pdf' }
  const page = await openDraft('Hello', { answers: { 'choose-files': () => [file] } })
  await page.resize(720, 540)
  // At twice the size, the layout has 360 by 270 of its own pixels left, and the attached file
  // takes its share of them.
  await page.evaluate('document.documentElement.style.zoom = 2')
  await page.press('Control+Shift+a')
  await page.until(`document.querySelector('.attached-files')`)
  await page.evaluate(`${TEXT}.focus()`)
  await page.type('Words')
  // More than 100 pixels high, with at least the upper 50 inside the window: a frame that was
  // pushed below the edge would not do.
  await page.until(`(({ top, height }) => height > 100 && top >= 0 && top + 50 < innerHeight)(
    document.querySelector('main iframe').getBoundingClientRect())`)
  await page.until(`document.querySelector('header').scrollWidth <= document.body.offsetWidth`)
  await page.press('Control+s')
  await page.until(
    `[...document.querySelectorAll('[role=status]')].some(({ innerText }) => /^Draft/.test(innerText))`,
  )
})

test('a slash that belongs to the text inserts no snippet', async () => {
  const snippets = [
    new Snippet('Home address', 'Quay 4'),
    new Snippet('Thanks', 'Many thanks', 0, false, 't'),
  ]
  const page = await openDraft('', { answers: { 'list-snippets': () => snippets } })
  const isListed = `document.querySelector('#snippets')`
  await page.evaluate(`document.querySelector('main iframe').contentWindow.focus()`)
  // Each text opens the list; the key decides. Enter behind "/h" only breaks the line, since that
  // slash belongs to "km". "/ho" with Enter gives "Quay 4", "/t" with Tab gives "Many thanks", and
  // the bare slash waits for the Enter after the loop.
  for (const [typed, key] of [
    ['60 km /h', 'Enter'],
    ['/ho', 'Enter'],
    [' /t', 'Tab'],
    [' /', 'ArrowDown'],
  ] as const) {
    await page.type(typed)
    await page.until(isListed)
    await page.press(key)
  }
  await page.press('Enter')
  await page.until(`!${isListed}`)
  const written = await page.evaluate<string>(`${TEXT}.innerText`)
  // Line breaks and runs of blanks count as one blank, so the Enter behind "/h" appears as a space
  // here.
  assert.equal(written.trim().replace(/\s+/g, ' '), '60 km /h Quay 4 Many thanks Quay 4')
})

test('a smaller copy of a picture stays attached when the original is gone', async () => {
  const [filePath, small] = ['/media/stick/cat.jpg', '/tmp/small/cat_S.jpg']
  // `sourcePath` ties the copy to the picture that it was made from, while `filePath` is the small
  // file itself.
  const copy = {
    ...{ filePath: small, filename: 'cat_S.jpg', sourcePath: filePath },
    ...{ size: 10, ext: 'jpg' as const },
  }
  const page = await openDraft('Look', {
    answers: {
      'choose-files': () => [{ filePath, filename: 'cat.jpg', size: 100, ext: 'jpg' }],
      'resize-compose-images': ({ preset }) => (preset === 'small' ? [copy] : []),
    },
  })
  await page.press('Control+Shift+a')
  // The first round swaps the picture for its copy. The second gets an empty answer, as if nothing
  // could be made from the original any more, and must leave the copy in place.
  for (const size of ['Small', 'Medium']) {
    await page.click('button', 'Resize images')
    await page.click('menuitemradio', size)
    await page.sees('button', 'Remove cat_S.jpg')
  }
  await page.until(`document.body.innerText.includes('cat.jpg” could not be resized')`)
  // Asked again after the message: the check in the loop could have passed before the answer for
  // "Medium" was dealt with.
  assert.ok(await page.sees('button', 'Remove cat_S.jpg'))
})

test('a line that begins within a paragraph or a cell of a table is a line of its own at once', async () => {
  const page = await openDraft(
    '<div>One <b>line</b></div><table><tbody><tr><td>Cell</td></tr></tbody></table>',
  )
  const inside = `document.querySelector('main iframe').contentWindow`
  // In a paragraph the line is broken with Shift+Enter, in a cell with Enter alone.
  for (const [block, key, expected] of [
    ['div', 'Shift+Enter', 'One line\nNext'],
    ['td', 'Enter', 'Cell\nNext'],
  ] as const) {
    const element = `${TEXT}.querySelector('${block}')`
    await page.evaluate(`${inside}.focus()`)
    await page.evaluate(
      `${inside}.getSelection().selectAllChildren(${element}), ${inside}.getSelection().collapseToEnd()`,
    )
    await page.press(key)
    await page.type('Next')
    // Read without waiting, so the new line has to be there as soon as the word is typed.
    const written = await page.evaluate<string>(`${element}.innerText`)
    // Zero-width spaces, which an editor may use to hold the caret in an empty line, do not count
    // as text.
    assert.equal(written.replaceAll('\u200b', '').trim(), expected)
  }
})

test('what an input method writes stands in a line, goes with one undo, and is followed by the suggestions', async () => {
  const asked: string[] = []
  const page = await openDraft('', {
    answers: {
      'contacts:suggest-recipients': text => {
        asked.push(text)
        return []
      },
    },
  })
  await page.evaluate(`document.querySelector('main iframe').contentWindow.focus()`)
  // The arguments are the successive states of one composition, the last being the result. An
  // empty state in between must not cost the line its div.
  await page.compose('ㅇ', '', '안')
  await page.compose('か', 'かん', '漢')
  await page.compose('じ', '字')
  const html = () => page.evaluate<string>(`${TEXT}.innerHTML`)
  assert.equal(await html(), '<div>안漢字</div>')
  await page.press('Control+z')
  // One undo takes back the whole last composition, 字, without stopping at じ, and leaves those
  // before it.
  assert.equal(await html(), '<div>안漢</div>')
  await page.evaluate(`document.querySelector('[role=combobox]').focus()`)
  await page.compose('기', '김', '김ㅁ')
  // "김" is a state in the middle, not the result, so suggestions are asked for while the
  // composition is still going on.
  assert.ok(asked.includes('김'))
})

test('text from a word processor brings its pictures along', async () => {
  const pictures = await Promise.all(
    (['png', 'jpeg'] as const).map(async (type, at) => {
      // Widths of 30 and 31 make the two pictures differ, so that a mix-up of their order would
      // show.
      const size = { width: 30 + at, height: 20, channels: 3, background: 'teal' } as const
      return { type, bytes: await sharp({ create: size }).toFormat(type).toBuffer() }
    }),
  )
  // The hex digits are broken into lines and preceded by nested groups, one of them with the
  // digits "0f", which are not part of the picture. The group behind holds a metafile as a
  // substitute, which must not count as a third picture.
  const rtf = pictures.map(({ type, bytes }) => {
    const hex = bytes.toString('hex').replace(/.{64}/g, '$&\r\n')
    return `{\\*\\shppict{\\pict{\\*\\picprop\\shplid1}\\picw30\\pich20\\${type}blip\\bliptag-7{\\*\\blipuid 0f}${hex}}}{\\nonshppict{\\pict\\wmetafile8\\picw30 0100}}`
  })
  const page = await openDraft('')
  const start = performance.now()
  // 200,000 tags that begin and do not end: a search that starts over at each of them would take
  // far too long. The limit of 15 seconds is generous for slow machines.
  await paste(page, { 'text/plain': 'Hello', 'text/html': `<p>Hello</p>${'<img '.repeat(200_000)}` })
  await page.until(`${TEXT}.innerText.includes('Hello')`)
  assert.ok(performance.now() - start < 15_000, 'A copied page held the window')
  // The HTML only names files on a disk; the bytes are in the RTF. The first `img` gets the first
  // picture there, the second the next. The line break within the first tag must not hide its
  // `src`.
  await paste(page, {
    'text/plain': 'Plan',
    'text/rtf': `{\\rtf1 Plan ${rtf.join('\\par')}}`,
    'text/html':
      '<p>Plan<img width=30\n src="file:///C:/clip_image001.png"><img src="file:///C:/clip_image002.jpg"></p>',
  })
  await page.until(`${TEXT}.querySelectorAll('img').length === 2`)
  const shown = await page.evaluate(`[...${TEXT}.querySelectorAll('img')].map(({ src }) => src)`)
  // Compared to the last byte: the hex digits of the RTF have to come out as the same data in
  // base64, each with its own type.
  assert.deepEqual(
    shown,
    pictures.map(({ type, bytes }) => `data:image/${type};base64,${bytes.toString('base64')}`),
  )
})
