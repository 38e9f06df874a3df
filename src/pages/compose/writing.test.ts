/*
 * Drives the mail app's compose window from outside: the tests type, paste and click in it, then
 * judge the mail that the test SMTP server received or the draft that was kept. Strings given to
 * `evaluate`, `until` and `inMain` run inside a page, while the assertions run in Node. The tests
 * share one app with its account, drafts, snippets and send delay, and run in the order they stand
 * in. Some lean on what an earlier one left, such as a contact, a keyword or an empty drafts
 * folder, so moving or dropping one can break another.
 */
import assert from 'node:assert/strict'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, test } from 'node:test'
import type { AppWindow } from '#test/app.ts'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { composeWindowsOf } from '#test/composeWindows.ts'
import { eventually } from '#test/pages/hands.ts'
import { readWithPython } from '#test/sending.ts'
import { testMail } from '#test/syncedAccount.ts'

/**
 * Collects the path of whatever gets fetched from the local web server. It has to stay empty,
 * because the mail's markup must not load anything.
 */
const requests: string[] = []
/**
 * `push` returns the new length, so one expression both records the path and supplies a body for
 * the answer. Port 0 lets the system pick a free port, which `SPY` then reads back.
 */
const web = createServer((request, response) => response.end(String(requests.push(request.url!)))).listen(0)
const SPY = `http://127.0.0.1:${(web.address() as AddressInfo).port}`
const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='
/**
 * Carries two kinds of bait. The script and the `onerror` would set `hacked` on the window around
 * the iframe, and the image, style sheet, background and frame each ask for a path of their own,
 * so a failing check on `requests` tells which one got through.
 */
const HOSTILE = `<script>parent.hacked = 1</script><img src="${SPY}/img" onerror="parent.hacked = 1">
<link rel="stylesheet" href="${SPY}/css"><div style="background: url(${SPY}/back)">Hostile</div><iframe src="${SPY}/frame"></iframe>`

/**
 * The outer part holds the HTML with its three pictures, and beside them a text attachment. The
 * price gets its colour from a style sheet rather than an attribute, so a reply can show whether
 * that rule was carried over to the cell. The TIFF and the HEIC are referenced in the text like
 * the PNG, but a forward is expected to list them as attachments. Line ends become CRLF at the
 * end, as mail requires.
 */
const NEWSLETTER = `From: =?utf-8?q?J=C3=BCrgen?= <juergen@example.org>
To: ${ALICE}, Bea <bea@example.org>
Cc: carl@example.org
Subject: Stairs
Date: ${new Date().toUTCString()}
Message-ID: <stairs@example.org>
Content-Type: multipart/mixed; boundary=m

--m
Content-Type: multipart/related; boundary=r

--r
Content-Type: text/html; charset=utf-8

<style>td.price { color: rgb(200, 0, 0) }</style>
<table width="400"><tr><td width="300"><img src="cid:logo"></td><td class="price">912 mm</td></tr></table><img src="cid:screen"><img src="cid:photo">${HOSTILE}
--r
Content-Type: image/png
Content-ID: <logo>
Content-Transfer-Encoding: base64

${PIXEL}
--r
Content-Type: image/tiff; name="Screen.tiff"
Content-ID: <screen>
Content-Transfer-Encoding: base64

SUkqAA==
--r
Content-Type: image/heic; name="Photo.heic"
Content-ID: <photo>
Content-Transfer-Encoding: base64

AAAAGGZ0eXBoZWljAAAAAG1pZjFoZWljAAAAFGlzcGUAAAAAAAAAQAAAAEAAAAAA
--r--
--m
Content-Type: text/plain
Content-Disposition: attachment; filename*=utf-8''Ma%C3%9Fe.txt

912
--m--
`.replaceAll('\n', '\r\n')

/**
 * Awaited at the top level, so the app runs and the newsletter is on screen before the first test
 * starts.
 */
const world = await startAppWithMail({ mails: [NEWSLETTER] })
const { app, imap, smtp, shows, xdotool } = world
const { composeWindow, open, closed, setDelay } = composeWindowsOf(app)
// A web server that still listens would keep the test process alive, so it is closed along with
// the app.
after(() => Promise.all([world.close(), web.close()]))
await shows('Stairs')

/**
 * Source text, not an element: it is pasted into page expressions and looks the element up anew on
 * each use. The editor lives in an iframe with a window of its own, which is why the tests take
 * `DataTransfer` and the event classes from there.
 */
const TEXT = `document.querySelector('iframe').contentDocument.getElementById('text')`
/**
 * Asks the app for its window on each call, so it goes on working after a test has restarted the
 * app.
 */
const inMain = async <T>(expression: string) => (await app.window()).evaluate<T>(expression)

/**
 * Reads the first account's folder from the database, not from the screen. The folder's path is
 * lowered before comparing, so `role` must be in lower case: 'drafts' finds 'Drafts'. A role
 * without a folder makes the call reject.
 */
async function mailsIn(role: string): Promise<{ pid: number; subject: string }[]> {
  return inMain(`emailAPI.loadMailAccountsFromDB().then(async ([{ mailboxes }]) => {
    const folder = mailboxes.find(({ path }) => path.toLowerCase() === '${role}')
    return (await emailAPI.getMailsByMailboxIdPaged(folder.id)).map(({ pid, subject }) => ({ pid, subject }))
  })`)
}

/**
 * Counts the received mails before the click, so an arrival can be told from earlier ones, and
 * takes the last one once the window is gone. This holds as long as one mail is under way at a
 * time. `envelope` has the addresses the server was given, which can differ from the headers, as
 * with Bcc. `part` throws if the mail has no part of that type.
 */
async function send(window: AppWindow) {
  const before = smtp.received.length
  await window.click('button', 'Send')
  await eventually(() => smtp.received.length > before, 'the mail arrives')
  await closed()
  const { raw, to } = smtp.received.at(-1)!
  const mail = readWithPython(raw)
  // Each mail that goes through this helper must also parse without defects, so the tests that use
  // it check the MIME structure in passing.
  assert.deepEqual(mail.defects, [])
  return { ...mail, envelope: to, part: (type: string) => mail.parts.find(part => part.type === type)!.text }
}

// The setting outlasts a test. Whoever raises it leaves it raised, so later tests that need a mail
// to leave at once set it back to 0.
await setDelay(0)
/**
 * Read before any test delivers more mail, while the first entry is still the newsletter. Later
 * tests look their mails up by subject instead.
 */
const { pid: mailPid } = (await mailsIn('inbox'))[0]!

test('a reply to all keeps the layout of its quote, which runs and requests nothing', async () => {
  const window = await open({ type: 'replyall', mailPid })
  await window.type('Agreed')
  // Takes back 'Agreed', and the sent HTML is checked below for not containing that word, so an
  // undo that only looked right on screen would fail.
  await window.press('Control+z')
  await window.type('Thanks')
  // An event made by a script has no default action, so the text can only get in through the
  // editor's own paste handler. `JSON.stringify` turns the markup, with its quotes and line break,
  // into a valid literal, and the braces keep the constants out of the page's global scope.
  await window.evaluate(`{
    const { DataTransfer, ClipboardEvent } = document.querySelector('iframe').contentWindow
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', ${JSON.stringify(HOSTILE.replace('Hostile', 'Pasted'))})
    ${TEXT}.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }`)
  // Waiting for the saved draft sends the pasted markup through saving too, and makes sure there
  // is a draft whose removal the end of the test can check.
  await window.until(
    `${TEXT}.innerText.includes('Pasted') && document.body.innerText.includes('Draft saved')`,
  )
  assert.equal(await window.evaluate('window.hacked'), undefined)

  const { headers, parts, part } = await send(window)
  // The sender moves to To and the other recipients to Cc, while Alice's own address drops out.
  // The newsletter has no References, so the reply's consist of its Message-ID alone.
  assert.deepEqual(
    [headers.subject, headers.to, headers.cc, headers['in-reply-to'], headers.references],
    [
      'Re: Stairs',
      'Jürgen <juergen@example.org>',
      'Bea <bea@example.org>, carl@example.org',
      '<stairs@example.org>',
      '<stairs@example.org>',
    ],
  )
  assert.match(part('text/plain'), /^Thanks.*wrote:.*> .*912 mm/s)
  // The cell's colour came from the `<style>` block and must now be an attribute of the cell,
  // while the `width` attribute stays as it was.
  assert.match(
    part('text/html'),
    /<td width="300"><img src="cid:[^>]+><\/td><td class="price" style="color: rgb\(200, 0, 0\);">/,
  )
  assert.doesNotMatch(part('text/html'), /hacked|<iframe|<link|Agreed/)
  assert.ok(parts.some(({ type, cid }) => type === 'image/png' && cid))
  // Checked after opening, pasting, saving and sending, so a request at any of these steps would
  // show.
  assert.deepEqual(requests, [])
  // The draft goes away some time after the mail has arrived, hence the wait. Later tests expect
  // an empty drafts folder.
  await eventually(async () => (await mailsIn('drafts')).length === 0, 'the draft is deleted')
})

test('a line from right to left says so to the programs of its readers', async () => {
  const window = await open({
    type: 'mailto',
    to: ['bob@example.org'],
    cc: [],
    bcc: [],
    subject: 'Shalom',
    body: 'שלום!',
  })
  const { part } = await send(window)
  // With `dir="auto"` the reader's program takes the direction from the first strongly directed
  // letter of the line, here a Hebrew one.
  assert.match(part('text/html'), /<div dir="auto">שלום!<\/div>/)

  // A header can only carry ASCII here, so the Hebrew subject is sent as a base64 encoded word.
  // The body has one line in each direction, both ending in a comma, because a comma has no
  // direction of its own and shows which way its line runs.
  const head = [
    'From: noa@example.org',
    `Subject: Re: =?utf-8?b?${Buffer.from('שאלה').toString('base64')}?=`,
    'Message-ID: <hebrew@example.org>',
    'Content-Type: text/plain; charset=utf-8',
  ]
  await imap.deliver(ALICE, [...head, '', 'שלום אליס,', 'Alice,', ''].join('\r\n'))
  await shows('שאלה')
  const { pid } = (await mailsIn('inbox')).find(({ subject }) => subject === 'Re: שאלה')!
  const answer = await open({ type: 'reply', mailPid: pid })
  await answer.until(`${TEXT}.innerText.includes('שלום')`)
  // Where each line's comma stands: at the left of the Hebrew one, at the right of the other.
  const commas = await answer.evaluate<boolean[]>(`(quote => {
    const placeOf = (node, at) => {
      const range = new Range()
      range.setStart(node, at)
      range.setEnd(node, at + 1)
      return range.getBoundingClientRect().x
    }
    return [...quote.childNodes].filter(node => node.data?.trim()).map(node =>
      placeOf(node, node.data.indexOf(',')) < placeOf(node, node.data.search(/\\S/)))
  })(${TEXT}.querySelector('blockquote'))`)
  // The comma is compared with the first visible character of its own line. Hebrew begins at the
  // right, so its comma has the smaller x; 'Alice,' begins at the left, so its comma has the
  // larger one.
  assert.deepEqual(commas, [true, false])
  // The bar of the quote has to move to the right side. The subject field must run from right to
  // left although it begins with 'Re:', so going by the first letter of the whole value would give
  // the wrong direction.
  const sides = await answer.evaluate(
    `[getComputedStyle(${TEXT}.querySelector('blockquote')).borderRightWidth, getComputedStyle(document.querySelector('.subject')).direction]`,
  )
  assert.deepEqual(sides, ['2px', 'rtl'])
  await answer.close()
  await closed()
})

test('what somebody writes from an alias of the user is answered to that person, and a web form to whoever filled it in', async () => {
  const aliasId = await inMain<number>(`emailAPI.loadMailAccountsFromDB().then(async ([account]) =>
    (await aliasAPI.upsert({ mail_account_id: account.id, email_address: 'office@example.org' })).id)`)
  // The alias is an address of the user, so this mail could pass for one the user sent, whose
  // answer would go to Zoë. The answer has to go to the alias instead.
  const office = { From: 'Office <office@example.org>', To: `zoe@example.org, ${ALICE}` }
  // A web form sends in Alice's own name and puts the visitor in Reply-To, which must win over
  // both From and To.
  const form = { From: ALICE, To: 'zoe@example.org', 'Reply-To': 'customer@example.org' }
  for (const [subject, headers, expected] of [
    ['Offer', office, 'office@example.org'],
    ['Question', form, 'customer@example.org'],
  ] as const) {
    await imap.deliver(ALICE, testMail({ subject, headers }))
    await shows(subject)
    const { pid } = (await mailsIn('inbox')).find(mail => mail.subject === subject)!
    const answer = await send(await open({ type: 'reply', mailPid: pid }))
    // The envelope is compared as a whole, so an extra recipient such as Zoë would fail. The
    // answer leaves under Alice's main address even when the alias wrote the mail.
    assert.deepEqual([answer.headers.from, answer.envelope], [`Alice <${ALICE}>`, [expected]])
  }
  // The account is shared, so the alias must not remain as one of the user's addresses in later
  // tests.
  await inMain(`aliasAPI.remove(${aliasId})`)
})

test('an answer to a patch quotes it as it is', async () => {
  // Leading spaces, a tab, double and fourfold spaces: all of it whitespace that HTML collapses
  // unless the quote takes care to keep it.
  const patch = ['@@ -1,2 +1,2 @@', ' if (x)', '-\tgo  (1)', '+    go (2)']
  const head = ['From: noa@example.org', 'Subject: Patch', 'Message-ID: <patch@example.org>']
  await imap.deliver(ALICE, [...head, '', ...patch, ''].join('\r\n'))
  await shows('Patch')
  const { pid } = (await mailsIn('inbox')).find(({ subject }) => subject === 'Patch')!
  const window = await open({ type: 'reply', mailPid: pid })
  await window.until(`${TEXT}.innerText.includes(${JSON.stringify(patch.join('\n'))})`)
  const { part } = await send(window)
  const text = part('text/plain').replaceAll('\r', '')
  // Joining with a line break and '> ' expects the mark on each line with the rest untouched, so '
  // if (x)' has to arrive as '>  if (x)' with two spaces. The whole text is passed along as the
  // message on failure.
  assert.ok(text.includes(`> ${patch.join('\n> ')}`), text)
})

test('an answer within the quote leaves the rest of it quoted, and the keys of writing stay in the text', async () => {
  const window = await open({ type: 'reply', mailPid })
  // Puts the caret at offset 3 of '912 mm', right behind the number, so the Enter that follows has
  // to split the quote in the middle of a table cell.
  await window.evaluate(`document.querySelector('iframe').contentWindow.getSelection()
    .collapse(${TEXT}.querySelector('.price').firstChild, 3)`)
  // The list mixes words and keys: the three that match the pattern are typed, the others pressed.
  // Control+b switches bold on before 'No' and off after it.
  for (const key of ['Enter', 'Control+b', 'No', 'Control+b', 'Enter', 'it', 'Tab', 'fits'])
    await (/^(No|it|fits)$/.test(key) ? window.type(key) : window.press(key))
  const { part } = await send(window)
  // The quote must close behind 912 and open again before 'mm', with the answer in between and
  // outside of it. 'fits' stands in the same line as 'it', so the Tab stayed in the text instead
  // of moving the focus.
  assert.match(
    part('text/html'),
    /912<.*<\/blockquote><div><b>No<\/b><\/div><div>it.*fits.*<blockquote.* mm</s,
  )
  // The `m` flag lets `^` match at a line start and `s` lets the dots cross lines. The Tab comes
  // out as four spaces, and the answer carries no quote mark.
  assert.match(part('text/plain'), /^> .*912\s+No\s+it {4}fits\s+> .*mm/ms)
})

test('a forward carries the files, and a refused recipient is named', async () => {
  const window = await open({ type: 'forward', mailPid })
  // The attachments appear after the window does, so this wait makes sure they are there before
  // the mail is sent.
  await window.sees('button', 'Remove Maße.txt')
  await window.fill('To', 'nobody@example.org', 'combobox')
  // Refuses this one address and no other. With it as the only recipient nothing can be delivered,
  // so the window stays open and names it.
  smtp.refuse('recipient', 550, 'No such user', 'nobody@example.org')
  await window.click('button', 'Send')
  await window.until(`document.body.innerText.includes('refused all recipients: nobody@example.org')`)

  await window.click('button', 'Bcc')
  // The comma belongs to the name, so the entry must not be split into two recipients.
  await window.fill('Bcc', 'Doe, Zoë <zoe@example.org>', 'combobox')
  // The refused address still stands in To, but one recipient is now accepted, so the mail goes
  // out to that one and the main window reports the other. Bcc shows up in the envelope and must
  // be absent from the headers.
  const { headers, parts, envelope } = await send(window)
  assert.deepEqual([headers.subject, headers.bcc, envelope], ['Fwd: Stairs', undefined, ['zoe@example.org']])
  // The TIFF and the HEIC stood within the newsletter's text and are now expected as attachments,
  // while the PNG logo is not among them. The order counts too.
  assert.deepEqual(
    parts.filter(({ disposition }) => disposition === 'attachment').map(({ filename }) => filename),
    ['Maße.txt', 'Photo.heic', 'Screen.tiff'],
  )
  await shows('Refused: nobody@example.org')
  // The partly refused mail leaves an entry in the outbox. It is removed here because a later test
  // waits for the list of unsent mails to disappear.
  await inMain(`channelAPI.invoke('outbox:list').then(([{ id }]) => channelAPI.invoke('outbox:delete', id))`)
})

test('a forward that nobody touched leaves no draft', async () => {
  const window = await open({ type: 'forward', mailPid })
  // Closing only after the attachments are in shows that what the window fills in by itself does
  // not count as a change by the user.
  await window.sees('button', 'Remove Maße.txt')
  await window.close()
  await closed()
  assert.deepEqual(await mailsIn('drafts'), [])
})

test('the application menu undoes and redoes in the text and in a field', async () => {
  const window = await open({ type: 'new', to: ['zoe@example.org'] })
  // The recipient is given, so typing begins in the subject. The first round works there, and the
  // Tab at its end moves on to the text for the second.
  for (const shown of [`document.querySelector('.subject').value`, `${TEXT}.textContent`]) {
    await window.type('Again')
    // The comparison is exact: one undo must empty the field of the whole word, and one redo must
    // bring all of it back.
    for (const [command, text] of [
      ['Undo Ctrl+Z', ''],
      ['Redo Ctrl+Y', 'Again'],
    ]) {
      await window.press('F10')
      await window.click('menuitem', 'Edit')
      await window.click('menuitem', command!)
      await window.until(`${shown} === '${text}'`)
    }
    await window.press('Tab')
  }
  await send(window)
  await shows('Follow up')
})

test('signature, snippet, template and a corrected word go into a new mail', async () => {
  // These stay in the database after the test. The signature goes into later mails as the default,
  // and the settings test runs into the keyword 'ty' when it tries to use it again. In the
  // template, the first name comes from the recipient and the price is asked for.
  await inMain(`(async () => {
    const [{ id }] = await emailAPI.loadMailAccountsFromDB()
    await signatureAPI.setDefaultForMailAccount(id, (await signatureAPI.upsert({ name: 'Work', content_html: '<div>Alice, Quay 4</div>' })).id)
    await snippetAPI.upsert({ name: 'Thanks', trigger_keyword: 'ty', content_html: '<div>Many thanks.</div>' })
    await templateAPI.upsert({ name: 'Offer', content_html: '<div>Dear {{first_name}}, it costs {{price}}.</div>' })
  })()`)
  const window = await open({
    type: 'mailto',
    to: ['Zoë Doe <zoe@example.org>'],
    cc: [],
    bcc: [],
    subject: 'Grüße',
    body: '',
  })
  await window.type('recieve')
  // The marks are ranges in the CSS highlight registry, not elements in the text. `join` turns
  // each range into the words it covers, and the fallback covers the time before anything is
  // registered.
  const MARKED = `[...(document.querySelector('iframe').contentWindow.CSS.highlights.get('misspelled') ?? [])]`
  await window.until(`${MARKED}.join() === 'recieve'`)
  // Turns the word's place into screen coordinates for the real mouse. The height adds up the
  // window's position, the bars above its page, the iframe's offset and the word's own; the extra
  // 20 and 6 pixels aim inside the word rather than at its corner.
  const [x, y] = await window.evaluate<[number, number]>(`{
    const [word, frame] = [${MARKED}[0], document.querySelector('iframe')].map(one => one.getBoundingClientRect())
    ;[screenX + word.x + 20, screenY + outerHeight - innerHeight + frame.y + word.y + 6].map(Math.round)
  }`)
  // The real right button at the place of the word, since the context menu must know which word it
  // was opened on.
  xdotool('mousemove', String(x), String(y), 'click', '3')
  await window.click('menuitem', 'receive')
  await window.until(`${TEXT}.innerText.startsWith('receive')`)

  // What replaces a line after three clicks is one, and an undo takes back no more than that, or than what stands elsewhere.
  const chooseLine = async (words: string) => {
    // Uses the place measured for the first word, which works as long as that line stays where it
    // was.
    xdotool('mousemove', String(x), String(y), 'click', '--repeat', '3', '--delay', '20', '1')
    await window.until(`frames[0].getSelection().toString().trim() === '${words}'`)
  }
  await chooseLine('receive')
  xdotool('type', 'Hi')
  await window.until(`${TEXT}.firstElementChild.innerText.trim() === 'Hi'`)
  xdotool('key', 'ctrl+z')
  await window.until(`${TEXT}.innerText.startsWith('receive')`)
  // Two edits at different ends of the word with no pause between them. They must be undone one by
  // one: 'yreceivex' becomes 'receivex', then 'receive'.
  xdotool('key', 'End', 'x', 'Home', 'y')
  await window.until(`${TEXT}.innerText.startsWith('yreceivex')`)
  xdotool('key', 'ctrl+z')
  await window.until(`${TEXT}.innerText.startsWith('receivex')`)
  xdotool('key', 'ctrl+z')
  // The whitespace behind the word matters, because a plain `startsWith('receive')` would already
  // be true for 'receivex'.
  await window.until(`/^receive\\s/.test(${TEXT}.innerText)`)
  // Copies the word, pastes it behind itself and types z, giving 'receivereceivez'. The undo may
  // take back the z but not the paste before it.
  xdotool('key', 'Home', 'shift+End', 'ctrl+c', 'End', 'ctrl+v', 'z')
  await window.until(`${TEXT}.innerText.startsWith('receivereceivez')`)
  xdotool('key', 'ctrl+z')
  await window.until(`/^receivereceive\\s/.test(${TEXT}.innerText)`)
  // The clipboard still holds 'receive', so pasting over the chosen line leaves the word once. The
  // first undo restores the doubled line and the second takes back the earlier paste, which ends
  // where the sequence began.
  await chooseLine('receivereceive')
  xdotool('key', 'ctrl+v')
  await window.until(`${TEXT}.firstElementChild.innerText.trim() === 'receive'`)
  xdotool('key', 'ctrl+z')
  await window.until(`/^receivereceive\\s/.test(${TEXT}.innerText)`)
  xdotool('key', 'ctrl+z')
  await window.until(`/^receive\\s/.test(${TEXT}.innerText)`)

  // With everything selected, the click below has to drop the selection as well, or the next typed
  // words would replace the whole text.
  await window.press('Control+a')
  // Below the signature, with a hand that is not quite still.
  const hand = ['mousedown', '1', 'mousemove_relative', '1', '1', 'mouseup', '1']
  xdotool('mousemove', String(x), String(y + 150), ...hand)
  // A click in the empty space under the signature must put the caret into the first line, not
  // behind the signature.
  await window.until(`${TEXT}.firstElementChild.contains(frames[0].getSelection().focusNode)`)
  await window.type(' /ty')
  await window.sees('option', 'Thanks /ty')
  // The suggestion also has to reach a status region, which is how a screen reader learns of it.
  await window.until(
    `[...document.querySelectorAll('[role=status]')].some(one => one.innerText === 'Thanks')`,
  )
  // Tab takes the suggested snippet instead of moving the focus.
  await window.press('Tab')
  await window.press('Enter')
  await window.click('button', 'Templates and snippets')
  await window.click('menuitem', 'Offer')
  // The value holds a '<', so it has to go in as text. Read as markup, it would not come out as
  // '<5 €' in the plain part.
  await window.fill('price', '<5 €')
  await window.click('button', 'Insert')
  await window.until(`${TEXT}.innerText.includes('costs')`)
  const { headers, part } = await send(window)
  assert.equal(headers.subject, 'Grüße')
  assert.match(part('text/plain'), /^receive\sMany thanks\.\s+Dear Zoë, it costs <5 €\.\s+Alice, Quay 4/)
})

test('undo sends nothing and brings the mail back; closing keeps it as one draft', async () => {
  // Holds the mail back long enough for the Undo button to be used before it leaves.
  await setDelay(30)
  const sent = smtp.received.length
  const first = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Too soon' })
  await first.type('Second thoughts')
  await first.click('button', 'Send')
  await closed()
  await world.main.click('button', 'Undo')
  const again = await composeWindow()
  await again.until(`${TEXT}.innerText.startsWith('Second thoughts')`)
  // Typed without placing the caret, so the later match also shows that it came back at the end of
  // the text.
  await again.type('. Last words')
  await again.close()
  await closed()

  const drafts = await mailsIn('drafts')
  // Two windows have held this mail, yet there may be just one draft and no further delivery.
  assert.deepEqual([drafts.map(({ subject }) => subject), smtp.received.length], [['Too soon'], sent])
  const reopened = await open({ type: 'editdraft', mailPid: drafts[0]!.pid })
  assert.match(await reopened.evaluate(`${TEXT}.innerText`), /^Second thoughts\. Last words/)
  await reopened.click('button', 'Discard')
  await reopened.until(`document.querySelector('dialog[open]')`)
  // The window has a 'Discard' button of its own, so the one that confirms is looked up within the
  // dialog.
  await reopened.evaluate(
    `[...document.querySelectorAll('dialog button')].find(({ innerText }) => innerText === 'Discard').click()`,
  )
  await closed()
  assert.deepEqual(await mailsIn('drafts'), [])
})

test('an encrypted mail asks for the passphrase, and never goes out in plain unasked', async () => {
  // The undo test raised the delay, and this test reads the received mail as soon as the window
  // closes.
  await setDelay(0)
  // Only Alice gets a key. Zoë has none, which brings up the offer to send unencrypted further
  // down.
  await inMain(`emailAPI.loadMailAccountsFromDB().then(([{ id }]) =>
    pgpAPI.generateKey({ mail_account_id: id, name: 'Alice', email: '${ALICE}', passphrase: 'open sesame' }))`)
  const window = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Quiet' })
  await window.type('Between us')
  await window.click('button', 'Encrypt')
  await window.sees('button', 'Signed')
  // Typing goes to whatever has the focus, so this waits for the password field first. Otherwise
  // the passphrase could land in the mail.
  const unlock = async (passphrase: string) => {
    await window.until(`document.activeElement.type === 'password'`)
    await window.type(passphrase)
    await window.press('Enter')
  }
  const sent = smtp.received.length
  await window.click('button', 'Send')
  await unlock('wrong')
  await window.until(`document.body.innerText.includes('is wrong')`)
  await unlock('open sesame')
  // Having no key for a recipient leads to a question, not to a plain mail. Cancelling returns to
  // the window, where Zoë is swapped for Alice, who has a key.
  await window.sees('button', 'Send unencrypted')
  await window.click('button', 'Cancel')
  await window.click('option', 'zoe@example.org')
  await window.press('Delete')
  await window.type(ALICE)
  // A wrong passphrase, a right one and a cancelled question have passed by now, and none of them
  // may have let a mail out.
  assert.equal(smtp.received.length, sent)

  await window.press('Control+Enter')
  await unlock('open sesame')
  await closed()
  // The index is the count from before, so this is the first mail sent since. If there were none,
  // the string would be 'undefined' and the assertion below would fail.
  const raw = String(smtp.received[sent]?.raw)
  assert.ok(raw.includes('multipart/encrypted') && !raw.includes('Between us'))
})

test('a dropped file is attached, and a pasted picture stands in place of the selected text', async () => {
  const window = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Files' })
  await window.evaluate('frames[0].focus()')
  await window.type('Plan')
  await window.press('Control+a')
  // Both events come in one go, the drop directly after the paste. The picture must take the place
  // of the selected 'Plan' and go inline, while the dropped text file becomes an attachment.
  await window.evaluate(`{
    const { DataTransfer, File, DragEvent, ClipboardEvent } = frames[0]
    const holding = (...file) => {
      const transfer = new DataTransfer()
      transfer.items.add(new File(...file))
      return transfer
    }
    const picture = holding([Uint8Array.fromBase64('${PIXEL}')], 'dot.png', { type: 'image/png' })
    ${TEXT}.dispatchEvent(new ClipboardEvent('paste', { clipboardData: picture, bubbles: true, cancelable: true }))
    ${TEXT}.dispatchEvent(new DragEvent('drop', { dataTransfer: holding(['912'], 'План.txt'), bubbles: true, cancelable: true }))
  }`)
  await window.sees('button', 'Remove План.txt')
  await window.until(`${TEXT}.querySelector('img')`)
  const { parts, part } = await send(window)
  assert.match(part('text/html'), /<img [^>]*width="1"/)
  assert.doesNotMatch(part('text/html'), /Plan/)
  assert.equal(parts.find(({ filename }) => filename === 'План.txt')?.text, '912')
  assert.ok(parts.some(({ type, cid }) => type === 'image/png' && cid))
})

test('more photos than a mail can carry in its text are attached, where they can be made smaller', async () => {
  const window = await open({ type: 'new', subject: 'Photos' })
  // Three files of 9 MiB make 27 MiB, which base64 raises to 36. They hold nothing but zeros, so
  // only their type and size can matter.
  await window.evaluate(`{
    const { DataTransfer, File, ClipboardEvent } = frames[0]
    const clipboardData = new DataTransfer()
    for (const name of ['a.jpg', 'b.jpg', 'c.jpg'])
      clipboardData.items.add(new File([new Uint8Array(9 * 2 ** 20)], name, { type: 'image/jpeg' }))
    ${TEXT}.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }`)
  await window.sees('button', 'Remove c.jpg')
  await window.sees('button', 'Resize images')
  // Not just the surplus moves: none of the three may remain in the text.
  assert.equal(await window.evaluate(`${TEXT}.querySelectorAll('img').length`), 0)
  // Discarded rather than closed, because the quit test further down expects its own draft to be
  // the only one.
  await window.click('button', 'Discard')
  await window.until(`document.querySelector('dialog')?.innerText.includes('Discard')`)
  await window.evaluate(
    `[...document.querySelectorAll('dialog button')].find(({ innerText }) => innerText === 'Discard').click()`,
  )
  await closed()
})

test('what is pasted is what was seen, and can be written on: a picture, indented lines, a table, a list, light text, emojis, arrows', async () => {
  const window = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Pasted' })
  // Each row has the HTML, the plain text and a condition on the editor that tells when this paste
  // has arrived. A row with empty HTML offers plain text alone, and the row that begins with an
  // image also brings the picture as a file. The pastes follow one another in the same mail, so
  // the checks at the end look at them all together.
  for (const [html, text, shown] of [
    ['<img src="https://a.example/x.png">', 'https://a.example/x.png', `querySelector('[src^="data:"]')`],
    ['', 'if  \n\tthen', `innerText.includes('then')`],
    [
      '<span style="color: rgb(32, 33, 34); background-color: rgb(255, 255, 255)">White</span> <code style="color: rgb(240, 240, 240); background: rgba(99, 99, 99, 0.2)">code</code>',
      'White code',
      `innerText.includes('White code')`,
    ],
    [
      '<p>Chart<img src="https://a.example/x.png"><img src="file:///C:/x.png"><img src="https://a.example/y" alt="👍"> <span style="background: red url(https://a.example/z)">Red</span> line</p>',
      'Chart',
      `innerText.includes('Red line')`,
    ],
    [
      '<style>body { font-size: x-small }</style><table><colgroup width="85"></colgroup><tr><td><span style="font-family:Wingdings">à<br>ü</span></td></tr><tr style="display:none"><td>Margin</td></tr></table>',
      'à\nü',
      `querySelector('[style*="x-small"]:has(colgroup:empty) + div')`,
    ],
    [
      `<p>Trees</p><p style="mso-list:l0 level1 lfo1"><span style="font-family:Symbol"><span style="mso-list:Ignore">·<span>&nbsp; </span></span></span>Oak</p>
       <p style="mso-list:l0 level2 lfo1"><span style="mso-list:Ignore">a)<span>&nbsp; </span></span>Ash</p>`,
      'Trees',
      `querySelector('li + ol[type="a"]')`,
    ],
  ]) {
    // The test on '<img' runs in Node while the string is built, so the page just sees `true` or
    // `false` there.
    await window.evaluate(`{
      const { DataTransfer, File, ClipboardEvent } = frames[0]
      const clipboardData = new DataTransfer()
      if (${JSON.stringify(html)}) clipboardData.setData('text/html', ${JSON.stringify(html)})
      clipboardData.setData('text/plain', ${JSON.stringify(text)})
      if (${html!.startsWith('<img')}) clipboardData.items.add(new File([Uint8Array.fromBase64('${PIXEL}')], 'x.png', { type: 'image/png' }))
      ${TEXT}.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    }`)
    await window.until(`${TEXT}.${shown}`)
  }
  await window.until(`document.body.innerText.includes('Copy each of them by itself')`)
  // The caret is still in the last pasted list item, so Enter has to open a further item of the
  // same nested list.
  await window.press('Enter')
  await window.type('Below')
  const { part } = await send(window)
  // Ash is lettered in the editor but numbered in the plain text, and 'Below' follows it as item
  // 2, which shows that the pasted paragraphs have become a real list.
  assert.match(part('text/plain'), /- Oak\r\n {2}1\. Ash\r\n {2}2\. Below/)
  assert.match(part('text/plain'), /if {2}\r\n\tthen/)
  const html = part('text/html')
  // One pattern for the order of all pastes. The two Wingdings letters must have become the arrow
  // and the tick they looked like, the picture without a usable source leaves its 👍, and the red
  // background survives without its address.
  assert.match(
    html,
    /<img src="cid:.*\tthen.*White.*Chart👍.*red.*Red.*line.*→<br>✓.*<\/table>.*<li>Oak<ol.*Below/s,
  )
  // Four image tags were pasted and one is left: the one whose picture came along as a file.
  assert.equal(html.match(/<img/g)?.length, 1)
  // No outside address may remain, nor the near-white, white and dark colours that only suited the
  // page they came from, nor the table row that was hidden there.
  assert.doesNotMatch(html, /a\.example|rgb\((?:240|255|32)|Margin|Wingdings/)
})

test('a pasted table keeps its look and its cells, but not the styles that say nothing; the next word does not replace a new link', async () => {
  const window = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Prices' })
  const table = `<style>td { font-size: 11pt; font-weight: 400; border: none; white-space: nowrap; text-transform: none }
    .sum { border: 1px solid red }</style><table><tr><td>Oak</td><td class="sum"><b>912</b></td></tr></table>`
  await window.evaluate(`{
    const { DataTransfer, ClipboardEvent } = frames[0]
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/html', ${JSON.stringify(table)})
    ${TEXT}.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }`)
  await window.until(`${TEXT}.querySelector('table')`)
  // What both cells share, size and wrapping, moves up to the table and is written once. Weight
  // 400, no border and no transform are the defaults and vanish, while the one real border stays
  // on its cell.
  assert.equal(
    await window.evaluate(`${TEXT}.querySelector('table').outerHTML`),
    '<table style="font-size: 11pt; white-space: nowrap;"><tbody><tr><td>Oak</td><td style="border: 1px solid red;"><b>912</b></td></tr></tbody></table>',
  )
  await window.press('Control+a')
  await window.click('button', 'Font')
  // Clearing must take the bold but leave the cells. Before it the number stood in a `<b>`, and
  // the match at the end wants 912 directly inside its `<td>`.
  await window.click('menuitem', 'Clear formatting')
  await window.press('Control+End')
  await window.press('Control+k')
  await window.until(`document.activeElement.matches('dialog input')`)
  await window.type('example.org')
  await window.press('Enter')
  // While the caret is in the editor, the outer page reports the iframe as its active element.
  // Typing before that would still go to the dialog.
  await window.until(`document.activeElement.matches('iframe') && ${TEXT}.querySelector('a')`)
  // If the new link were left selected, these words would replace it.
  await window.type(' has it')
  assert.match(
    (await send(window)).part('text/html'),
    /<td>Oak<.*<td[^>]*>912<.*example.org\/<\/a>(?: |&nbsp;)has it/,
  )
})

test('a mail is reacted to and redirected from the main window', async () => {
  const { main } = world
  const sent = smtp.received.length
  await main.evaluate(`document.querySelector('.mail-list').focus()`)
  await main.press('ArrowDown')
  await main.click('button', 'React with an emoji')
  await main.click('button', '🎉')
  await eventually(() => smtp.received.length === sent + 1, 'the reaction arrives')
  // A reaction is told from an ordinary reply by the disposition of one of its parts.
  assert.ok(
    readWithPython(smtp.received.at(-1)!.raw).parts.some(({ disposition }) => disposition === 'reaction'),
  )

  await main.click('button', 'More')
  await main.click('menuitem', 'Redirect…')
  await main.fill('To', 'zoe@example.org', 'combobox')
  await main.click('button', 'Redirect')
  await shows('The email was redirected')
  // A redirect names the new recipient in Resent-To. The notice awaited above makes sure the last
  // received mail is this one and not the reaction.
  assert.equal(readWithPython(smtp.received.at(-1)!.raw).headers['resent-to'], 'zoe@example.org')
})

test('a mail that the server puts off waits in the outbox, and leaves on a retry', async () => {
  const { main } = world
  const sent = smtp.received.length
  await setDelay(1)
  // A 4xx code means a failure that may pass, so the mail has to stay in the outbox for another
  // attempt.
  smtp.refuse('data', 451, 'Try later')
  const window = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Put off' })
  await window.click('button', 'Send')
  await closed()
  await main.evaluate(`document.querySelector('[title^=Outbox]').click()`)
  await shows('Try later')
  // Has to come before the retry, which would otherwise be put off again.
  smtp.accept()
  await main.click('button', 'Try again')
  await shows('Unsent emails', false)
  await eventually(() => smtp.received.length === sent + 1, 'it is sent')
})

test('a snippet and an alias are made in the settings, and leaving asks for what is not saved', async () => {
  await inMain(`windowAPI.openSettingsWindow('snippets')`)
  const settings = await app.window('#/settings')
  await settings.click('button', 'New snippet')
  await settings.fill('Name', 'Bye')
  // 'ty' already belongs to the snippet made in an earlier test, so the first attempt to save must
  // be turned down.
  await settings.fill('Keyword', 'ty')
  // The editor's frame fills in after the page, so the element may be absent at first; `?.` keeps
  // the wait going instead of throwing.
  await settings.until(`${TEXT}?.isContentEditable`)
  await settings.evaluate(`${TEXT}.focus()`)
  await settings.type('See you')
  await settings.click('button', 'Save')
  await settings.until(`document.body.innerText.includes('Another snippet has this keyword')`)
  await settings.fill('Keyword', 'bye')
  // Also waits for the dialog to go, so that the next call cannot hit the one just answered.
  const answer = async (label: string) => {
    await settings.until(`document.querySelector('dialog[open]')`)
    await settings.evaluate(
      `[...document.querySelectorAll('dialog button')].find(({ innerText }) => innerText === '${label}').click()`,
    )
    await settings.until(`!document.querySelector('dialog[open]')`)
  }
  // Both ways out have to ask: closing the window, where Cancel keeps it open with its contents,
  // and switching to another section, where Save stores the snippet and then moves on.
  await settings.close()
  await answer('Cancel')
  await settings.click('button', 'Templates')
  await answer('Save')
  await settings.until(`document.body.innerText.includes('New template')`)
  await settings.click('button', 'Snippets')
  await settings.until(`document.body.innerText.includes('/bye')`)
  await settings.click('button', 'Edit')
  await settings.click('button', 'Save')
  // After saving, the focus must return to the button that opened the editor, so that keyboard
  // users keep their place.
  await settings.until(`document.activeElement.innerText === 'Edit'`)
  assert.match(
    await inMain(`snippetAPI.findByTrigger('bye').then(({ content_html }) => content_html)`),
    /See.you/,
  )

  await settings.click('button', 'Email accounts')
  await settings.click('button', `Alice ${ALICE}`)
  await settings.click('button', 'Add alias')
  await settings.fill('Email address', 'sales@example.test')
  await settings.press('Enter')
  await settings.until(`document.body.innerText.includes('sales@example.test')`)
  await settings.close()

  // The outbox test left the delay at 1.
  await setDelay(0)
  const window = await open({ type: 'forward', mailPid })
  // A forward has no recipient yet, so typing without a click goes into the To field.
  await window.type('zoe@example.org')
  await window.click('button', `From Alice ${ALICE}`)
  await window.click('menuitemradio', 'Alice <sales@example.test>')
  // Checked with the alias chosen and the window filled in, before sending closes it.
  assert.deepEqual(await window.accessibilityFaults(), [])
  assert.equal((await send(window)).headers.from, 'Alice <sales@example.test>')
})

test('somebody who wrote a moment ago is suggested, and a Tab leaves a field with nothing but a space', async () => {
  // Makes Nina known to the app. The test after this one builds on her being a contact.
  await world.imap.deliver(ALICE, 'From: Nina Berg <nina@example.org>\r\nSubject: Cinema\r\n\r\nTonight?')
  const hasCome = async () => (await mailsIn('inbox')).some(({ subject }) => subject === 'Cinema')
  await eventually(hasCome, 'the mail is here')
  const window = await open({ type: 'new' })
  await window.type('nina')
  await window.until(`document.querySelector('[role=option]')?.innerText.includes('nina@example.org')`)
  // Replaces the typed name with a single space, which is no address and must not hold the focus
  // in the field.
  await window.fill('To', ' ', 'combobox')
  await window.press('Tab')
  await window.until(`document.activeElement.role !== 'combobox'`)
  await window.close()
  await closed()
})

test('an Enter before anything is suggested makes a name its person, and leaves a whole address as it is; a group brings its people', async () => {
  // Nina exists already and is only put into the group, while Ole is created in it.
  await world.main.evaluate(`contactAPI.createContactGroup({ name: 'Choir' }).then(({ id }) => Promise.all([
    contactAPI.update({ email: 'nina@example.org', contact_group_id: id }),
    contactAPI.create({ email: 'ole@example.org', contact_group_id: id })]))`)
  const window = await open({ type: 'new', subject: 'Tickets' })
  // The first entry is a whole address that happens to be the beginning of Nina's, and must not be
  // completed to hers. The second is a name with the surname first, and must become her address.
  for (const typed of ['nina@example.or', 'Berg, Nina']) {
    // Value and Enter come within one evaluation, with only a microtask between them for the page
    // to take in the input, so the Enter beats the list of suggestions.
    await window.evaluate(`(async input => {
      input.value = '${typed}'
      input.dispatchEvent(new Event('input'))
      await Promise.resolve()
      input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
    })(document.activeElement)`)
  }
  await window.until(`document.querySelectorAll('.chip')[1]?.title.includes('nina@example.org')`)
  await window.fill('To', 'choir', 'combobox')
  await window.until(`document.querySelector('.below [role=option]')?.innerText.startsWith('Choir')`)
  await window.press('Tab')
  await send(window)
  // Nina is there twice, by name and through the group, yet gets the mail once. That leaves three
  // addresses out of four.
  assert.deepEqual(smtp.received.at(-1)!.to, ['nina@example.or', 'nina@example.org', 'ole@example.org'])
})

test('a quit saves the last words', async () => {
  const window = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Leaving' })
  await window.type('Good night')
  // Asks for an orderly quit right after typing, without waiting for a save. The exit code 0 shows
  // that the app ended by itself.
  assert.equal(await app.kill('SIGTERM'), 0)
  app.start()
  await shows('Inbox')
  // Compares the whole folder, so a draft left behind by any earlier test would fail here.
  assert.deepEqual(
    (await mailsIn('drafts')).map(({ subject }) => subject),
    ['Leaving'],
  )
})

/** Runs `next` in the page before it has read them. */
const pastePhotos = (window: AppWindow, names: string[], next = '') =>
  window.evaluate(`{
    const { DataTransfer, File, ClipboardEvent } = frames[0]
    const clipboardData = new DataTransfer()
    for (const name of ${JSON.stringify(names)})
      clipboardData.items.add(new File([Uint8Array.fromBase64('${PIXEL}'), name, new Uint8Array(4e6)], name, { type: 'image/png' }))
    ${TEXT}.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    ${next}
  }`)
/**
 * Counts the part headers in the raw mail. With no match the result is undefined rather than 0.
 */
const photosIn = ({ raw }: { raw: Buffer }) => raw.toString().match(/^Content-Type: image\/png/gm)?.length

test('words beside photos of 8 MB are saved as soon as any others, with photos that were undone and came back', async () => {
  const window = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Photos' })
  await pastePhotos(window, ['one.png', 'two.png'])
  // A fingerprint for each picture. 22 is the length of 'data:image/png;base64,', and the next 120
  // characters decode to 90 bytes: the PNG takes up the first 70 and the seven letters of the name
  // follow, so the slice from 70 to 77 gives 'one.png'. The length of the whole source is added to
  // notice a cut one.
  const photos = `[...${TEXT}.querySelectorAll('img')].map(({ src }) => atob(src.slice(22, 142)).slice(70, 77) + src.length)`
  await window.until(`${photos}.length === 2`)
  const pasted = await window.evaluate<string[]>(photos)
  await window.press('Control+z')
  await window.until(`${photos}.length < 2`)
  await window.press('Control+Shift+z')
  await window.until(`${photos}.length === 2`)

  await window.type('Both of us')
  const typed = performance.now()
  const preview = `emailAPI.loadMailAccountsFromDB().then(async ([{ mailboxes }]) =>
    (await emailAPI.getMailsByMailboxIdPaged(mailboxes.find(({ path }) => path === 'Drafts').id))
      .find(({ subject }) => subject === 'Photos'))`
  await eventually(async () => {
    const draft = await inMain<{ mail_preview: string } | undefined>(preview)
    return draft?.mail_preview.includes('Both of us')
  }, 'the words are saved')
  // The wait itself may be more patient than this, so the limit is checked separately, counted
  // from the end of the typing.
  assert.ok(performance.now() - typed < 10_000)
  await window.close()
  await closed()
  const { pid } = (await mailsIn('drafts')).find(({ subject }) => subject === 'Photos')!
  const reopened = await open({ type: 'editdraft', mailPid: pid })
  // Compares with the fingerprints from before the undo, so both photos must come back complete
  // and in the same order.
  await reopened.until(`${photos}.join() === ${JSON.stringify(pasted.join())}`)
  const sent = smtp.received.length
  await reopened.click('button', 'Send')
  await eventually(() => smtp.received.length > sent, 'the mail arrives')
  assert.equal(photosIn(smtp.received.at(-1)!), 2)
  await closed()
})

test('a photo pasted in the last moment is in the draft and in the mail, also beside words like its name', async () => {
  // The words look like the source of a picture, so whatever swaps pictures while saving or
  // sending must leave them alone. The random id keeps them unlike anything else in the mail.
  const words = `data:image/png;base64,@named-${crypto.randomUUID()}`
  const window = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Hasty' })
  await window.type(words)
  // `close()` runs in the same evaluation as the paste, while the file is still unread, so closing
  // has to wait for the photo.
  await pastePhotos(window, ['one.png'], 'close()')
  await closed()
  const { pid } = (await mailsIn('drafts')).find(({ subject }) => subject === 'Hasty')!
  const reopened = await open({ type: 'editdraft', mailPid: pid })
  await reopened.until(`${TEXT}.querySelector('img') && ${TEXT}.innerText.includes('${words}')`)
  const sent = smtp.received.length
  // An expression for the page, which hides the helper of the same name within this test. It has
  // to click in the same evaluation as the paste, before the second photo is read.
  const send = `Array.from(document.querySelectorAll('button')).find(({ innerText }) => innerText.trim() === 'Send').click()`
  await pastePhotos(reopened, ['two.png'], send)
  await eventually(() => smtp.received.length > sent, 'the mail arrives')
  // One photo came back with the draft and the other was pasted just before the click.
  assert.equal(photosIn(smtp.received.at(-1)!), 2)
  await closed()
})

test('a draft comes back when the app is killed while the user types', async () => {
  const window = await open({ type: 'new', to: ['zoe@example.org'], subject: 'Interrupted' })
  // Types a further word on each attempt, so a save that waits for the typing to stop would not
  // come.
  await eventually(async () => {
    await window.type('word ')
    return (await window.text()).includes('Draft saved')
  }, 'it saves without a pause in the typing')
  // Unlike SIGTERM, this signal gives the app no chance to save on its way out, so only what was
  // already stored can come back.
  await app.kill('SIGKILL')
  app.start()
  await shows('Inbox')
  const draft = (await mailsIn('drafts')).find(({ subject }) => subject === 'Interrupted')
  const reopened = await open({ type: 'editdraft', mailPid: draft!.pid })
  assert.match(await reopened.evaluate(`${TEXT}.innerText`), /^word\sword/)
})
