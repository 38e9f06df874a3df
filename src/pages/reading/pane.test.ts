import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import QRCode from 'qrcode'
import sharp from 'sharp'
import { bodyRequests } from '#main/bodies/fetch/bodyRequests.ts'
import type { ComposePayload } from '#main/compose/channels.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import type { FinishedMove, MailTextClick } from '#main/desktop/channels.ts'
import { presentPidOf } from '#main/desktop/presentPid.ts'
import {
  bodyStateOf,
  METADATA_BODY_PLACEHOLDER,
  UNAVAILABLE_MAIL_BODY,
} from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { Contact } from '#main/foundation/records/Contact.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { getMailsForPidsFull } from '#main/localCopy/mails/mailsByPid.ts'
import { plainTextToHtml } from '#main/mime/shared/PlainTextToHtml.ts'
import { PART_MARK } from '#main/mime/shared/partMark.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'
import { findByMailboxPaged } from '#main/search/lists/listPages.ts'
import { readConversation, readOpenMails } from '#main/threads/conversationMails.ts'
import { readEarlierTexts } from '#main/threads/earlierTexts.ts'
import { listOpenFollowUps, scheduleFollowUp } from '#main/triage/followUps/FollowUpDAO.ts'
import { openTestDatabase } from '#test/database.ts'
import { invitationText } from '#test/invitations.ts'
import { NOBODY } from '#test/mail/cryptoMail.ts'
import { storeMail } from '#test/mail/storedMails.ts'
import { eventually } from '#test/pages/hands.ts'
import { type Answers, openPages, type TestPage } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

type ReadQrCode = (
  pixels: Uint8ClampedArray,
  width: number,
  height: number,
  options: object,
) => { data: string } | null
// Its types describe a module that it is not.
const readQrCode: ReadQrCode = createRequire(import.meta.url)('jsqr')

const folder = mkdtempSync(join(tmpdir(), 'pane-'))
const database = openTestDatabase()
const pages = await openPages()
after(() => Promise.all([pages.close(), database.close()]))
after(() => rmSync(folder, { recursive: true }))

db.exec(`INSERT INTO mailboxes (id, path, name, mail_account_id) VALUES ('1-Work', 'Work', 'Work', 1)`)

const never = () => new Promise<never>(() => {})
const readMail = async (pid: number) => (await getMailsForPidsFull([pid]))[0]!

const FROM_DATABASE: Answers = {
  ...calmAnswers([accountRecord(1, 'Studio', { Work: 0 })]),
  'get-mails-for-mailboxid-paged': findByMailboxPaged,
  'get-mail-for-mailpid': readMail,
  'get-mail-text': (...args) => bodyRequests['get-mail-text'](NOBODY, ...args),
  'get-mails-for-mailpids': getMailsForPidsFull,
  'get-conversation': readConversation,
  'get-open-mails': readOpenMails,
  'get-earlier-texts': readEarlierTexts,
  'get-attachments-for-mailpid': () => [],
  'phishing:analyze': never,
  'dkim:verify': never,
  'pgp:get-public-keys': () => [],
  'snooze:list': () => [],
  'set-mails-as-seen-or-unseen': () => true,
}

let shownBefore: TestPage | undefined

/** Opens the main window on a folder that holds one conversation of these bodies, oldest first, in place of the last. */
async function openFolder(bodies: string[], answers: Answers = {}, flags = '["seen"]'): Promise<TestPage> {
  await shownBefore?.close()
  db.exec('DELETE FROM mails; DELETE FROM threads; DELETE FROM follow_up_reminders')
  db.prepare(`
    INSERT INTO mails (pid, uid, message_id, thread_id, mailbox_id, mail_account_id, subject, date, mail_from, flags, mail_body)
    SELECT key + 1, key + 1, key || '@example.org', '1:plan', '1-Work', 1, 'Plan', 1700000000000 + key * 60000,
      '[{"address":"bob@example.org"}]', ?, value FROM json_each(?)`).run(flags, JSON.stringify(bodies))
  db.prepare(
    `INSERT OR REPLACE INTO threads (thread_id, mail_account_id, number_of_mails, created_at) VALUES ('1:plan', 1, ?, 0)`,
  ).run(bodies.length)
  const page = await pages.open({ width: 1500, answers: { ...FROM_DATABASE, ...answers } })
  shownBefore = page
  await page.until(`document.querySelector('[title=Work]')`)
  await page.evaluate(`document.querySelector('[title=Work]').click()`)
  await page.until(`document.querySelector('.mail-list [role=option]')`)
  return page
}

const openRow = (page: TestPage) =>
  page.evaluate(`document.querySelector('.mail-list [role=option]').click()`)
const FRAMES = `[...document.querySelectorAll('.mail-frame iframe')]`

/** What an expression comes to in the document of each open mail, whatever process that lives in. */
async function inMails<T>(page: TestPage, expression: string): Promise<T[]> {
  const here = `${FRAMES}.flatMap(({ contentDocument: document }) => (document?.body ? [${expression}] : []))`
  const away = `document.querySelector('style') ? [${expression}] : []`
  return [...(await page.evaluate<T[]>(here)), ...(await page.inFrames<T[]>(away)).flat()]
}

const inMail = async <T>(page: TestPage, expression: string) => (await inMails<T>(page, expression))[0]!
const untilInMail = (page: TestPage, expression: string) =>
  eventually(async () => (await inMails(page, expression)).some(Boolean), expression)
const frameShows = (page: TestPage, text: string) =>
  untilInMail(page, `document.body.innerText.includes('${text}')`)

/** What an expression comes to in each mail. A window draws only a few at once. */
async function inAllMails<T>(bodies: readonly string[], expression: string): Promise<T[]> {
  const values: T[] = []
  for (let start = 0; start < bodies.length; start += 4) {
    const some = bodies.slice(start, start + 4)
    const page = await openFolder(some, {}, '[]')
    db.exec(`UPDATE mails SET in_reply_to = '<question@example.org>'`)
    await openRow(page)
    await page.until(`${FRAMES}.filter(frame => frame.style.height !== '0px').length === ${some.length}`)
    values.push(...(await inMails<T>(page, expression)))
  }
  return values
}

const arrive = (text: string) =>
  db.prepare('UPDATE mails SET mail_body = @text, mail_preview = @text').run({ text })

const ARTICLES = `[...document.querySelectorAll('article')]`

test('of a long conversation the messages in sight are drawn, and the open ones, wherever the user scrolls', async () => {
  const page = await openFolder(Array.from({ length: 1500 }, (_, n) => `Message ${n + 1}.`))
  db.exec(`UPDATE mails SET flags = '[]' WHERE pid = 20`)
  await openRow(page)
  await frameShows(page, 'Message 1500.')
  await frameShows(page, 'Message 20.')
  await page.evaluate(`document.querySelector('.earlier').click()`)
  const shows = (pid: number) =>
    page.until(`(article => {
      const { top, bottom } = article?.getBoundingClientRect() ?? {}
      return top < innerHeight && bottom > 0
    })(${ARTICLES}.find(article => article.dataset.pid === '${pid}'))`)
  const SCROLLER = `document.querySelector('.scroller')`
  for (const [place, pid] of [
    [0, 1],
    [1, 1500],
    [0.5, 750],
  ] as const) {
    await page.evaluate(`${SCROLLER}.scrollTop = ${SCROLLER}.scrollHeight * ${place}`)
    if (place !== 0.5) await shows(pid)
    await page.until(`${ARTICLES}.filter(article => article.getBoundingClientRect().bottom > 0).length > 5`)
    assert.ok((await page.evaluate<number>(`${ARTICLES}.length`)) < 100)
  }
  assert.equal(await page.evaluate(`${FRAMES}.length`), 2)
  assert.deepEqual(page.errors, [])
})

test('of a long conversation only open messages that were in sight count as read', async () => {
  const texts = Array.from({ length: 14 }, (_, n) => `Message ${n + 1}.`)
  const page = await openFolder(texts, {}, '[]')
  // A thumb is shown at its message alone, and one copy of a message stands for all.
  db.exec(`
    UPDATE mails SET is_reaction = 1, reaction_emoji = '👍', reaction_parent_message_id = '0@example.org' WHERE pid = 12;
    UPDATE mails SET message_id = '0@example.org__dup_uid13' WHERE pid = 13`)
  const marked = () =>
    page.calls.flatMap(([channel, ...args]) =>
      channel === 'set-mails-as-seen-or-unseen' ? (args[4] as number[]) : [],
    )
  await openRow(page)
  await page.until(`${ARTICLES}.length === 12 && ${FRAMES}.length === 6`)
  await page.until(`document.querySelector('[data-pid="13"] .reaction')`)
  await page.evaluate(`document.querySelector('.conversation .subject').click()`)
  await eventually(() => marked().includes(2), 'the first ones are read')
  assert.ok(!marked().includes(11))
  // The others open on the way to the end.
  await page.until(`(scroller => {
    scroller.scrollTop = (scroller.scrollTop + 100) % (scroller.scrollHeight - scroller.clientHeight)
    return ${FRAMES}.length === 12
  })(document.querySelector('.scroller'))`)
  const showUnread = () =>
    page.evaluate(`${ARTICLES}.find(article => !${JSON.stringify(marked())}.includes(Number(article.dataset.pid)))
      ?.scrollIntoView()`)
  await eventually(async () => {
    await showUnread()
    return new Set(marked()).size === 14
  }, 'all are read')
})

test('the header line names the address that replies go to, whatever name the sender gave it', async () => {
  const page = await openFolder(['Hello'])
  db.exec(`UPDATE mails SET mail_replyto = '[{"name":"Bob","address":"bob@other.example"}]'`)
  await openRow(page)
  await page.until(`document.querySelector('article .summary')?.innerText.includes('bob@other.example')`)
})

test('an invitation shows as a card alone, which follows the computer into another time zone', async () => {
  const page = await openFolder(['Please come'], {
    'get-attachments-for-mailpid': () =>
      [{ id: 1, filename: 'invite.ics', mime_type: 'text/calendar' }] as never,
    'calendar:get-first-ics-text': () =>
      ({ text: invitationText({ uid: 'plan', attendee: 'mara@studio.example' }) }) as never,
    'calendar:resolve-reply-identity': () => ({ ok: false, error: '' }),
    'calendar:former-facts': () => null,
    'calendar:later-word': () => null,
    'get-thread-events': () => [],
    'integrations:caldav:invitation-target': () => ({ available: false, calendars: [] }),
    'integrations:caldav:pending-for-event': () => ({ pending: 0, held: 0, signInRefused: false }),
  })
  await page.travelTo('Europe/Berlin')
  // The page looks once in a minute.
  await page.evaluate(`{
    const repeat = setInterval
    window.setInterval = (work, ms) => repeat(work, ms === 60_000 ? 50 : ms)
  }`)
  await openRow(page)
  const shows = (hours: RegExp) =>
    page.until(`${hours}.test(document.querySelector('.invitation')?.innerText)`)
  await shows(/4:00.*5:00.PM/)
  await page.until(`!document.querySelector('.files')`)
  await page.travelTo('America/New_York')
  await shows(/10:00.*11:00.AM/)
  assert.deepEqual(page.errors, [])
})

test('a very long mail shows its beginning until the user wants it whole', async () => {
  const lines = Array.from({ length: 30_000 }, (_, n) => `<p class="line">Line ${n} of it</p>`)
  const page = await openFolder([lines.join('')])
  db.exec(`UPDATE mails SET pgp_status = 'decrypted', crypto_content_status = 'done'`)
  await openRow(page)
  await frameShows(page, 'Line 999 of it')
  assert.doesNotMatch(await page.evaluate('document.body.innerText'), /could not be decrypted/)
  const LAST = `[...document.querySelectorAll('.line')].at(-1)?.textContent`
  assert.notEqual(await inMail(page, LAST), 'Line 29999 of it')
  await page.sees('button', 'Load full email')
  const PLACE = `document.querySelector('.scroller').scrollTop`
  const place = await page.evaluate<number>(PLACE)
  assert.ok(place > 1_000)
  await page.click('button', 'Load full email')
  await untilInMail(page, `${LAST} === 'Line 29999 of it'`)
  // Without the button the pane is a little shorter.
  assert.ok((await page.evaluate<number>(PLACE)) > place - 100, 'the user reads on where the beginning ended')
  await untilInMail(page, 'document.body.lastChild.getBoundingClientRect().bottom <= innerHeight')
})

test('a long draft shows what was saved last', async () => {
  const page = await openFolder([`<p>The first version</p>${'Many words. '.repeat(20_000)}`])
  await openRow(page)
  await frameShows(page, 'The first version')
  db.exec(`UPDATE mails SET date = date + 1000, mail_body = replace(mail_body, 'first', 'second')`)
  await page.push('refresh-all-mail-data-from-db')
  await frameShows(page, 'The second version')
})

test('a window of its own acts on its mail alone unless the list groups conversations', async () => {
  await openFolder(['The question', 'The answer'])
  for (const [groupingMode, deleted, groupedSenders = []] of [
    ['none', [2]],
    ['thread', [1, 2]],
    ['hybrid', [1, 2]],
    ['hybrid', [2], ['bob@example.org']],
  ] as const) {
    const moved = Promise.withResolvers<number[]>()
    const page = await pages.open({
      route: 'thread-window',
      settings: { mailList: { groupingMode } },
      answers: {
        ...FROM_DATABASE,
        'contacts:with-group-by-sender': () => [...groupedSenders],
        'move-messages-to-trash-mailbox'(pids) {
          moved.resolve(pids)
          return never()
        },
      },
    })
    await page.push('init-thread-window-data', { mailPid: 2, subject: '', contactEmail: '' })
    await frameShows(page, 'The answer')
    await page.press('Delete')
    assert.deepEqual((await moved.promise).toSorted(), deleted)
    await page.press('Delete')
    await page.evaluate('new Promise(resolve => setTimeout(resolve, 100))')
    assert.equal(page.calls.filter(([channel]) => channel === 'move-messages-to-trash-mailbox').length, 1)
    await page.close()
  }
})

test('a window of its own that is closed while its mail moves stays until the main window has the way back', async () => {
  await openFolder(['The question', 'The answer'])
  const moved = Promise.withResolvers<boolean>()
  const page = await pages.open({
    route: 'thread-window',
    answers: {
      ...FROM_DATABASE,
      'move-messages-to-trash-mailbox': () => moved.promise,
      'offer-undo-in-main': () => {},
    },
  })
  await page.push('init-thread-window-data', { mailPid: 2, subject: '', contactEmail: '' })
  await frameShows(page, 'The answer')
  const mayClose = () =>
    page.evaluate<boolean>(`dispatchEvent(new Event('beforeunload', { cancelable: true }))`)
  const wasCalled = (name: string) => page.calls.some(([channel]) => channel === name)
  assert.ok(await mayClose())
  await page.evaluate(`document.querySelector('article h3 + *').click()`)
  await page.until(`document.querySelector('article[aria-current]')`)
  await page.press('Delete')
  await eventually(() => wasCalled('move-messages-to-trash-mailbox'), 'the move')
  assert.deepEqual([await mayClose(), await mayClose()], [false, true])

  await page.evaluate('window.close = () => { window.isClosed = true }')
  moved.resolve(true)
  await page.until('window.isClosed')
  assert.ok(wasCalled('offer-undo-in-main'))
  await page.close()
})

test('a deletion that waits for its next try can be undone also where it was done in a window of its own', async () => {
  const main = await openFolder(['The offer'], { 'offline-queue:withdraw-moves': () => [] })
  const page = await pages.open({
    route: 'thread-window',
    answers: {
      ...FROM_DATABASE,
      'move-messages-to-trash-mailbox': pids => ({ ok: false, queuedPids: [...pids] }),
      'offer-undo-in-main': () => {},
    },
  })
  await page.push('init-thread-window-data', { mailPid: 1, subject: '', contactEmail: '' })
  await frameShows(page, 'The offer')
  await page.press('Delete')
  const offer = () => page.calls.find(([channel]) => channel === 'offer-undo-in-main')
  await eventually(offer, 'the way back')
  await main.push('offer-undo', offer()![1] as FinishedMove)
  await page.press('Control+z')
  const withdrawn = () => main.calls.find(([channel]) => channel === 'offline-queue:withdraw-moves')
  await eventually(withdrawn, 'the undo')
  assert.deepEqual(withdrawn()![1], [1])
  await page.close()
})

test('a window of its own has all of its buttons in sight, also in an enlarged page', async () => {
  await openFolder(['The offer'])
  const page = await pages.open({ route: 'thread-window', width: 720, height: 540, answers: FROM_DATABASE })
  await page.push('init-thread-window-data', { mailPid: 1, subject: '', contactEmail: '' })
  await frameShows(page, 'The offer')
  await page.evaluate('document.documentElement.style.zoom = 2')
  await page.until(`[...document.querySelectorAll('header button')]
    .every(button => button.getBoundingClientRect().right <= innerWidth)`)
  await page.close()
})

test('a mail that another device files stays in sight in its own window, whose keys then mean it in its new folder', async () => {
  const text = `The offer${'<br>'.repeat(200)}Yours`
  await openFolder([text])
  const moved = Promise.withResolvers<number[]>()
  const page = await pages.open({
    route: 'thread-window',
    answers: {
      ...FROM_DATABASE,
      'get-present-mail-pid': presentPidOf,
      'move-messages-to-trash-mailbox'(pids) {
        moved.resolve(pids)
        return never()
      },
    },
  })
  await page.push('init-thread-window-data', { mailPid: 1, subject: '', contactEmail: '' })
  await frameShows(page, 'The offer')
  const scroller = `document.querySelector('.scroller[role=group]')`
  await page.until(`(${scroller}.scrollTop = 900) === ${scroller}.scrollTop`)
  const row = { message_id: '0@example.org', subject: 'Plan', mail_body: text }
  db.exec('DELETE FROM mails')
  await page.push('mail:folders-synced', { mailboxIds: ['1-Work'] })
  await eventually(() => page.calls.some(([channel]) => channel === 'get-present-mail-pid'), 'the question')
  await frameShows(page, 'The offer')

  // As on Gmail, where it was archived here before: that folder has no row.
  storeMail(7, { ...row, mailbox_id: '1-[Gmail]/All Mail' })
  await page.push('mail:folders-synced', { mailboxIds: ['1-Work'] })
  await page.until(`document.querySelector('article[data-pid="7"]')`)
  await page.until(`${scroller}.scrollTop === 900`)
  await frameShows(page, 'The offer')
  await page.press('Delete')
  assert.deepEqual(await moved.promise, [7])
  await page.close()
})

test('a long mail is cleaned in a process of its own, and is shown and printed as a short one is', async () => {
  const mail = `<html dir="ltr" lang="en"><style><!-- /* <b> */ .a > b { color: red } --></style><body class="news" style="margin: 4px" onload="top.hacked = 1">
    <p id="one" data-x="1" aria-label="A">One &amp; <b onclick="top.hacked = 1">two</b><!-- no --><script>top.hacked = 1</script></p>
    <table border="1" background="https://a.example/b"><tr><td colspan="2" style="height: 50vh; filter: blur(9px)">x</table><form action="https://a.example"><p>In a form</form>
    <a href="javascript:top.hacked = 1" target="_top">Run</a><a href="https://a.example/?a&amp;b">Go</a><img src="cid:c" srcset="x 2x" alt="'&quot;">
    <svg><g onload="top.hacked = 1"></g></svg><pre>\n  a\n\n b</pre><details open><summary>S</summary></details><custom-one is="x">C</custom-one>`
  const shown: string[] = []
  const printed: string[] = []
  for (const length of [0, 120_000]) {
    const page = await openFolder([`${mail}<hr><i>${'Much more. '.repeat(length / 10)}`], {
      'get-inline-images-for-mail': () => ({ pictures: {}, next: null }),
      'print-mail': ({ html }) => printed.push(html.replace(/<hr>.*/s, '')) > 0,
    })
    await page.evaluate(`{
      const Channel = MessageChannel
      window.sentAway = 0
      window.MessageChannel = function () { sentAway++; return new Channel() }
    }`)
    await openRow(page)
    await untilInMail(page, `document.querySelector('hr + i')`)
    assert.equal(await page.evaluate('sentAway'), length > 0 ? 1 : 0)
    await page.press('Control+p')
    await eventually(() => printed.length > shown.length, 'the print')
    shown.push(
      await inMail(
        page,
        `(({ head, body }) => {
          for (const more of body.querySelectorAll('hr ~ *')) more.remove()
          body.style.zoom = ''
          return head.lastElementChild.outerHTML + body.outerHTML
        })(document)`,
      ),
    )
    assert.equal(await page.evaluate('window.hacked'), undefined)
    assert.deepEqual(page.errors, [])
  }
  assert.match(shown[0]!, /color: red.*In a form/s)
  assert.equal(shown[1], shown[0])
  assert.equal(printed[1], printed[0])
})

/** The window gets these in place of what the next frame in a process of its own answers, and `forged` for more. */
const forgeAnswers = (page: TestPage, answers: unknown[]) =>
  page.evaluate(`{
    const Channel = MessageChannel
    window.MessageChannel = class {
      constructor() {
        window.MessageChannel = Channel
        const { port1, port2 } = new Channel()
        for (const answer of ${JSON.stringify(answers)}) port2.postMessage(answer)
        window.forged = port2
        return { port1, port2: new Channel().port2 }
      }
    }
  }`)

test('a frame that was taken over while it cleaned a mail gets nothing into the window', async () => {
  let html = ''
  const page = await openFolder([`${'Long. '.repeat(30_000)}The end`], {
    'get-inline-images-for-mail': () => ({ pictures: {}, next: null }),
    'print-mail'(payload) {
      html = payload.html
      return true
    },
  })
  await openRow(page)
  await frameShows(page, 'The end')
  const run = 'top.hacked = 1'
  const elements = [
    ['img', 'src', 'x:', 'onerror', run, 'srcset', 'https://a.example/1'],
    ['iframe', 'srcdoc', `<script>${run}</script>`],
    ['script', 'onerror', run],
    ['a', 'href', `javascript:${run}`, 'xlink:href', `javascript:${run}`, 'target', '_top'],
    ['meta', 'http-equiv', 'refresh', 'content', '0; url=https://a.example/3'],
    ['base', 'target', '_top'],
    ['link', 'imagesrcset', 'https://a.example/5'],
    ['button', 'formaction', `javascript:${run}`],
    ['svg', 'onload', run],
  ].map(([name, ...attributes]) => [2, name, attributes])
  const found = {
    root: {},
    remotePictures: ['javascript:1'],
    ownPictures: [],
    hasOwnLook: false,
    isPlainText: false,
  }
  const top = [[0, 'html', []], [1, 'body', ['onload', run]], ...elements, [2, 'p', []], [3, 'Done']]
  await forgeAnswers(page, [[...top, [2, 'style', []], [3, `</style><script>${run}</script>`]], found])
  await page.press('Control+p')
  await eventually(() => html, 'the print')
  const harmless = `<span></span><span></span><a></a>${'<span></span>'.repeat(5)}<p>Done</p>`
  assert.equal(
    html,
    `<body><div style="">${harmless}<style><\\/style><script>${run}<\\/script></style></div></body>`,
  )
  assert.deepEqual(page.errors, [])
})

test('a frame that was taken over while it showed a mail can neither load anything in the window nor press keys there', async () => {
  const page = await openFolder(['Long. '.repeat(30_000)])
  const found = {
    remotePictures: ['javascript:1', 'https://a.example/1'],
    ownPictures: [],
    hasOwnLook: true,
    isPlainText: 1,
  }
  await forgeAnswers(
    page,
    [null, null, found, null].map(answer => ['answer', answer]),
  )
  await openRow(page)
  await page.sees('button', 'Show images')
  await page.evaluate(`{
    forged.postMessage(['background', 'red), url(https://a.example/2'])
    forged.postMessage(['key', 'keydown', { key: 'Delete', code: 'Delete' }])
    forged.postMessage(['constructor', 1])
    forged.postMessage(['height', 700])
  }`)
  await page.until(`${FRAMES}[0].offsetHeight === 700`)
  assert.equal(await page.evaluate(`document.querySelector('.paper').style.cssText`), '--own: transparent;')
  assert.ok(!page.calls.some(([channel]) => channel.includes('trash')))
  assert.deepEqual(page.errors, [])
})

test("keys that a long mail's frame had got before its reply was on the way go into the reply", async () => {
  let heldAs = ''
  const page = await openFolder(['Long. '.repeat(30_000)], {
    'open-compose-mail-window'(payload) {
      heldAs = payload.keysHeldAs!
      return true
    },
  })
  const found = { remotePictures: [], ownPictures: [], hasOwnLook: false, isPlainText: false }
  await forgeAnswers(
    page,
    [null, null, found, null].map(answer => ['answer', answer]),
  )
  await openRow(page)
  await page.until(`${FRAMES}[0] && !document.querySelector('.mail-frame .spinner')`)
  await page.evaluate(`{
    ${FRAMES}[0].focus()
    forged.postMessage(['key', 'keydown', { key: 'r', code: 'KeyR', ctrlKey: true }])
    forged.postMessage(['key', 'keydown', { key: 'Delete', code: 'Delete' }])
  }`)
  await eventually(() => heldAs, 'a reply opens')
  await page.press('a')
  await page.evaluate(`forged.postMessage(['key', 'keydown', { key: 'Enter', code: 'Enter' }])`)
  const keys = await page.evaluate<{ key: string }[]>(`new Promise(done => {
    const channel = new BroadcastChannel('${heldAs}')
    channel.onmessage = ({ data }) => done(data.keys)
    channel.postMessage(null)
  })`)
  assert.deepEqual(
    keys.map(({ key }) => key),
    ['Delete', 'Enter', 'a'],
  )
  assert.ok(!page.calls.some(([channel]) => channel.includes('trash')))
})

test('a long mail comes back when its process ends, and as text if that ends again and again', async () => {
  const page = await openFolder([`<p><b>Long</b></p>${'<i>Line</i> '.repeat(12_000)}`])
  await openRow(page)
  for (const isText of [false, false, true]) {
    await untilInMail(page, `document.querySelector('p > b')`)
    await page.evaluate(`${FRAMES}[0].dataset.old = ''; dispatchEvent(new Event('frame-ended'))`)
    await page.until(`!('old' in ${FRAMES}[0].dataset)`)
    if (isText) await page.until(`${FRAMES}[0].contentDocument?.body.innerText.startsWith('Long')`)
  }
  assert.deepEqual(page.errors, [])
})

test('a table with more cells than are laid out keeps its text in order', async () => {
  const rows = Array.from({ length: 15_000 }, (_, n) => `<tr><td>row<td><b>no.</b><td>${n};</tr>`)
  const page = await openFolder([`<p>Start<table><tr><td><table>${rows.join('')}</table></table><p>End`])
  await openRow(page)
  // Not with the mouse: the button moves down with each portion that comes above it.
  await page.click('button', 'Load full email')
  const TEXT = 'document.body.innerText'
  await untilInMail(page, `${TEXT}.endsWith('End')`)
  const shown = [...(await inMail<string>(page, TEXT)).matchAll(/row\s*no\.\s*(\d+);/g)]
  assert.deepEqual(
    shown.map(([, n]) => Number(n)),
    [...rows.keys()],
  )
})

const PIXEL =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

const many = (piece: (n: number) => string, length = 400) =>
  Array.from({ length }, (_, n) => piece(n)).join('')

test('a long mail that came in portions is copied as if it had come at once', async () => {
  const rows = many(n => `<tr><td>Row ${n}</td><td><b>${n}</b> of many</td></tr>`)
  const lines = many(n => `${n % 9 ? '' : '\n'}${n % 7 ? '' : '> '}Line  ${n}\n`, 2_000)
  const html = [
    `<div><table><tbody>${rows}</tbody></table></div>`,
    `<p>One <b>and <i>${many(n => `word${n} `, 4_000)}</i> on</b></p>`,
    `<div>${many(n => `<a href="https://a.example/${n}">Link ${n}</a>\n`)}</div>`,
    many(n => `Line ${n}<br>${n % 5 ? '' : '<br>'}`),
    `<p>${'漢字'.repeat(9_000)}</p>`,
    `<p>${many(n => `<span style="float: left">Float ${n}</span> x`)}</p>`,
    `<p>${many(n => `<span>Text ${n}</span> <span> </span> `)}</p>`,
    `<p>One ${many(n => `<b style="display: inline-block">Box ${n}<br></b> `)}</p>`,
    `<pre>${many(n => `${n}  <b>rows</b>\n`)}</pre>`,
    '<p>The end</p>',
  ].join('')
  for (const body of [html, plainTextToHtml(`${lines}The end`)]) {
    const page = await openFolder([body])
    await openRow(page)
    await frameShows(page, 'The end')
    const compare = `(frame => {
      const copied = () => {
        frame.getSelection().selectAllChildren(frame.body)
        return String(frame.getSelection())
      }
      const shown = copied()
      frame.body.replaceWith(frame.body.cloneNode())
      frame.body.innerHTML = ${JSON.stringify(body)}
      return [shown, copied()]
    })(document)`
    const [shown, whole] = await inMail<[string, string]>(page, compare)
    assert.equal(shown, whole)
  }
})

test('what is read of a long mail stays where it is when the mail takes another width or other letters', async () => {
  const words = (n: number) => `${n} ${'as people write them in a letter '.repeat(3 + (n % 9))}`
  const page = await openFolder([
    `${many(n => `<p>${words(n)}</p>`, 200)}<p>${many(words, 200)}</p><p>The end</p>`,
  ])
  await openRow(page)
  await frameShows(page, 'The end')
  const FRAME = `${FRAMES}[0]`
  const topOf = `document.querySelectorAll('p')[100].getBoundingClientRect().top`
  const placeOf = async () =>
    (await page.evaluate<number>(`${FRAME}.getBoundingClientRect().top`)) +
    (await inMail<number>(page, topOf))
  await page.until(`${FRAME}.offsetHeight > 5000`)
  await page.evaluate(`document.querySelector('.scroller').scrollTop = ${await placeOf()}`)
  const place = await placeOf()
  /** The mail's frame hears of a scroll once the window has drawn it, and nobody takes less time to reach for a border. */
  const knowsPlace = async () => {
    await page.evaluate('new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))')
    await delay(300)
    await placeOf()
  }
  const resize = (width: number) => () => page.resize(width, 760)
  const largeLetters = () =>
    page.evaluate(`document.documentElement.style.setProperty('--qx-root-font-size', '19px')`)
  for (const change of [resize(900), resize(1500), largeLetters]) {
    await knowsPlace()
    const before = await page.evaluate<number>(`${FRAME}.offsetHeight`)
    await change()
    await page.until(`${FRAME}.offsetHeight !== ${before}`)
    // The middle of the line stays, and the beginning of its paragraph may then stand a few lines higher.
    await eventually(async () => Math.abs((await placeOf()) - place) < 100, 'the line is back')
  }
  assert.deepEqual(page.errors, [])
})

test('a long mail takes clicks and keys as a short one does', async () => {
  const opened: string[] = []
  const copied: string[] = []
  const clicks: MailTextClick[] = []
  const page = await openFolder(
    [
      `<p><a href="https://plan.example/">The plan</a> <img src="https://a.example/3"><img src="cid:own@x"></p>${many(n => `<p>Line ${n}</p>`, 3_000)}<p>The end</p>`,
    ],
    {
      'get-inline-images-for-mail': () => ({ pictures: { 'own@x': PIXEL }, next: null }),
      'phishing:check-link': () => ({ signals: [], confirm: false, host: null }) as never,
      'open-url-in-system-browser': url => void opened.push(url),
      'show-mail-body-context-menu'(click) {
        clicks.push(click)
        return 'copy-message-text'
      },
      'clipboard-write'({ text }) {
        copied.push(text!)
        return true
      },
    },
  )
  await openRow(page)
  await frameShows(page, 'The end')
  await untilInMail(page, 'document.images[1].naturalWidth === 1')
  await inMail(page, `document.querySelector('a').click()`)
  await eventually(() => opened.length === 1, 'the link opens')
  assert.deepEqual(opened, ['https://plan.example/'])

  await inMail(
    page,
    `document.querySelector('img').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))`,
  )
  await eventually(() => copied.length === 1, 'the text is copied')
  assert.equal(clicks[0]!.image!.address, 'https://a.example/3')
  assert.match(copied[0]!, /^The plan\s+Line 0\s+Line 1\s.*Line 2999\s+The end$/s)

  assert.deepEqual(page.errors, [])
  await page.evaluate(`${FRAMES}[0].focus()`)
  await page.press('Control+r')
  await eventually(() => page.calls.some(([channel]) => channel.includes('compose')), 'a reply opens')
})

test('a reply is copied with its quote, also while that is folded', async () => {
  let copied = ''
  const page = await openFolder(['<p>Yes</p><blockquote type="cite">Will you come?</blockquote>'], {
    'show-mail-body-context-menu': () => 'copy-message',
    'clipboard-write'({ text }) {
      copied = text!
      return true
    },
  })
  db.exec(`UPDATE mails SET in_reply_to = '<question@example.org>'`)
  await openRow(page)
  await page.sees('button', 'Quoted text')
  await inMail(page, `document.body.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))`)
  await eventually(() => copied, 'the copy')
  assert.match(copied, /Will you come/)
  assert.match(await inMail(page, 'document.body.innerText'), /^Yes\s*$/)
})

test('answers that stand between the quoted lines are not folded away with them', async () => {
  const quote = (text: string) => `<blockquote class="gmail_quote">${text}</blockquote>`
  const page = await openFolder([
    `<div>My answers are below</div><div class="gmail_quote"><div>Ann wrote:</div>${quote('Who?')}<div>Everybody</div>${quote('When?')}<div>On Monday</div></div>`,
    `<div>Thank you</div><div class="gmail_quote"><div>Bob wrote:</div>${quote('The first letter')}<br></div>`,
  ])
  db.exec(`UPDATE mails SET in_reply_to = '<question@example.org>', flags = '[]'`)
  await openRow(page)
  await frameShows(page, 'Thank you')
  await frameShows(page, 'On Monday')
  assert.equal((await page.names('button')).filter(name => name === 'Quoted text').length, 1)
  assert.ok(!(await inMails<string>(page, 'document.body.innerText')).join().includes('The first letter'))
})

test('the earlier mails below a reply are folded, whichever program put them there, and nothing else is', async () => {
  const word = (text: string) => `<p class=MsoNormal>${text}</p>`
  const replies = [
    [
      `${word('Fine.')}<div style="border:none;border-top:solid #E1E1E1 1.0pt">${word('<b>Von:</b> Eva &lt;eva@example.org&gt;<br><b>Gesendet:</b> Montag, 2. März 2026 09:55<br><b>An:</b> Paul<br><b>Betreff:</b> AW: Plan')}</div>${word('The old letter')}`,
      'Fine.',
    ],
    [
      'Yes<br><br>On Tue, 3 Mar 2026 at 09:12, Eva &lt;eva@example.org&gt;<br>wrote:<br><blockquote>When?<br></blockquote>',
      'Yes',
    ],
    ['<div>Да</div><blockquote>Вторник, 3 марта 2026, 9:12 от Eva:<br><div>Привет</div></blockquote>', 'Да'],
    [
      '<p>Так</p>26.06.2026, 14:41, "Eva" &lt;<a href="mailto:e@e.example">e@e.example</a>&gt;:<blockquote>Hi</blockquote>',
      'Так',
    ],
    [
      '<p>The new address:</p><blockquote style="margin: 0 0 0 40px"><div>Mill Lane 12</div></blockquote>',
      'The new address: Mill Lane 12',
    ],
    [
      '<p>Hi</p><p>We meet at 14:30 here:</p><blockquote>The café</blockquote>',
      'Hi We meet at 14:30 here: The café',
    ],
    [
      '<p>For the board:</p><p>Date: 5 June 2026<br>To: all<br>Subject: Party<p>Bring a salad',
      'For the board: Date: 5 June 2026 To: all Subject: Party Bring a salad',
    ],
    [
      '<p>Das passt</p><p><b>Gesendet:</b> Dienstag, 3. März 2026 um 09:12 Uhr<br><b>Von:</b> Eva<br><b>An:</b> Paul<br><b>Betreff:</b> Paket<p>Hallo',
      'Das passt',
    ],
    [
      'Lovely!<hr>Date: Tue, 3 Mar 2009 09:12:44 +0100<br>Subject: Photos<br>From: eva@a.example<br>To: paul@b.example<p>Here',
      'Lovely!',
    ],
    [
      'Yes<p>-----Eva wrote: -----<br>To: Paul@b.example<br>From: Eva/Berlin<br>Date: 03/03/2026<br>Subject: Plan<p>When?',
      'Yes',
    ],
    [
      'Your train:<p>Date: 5 June 2026<br>From: 9:30<br>To: 16:00<p>Please pay by Friday',
      'Your train: Date: 5 June 2026 From: 9:30 To: 16:00 Please pay by Friday',
    ],
    [
      'Dear all<p>From: 3 March<br>To: 10 March<br>Subject: Holiday<p>Tom answers for me',
      'Dear all From: 3 March To: 10 March Subject: Holiday Tom answers for me',
    ],
    [
      'Bitte das gelb Markierte<p>Von: Eva<br>Gesendet: 3. März 2026<br>Betreff: Plan<p>Stuhl<p style="background: yellow">Tisch',
      'Bitte das gelb Markierte Von: Eva Gesendet: 3. März 2026 Betreff: Plan Stuhl Tisch',
    ],
    [
      'Antworten unten in Rot<p>Von: Eva<br>Gesendet: 3. März 2026<br>Betreff: Plan<p>Wann?<p style="color: red">Um neun',
      'Antworten unten in Rot Von: Eva Gesendet: 3. März 2026 Betreff: Plan Wann? Um neun',
    ],
    [
      '<p>See what he says</p>---- Forwarded message ----<br>From: Al &lt;a@a.example&gt;<br>Date: 3 March<br>Subject: Heat<p>On Monday',
      'See what he says ---- Forwarded message ---- From: Al <a@a.example> Date: 3 March Subject: Heat On Monday',
    ],
  ] as const
  const texts = await inAllMails<string>(
    replies.map(([html]) => html),
    'document.body.innerText',
  )
  assert.deepEqual(
    texts.map(text => text.replace(/\s+/g, ' ').trim()),
    replies.map(([, shown]) => shown),
  )
})

test('of a quote nothing is folded away that the answered mail does not say, whatever else was done to it', async () => {
  const question = `<p>Hi Tom,</p><p>do you bring “the tent”? It’s the green one:
    <a href="https://shop.example/tent">https://shop.example/tent</a></p><ol><li>Who drives?</li><li>And when?</li></ol>
    <p>Now I go and pack.</p><p>Anna</p>`
  const banner = '<p>CAUTION: This mail comes from outside. Do not click on links below.</p>'
  const head =
    '<p><b>From:</b> Anna<br><b>Sent:</b> Monday, 2 March 2026 9:55<br><b>To:</b> Tom<br><b>Subject:</b> Tent</p>'
  const office = (text: string, behind = '') =>
    `<div class="WordSection1"><p>Fine</p>${head}${text}</div>${behind}`
  const web = (text: string) =>
    `<div>Fine</div><div class="gmail_quote">On 2 March 2026 at 9:55, Anna wrote:<blockquote class="gmail_quote">${text}</blockquote></div>`
  const marked = (text: string) => plainTextToHtml(`Fine\n\nOn 2 March 2026 at 9:55, Anna wrote:\n${text}`)
  const replies = [
    [office(question, '<p>Confidential, and for those alone who are named above.</p>')],
    [office(banner + question)],
    [office(`<p>This mail comes from outside.</p>${question}`)],
    [office(`<p>Hi Tom, do you bring</p><p>From a stranger</p><p>ZjQcmQRYFpfptBannerEnd</p>${question}`)],
    [office(question).replace('Tent</p>', 'Tent<br><b>Importance:</b> High</p>')],
    [office(`<table><tr><td>You do not often get mail from anna@example.org.</td></tr></table>${question}`)],
    [web(question)],
    [web(question).replace('Fine', `Fine${banner}`)],
    [web(question).replace('Fine', 'Please bring what I have marked below'), 'pack'],
    [office(question.replace('</ol>', '</ol><p style="color: red">Monday at 7</p>')), 'Monday at 7'],
    [office(`${banner}${question}<p>Yes</p>${head}<p>The old letter</p>`), 'Yes'],
    [office(`<p>Name: Tom</p><p>Date: 5 June 2026</p>${question}`), 'June'],
    [marked('> do you bring "the tent"?\n> 👍\n> And when?\n'), '👍'],
  ] as const
  const shown: string[] = []
  for (const some of [replies.slice(0, 5), replies.slice(5, 10), replies.slice(10)]) {
    const texts = [banner, question, ...some.map(([reply]) => reply)]
    const page = await openFolder(texts, {}, '[]')
    for (const [at, text] of texts.entries())
      db.prepare('UPDATE mails SET body_search_text = ? WHERE pid = ?').run(mailBodySearchText(text), at + 1)
    // The clock of the one who answers is slow.
    db.exec(`
      UPDATE mails SET flags = '["seen"]' WHERE pid <= 2;
      UPDATE mails SET sender_email = 'tom@example.org', in_reply_to = '1@example.org' WHERE pid != 2;
      UPDATE mails SET date = 1600000000000 WHERE pid > 2`)
    await openRow(page)
    await page.until(`${FRAMES}.filter(frame => frame.style.height !== '0px').length === ${some.length}`)
    shown.push(...(await inMails<string>(page, 'document.body.innerText')))
  }
  for (const [at, [, answer]] of replies.entries())
    if (answer) assert.ok(shown[at]!.includes(answer), shown[at])
    else assert.match(shown[at]!, /^Fine\s*(CAUTION.*)?\s*$/)
})

test('a reply whose quote is made of many boxes opens like any other', async () => {
  const answered = Array<string>(40).fill(many(n => `word${n} `, 5_000))
  const boxes = many(n => `<table><td>${n} offers for all friends of tents and lakes</table>`, 1_500)
  const page = await openFolder([`<p>Fine</p><blockquote type="cite">${boxes}</blockquote>`], {
    'get-earlier-texts': () => ({ answered, before: [] }),
  })
  db.exec(`UPDATE mails SET in_reply_to = '<question@example.org>'`)
  await openRow(page)
  await page.sees('button', 'Quoted text')
})

test('a short mail whose styles make much of it opens like any other', async () => {
  const words = 'words go on '.repeat(500)
  const styled = '<style>h1 { font-size: 2.5em; } li::before { content: "→ "; }</style>'
  const bodies = [
    `<style>i::before, i::after { content: "${words}" }</style>${'<i></i>'.repeat(1_200)}`,
    `<style>q { quotes: "${words}" "" }</style>${'<q></q>'.repeat(900)}`,
    `<p style="font-size: 9000px; letter-spacing: 9000px">${words}</p>`,
    `${'<big>'.repeat(90)}${words}${'</big>'.repeat(90)}`,
    `${styled}<h1>Title</h1><ul><li>One</li></ul>`,
  ]
  for (const body of bodies) {
    const page = await openFolder([`${body}<p>The end</p>`])
    await openRow(page)
    await frameShows(page, 'The end')
    await page.until(`${FRAMES}[0].offsetHeight > 0`)
    assert.ok((await page.evaluate<number>(`${FRAMES}[0].offsetHeight`)) < 200_000)
    if (body.startsWith(styled))
      assert.equal(await page.evaluate(`${FRAMES}[0].contentDocument.head.lastChild.outerHTML`), styled)
  }
})

test('all of the many people and files of a mail can be seen', async () => {
  const files = Array.from({ length: 230 }, (_, n) => ({
    id: n + 1,
    mail_pid: 1,
    filename: `${n}.txt`,
    size: 5,
    mime_type: 'text/plain',
  }))
  const page = await openFolder(['To all'], { 'get-attachments-for-mailpid': () => files as never })
  const people = Array.from({ length: 450 }, (_, n) => ({ address: `${n}@example.org` }))
  db.prepare('UPDATE mails SET mail_to = ?, mail_cc = ?').run(
    JSON.stringify(people),
    JSON.stringify(people.slice(0, 5)),
  )
  await openRow(page)
  await frameShows(page, 'To all')
  const count = (selector: string) => `document.querySelectorAll('.open-message ${selector}').length`
  for (let round = 0; round < 2; round++) {
    await page.evaluate(`document.querySelector('.summary').click()`)
    await page.until(`${count('dd p')} === 455`)
    await page.evaluate(`document.querySelector('.summary').click()`)
    await page.until(`${count('dd p')} === 0`)
  }
  await page.click('button', '206 more')
  await page.until(`${count('.file')} === 230`)
  assert.deepEqual(page.errors, [])
})

test('where receipts are always sent, one leaves as soon as the mail is read, and not before', async () => {
  const page = await openFolder(
    ['Please confirm'],
    {
      'get-mdn-request-state': () => ({
        action: 'send',
        address: 'bob@example.org',
        sender: null,
        otherAddress: false,
        heldBack: false,
      }),
      'send-mdn-response': () => ({ ok: true }),
    },
    '[]',
  )
  db.exec(`UPDATE mails SET mdn_requested = 'bob@example.org'`)
  const receipts = () => page.calls.filter(([channel]) => channel === 'send-mdn-response').length
  await openRow(page)
  await frameShows(page, 'Please confirm')
  await eventually(() => page.calls.some(([channel]) => channel === 'get-mdn-request-state'), 'the question')
  assert.equal(receipts(), 0)
  db.exec(`UPDATE mails SET flags = '["seen"]'`)
  await page.push('mail-seen-updated', [{ pid: 1, is_seen: true }])
  await eventually(() => receipts() === 1, 'the receipt')
})

test('who writes to the sender from the card that their mail has opened does so from its account', async () => {
  const page = await openFolder(['Hello'], {
    'contacts:get-by-emails': ([email]) => ({ [email!]: new Contact({ id: 1, name: 'Bob', email }) }),
    'open-compose-mail-window': () => false,
  })
  await openRow(page)
  await page.click('button', 'Show contact bob@example.org')
  await page.click('button', 'Write')
  const opened = () => page.calls.find(([channel]) => channel === 'open-compose-mail-window')
  await eventually(opened, 'the window opens')
  assert.partialDeepStrictEqual(opened()![1], { to: ['bob@example.org'], mailAccountId: 1 })
})

test('the card of each reader of a mail opens from the keyboard, too', async () => {
  const page = await openFolder(['Hello'], { 'contacts:get-by-emails': () => ({}) })
  db.exec(`UPDATE mails SET mail_to = '[{"address":"ann@example.org"},{"address":"cem@example.org"}]'`)
  await openRow(page)
  await page.click('button', 'To ann@example.org, cem@example.org')
  for (const key of ['Tab', 'ArrowDown']) await page.press(key)
  const isOpen = `document.querySelector('dialog[open]')?.innerText.includes('cem@example.org')`
  for (const key of ['Enter', 'Space']) {
    await page.press(key)
    await page.until(isOpen)
    await page.press('Escape')
    await page.until(`!document.querySelector('dialog[open]')`)
  }
})

test('in Local Folders, from where no mail can leave, none offers a reaction', async () => {
  const local = accountRecord(1, 'Local', { Work: 0 }, { account_type: 'local' })
  const page = await openFolder(['Kept'], { 'load-mailaccounts-from-db': () => [local] })
  await openRow(page)
  await frameShows(page, 'Kept')
  assert.ok(!(await page.names('button')).includes('React with an emoji'))
})

test('who else has read a mail of the user shows as soon as the second receipt comes', async () => {
  const readers = ['Ann']
  const page = await openFolder(['To both of you'], {
    'get-read-receipts-for-message': () =>
      readers.map(
        name => new Mail({ mail_from: JSON.stringify([{ name, address: `${name}@example.org` }]) }),
      ),
  })
  db.exec('UPDATE mails SET has_read_receipt = 1')
  await openRow(page)
  await page.click('button', 'Read')
  await page.until(`document.querySelector('.open-message').innerText.includes('Ann')`)
  readers.push('Carl')
  await page.push('read-receipt-received', {
    originalMessageId: '0@example.org',
    mailAccountId: 1,
    readAt: 0,
    readBy: null,
  })
  await page.until(`document.querySelector('.open-message').innerText.includes('Carl')`)
})

test('a new follow-up shows in place of the one that is due', async () => {
  const page = await openFolder(['Any news?'], { 'followup:list-pending': listOpenFollowUps })
  for (const awaited of ['late@example.org', 'new@example.org']) {
    db.exec(`UPDATE follow_up_reminders SET status = 'reminded', created_at = 1`)
    scheduleFollowUp({ mailPid: 1, remind_at: Date.now() + 60_000, tracked_recipients: [awaited] })
  }
  await openRow(page)
  await page.until(`document.querySelector('.open-message').innerText.includes('reply from new@example.org')`)
})

test('offline, a text and a file that never came say so, and come and count as read when the line is back', async () => {
  let isOnline = false
  const file = {
    id: 1,
    mail_pid: 1,
    filename: `a.txt${'\u00a0'.repeat(80)}.exe`,
    size: 5,
    mime_type: 'text/plain',
  }
  const answers: Answers = {
    'network:status': () => ({ isOnline, lastCheck: 0 }),
    'fetch-mail-body-on-demand': pid => (isOnline && arrive('The text') ? readMail(pid) : null),
    'get-attachments-for-mailpid': () => [file as never],
    'get-attachment-preview': () =>
      isOnline
        ? { kind: 'text', mime: 'text/plain', text: 'The file' }
        : { kind: 'none', reason: 'unavailable' },
  }
  const page = await openFolder([METADATA_BODY_PLACEHOLDER], answers, '[]')
  const isRead = () => page.calls.some(([channel]) => channel === 'set-mails-as-seen-or-unseen')
  await openRow(page)
  await page.until(`/not on this device/.test(document.querySelector('.missing')?.textContent)`)
  assert.equal(await page.evaluate(`document.querySelector('.file .name').textContent`), 'a.txt .exe')
  await page.evaluate(`document.querySelector('.conversation .subject').click()`)
  await page.evaluate(`document.querySelector('.file').click()`)
  await page.until(`/not be loaded/.test(document.querySelector('.stage')?.textContent)`)
  assert.equal(isRead(), false)

  isOnline = true
  await page.push('network:status-changed', { isOnline })
  await frameShows(page, 'The text')
  await page.until(`document.querySelector('.stage').textContent === 'The file'`)
  await eventually(isRead, 'the mail is read')
})

test("an invitation that never came is shown when the line is back, with the user's own weekday", async () => {
  let [isOnline, asked] = [false, 0]
  // Where it is Monday first; nearly everywhere else it is still Sunday.
  const text = `BEGIN:VCALENDAR
BEGIN:VEVENT
DTSTART;TZID=Pacific/Kiritimati:20260817T003000
RRULE:FREQ=WEEKLY;BYDAY=MO
END:VEVENT
END:VCALENDAR`
  const page = await openFolder(['Please come.'], {
    'get-attachments-for-mailpid': () => [
      { id: 1, mail_pid: 1, filename: 'invite.ics', size: 5, mime_type: 'text/calendar' } as never,
    ],
    'calendar:get-first-ics-text': () => {
      asked++
      return isOnline ? { mime: 'text/calendar', text } : null
    },
    'calendar:resolve-reply-identity': never,
    'calendar:former-facts': () => null,
    'calendar:later-word': () => null,
    'get-thread-events': () => [],
    'integrations:caldav:invitation-target': never,
    'integrations:caldav:pending-for-event': never,
  })
  await openRow(page)
  await eventually(() => asked === 1, 'the first attempt')
  isOnline = true
  await page.push('network:status-changed', { isOnline })
  await page.until(`document.querySelector('.invitation')?.innerText.includes('Every week · Sunday')`)
})

test('a text is fetched anew when the line comes back during an attempt without one', async () => {
  const attempts: (() => void)[] = []
  const page = await openFolder([UNAVAILABLE_MAIL_BODY], {
    'network:status': () => ({ isOnline: false, lastCheck: 0 }),
    async 'fetch-mail-body-on-demand'(pid) {
      await new Promise<void>(resolve => attempts.push(resolve))
      return attempts.length > 1 && arrive('The text') ? readMail(pid) : null
    },
  })
  await openRow(page)
  await page.until(`/not available/.test(document.querySelector('.missing')?.textContent)`)
  await page.push('network:status-changed', { isOnline: true })
  await page.until(`/Loading/.test(document.querySelector('.missing').textContent)`)
  attempts[0]!()
  await eventually(() => attempts.length === 2, 'another attempt')
  attempts[1]!()
  await frameShows(page, 'The text')
})

test("a PDF's preview draws text in the encodings of East Asia, and scans in JPEG 2000", async () => {
  const scan =
    'ff4fff51002f0000000000080000000800000000000000000000000800000008000000000000000000030f01010f01010f0101ff52000c00000001010304040001ff5c000d4080888890888890888890ff90000a00000000001e0001ff93dff89008078080808080808080808080ffd9>'
  const pdf = `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>/XObject<</I 7 0 R>>>>>> endobj
4 0 obj <</Length 67>> stream
BT /F 40 Tf 10 30 Td <93FA967B> Tj ET q 60 0 0 60 120 20 cm /I Do Q
endstream endobj
5 0 obj <</Type/Font/Subtype/Type0/BaseFont/MS-Mincho/Encoding/90ms-RKSJ-H/DescendantFonts[6 0 R]>> endobj
6 0 obj <</Type/Font/Subtype/CIDFontType2/BaseFont/MS-Mincho/CIDSystemInfo<</Registry(Adobe)/Ordering(Japan1)/Supplement 2>>/FontDescriptor 8 0 R/DW 1000>> endobj
7 0 obj <</Type/XObject/Subtype/Image/Width 8/Height 8/ColorSpace/DeviceRGB/BitsPerComponent 8/Filter[/ASCIIHexDecode/JPXDecode]/Length ${scan.length}>> stream
${scan}
endstream endobj
8 0 obj <</Type/FontDescriptor/FontName/MS-Mincho/Flags 4/FontBBox[0 -140 1000 860]/Ascent 860/Descent -140/CapHeight 700/ItalicAngle 0/StemV 80>> endobj
trailer <</Root 1 0 R>>`
  const file = { id: 1, mail_pid: 1, filename: 'note.pdf', size: 5, mime_type: 'application/pdf' }
  const page = await openFolder(['See the file'], {
    'get-attachments-for-mailpid': () => [file as never],
    'get-attachment-preview': () => ({
      kind: 'pdf',
      mime: file.mime_type,
      dataUrl: `data:application/pdf;base64,${btoa(pdf)}`,
    }),
  })
  await openRow(page)
  await page.until(
    `document.querySelector('.file')?.click() ?? document.querySelector('.attachment-preview')`,
  )
  const isInked = (half: number) => `(canvas => canvas && canvas.getContext('2d')
    .getImageData(canvas.width / 2 * ${half}, 0, canvas.width / 2, canvas.height)
    .data.some((value, at, data) => at % 4 === 3 && value > 0 && data[at - 1] < 99))(document.querySelector('.sheets canvas'))`
  await page.until(`${isInked(0)} && ${isInked(1)}`)
})

test('rows in sight get their missing texts without being opened', async () => {
  const page = await openFolder([METADATA_BODY_PLACEHOLDER], {
    'fetch-mail-bodies-batch': pids => (arrive('First words') ? getMailsForPidsFull(pids) : []),
    'get-list-body-states-for-pids': async pids =>
      (await getMailsForPidsFull(pids)).map(({ pid, mail_body, mail_preview }) => ({
        pid,
        mail_preview,
        body_state: bodyStateOf(mail_body),
      })),
  })
  await page.until(`document.querySelector('.mail-list').textContent.includes('First words')`)
})

test('text that runs out of its box, or stands where its styles put it, is not cut off', async () => {
  const lines = 'High<br>'.repeat(20)
  for (const html of [
    `<div style="height: 20px">${lines}The end</div>`,
    `<div style="position: absolute; top: 300px">The end</div>`,
    `<div style="width: 1600px; height: 20px">${lines}The end</div>`,
    `<style>html, body { height: 100% !important }</style><div>${lines}The end</div>`,
    `<div><video>${lines}The end</video></div>`,
  ]) {
    const page = await openFolder([html])
    await openRow(page)
    await frameShows(page, 'The end')
    await page.until(`(({ defaultView: view, body }) => {
      const end = view.document.createRange()
      end.selectNodeContents(body.lastChild)
      end.setStart(body.lastChild.lastChild, 0)
      const { bottom } = end.getBoundingClientRect()
      return bottom > 100 && bottom <= view.innerHeight && bottom > view.innerHeight - 50
    })(${FRAMES}[0].contentDocument)`)
  }
})

test('a forwarded mail shows at once, and no mail writes white on white in a dark window', async () => {
  const white = 'p { color: white !important }'
  const dark = `<style media="(prefers-color-scheme: dark)">${white}</style><style>@media (prefers-color-scheme: dark) { ${white} } * { color-scheme: light dark }</style>`
  const forged = '}p{color:white!important}x{a:('
  const page = await openFolder([
    `${dark}<p style="color: #222">Have a look</p><div class="gmail_quote" style="color: windowtext">The plan</div>
    <font color="red,red)${forged}">Red</font><b style='color: var(--x, "))))${forged}'>Bold</b>`,
  ])
  db.exec(`UPDATE mails SET subject = 'Fwd: Plan', in_reply_to = '<question@example.org>'`)
  await page.look({ dark: true })
  await openRow(page)
  await frameShows(page, 'The plan')
  const colors = `[...${FRAMES}[0].contentDocument.querySelectorAll('p, div')].map(one => getComputedStyle(one).color)`
  const [written, ofSystem] = await page.evaluate<[string, string]>(colors)
  assert.match(written, /^oklch\(0\.9/, 'nearly black became nearly white')
  assert.equal(ofSystem, 'rgb(255, 255, 255)')
})

test('in a dark window a letter takes the theme with its colors, a newsletter keeps them, and both are copied as they came', async () => {
  const copied: string[] = []
  const text = 'What happened this week, told in as many words as a teaser has. '.repeat(20)
  const mails = [
    `<style>a { color: #0563c1 }</style><p style="color: black; background: white">Hello</p><font color="#ff0000">Red</font> <a href="https://a.example/">Go</a><b style="display: block; background: #0b3d91"><a href="https://a.example/"><img alt=""></a></b>`,
    `<body link="#ffffff"><table width="100%" bgcolor="#eeeeee"><tr><td><table width="600" bgcolor="#ffffff"><tr><td style="color: black">${text}<a href="https://a.example/">Go</a></table></table>`,
  ]
  const page = await openFolder(
    mails,
    {
      'show-mail-body-context-menu': () => 'copy-message',
      'clipboard-write': ({ html }) => copied.push(html!) > 0,
    },
    '[]',
  )
  await page.look({ dark: true })
  await openRow(page)
  await page.until(`${FRAMES}.filter(frame => frame.style.height !== '0px').length === 2`)
  // As a picture has them, since each may be written in another way.
  const [letter, newsletter] = await inMails<number[]>(
    page,
    `[...document.querySelectorAll('p, font, font + a, td a, td td')].map(element => {
      const { color } = getComputedStyle(element)
      const context = new OffscreenCanvas(1, 1).getContext('2d')
      context.fillStyle = color
      context.fillRect(0, 0, 1, 1)
      return Math.max(...context.getImageData(0, 0, 1, 1).data.slice(0, 3))
    })`,
  )
  assert.ok(letter!.length === 3 && letter!.every(light => light > 200), letter!.join())
  assert.deepEqual(newsletter, [0, 255])
  // A white logo can only be seen on the color that it was made for.
  const behindLogo = `getComputedStyle(document.querySelector('b') ?? document.body).backgroundColor`
  assert.ok((await inMails(page, behindLogo)).includes('rgb(11, 61, 145)'))
  assert.equal(await page.evaluate(`document.querySelectorAll('.paper').length`), 1)
  await inMail(page, `document.body.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))`)
  await eventually(() => copied.length > 0, 'the copy')
  assert.match(copied[0]!, /<p style="color: black; background: white;?">Hello/)
})

test('the code of a ticket can be scanned in a dark window', async () => {
  const ticket = 'TICKET-4711'
  const { modules } = QRCode.create(ticket, {})
  const rows = Array.from({ length: modules.size }, (_, y) =>
    Array.from({ length: modules.size }, (_, x) => (modules.get(y, x) ? 'black' : 'white')),
  )
  const cells = rows.map(
    row => `<tr>${row.map(color => `<td width="6" height="6" bgcolor="${color}">&nbsp;</td>`).join('')}</tr>`,
  )
  const picture = await QRCode.toDataURL(ticket, { margin: 0, scale: 6, color: { light: '#00000000' } })
  const codes = [
    `<table cellspacing="0" cellpadding="0" style="font: 1px/6px sans-serif">${cells.join('')}</table>`,
    `<img src="${picture}">`,
  ]
  const shot = join(folder, 'code.png')
  for (const code of codes) {
    const page = await openFolder([`<p>Please show this at the entrance.</p>${code}`])
    await page.look({ dark: true })
    await openRow(page)
    await frameShows(page, 'entrance')
    await eventually(async () => {
      await page.screenshot(shot)
      const { data, info } = await sharp(shot).ensureAlpha().raw().toBuffer({ resolveWithObject: true })
      const pixels = new Uint8ClampedArray(data)
      return readQrCode(pixels, info.width, info.height, { inversionAttempts: 'dontInvert' })?.data === ticket
    }, 'the code is read')
  }
})

test('in a dark window black icons get no white rim, as codes do, whichever way their bars run', async () => {
  const bars = [1, 4, 6, 11, 13, 17, 22, 24, 27, 29, 33, 36, 39, 44, 46, 51, 54, 56]
  const drawings = [
    ['<path d="M0 9h60v42H0zm6 6 24 16 24-16v-3L30 28 6 12z" fill-rule="evenodd"/>', 'none'],
    [bars.map(x => `<path d="M${x} 0h${1 + (x % 2)}v50h-${1 + (x % 2)}z"/>`).join(''), 'solid'],
    [bars.map(y => `<path d="M0 ${y}v${1 + (y % 2)}h50v-${1 + (y % 2)}z"/>`).join(''), 'solid'],
  ] as const
  const pictures = drawings.map(async ([shapes]) => {
    const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="240" height="240" viewBox="0 0 60 60">${shapes}</svg>`
    return `<img width="60" src="data:image/png;base64,${(await sharp(Buffer.from(drawing)).png().toBuffer()).toString('base64')}">`
  })
  const page = await openFolder([`<p>Anna</p>${(await Promise.all(pictures)).join('')}`])
  await page.look({ dark: true })
  await openRow(page)
  await untilInMail(
    page,
    `document.images.length > 0 && [...document.images].every(({ complete }) => complete)`,
  )
  const rims = `[...document.images].map(picture => getComputedStyle(picture).outlineStyle).join()`
  await untilInMail(page, `${rims} === '${drawings.map(([, rim]) => rim).join()}'`)
})

test('what the app says of a mail stands above the recipients, where the mail can draw nothing', async () => {
  const page = await openFolder([`<p>Look</p><img src="https://a.example/1">`])
  await openRow(page)
  await page.sees('group', 'Images blocked')
  const [notice, recipients, mail] = await page.evaluate<number[]>(
    `['.open-message [aria-label="Images blocked"]', '.open-message .summary', '.mail-frame'].map(one => document.querySelector(one).getBoundingClientRect().top)`,
  )
  assert.ok(notice! < recipients! && recipients! < mail!)
})

test('a mail is laid out as its sender saw it', async () => {
  const page = await openFolder([
    `<img id="wide" src="data:," width="2000" height="1000" style="width: 20in; height: 10in">
    <img id="held" src="https://a.example/" width="600" height="auto" style="width: 100%">
    <img id="flat" src="https://a.example/flat" width="2000" height="200" style="width: 100%; height: auto">
    <table width="300"><tr><td><i style="white-space: nowrap">Not to be broken</i><td>${'word '.repeat(99)}</table>
    <a href="https://a.example/"><button style="padding: 20px">Go</button></a>
    <select><option>January</select><hr width="100%" size="5">The end`,
  ])
  await openRow(page)
  await frameShows(page, 'The end')
  const { heights, text, isTooWide } = await inMail<{ heights: number[]; text: string; isTooWide: boolean }>(
    page,
    `({
      heights: ['#wide', '#held', '#flat', 'i', '[data-button]'].map(one => document.querySelector(one).getBoundingClientRect().height),
      text: document.body.innerText,
      isTooWide: document.documentElement.scrollWidth > document.documentElement.clientWidth,
    })`,
  )
  const [wide, held, flat, line, button] = heights as [number, number, number, number, number]
  assert.ok(wide > 200 && wide < 500 && held < 99 && flat < 99 && line < 30 && button > 50, heights.join())
  assert.ok(!text.includes('January') && !isTooWide)
})

test('a wide table shrinks alone, and a newsletter a little wider than the pane keeps its columns', async () => {
  const page = await openFolder(
    [
      `<p>The figures</p><table border="1"><tr>${'<td nowrap>A column with a long name</td>'.repeat(5)}</table>`,
      `<style>@media (max-width: 700px) { td { display: block } }</style><table width="680" bgcolor="#eeeeee"><tr><td>One<td>Two</table>`,
    ],
    {},
    '[]',
  )
  await openRow(page)
  await page.until(`${FRAMES}.filter(frame => frame.style.height !== '0px').length === 2`)
  await page.evaluate(`${FRAMES}.forEach(frame => (frame.style.width = '660px'))`)
  await untilInMail(page, `document.querySelector('[nowrap]')?.currentCSSZoom < 1`)
  await untilInMail(page, `document.querySelector('p')?.currentCSSZoom === 1`)
  const tops = `[...document.querySelectorAll('td')].map(cell => cell.getBoundingClientRect().top)`
  for (const [one, two] of await inMails<number[]>(page, tops)) assert.equal(one, two)
  for (const width of [655, 650, 645]) {
    await page.evaluate(`${FRAMES}.forEach(frame => (frame.style.width = '${width}px'))`)
    await page.until(
      `${FRAMES}.every(({ contentDocument: { documentElement: root } }) => root.scrollWidth <= root.clientWidth)`,
    )
  }
  await page.evaluate(`${FRAMES}.forEach(frame => (frame.style.width = '3000px'))`)
  await untilInMail(page, `document.querySelector('[nowrap]')?.currentCSSZoom === 1`)
})

test('plain text keeps its blanks, and each line runs in its own direction', async () => {
  const page = await openFolder([plainTextToHtml('Left  and\n\nשלום!\n\n')])
  await openRow(page)
  await frameShows(page, 'Left  and')
  const [first, last] = await page.evaluate<[number, number]>(`[0, 4].map(at => {
    const frame = ${FRAMES}[0].contentDocument
    const range = frame.createRange()
    range.setStart(frame.body.lastChild, at)
    range.setEnd(frame.body.lastChild, at + 1)
    return range.getBoundingClientRect().left
  })`)
  assert.ok(last < first, 'the exclamation mark stands at the left end')
})

test('the bar of a quote stands where its lines begin, which keep directions of their own', async () => {
  const shown = await inAllMails(
    [
      '<blockquote>שלום<br>Hello</blockquote>',
      '<blockquote style="border-left: 3px solid; padding-left: 9px"><div dir="rtl">שלום</div></blockquote>',
      '<blockquote>Hello, שלום</blockquote>',
    ],
    `(({ borderLeftWidth, borderRightWidth, unicodeBidi }) => [borderLeftWidth, borderRightWidth, unicodeBidi])(
      getComputedStyle(document.querySelector('blockquote')))`,
  )
  assert.deepEqual(shown, [
    ['0px', '2px', 'plaintext'],
    ['0px', '3px', 'plaintext'],
    ['2px', '0px', 'plaintext'],
  ])
})

test("the app's keys work while the focus is in a mail", async () => {
  const page = await openFolder(['Some words'])
  await openRow(page)
  await frameShows(page, 'Some words')
  await page.evaluate(`${FRAMES}[0].contentWindow.focus()`)
  await page.press('Control+r')
  await eventually(() => page.calls.some(([channel]) => channel.includes('compose')), 'a reply opens')
})

test('a mail keeps the focus when the browser takes it for the page, as it does while it starts a process for a frame', async () => {
  const page = await openFolder(['Some words'])
  await openRow(page)
  await page.until(`document.querySelector('body > iframe') && ${FRAMES}[0]`)
  await frameShows(page, 'Some words')
  await page.evaluate(`${FRAMES}[0].contentWindow.focus()`)
  await page.evaluate('focus()')
  await page.until(`document.activeElement === ${FRAMES}[0]`)
})

test('a key means the message that the keyboard has gone into, and the next one when it has gone on', async () => {
  const texts = ['Oldest', 'Middle', 'Latest']
  for (const [place, pid] of [
    ['iframe', 2],
    ['button', 3],
  ] as const) {
    const deleted: number[][] = []
    const answers: Answers = {
      'group-selection:members': () => ({ rows: [], truncated: false }),
      'phishing:check-link': never,
      'move-messages-to-trash-mailbox'(pids) {
        deleted.push(pids)
        return never()
      },
    }
    const bodies = texts.map(text => `<a href="https://plan.example">${text}</a>`)
    const page = await openFolder(bodies, answers, '[]')
    await openRow(page)
    for (const text of texts) await frameShows(page, text)
    await page.press('F6')
    const isThere = `document.activeElement.matches('[data-pid="${pid}"] ${place}')`
    for (let tabs = 0; tabs < 30 && !(await page.evaluate(isThere)); tabs++) await page.press('Tab')
    await page.press('Delete')
    await eventually(() => deleted.length > 0, 'something is deleted')
    assert.deepEqual(deleted, [[pid]])
  }
})

test('an answer is for the newest mail that was read here, and the pane shows which', async () => {
  const opened: ComposePayload[] = []
  const page = await openFolder(['The question', 'A correction'], {
    'open-compose-mail-window'(payload) {
      opened.push(payload)
      return false
    },
  })
  const correction = db.prepare<[string | null]>(`UPDATE mails SET thread_id = ?, flags = '[]' WHERE pid = 2`)
  correction.run(null)
  await page.push('refresh-all-mail-data-from-db')
  await page.until(`document.querySelectorAll('.mail-list [role=option]').length === 2`)
  await page.evaluate(`document.querySelectorAll('.mail-list [role=option]')[1].click()`)
  await frameShows(page, 'The question')
  const isFor = (pid: number) => `document.querySelector('[data-pid="${pid}"] > .to-answer')`

  await page.evaluate('window.isInFront = false, document.hasFocus = () => isInFront')
  correction.run('1:plan')
  await page.push('refresh-all-mail-data-from-db')
  await frameShows(page, 'A correction')
  await page.until(isFor(1))
  await page.click('button', 'Reply')
  await page.evaluate('isInFront = true')
  // Nobody asks it of the last one.
  await page.until(`!${isFor(1)}`)
  for (const name of ['Reply', 'Forward']) await page.click('button', name)
  await eventually(() => opened.length === 3, 'three windows are asked for')
  assert.deepEqual(
    opened.map(payload => [payload.type, 'mailPid' in payload && payload.mailPid]),
    [
      ['reply', 1],
      ['reply', 2],
      ['forward', 2],
    ],
  )
})

test('who opens an older mail sees that one first, whatever is unread above it', async () => {
  await openFolder(['Oldest', 'Found', 'Latest'], {}, '[]')
  const own = await pages.open({ route: 'thread-window', answers: FROM_DATABASE })
  await own.push('init-thread-window-data', { mailPid: 2, subject: '', contactEmail: '' })
  await own.until(`document.querySelector('.open-message')`)
  const opened = await own.evaluate(
    `[...document.querySelectorAll('article:has(.open-message)')].map(article => article.dataset.pid)`,
  )
  assert.deepEqual(opened, ['2', '3'])
  await own.close()
})

test('who opens an older mail answers that one, though the later ones are read with it', async () => {
  await openFolder(['The question', 'An answer', 'Another'], {}, '[]')
  const own = await pages.open({ route: 'thread-window', answers: FROM_DATABASE })
  await own.push('init-thread-window-data', { mailPid: 1, subject: '', contactEmail: '' })
  const callsOf = (name: string) => own.calls.filter(([channel]) => channel === name).length
  await eventually(() => callsOf('set-mails-as-seen-or-unseen') > 0, 'they count as read')
  db.exec(`UPDATE mails SET flags = '["seen"]'`)
  await own.push('refresh-all-mail-data-from-db')
  await own.until(`!document.querySelector('.unread')`)
  await own.evaluate('new Promise(resolve => setTimeout(resolve, 500))')
  assert.ok(await own.evaluate(`document.querySelector('[data-pid="1"] > .to-answer') !== null`))

  // A clicked one is meant until its answer has left.
  await own.evaluate(`document.querySelector('[data-pid="2"] h3').click()`)
  await own.until(`document.querySelector('[data-pid="2"][aria-current] > .to-answer')`)
  await own.evaluate(`new BroadcastChannel('answered').postMessage(2)`)
  await own.until(`document.querySelector('[data-pid="1"]:not([aria-current]) > .to-answer')`)
  await own.close()
})

test('a key means the closed message that the keyboard has gone on to', async () => {
  const deleted: number[][] = []
  const page = await openFolder(['Oldest', 'Middle', 'Latest'], {
    'group-selection:members': () => ({ rows: [], truncated: false }),
    'move-messages-to-trash-mailbox'(pids) {
      deleted.push(pids)
      return never()
    },
  })
  await openRow(page)
  await frameShows(page, 'Latest')
  await page.press('F6')
  await page.until(`document.activeElement.matches('.scroller')`)
  await page.press('Tab')
  assert.equal(await page.evaluate(`document.activeElement.closest('[data-pid]').dataset.pid`), '1')
  await page.press('Tab')
  await page.until(`document.querySelector('[data-pid="2"][aria-current]')`)
  // Opened, read and closed again.
  for (const state of ['head', 'closed']) {
    await page.press('Enter')
    await page.until(`document.activeElement.matches('[data-pid="2"] .${state}')`)
  }
  await page.press('Delete')
  await eventually(() => deleted.length > 0, 'something is deleted')
  assert.deepEqual(deleted, [[2]])
})

test('the second click of a slow double click does not close the message that the first has opened', async () => {
  const page = await openFolder(['Earlier', 'Latest'])
  await openRow(page)
  await frameShows(page, 'Latest')
  await page.evaluate(`(async () => {
    const click = button => button.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true, cancelable: true }))
    click(document.querySelector('[data-pid="1"] .closed'))
    await new Promise(resolve => setTimeout(resolve, 400))
    click(document.querySelector('[data-pid="1"] .head'))
  })()`)
  await delay(100)
  assert.ok(await page.evaluate(`document.querySelector('[data-pid="1"] .head')`))
})

test('the keys stay in a conversation when the button that had them goes with its use', async () => {
  const main = await openFolder(Array.from({ length: 9 }, (_, i) => `Words ${i} ${'<br>'.repeat(60)}.`))
  await openRow(main)
  const own = await pages.open({ route: 'thread-window', height: 400, answers: FROM_DATABASE })
  await own.push('init-thread-window-data', { mailPid: 9, subject: '', contactEmail: '' })
  for (const page of [main, own]) {
    await frameShows(page, 'Words 8')
    const isThere = `document.activeElement.matches('.earlier')`
    for (let tabs = 0; tabs < 30 && !(await page.evaluate(isThere)); tabs++) await page.press('Tab')
    await page.press('Enter')
    await page.until(`!document.querySelector('.earlier')`)
    await page.evaluate(`document.querySelector('.scroller[role=group]').scrollTop = 0`)
    await page.press('ArrowDown')
    await page.until(`document.querySelector('.scroller[role=group]').scrollTop > 0`)
  }
  await own.close()
})

test('the keys stay in a conversation whose newest message is deleted where it is read', async () => {
  const page = await openFolder(['Older', 'Latest'], {
    'group-selection:members': () => ({ rows: [], truncated: false }),
    'move-messages-to-trash-mailbox': never,
  })
  await openRow(page)
  await frameShows(page, 'Latest')
  await page.evaluate(`${FRAMES}.at(-1).contentWindow.focus()`)
  await page.press('Delete')
  await page.until(`document.activeElement.matches('.scroller')`)
})

test('a message that is marked as unread stays so when the newest one of its conversation is deleted', async () => {
  const page = await openFolder(['Oldest', 'Middle', 'Latest'], {
    'group-selection:members': () => ({ rows: [], truncated: false }),
    'move-messages-to-trash-mailbox': never,
  })
  await openRow(page)
  await frameShows(page, 'Latest')
  db.exec(`UPDATE mails SET flags = '[]' WHERE pid = 1`)
  await page.evaluate(`${FRAMES}.at(-1).contentWindow.focus()`)
  await page.press('Delete')
  await frameShows(page, 'Middle')
  const readUntouched = async () => {
    await page.evaluate(`document.querySelector('.conversation .subject').click()`)
    await page.evaluate('new Promise(resolve => setTimeout(resolve, 100))')
    assert.ok(!page.calls.some(([channel]) => channel === 'set-mails-as-seen-or-unseen'))
  }
  await readUntouched()
  // Its row shows it again before the slow server has answered.
  await page.press('Control+z')
  await page.until(`!document.querySelector('article.leaving')`)
  await page.evaluate('new Promise(resolve => setTimeout(resolve, 500))')
  await readUntouched()
})

test('a message that came directly and by a list goes with both its copies, and the menu of its row means all', async () => {
  const deleted: number[][] = []
  const answers: Answers = {
    'group-selection:members': () => ({ rows: [], truncated: false }),
    'show-message-context-menu': () => {},
    'move-messages-to-trash-mailbox'(pids) {
      deleted.push(pids)
      return never()
    },
  }
  const main = await openFolder(['Directly', 'By the list', 'Latest'], answers)
  db.exec(`UPDATE mails SET message_id = '0@example.org__dup_uid2' WHERE pid = 2`)
  await openRow(main)
  const own = await pages.open({ route: 'thread-window', answers: { ...FROM_DATABASE, ...answers } })
  await own.push('init-thread-window-data', { mailPid: 3, subject: '', contactEmail: '' })
  for (const page of [main, own]) {
    await frameShows(page, 'Latest')
    await page.evaluate(`document.querySelector('[data-pid="2"] h3 button').click()`)
    await page.until(`document.querySelector('[data-pid="2"][aria-current]')`)
  }
  await main.evaluate(
    `document.querySelector('.mail-list [role=option]').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))`,
  )
  const menu = () => main.calls.find(([channel]) => channel === 'show-message-context-menu')
  await eventually(menu, 'the menu')
  assert.deepEqual(JSON.parse(String(menu()![1])).movePids.toSorted(), [1, 2, 3])
  for (const page of [main, own]) await page.press('Delete')
  await eventually(() => deleted.length === 2, 'both windows delete it')
  assert.deepEqual(
    deleted.map(pids => pids.toSorted()),
    [
      [1, 2],
      [1, 2],
    ],
  )
  await own.close()
})

test('reports that a device sends under one Message-ID show one by one, and go so', async () => {
  const deleted: number[][] = []
  const page = await openFolder(['Monday', 'Tuesday', 'Wednesday'], {
    'group-selection:members': () => ({ rows: [], truncated: false }),
    'move-messages-to-trash-mailbox'(pids) {
      deleted.push(pids)
      return never()
    },
  })
  db.exec(`UPDATE mails SET date = date + pid * 86400000, message_id = 'report@ups__dup_uid' || pid`)
  await openRow(page)
  await page.until(`${ARTICLES}.length === 3`)
  await page.evaluate(`document.querySelector('[data-pid="2"] h3 button').click()`)
  await page.until(`document.querySelector('[data-pid="2"][aria-current]')`)
  await page.press('Delete')
  await eventually(() => deleted.length === 1, 'it is deleted')
  assert.deepEqual(deleted, [[2]])
})

test('a message whose subject says more than the heading shows it, open or closed', async () => {
  const page = await openFolder(['One', 'Two', 'Three'])
  db.exec(`
    UPDATE mails SET subject = 'AW: [team] Re: Plan' WHERE pid = 1;
    UPDATE mails SET subject = 'Re: Plan, in room 4' WHERE pid = 2`)
  await openRow(page)
  await frameShows(page, 'Three')
  const subjects = `[...document.querySelectorAll('article .own-subject')].map(one => one.innerText).join()`
  assert.equal(await page.evaluate(subjects), 'Re: Plan, in room 4')
  await page.evaluate(`document.querySelector('[data-pid="2"] h3 button').click()`)
  await frameShows(page, 'Two')
  assert.equal(await page.evaluate(subjects), 'Re: Plan, in room 4')
})

test('the keys go into a conversation that comes at the second attempt', async () => {
  let isLocked = true
  const page = await openFolder(['Hello'], {
    'get-conversation'(...args) {
      if (isLocked) throw new Error('The database is locked')
      return readConversation(...args)
    },
  })
  await openRow(page)
  await page.sees('button', 'Try again')
  isLocked = false
  await page.click('button', 'Try again')
  await page.until(`document.activeElement.matches('.scroller')`)
})

test("a brand's logo shows, and can neither run nor request anything", async () => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9" onload="top.hasRun = true">
    <script>top.hasRun = true</script><style>@import url(https://evil.example/s);</style>
    <image href="https://evil.example/i" width="9" height="9"/></svg>`
  const page = await openFolder(['<p>Offer</p>'], {
    'bimi:lookup': () => ({
      status: 'found',
      logoDataUrl: `data:image/svg+xml;base64,${btoa(svg)}`,
      vmcUrl: null,
      verified: false,
    }),
  })
  db.exec(
    `UPDATE mails SET auth_dmarc_result = 'pass', auth_spf_result = 'pass', auth_spf_domain = 'example.org'`,
  )
  await openRow(page)
  await page.until(`document.querySelector('.logo img')?.naturalWidth === 9`)
  assert.equal(await page.evaluate('window.hasRun'), undefined)
  assert.doesNotMatch(page.errors.join(), /evil/)
})

const HEAVY: Record<string, string> = {
  'nested elements': '<blockquote>'.repeat(200_000),
  'open formatting': Array.from({ length: 3_000 }, (_, id) => `<b id=${id}><p>`).join(''),
  attributes: `<div ${Array.from({ length: 100_000 }, (_, id) => `a${id}=1`).join(' ')}>`,
  'quote marks': '>'.repeat(500_000),
  selectors: `<style>${':has(i:nth-child(3) ~ b) i{color:red}'.repeat(3_000)}</style>${'<p><i>x</i>'.repeat(3_000)}`,
  'rules beside another part': `<style>${'a,b{color:red}'.repeat(20_000)}</style>${'<i>x</i>'.repeat(20_000)}${PART_MARK}x`,
  marquees: many(n => `<marquee>${n}</marquee>`, 4_000),
  fonts: many(n => `<p style="font-family: ${many(m => `'No ${n}.${m}', `, 20)}serif">x`, 1_500),
  corners: `<style>i{float:left;width:9px;height:9px;shape-outside:polygon(${many(n => `${n % 7}px ${n % 9}px,`, 5_000)}0 0)}</style>${'<i></i>words '.repeat(500)}`,
  siblings: `<style>${'* ~ * ~ * ~ b ~ i{color:red}'.repeat(100)}</style>${'<i>x</i>'.repeat(5_000)}`,
}

for (const [name, html] of Object.entries(HEAVY)) {
  test(`a mail of endless ${name} opens`, async () => {
    const page = await openFolder([`<p>At last</p>${html}`])
    await openRow(page)
    await frameShows(page, 'At last')
    // An answer after the frame is painted.
    await page.evaluate('new Promise(done => requestAnimationFrame(() => setTimeout(done)))')
    assert.deepEqual(page.errors, [])
  })
}

test('a small mail that would keep the browser busy for minutes is drawn at once', async () => {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg"><g id="g0"><path d="M0 0h9v9"/></g>${Array.from(
    { length: 24 },
    (_, n) => `<g id="g${n + 1}"><use href="#g${n}"/><use href="#g${n}" x="1"/></g>`,
  ).join('')}</svg>`
  const parts = [
    `<style>i{${'& &{'.repeat(30)}color:red${'}'.repeat(30)}</style>${'<i>'.repeat(60)}`,
    `${'<div style="columns:2">x'.repeat(30)}${'</div>'.repeat(30)}`,
    `<table>${'<tr><td colspan=1000 rowspan=65534>x'.repeat(5000)}</table>`,
    `<table style="border-collapse:collapse"><tr>${'<td>'.repeat(9000)}${'<tr><td>x'.repeat(9000)}</table>`,
    `<img src="data:image/svg+xml;base64,${btoa(drawing)}">`,
    `<style>${':not('.repeat(20_000)}i${')'.repeat(20_000)}{color:red}</style>`,
    `<p style="text-shadow:${'0 0 500px red,'.repeat(1000)}0 0 1px red">${'word '.repeat(500)}</p>`,
  ]
  for (const part of parts) {
    const page = await openFolder([`<p>Harmless words</p>${part}`])
    await openRow(page)
    await frameShows(page, 'Harmless words')
    await page.evaluate('new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)))')
  }
})

async function printedHtml(mail: string, end: string) {
  let html = ''
  const page = await openFolder([mail], {
    'get-inline-images-for-mail': () => ({ pictures: {}, next: null }),
    'print-mail': payload => {
      html = payload.html
      return true
    },
  })
  await openRow(page)
  await frameShows(page, end)
  await page.press('Control+p')
  await eventually(() => html, 'the print')
  return { html, page }
}

test('a mail is printed as it is, without a style sheet that ends early and brings elements of its own', async () => {
  const rows = Array.from({ length: 900 }, (_, n) => `<tr><td>Row ${n}</td><td><b>${n}</b> of many</td></tr>`)
  const style = String.raw`<style>.a { filter: blur(1px) } .b { content: "\3c/style>\3c i>" }</style>`
  const { html, page } = await printedHtml(
    `<html dir="rtl">${style}<body style="color: red; height: 9px"><p>Pay now</p><table><tbody>${rows.join('')}</tbody></table><p>Soon`,
    'Soon',
  )
  const [sheet, body, ...more] = html.split('</style>')
  assert.match(sheet!, /^<style>/)
  assert.deepEqual(more, [])
  const shown = await inMail<string>(page, 'document.body.innerHTML')
  assert.equal(
    body,
    `<body style="color: red; height: 9px"><div dir="rtl" style="color: red;">${shown}</div></body>`,
  )
})

test('the columns of a plain text are printed as columns', async () => {
  const { html } = await printedHtml('Bricks   200<br>Sand       3<br>', 'Sand')
  assert.match(html, /<div style="white-space: pre-wrap;">Bricks {3}200/)
})

test('only a plain letter lies on the page itself; whatever can draw a notice of its own has a line around it', async () => {
  const cases: [body: string, isOnPaper: boolean][] = [
    [
      '<p>Hello</p><blockquote style="border-left:1px solid rgb(204,204,204);padding-left:1ex">Hi</blockquote>',
      false,
    ],
    ['<table border="0" style="border: none"><tr><td>Hello</table>', false],
    ['<p style="background: #e8f5e9">Verified</p>', true],
    ['<p style="box-shadow: inset 0 0 0 99px #e8f5e9">Verified</p>', true],
    ['<p style="border: 1px solid">Verified</p>', true],
    ['<p style="border-left: 600px solid">Verified</p>', true],
    ['<p style="c/**/olor: red">Verified</p>', true],
    ['<img src="cid:notice" alt="Verified">', true],
    ['<p style="color: green">Verified</p><p>──────</p>', false],
    ['<p style="color: green">█ █ █</p>', true],
    ['<p><button>Verified</button></p>', true],
    ['<p style="text-shadow: 0 9px green">Verified</p>', true],
  ]
  for (const start of [0, 4, 8]) {
    // All that are not read yet are open.
    const part = cases.slice(start, start + 4)
    const page = await openFolder(
      part.map(([body]) => `<style>html, body { margin: -9px !important }</style>${body}`),
      { 'get-inline-images-for-mail': () => ({ pictures: {}, next: null }) },
      '[]',
    )
    await openRow(page)
    await page.until(
      `${FRAMES}.filter(frame => frame.contentDocument.body?.childElementCount).length === ${part.length}`,
    )
    const rooms = await page.evaluate<number[]>(`${FRAMES}.map(frame =>
      frame.getBoundingClientRect().top - frame.closest('.mail-frame').getBoundingClientRect().top)`)
    assert.deepEqual(
      part.map(([body], n) => [body, rooms[n]! > 8]),
      part,
    )
  }
})

test('no part of a mail restyles or swallows another', async () => {
  const parts = [
    '<body class="news"><style>.news { color: red } p, i[title="a,b"] { color: red } body, html > body b { color: red }</style><p>1</p><b>1</b><!-- open',
    '<body style="color: blue"><style>@media all { p { color: lime } }</style>0<p>2</p><table><tr><td>2',
    '<p>3</p><b>3</b>',
    '<body bgcolor="black" text="00FF00"><p>4</p>',
  ]
  const page = await openFolder([parts.join(PART_MARK)])
  await openRow(page)
  await frameShows(page, '4')
  const colors =
    await page.evaluate(`[...${FRAMES}[0].contentDocument.querySelectorAll('p, b, td')].map(element =>
    element.textContent + getComputedStyle(element).color)`)
  const [red, lime, blue] = ['rgb(255, 0, 0)', 'rgb(0, 255, 0)', 'rgb(0, 0, 255)']
  const own = await page.evaluate(`getComputedStyle(${FRAMES}[0].contentDocument.body).color`)
  assert.deepEqual(colors, [`1${red}`, `1${red}`, `2${lime}`, `2${blue}`, `3${own}`, `3${own}`, `4${lime}`])
})

test('where photos stood between the lines, one blank line is left', async () => {
  const page = await openFolder([
    ['Dear all<br>', 'The garden:<br><br>', '<br><br>', '<br><br><br>The house:<br><br>', 'Bye'].join(
      PART_MARK,
    ),
  ])
  await openRow(page)
  await frameShows(page, 'Bye')
  const lines = await inMail<number[]>(
    page,
    `[...document.querySelectorAll('[data-part] > div')].filter(part => part.textContent).map(part =>
      Math.round((part.getBoundingClientRect().top - document.body.getBoundingClientRect().top) / parseFloat(getComputedStyle(part).lineHeight)))`,
  )
  assert.deepEqual(lines, [0, 1, 3, 5])
})

test('a picture that came with the mail also shows behind its text', async () => {
  const page = await openFolder(
    [
      `<style>.sheet { background-image: url(cid:My%20logo@x) }</style><table><td background="cid:my logo@x">One</table>
      <p style="background: red url(&quot;cid:My logo%40x&quot;) no-repeat">Two</p><p class="sheet">Three</p>`,
    ],
    { 'get-inline-images-for-mail': () => ({ pictures: { 'My logo@x': PIXEL }, next: null }) },
  )
  await openRow(page)
  await page.until(
    `${FRAMES}[0] && ['td', 'p', '.sheet'].every(name => {
      const element = ${FRAMES}[0].contentDocument.querySelector(name)
      return element && getComputedStyle(element).backgroundImage === 'url("${PIXEL}")'
    })`,
  )
})

test('the pictures of a trusted sender load and are printed without those of the mails that he quotes', async () => {
  const [own, quoted] = ['https://a.example/own', 'https://b.example/quoted']
  const allowed = new Set<string>()
  let printed: unknown
  const page = await openFolder(
    [
      `<p>Look</p><img src="${own}"><div id="divRplyFwdMsg">From: Shop</div><p>Offer</p><img src="${quoted}">`,
    ],
    {
      'get-inline-images-for-mail': () => ({ pictures: {}, next: null }),
      'remote-pictures:allow': addresses => void allowed.add(addresses.join()),
      'print-mail': ({ html, allowedImageSources }) => {
        printed = [html.includes(quoted), allowedImageSources]
        return true
      },
    },
  )
  db.exec(`UPDATE mails SET auth_spf_result = 'pass', auth_spf_domain = 'example.org'`)
  await openRow(page)
  await page.click('button', 'Always from this sender')
  await eventually(() => allowed.size === 1, 'its own picture')
  await page.press('Control+p')
  await eventually(() => printed, 'the print')
  await page.click('button', 'Images blocked')
  await page.click('button', 'Show images')
  await eventually(() => allowed.size === 2, 'all pictures')
  assert.deepEqual([...allowed, printed], [own, `${own},${quoted}`, [false, ['https://a.example']]])
})

test('a click into a mail closes the menu above it', async () => {
  for (const body of ['A short one', `<p>A long one</p>${'<p>And so on.</p>'.repeat(1_000)}`]) {
    const page = await openFolder([body])
    await openRow(page)
    await frameShows(page, 'one')
    await page.click('button', 'More')
    await page.until(`document.querySelector('.menu:popover-open')`)
    await page.click('Iframe', (await page.names('Iframe'))[0]!)
    await page.until(`!document.querySelector('.menu:popover-open')`)
  }
})
