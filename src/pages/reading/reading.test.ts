/*
 * Runs the real app once against a mail server and checks how its windows show mail: folded
 * quotes, read marks, hostile HTML, attachments and what stays on disk. All tests share that one
 * app and mailbox, so their order matters: the conversation read in the first is the one that gets
 * a new reply in the second. Most steps wait for a text in a mail's frame before they act. The
 * last test kills the app, so nothing that needs it can follow.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { eventually } from '#test/pages/hands.ts'
import { findSecrets } from '#test/secrets.ts'
import { testMail } from '#test/syncedAccount.ts'

const W = 'https://witness.example'
/**
 * The parts try different ways to run script or load something. Scripts set a flag on the top
 * window, where a test can read it, and remote addresses share one host. "Harmless words" tells
 * the tests that the mail is drawn.
 */
const HOSTILE = [
  `<a href="javascript:top.hacked = true">Click</a><p>Harmless words</p>`,
  `<script>top.hacked = true</script><img src=x onerror="top.hacked = true">`,
  `<meta http-equiv="refresh" content="0; url=${W}/refresh"><base href="${W}/">`,
  `<link rel="stylesheet" href="${W}/link"><link rel="prefetch" href="${W}/prefetch">`,
  `<style>@import "${W}/import"; @font-face { font-family: f; src: url(${W}/font) } p { font-family: f; background: u\\72l(${W}/escaped) }</style>`,
  `<img src="${W}/img" srcset="${W}/srcset 2x"><table background="${W}/table"><tr><td>x</table>`,
  `<svg onload="top.hacked = true"><image href="${W}/svg"/></svg><video poster="${W}/poster" src="${W}/video" autoplay></video>`,
  `<iframe src="${W}/frame"></iframe><object data="${W}/object"></object><form action="${W}/form"><input autofocus type=image src="${W}/input"></form>`,
  `<div style="position: fixed; inset: -100vh; background: red"></div>`,
  `<math><mtext><table><mglyph><style><!--</style><img title="--&gt;&lt;img src=1 onerror=top.hacked=true&gt;">`,
].join('\r\n')

const html = (subject: string, body: string, headers = {}) =>
  testMail({ subject, body, headers: { 'Content-Type': 'text/html; charset=utf-8', ...headers } })

/**
 * The page has no content and is drawn blank, so a test can look for a canvas but not for words.
 */
const PDF = `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]>> endobj
trailer <</Root 1 0 R>>`

/**
 * With a delay of 0 an open mail is marked as read without a wait. The In-Reply-To header ties the
 * reply to "Plan". The long mail adds 3,000 × 18 = 54,000 characters to the hostile HTML.
 */
const { app, main, imap, openMail, close } = await startAppWithMail({
  settings: { appSettings: { hasCompletedFirstRun: true, mail: { markAsReadDelaySeconds: 0 } } },
  mails: [
    testMail({ subject: 'Plan', body: 'The first idea', headers: { 'Message-ID': '<plan@example.org>' } }),
    testMail({
      subject: 'Re: Plan',
      body: 'Agreed, unguessable-words\r\n\r\n> The quoted idea',
      headers: { 'In-Reply-To': '<plan@example.org>' },
    }),
    html('Hostile', HOSTILE),
    html('Long and hostile', `${HOSTILE}<p>${'Many more words.\r\n'.repeat(3_000)}`),
    html('Pictures', `<p>With a picture</p><img src="${W}/allowed.png">`),
    testMail({
      subject: 'Drawing',
      headers: { 'Content-Type': 'multipart/mixed; boundary=b' },
      body: [
        '--b\r\n\r\nSee the file',
        '--b\r\nContent-Type: application/pdf\r\nContent-Disposition: attachment; filename=stairs.pdf',
        `\r\n${PDF}`,
        '--b--',
      ].join('\r\n'),
    }),
  ],
})
after(close)

/**
 * Source text that is evaluated inside the window; it picks the last mail frame in document order.
 */
const FRAME = `[...document.querySelectorAll('.mail-frame iframe')].at(-1)`
/**
 * With `isShown` false this also passes while nothing is drawn yet, so wait for another text of
 * the same mail first.
 */
const frameShows = (text: string, isShown = true) =>
  eventually(async () => (await main.frameTexts()).join().includes(text) === isShown, text)

async function open(subject: string, text: string): Promise<void> {
  await openMail(subject)
  await frameShows(text)
}

test('a reply opens with its quote folded, and its conversation counts as read on the server', async () => {
  // Which of the two the list names is chance: they may arrive in the same second.
  await open('Plan', 'Agreed')
  await frameShows('The quoted idea', false)
  // The button moves while the frames above it find their heights.
  await main.evaluate(`document.querySelector('.unfold').focus()`)
  await main.press('Enter')
  await frameShows('The quoted idea')
  // Asks the server itself, not the app. The subject search matches parts of subjects, so an empty
  // answer covers both "Plan" and "Re: Plan".
  const unread = () => imap.doveadm('search', '-u', ALICE, 'unseen', 'subject', 'Plan')
  await eventually(async () => (await unread()).trim() === '', 'read on the server')
})

test('a reply joins the conversation in its own window too, and is read only once it is in sight there, in front', async () => {
  // Takes the conversation off the main window, which could otherwise mark the new reply as read
  // itself.
  await open('Pictures', 'With a picture')
  const inbox = await main.evaluate<{ pid: number; subject: string }[]>(
    `emailAPI.getMailsForVirtualMailboxPaged('inbox')`,
  )
  const { pid } = inbox.find(({ subject }) => subject === 'Plan')!
  await main.evaluate(`windowAPI.openThreadWindow({ mailPid: ${pid} })`)
  const thread = await app.window('#/thread-window')
  const threadShows = (text: string) =>
    eventually(async () => (await thread.frameTexts()).join().includes(text), `"${text}" is shown`)
  await threadShows('The first idea')
  // The counter starts at 0 and is compared before it grows, so the answer is always false: the
  // window seems to be in the background, and the count tells how often it was asked.
  await thread.evaluate('window.focusChecks = 0; document.hasFocus = () => focusChecks++ < 0')

  const headers = { 'In-Reply-To': '<plan@example.org>' }
  await imap.deliver(ALICE, testMail({ subject: 'Re: Plan, again', body: 'One more thing', headers }))
  await threadShows('One more thing')
  // Two refused checks show that the app had its chance to mark the reply and left it.
  await thread.until('focusChecks > 1')
  const unread = async () => (await imap.doveadm('search', '-u', ALICE, 'unseen', 'subject', 'again')).trim()
  assert.notEqual(await unread(), '')
  // The reply lies below what the window shows.
  const setHeight = (height: string) => `document.querySelector('.scroller').style.height = '${height}'`
  // Now the count grows before the comparison, 1 > 0, so the window always seems to be in front.
  // Only the low scroller still keeps the reply from being read.
  await thread.evaluate(
    `${setHeight('90px')}; window.focusChecks = 0; document.hasFocus = () => ++focusChecks > 0`,
  )
  await thread.until('focusChecks > 2')
  assert.notEqual(await unread(), '')
  // An empty height removes the inline style, so the reply is back in sight at one of the next
  // checks.
  await thread.evaluate(setHeight(''))
  await eventually(async () => (await unread()) === '', 'read on the server')
  await thread.click('button', 'More')
  await thread.sees('menuitem', 'Mark as unread')
  await thread.close()
})

test('hostile mail runs nothing and requests nothing, also after pictures were allowed in another mail', async () => {
  await open('Pictures', 'With a picture')
  await main.click('button', 'Show images')
  // The permission must have taken effect here, or the mails below would prove nothing about it.
  await main.until(`${FRAME}.srcdoc.includes('https:')`)

  for (const [subject, maxHeight] of [
    ['Long and hostile', 20_000],
    ['Hostile', 2_000],
  ] as const) {
    await open(subject, 'Harmless words')
    // The offer is there again, so the permission did not carry over.
    await main.sees('button', 'Show images')
    await main.inFrames(`document.querySelector('a')?.click()`)
    // A picture that failed counts as complete too, so by then its error handler would have had
    // its chance.
    const areComplete = '[...document.images].every(picture => picture.complete)'
    await eventually(
      async () => (await main.inFrames(areComplete)).every(Boolean),
      'the pictures have failed',
    )
    // The frame still holds its mail, so neither the link nor the refresh led it elsewhere.
    await frameShows('Harmless words')
    assert.equal(await main.evaluate('window.hacked'), undefined)
    assert.ok((await main.evaluate<number>(`${FRAME}.offsetHeight`)) < maxHeight)
  }
  // Whatever gets past a frame's policy meets the request gate, which logs it.
  assert.doesNotMatch(app.log(), /file-guard|nav-guard/)
})

test('the preview draws the pages of a PDF', async () => {
  await open('Drawing', 'See the file')
  // `click()` returns undefined, as does a missing button, so each try goes on to ask whether the
  // dialog is open.
  await main.until(
    `document.querySelector('button[title="stairs.pdf"]')?.click() ?? document.querySelector('dialog[open]') !== null`,
  )
  await main.until(`document.querySelector('.attachment-preview canvas') !== null`)
})

test('nothing that was read lies readable in the profile', async () => {
  // Killed, the app can neither tidy up nor write any more while its files are searched for words
  // from the reply in the first test.
  await app.kill()
  assert.deepEqual(findSecrets(app.env.HOME!, { text: Buffer.from('unguessable-words') }), [])
})
