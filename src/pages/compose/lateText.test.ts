/*
 * Checks what a compose window does while the text it quotes or the files it forwards are still on
 * their way, or never come. `answerTo` opens a window with prepared answers for its channels,
 * types "Yes" and hands back `come` and `files`, with which a test decides when the text and the
 * files arrive. The tests then read the editor's frame, the messages on the page and `page.calls`,
 * where the calls to the channels are recorded. The mails are told apart by `pid`, and only mail 1
 * changes during a test.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import type { AttachmentExport, MailAttachment } from '#main/attachments/channels.ts'
import type { ComposePayload } from '#main/compose/channels.ts'
import {
  METADATA_BODY_PLACEHOLDER,
  UNAVAILABLE_MAIL_BODY,
} from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { PGP_LOCKED_NOTICE_BODY } from '#main/mime/shared/encryptedNotices.ts'
import { TAKES_KEYS } from '#test/composeWindows.ts'
import { eventually } from '#test/pages/hands.ts'
import { openPages } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

const pages = await openPages()
after(() => pages.close())

/**
 * An expression that is evaluated in the page. Some tests replace its `innerText` to ask the same
 * element for pictures instead.
 */
const TEXT = `document.querySelector('iframe').contentDocument.getElementById('text').innerText`

/**
 * With the placeholder as its body, the text has to come through `fetch-mail-body-on-demand`,
 * which stays open until a test calls `come`.
 */
const source = new Mail({
  pid: 1,
  mail_account_id: 1,
  message_id: 'stairs@example.org',
  subject: 'Stairs',
  date: 1_700_000_000_000,
  mail_from: JSON.stringify([{ name: '', address: 'bob@example.org' }]),
  mail_body: METADATA_BODY_PLACEHOLDER,
})
/** It was closed before the text came. */
const draft = new Mail({
  ...source,
  pid: 2,
  message_id: 'answer@example.org',
  in_reply_to: source.message_id,
  mail_to: source.mail_from,
  mail_body:
    '<div data-text="">Yes<div data-quote="">wrote:<blockquote type="cite"><div data-quote-of="1"></div></blockquote></div></div>',
})
/** Too large to stand in a text. */
const withPhoto = new Mail({ ...source, pid: 6, mail_body: 'The note: <img src="cid:note@x">' })
/**
 * Its `cid` is the one that the text of `withPhoto` names. The cast stands for the fields that
 * these tests do without.
 */
const photo = { cid: '<note@x>', filename: 'note.jpg' } as MailAttachment
/**
 * Same text as `withPhoto`, but listing the attachments of this `pid` throws.
 */
const withUnreadFiles = new Mail({ ...withPhoto, pid: 8 })
/**
 * No attachment in the prepared list has this `cid`, so the picture is lacking in the mail itself.
 */
const fromPhone = new Mail({ ...source, pid: 7, mail_body: 'Lovely! <img src="cid:left-out@x">' })

/** On this device, the number means another mail. */
const draftFromElsewhere = new Mail({
  ...draft,
  pid: 3,
  mail_body: draft.mail_body?.replace('quote-of="1"', 'quote-of="2"'),
})

/** As the server tells a sender who wrote no address. */
const nameless = new Mail({
  ...source,
  pid: 4,
  mail_from: JSON.stringify([{ name: 'Cron Daemon', address: 'MISSING_MAILBOX@MISSING_DOMAIN' }]),
  mail_body: 'All done.',
})

/** Some of them only look like marks. */
const withMarks = new Mail({
  ...source,
  pid: 12,
  mail_body: `<div data-quote-of="9">All done.</div>${' data-lines=""'.repeat(90_000)}`,
})

/** The app ended before the files of the forwarded mail came. */
const forwardWithoutFiles = new Mail({
  ...draft,
  pid: 5,
  in_reply_to: null,
  forwarded_of: nameless.message_id,
  mail_body: '<div data-text="4">Yes</div>',
})

/** Of the user's own, which was sent again, and closed before its files came. */
const sentMail = new Mail({
  ...source,
  pid: 9,
  mailbox_id: '1-Sent',
  in_reply_to: 'question@example.org',
  mail_body: 'Here is the plan.',
})
/**
 * It answers the same question as `sentMail` and forwards nothing, so only `data-text="9"` tells
 * whose files it still needs.
 */
const sentAgain = new Mail({
  ...draft,
  pid: 10,
  in_reply_to: sentMail.in_reply_to,
  mail_body: '<div data-text="9">Yes</div>',
})

/** Together, they are larger than a mail may be. */
const withAlbum = new Mail({ ...source, pid: 11, mail_body: 'Look! <img src="cid:1@x"><img src="cid:2@x">' })
/**
 * One album picture has a little over 700,000 bytes, about 933,000 characters in base64, and fits
 * into 1 MB. Two of them do not, whether counted as bytes or as base64.
 */
const MAX_MB = 1
const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
/**
 * The zero bytes only add size; the data still begins with a whole picture.
 */
const largePicture = Buffer.concat([Buffer.from(PIXEL, 'base64'), Buffer.alloc(700_000)])
const albumPicture = `data:image/png;base64,${largePicture.toString('base64')}`
const album = { '1@x': albumPicture, '2@x': albumPicture }

/**
 * `source` is not among them, because `stored` takes its place and may change while a test runs.
 */
const furtherMails = [
  sentMail,
  sentAgain,
  withAlbum,
  draft,
  draftFromElsewhere,
  nameless,
  withMarks,
  forwardWithoutFiles,
  withPhoto,
  fromPhone,
  withUnreadFiles,
]

/** Opens an answer to a mail whose text the server has yet to give. */
async function answerTo(
  payload: ComposePayload = { type: 'reply', mailPid: 1 },
  draftFiles: (typeof plan)[] = [],
) {
  const text = Promise.withResolvers<Mail | null>()
  // All exports in one window share this promise, so a repeated request gets the same files.
  const files = Promise.withResolvers<AttachmentExport>()
  // Mail 1 as it is at the moment. `come` and the decryption replace it, and each
  // `get-mail-for-mailpid` reads it anew.
  let stored = source
  const page = await pages.open({
    route: 'compose-mail',
    settings: { compose: { maxAttachmentSizeMB: MAX_MB } },
    answers: {
      ...calmAnswers([accountRecord(1, 'Studio', { Sent: 0 })]),
      'get-mail-for-mailpid': pid => [stored, ...furtherMails].find(mail => mail.pid === Number(pid)),
      'get-inline-images-for-mail': pid => ({ pictures: pid === withAlbum.pid ? album : {}, next: null }),
      'get-attachments-for-mailpid': pid => {
        if (pid === withUnreadFiles.pid) throw new Error('The database is locked')
        // The same list for each of the other mails. What counts as lacking therefore depends on
        // which `cid` the text names.
        return [photo, ...Object.keys(album).map(cid => ({ ...photo, cid }))]
      },
      'get-draft-attachments-for-prefill': () =>
        draftFiles.map((file, id) => ({ ...file, id, filepath: file.filePath, mime_type: null })),
      'fetch-mail-body-on-demand': () => text.promise,
      'choose-files': () => [{ ...plan, ext: 'pdf' }],
      'export-mail-attachments-to-temp': () => files.promise,
      'crypto:ensure-mail-content': () => {
        // Only a mail with exactly this body can be decrypted. After that its text is plain, so a
        // second call answers 'not-encrypted'.
        const isEncrypted = stored.mail_body === UNAVAILABLE_MAIL_BODY
        if (isEncrypted) stored = new Mail({ ...source, mail_body: '<p>It was encrypted.</p>' })
        return { status: isEncrypted ? 'done' : 'not-encrypted', changed: isEncrypted }
      },
      'smtp:preflight-crypto': () => ({ ok: true }),
      'save-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
      'update-draft-mail': () => ({ ok: true, pid: 2, adopted: [] }),
    },
  })
  await page.push('init-compose-mail-data', { mailAccountId: 1, ...payload })
  await page.until(TAKES_KEYS)
  await page.type('Yes')
  // A mail may leave through either channel, so both count.
  const sent = () =>
    page.calls.filter(([channel]) => /^(schedule-delayed-send|send-smtp-mail)$/.test(channel))
  return {
    page,
    sent,
    files,
    // Null means that the text cannot be had. Otherwise `stored` is set before the promise
    // resolves, so that a window that then reads the mail again finds the new body.
    come(body: string | null) {
      if (body !== null) stored = new Mail({ ...source, mail_body: body })
      text.resolve(body === null ? null : stored)
    },
  }
}

test('an answer can be written while the text that it quotes is still fetched', async () => {
  const { page, come } = await answerTo()
  await page.until(`${TEXT}.startsWith('Yes')`)
  come('<p>The stairs are narrow.</p>')
  await page.until(`/^Yes[^]*wrote:[^]*The stairs are narrow/.test(${TEXT})`)
})

/**
 * Without a `cid` it can't be taken for a picture in the text, so it is always a candidate for
 * attaching.
 */
const plan = { filePath: '/tmp/plan.pdf', filename: 'plan.pdf', size: 9, cid: null }
const allFiles: AttachmentExport = { status: 'ok', files: [plan], expected: 1, saved: 1 }

test('a quote that is still fetched cannot be copied into another mail, and the user hears of it', async () => {
  // `come` is never called here, so the quote is still waiting when it is copied.
  const { page } = await answerTo()
  await page.evaluate(`document.querySelector('iframe').contentWindow.focus()`)
  for (const key of ['Control+a', 'Control+c']) await page.press(key)
  const { page: other } = await answerTo({ type: 'new' })
  await other.evaluate(`document.querySelector('iframe').contentWindow.focus()`)
  await other.press('Control+v')
  await other.until(`${TEXT}.includes('wrote:')`)
  await other.until(`document.body.innerText.includes('could not be loaded and are missing here')`)
  assert.equal(await other.evaluate(`${TEXT.replace('innerText', `querySelector('img')`)}`), null)
  for (const window of [page, other]) await window.close()
})

test('a forward that is closed while its files are still fetched keeps them', async () => {
  const { page, files } = await answerTo({ type: 'forward', mailPid: 4 })
  // Undefined until something is saved, hence the `?.` in the first wait. Quotes inside the body
  // are escaped in JSON, which is why the patterns below look for a backslash before each.
  const saved = () =>
    JSON.stringify(page.calls.findLast(([channel]) => /^(save|update)-draft-mail$/.test(channel)))
  // Makes the window save as it does on closing, yet leaves it open, so that the files can still
  // arrive.
  await page.evaluate(`void dispatchEvent(new Event('beforeunload', { cancelable: true }))`)
  await eventually(() => saved()?.includes('Yes'), 'what was typed is saved')
  // The 4 is the forwarded mail whose files are still awaited. Once they are attached,
  // `comingFilesOf` is null again and the mark is empty.
  assert.match(saved(), /data-text=\\"4\\"/)
  files.resolve(allFiles)
  await eventually(() => saved().includes('plan.pdf'), 'the draft is saved with its file')
  assert.match(saved(), /data-text=\\"\\"/)
})

test('only an answer lacks a photo that is too large for the text: a forward takes it along', async () => {
  const lacksSome = `document.body.innerText.includes('are missing here')`
  // Where the files can't be read, nobody can tell.
  for (const { pid: mailPid } of [withPhoto, withUnreadFiles]) {
    const answer = await answerTo({ type: 'reply', mailPid })
    await answer.page.until(lacksSome)
  }
  const { page, files } = await answerTo({ type: 'forward', mailPid: 6 })
  files.resolve(allFiles)
  await page.sees('button', 'Remove plan.pdf')
  // Looked at only after the files are attached, when a warning would have had its occasion.
  assert.equal(await page.evaluate(lacksSome), false)
})

test('an answer quotes as many photos as may leave, and says that it lacks the others; a forward has them all', async () => {
  for (const [type, photos] of [
    ['reply', 1],
    ['forward', 2],
  ] as const) {
    // The answer keeps the one picture that fits and says so about the other; the forward shows
    // both and stays silent.
    const { page } = await answerTo({ type, mailPid: withAlbum.pid })
    await page.until(`${TEXT.replace('innerText', `querySelectorAll('img').length`)} === ${photos}`)
    await page.until(`document.body.innerText.includes('are missing here') === ${type === 'reply'}`)
  }
})

test('nothing is said to be missing where the mail itself lacks a picture that it names', async () => {
  for (const type of ['reply', 'forward'] as const) {
    const { page } = await answerTo({ type, mailPid: 7 })
    await page.until(`${TEXT}.includes('Lovely!')`)
    assert.equal(await page.evaluate(`document.body.innerText.includes('are missing here')`), false)
  }
})

test('a forward whose files could not be had asks for them again when its draft is opened', async () => {
  const { page, files } = await answerTo({ type: 'forward', mailPid: 4 })
  // After 'failed', `comingFilesOf` keeps its value, so the saved text still names mail 4 and a
  // reopened draft can ask again.
  files.resolve({ status: 'failed', files: [], expected: 1, saved: 0 })
  await page.until(`document.body.innerText.includes('could not be loaded')`)
  await page.evaluate(`void dispatchEvent(new Event('beforeunload', { cancelable: true }))`)
  const saved = () => JSON.stringify(page.calls.findLast(([channel]) => channel === 'save-draft-mail'))
  await eventually(() => saved()?.includes('Yes'), 'the draft is saved')
  assert.match(saved(), /data-text=\\"4\\"/)
})

test('a forward gets its files when the app ended before they came, but none twice that was attached by hand', async () => {
  const { page, files } = await answerTo({ type: 'editdraft', mailPid: 5 })
  // Attaches `plan.pdf` by hand, through the answer to `choose-files`, while the export is still
  // open.
  await page.press('Control+Shift+a')
  await page.sees('button', 'Remove plan.pdf')
  // Files are compared by size and name. "9 plan.pdf" is already there and is skipped, "9 map.pdf"
  // is new and is attached.
  files.resolve({ ...allFiles, files: [plan, { ...plan, filename: 'map.pdf' }] })
  await page.sees('button', 'Remove map.pdf')
  const names = (await page.names('button')).filter(name => name.startsWith('Remove '))
  assert.deepEqual(names, ['Remove plan.pdf', 'Remove map.pdf'])
})

test('a mail that is sent again gets its files, too, when its draft was closed before they came', async () => {
  const { page, files } = await answerTo({ type: 'editdraft', mailPid: sentAgain.pid })
  files.resolve(allFiles)
  await page.sees('button', 'Remove plan.pdf')
})

test('of a forward whose files could not be had, those come no more that the user left out by hand', async () => {
  // Here `plan.pdf` came with the draft itself. One exported file that was already in the draft
  // shows that the user had made a choice, so `map.pdf` is not added either.
  const { page, files } = await answerTo({ type: 'editdraft', mailPid: 5 }, [plan])
  const isWorking = `document.body.innerText.includes('Preparing attachments')`
  // Without waiting for the work to begin, the wait for its end could succeed before anything had
  // started.
  await page.until(isWorking)
  files.resolve({ ...allFiles, files: [plan, { ...plan, filename: 'map.pdf' }] })
  await page.until(`!${isWorking}`)
  const names = (await page.names('button')).filter(name => name.startsWith('Remove '))
  assert.deepEqual(names, ['Remove plan.pdf'])
})

test('who pressed Send before the files came still reads afterwards that the mail has not left', async () => {
  const { page, files } = await answerTo({ type: 'editdraft', mailPid: 5 })
  await page.until(`document.body.innerText.includes('Preparing attachments')`)
  await page.click('button', 'Send')
  const isTold = `document.body.innerText.includes('The attachments are not ready yet')`
  await page.until(isTold)
  files.resolve(allFiles)
  await page.sees('button', 'Remove plan.pdf')
  // Evaluated once, without waiting: the message has to be there still, not to appear again.
  assert.ok(await page.evaluate(isTold))
})

test('a forward asks for the files of an encrypted mail once that was opened', async () => {
  const { page, come, files } = await answerTo({ type: 'forward', mailPid: 1 })
  // The text arrives as that of a mail not yet decrypted, so the window has to go through
  // `crypto:ensure-mail-content`.
  come(UNAVAILABLE_MAIL_BODY)
  files.resolve(allFiles)
  await page.sees('button', 'Remove plan.pdf')
  const [opened, listed] = ['crypto:ensure-mail-content', 'export-mail-attachments-to-temp'].map(wanted =>
    page.calls.findIndex(([channel]) => channel === wanted),
  )
  // The order matters because an encrypted mail has no files to export until its text was read.
  assert.ok(opened! < listed!)
})

test('an answer does not quote the address that a server made up for its sender', async () => {
  const { page } = await answerTo({ type: 'reply', mailPid: 4 })
  // The pattern wants "wrote:" right after the name, so an address in between would fail it.
  await page.until(`/, Cron Daemon wrote:[^]*All done/.test(${TEXT})`)
})

test('no mark in the mail that it quotes makes an answer wait for another text', async () => {
  const { page } = await answerTo({ type: 'reply', mailPid: 12 })
  const saved = () => JSON.stringify(page.calls.findLast(([channel]) => /^(save|update)-draft/.test(channel)))
  // Asks for a save on each try, since an early one may come before the quote is in the text.
  const isSaved = async () => {
    await page.evaluate(`void dispatchEvent(new Event('beforeunload', { cancelable: true }))`)
    return saved()?.includes('All done')
  }
  await eventually(isSaved, 'the draft is saved with its quote')
  // The quoted mail brought its own `data-quote-of="9"`. Saved along, it would make the reopened
  // draft wait for mail 9.
  assert.doesNotMatch(saved(), /data-quote-of/)
})

test('an encrypted mail is decrypted for the answer when nobody has opened it yet', async () => {
  const { page, come } = await answerTo()
  come(UNAVAILABLE_MAIL_BODY)
  await page.until(`${TEXT}.includes('It was encrypted')`)
})

test('an answer to an encrypted mail that stays locked lacks its text, and does not quote the notice', async () => {
  const { page, come } = await answerTo()
  // This body is not the one that the prepared decryption reacts to, so the mail stays as it is.
  come(PGP_LOCKED_NOTICE_BODY)
  await page.until(`document.body.innerText.includes('could not be loaded')`)
  // The locked notice speaks of encryption, so this word in the text would show that it was
  // quoted.
  assert.doesNotMatch(await page.evaluate<string>(TEXT), /encrypted/)
})

test('an answer is held back when the text that it quotes turns out to be missing only after Send', async () => {
  const { page, come, sent } = await answerTo()
  // Pressed while the fetch is still open, so whether the quote can be had is not known yet.
  await page.click('button', 'Send')
  come(null)
  await page.until(TAKES_KEYS)
  await page.until(`document.body.innerText.includes('Email not sent')`)
  await eventually(() => page.calls.some(([channel]) => channel === 'save-draft-mail'), 'the draft is saved')
  // Neither of the two sending channels may have been called, although Send was pressed.
  assert.deepEqual(sent(), [])
})

test('a draft that still lacks its quote opens at once, and the quote comes later', async () => {
  const { page, come } = await answerTo({ type: 'editdraft', mailPid: 2 })
  await page.until(`${TEXT}.includes('Yes')`)
  come('<p>The stairs are narrow.</p>')
  await page.until(`${TEXT}.includes('The stairs are narrow')`)
  const saved = () => JSON.stringify(page.calls.filter(([channel]) => channel === 'update-draft-mail').at(-1))
  await eventually(() => saved()?.includes('The stairs are narrow'), 'the draft is saved with its quote')
  // With the text in its place the mark has to go, or the draft would look for its quote again
  // when it is next opened.
  assert.doesNotMatch(saved(), /data-quote-of/)
})

test('a draft whose quote cannot be had keeps waiting for it, which no recipient sees', async () => {
  const { page, come, sent } = await answerTo({ type: 'editdraft', mailPid: 2 })
  come(null)
  // The user has read that the quote is missing before pressing Send, so unlike in the test above
  // the mail does leave.
  await page.until(`document.body.innerText.includes('could not be loaded')`)
  await page.click('button', 'Send')
  await eventually(() => sent().length > 0, 'the mail leaves')
  const [[, mail]] = sent() as unknown as [[string, { mail_body: string }]]
  assert.doesNotMatch(mail.mail_body, /data-quote-of/)
  const saved = page.calls.filter(([channel]) => channel === 'update-draft-mail')
  // The draft and the mail that leaves differ here on purpose: only the draft keeps the mark, so
  // it can still get its quote later.
  assert.match(JSON.stringify(saved.at(-1)), /data-quote-of/)
})

test('a draft from another device says that its quote is missing, and takes no other', async () => {
  // Its mark names mail 2, which exists here but is `draft`, not the mail with the `message_id`
  // that it answers.
  const { page } = await answerTo({ type: 'editdraft', mailPid: 3 })
  await page.until(`document.body.innerText.includes('could not be loaded')`)
  // One "Yes" was typed by `answerTo`, the other stood in the draft. Nothing follows "wrote:", so
  // no text of another mail was taken.
  assert.equal((await page.evaluate<string>(TEXT)).trim(), 'YesYes\nwrote:')
})
