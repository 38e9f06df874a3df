/*
 * Drives the running app by keys and clicks, and checks on the mail server that each command and
 * its undo reached the right messages. The tests share one app, one account and one conversation,
 * "Stairs", so they run in order and each has to leave that conversation complete for the next.
 * What the pages show is awaited in the window, what the folders hold is asked of the server. The
 * last test ends the app and starts it again, so nothing that uses `main` can follow it.
 */
import { after, beforeEach, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { ALICE, openMail as openMailIn, startAppWithMail } from '#test/appWithMail.ts'
import { eventually } from '#test/pages/hands.ts'
import { testMail } from '#test/syncedAccount.ts'

const { app, imap, main, openMail, close } = await startAppWithMail({
  mails: [
    testMail({ subject: 'Lease' }),
    testMail({ subject: 'Stairs', headers: { From: 'anna@example.org', 'Message-ID': '<1@example.org>' } }),
  ],
})
after(close)
// On a slow machine an open mail would count as read in the middle of a test.
await main.evaluate(`store.set('appSettings.mail.markAsReadMode', 'manual')`)

// The list goes by the server's time of arrival, which has whole seconds.
for (const [from, id, answered] of [
  ['bob@example.org', 2, 1],
  ['dmitri@example.org', 3, 2],
] as const) {
  const second = Math.floor(Date.now() / 1000)
  // Started at 100.7, `second` is 100 and the wait lasts until after 101.1. So each reply arrives
  // in a later whole second than the mail before it, and the order in the list is certain.
  await eventually(() => Date.now() / 1000 > second + 1.1, 'the next second')
  const headers = {
    From: from,
    'Message-ID': `<${id}@example.org>`,
    'In-Reply-To': `<${answered}@example.org>`,
  }
  await imap.deliver(ALICE, testMail({ subject: 'Re: Stairs', headers }))
}

/**
 * Yields the part before the @ of each sender, sorted and joined, with repeats kept: two mails
 * from bob and one from anna give `anna,bob,bob`. No match gives an empty string, which the tests
 * use to say that nothing is there.
 */
const sendersIn = async (folder: string, ...search: string[]) => {
  const found = await imap.doveadm('fetch', '-u', ALICE, 'hdr.from', 'mailbox', folder, ...search)
  return (found.match(/\w+(?=@)/g) ?? []).sort().join()
}
/**
 * Asks again until the list is exactly equal, so one mail too many fails as well as one too few.
 */
const holds = (folder: string, senders: string, ...search: string[]) =>
  eventually(async () => (await sendersIn(folder, ...search)) === senders, `${folder} holds ${senders}`)

/**
 * This is source text, not an element: it is put into larger expressions that the page evaluates,
 * and finds the article anew each time.
 */
const message = (sender: string) =>
  `[...document.querySelectorAll('article')].find(one => one.innerText.includes('${sender}@'))`

/** Its name also tells how many mails are unread. */
const clickOn = (name: string) =>
  `[...document.querySelectorAll('[role=treeitem]')].find(row => row.innerText.startsWith('${name}')).click()`

const openShortcuts = async () => {
  await main.press('F10')
  await main.click('menuitem', 'Help')
  await main.click('menuitem', 'Keyboard shortcuts')
}

/** As the pointer does it: the focus goes along, and the click is counted. A key's is not. */
const click = (element: string) =>
  main.evaluate(`(element => {
    element.closest('button, [tabindex]').focus()
    element.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true }))
  })(${element})`)

// The count covers the whole conversation wherever its messages lie: it still has to be three
// after a later test has left anna's in the archive.
beforeEach(async () => {
  await openMail('Stairs')
  await main.until(`document.querySelectorAll('article').length === 3`)
})

test('commands act on the message of a conversation that was opened or clicked last, and on no other', async () => {
  // The newest has come last, and opens by itself.
  await main.until(`${message('dmitri')}.querySelector('.head')`)
  // The message starts out open, so the first click closes it and takes the mark of the current
  // one away; the second brings both back.
  for (const isOpen of [false, true]) {
    await click(`${message('dmitri')}.querySelector('h3 button')`)
    await main.until(`${message('dmitri')}.querySelector('${isOpen ? '.head' : '.closed'}')`)
    await main.until(`${message('dmitri')}.matches('[aria-current]') === ${isOpen}`)
  }
  await click(`${message('bob')}.querySelector('h3 + *')`)
  await main.until(`${message('bob')}.matches('[aria-current]')`)
  // Ctrl+L, where that letter's key types a sign, as two do on a Hebrew keyboard.
  const pressed = `{ key: "'", code: 'KeyL', keyCode: 76, ctrlKey: true, bubbles: true, cancelable: true }`
  // The event's `key` is a quote sign, so the shortcut can only be recognised by the physical key.
  await main.evaluate(`document.activeElement.dispatchEvent(new KeyboardEvent('keydown', ${pressed}))`)
  const compose = await app.window('compose-mail')
  await eventually(
    async () => (await compose.frameTexts()).join().includes('From: bob@example.org'),
    "Bob's message is forwarded",
  )
  await compose.close()

  await main.press('Delete')
  await holds('Trash', 'bob')
  await main.until(`document.querySelectorAll('article').length === 2`)
  // No message is clicked in between: with bob's gone, the same key has to take dmitri's next.
  await main.press('Delete')
  await holds('Trash', 'bob,dmitri')
  // The bob who is left sent "Lease", which belongs to no conversation here. After both undos he
  // is therefore listed twice.
  await holds('INBOX', 'anna,bob')

  // Step by step, the latest first.
  await main.press('Control+z')
  await holds('Trash', 'bob')
  await main.press('Control+z')
  await holds('INBOX', 'anna,bob,bob,dmitri')
})

test('a conversation is flagged and marked as unread whole', async () => {
  const markAllAsRead = async () => {
    await main.click('button', 'Folder options')
    await main.click('menuitem', 'Mark all as read')
    await holds('INBOX', '', 'unseen')
  }
  await markAllAsRead()
  await main.click('button', 'Flag')
  await main.click('menuitem', 'Blue')
  await holds('INBOX', 'anna,bob,dmitri', 'flagged')
  await main.press('Control+Shift+u')
  // The search by subject also finds "Re: Stairs" and keeps "Lease" out, which was marked as read
  // too and has to stay so.
  await holds('INBOX', 'anna,bob,dmitri', 'unseen', 'subject', 'Stairs')

  await markAllAsRead()
  // Four commands were given and three are taken back: the second "Mark all as read", then the
  // unread mark, then the flag.
  await main.press('Control+z')
  await holds('INBOX', 'anna,bob,dmitri', 'unseen', 'subject', 'Stairs')

  await main.press('Control+z')
  await holds('INBOX', 'anna,bob,dmitri', 'flagged')
  await main.press('Control+z')
  await holds('INBOX', '', 'flagged')
})

test('in a window of its own, an undo takes back what was done there last, though the main window has it in hand', async () => {
  await main.evaluate(`windowAPI.openThreadWindow({
    mailPid: Number(${message('dmitri')}.dataset.pid),
  })`)
  const own = await app.window('#/thread-window')
  await own.until(`document.querySelectorAll('article').length === 3`)
  await own.press('Control+Shift+l')
  await holds('INBOX', 'anna,bob,dmitri', 'flagged')
  await own.evaluate(`${message('bob')}.querySelector('h3 button').click()`)
  await own.until(`${message('bob')}.matches('[aria-current]')`)
  // Only bob's message is current by now, though the flag before went to all three. The two undos
  // thus differ in reach: one mail comes back, still flagged, then three lose their flag.
  await own.press('Delete')
  await holds('Trash', 'bob')
  await own.press('Control+z')
  await holds('Trash', '')
  await holds('INBOX', 'anna,bob,dmitri', 'flagged')
  await own.press('Control+z')
  await holds('INBOX', '', 'flagged')
  await own.close()
})

test('an undo leaves a flag that another device has changed since', async () => {
  await openMail('Lease')
  await main.click('button', 'Flag')
  await main.click('menuitem', 'Blue')
  await holds('INBOX', 'bob', 'flagged', 'keyword', '$MailFlagBit2')
  // What changes while the app still looks at the folder shows only after the next sync.
  await delay(3_000)
  // The mail stays flagged and loses only the keyword, so the list shows it in red. The undo now
  // finds another state than its command left, and has to report that and keep the flag.
  await imap.doveadm('flags', 'remove', '-u', ALICE, '$MailFlagBit2', 'mailbox', 'INBOX', 'subject', 'Lease')
  await main.until(`document.querySelector('.mail-list').innerHTML.includes('Red')`)
  // The original is bound because `now` fails without its object. The replacement is an own
  // property of `performance`, so deleting it at the end uncovers the real clock again.
  await main.evaluate(`{
    const clock = performance.now.bind(performance)
    performance.now = () => clock() + 60_000
  }`)
  await main.press('Control+z')
  await main.until(`document.body.innerText.includes('Could not be undone: Flag')`)
  await holds('INBOX', 'bob', 'flagged')
  await main.evaluate('delete performance.now')
})

test('a tag goes to the clicked message or to its whole conversation, and undoing it leaves it on those that had it', async () => {
  await main.evaluate(`${message('anna')}.querySelector('h3 button').click()`)
  await main.until(`${message('anna')}.matches('[aria-current]')`)
  const sendersOfTagged = `channelAPI.invoke('get-mails-for-tag', 'Rent').then(mails =>
    mails.map(mail => mail.mail_from[0].address.split('@')[0]).sort().join())`
  const tagged = (senders: string) =>
    eventually(async () => (await main.evaluate(sendersOfTagged)) === senders, `only ${senders} tagged`)
  const tagWithRent = async () => {
    await main.press('Control+t')
    await main.fill('Find or create a tag', 'Rent')
    await main.press('Enter')
  }
  await tagWithRent()
  await tagged('anna')
  await main.click('button', 'Done')
  // The archive command follows the clicked message as the tag did, so anna's alone moves. It is
  // not undone: the last check looks for her in the archive.
  await main.press('Control+e')
  await holds('Archive', 'anna')

  // A click on the subject turns the commands from the one message to the whole conversation.
  await main.evaluate(`document.querySelector('.conversation .subject').click()`)
  await tagWithRent()
  await tagged('anna,bob,dmitri')
  // Another dialog takes the place of this one.
  await openShortcuts()
  await main.sees('dialog', 'Keyboard shortcuts')
  await main.press('Escape')
  await main.misses('dialog', 'Keyboard shortcuts')
  await main.press('Control+z')
  // The second tagging added something only for bob and dmitri, since anna had the tag already.
  // Its undo may take it from those two alone.
  await tagged('anna')
  await holds('Archive', 'anna', 'keyword', 'Rent')
})

test('what was redirected is redirected again, and does not pass for written by the user', async () => {
  await imap.deliver(ALICE, testMail({ subject: 'Passed on', headers: { To: ALICE } }), 'Sent')
  await main.press('F5')
  await main.evaluate(clickOn('Sent'))
  await openMail('Passed on')
  await main.click('button', 'More')
  await main.click('menuitem', 'Send again…')
  await main.sees('dialog', 'Redirect this email?')
  await main.click('button', 'Cancel')
  // The next test opens "Stairs" from the list again, so the inbox has to be back in view.
  await main.evaluate(clickOn('Inbox'))
})

test('neither another dialog nor the key that quits drops a half-written note', async () => {
  await main.click('button', 'More')
  await main.click('menuitem', 'Note')
  await main.fill('Your note on this email', 'Call back')
  await openShortcuts()
  await main.sees('dialog', 'Save your changes?')
  // Escape answers the question without dropping the note, so the quit key meets the same unsaved
  // text. Enter then saves it, and the app has to run on for the next test.
  await main.press('Escape')
  await main.misses('dialog', 'Save your changes?')
  await main.press('Control+q')
  await main.sees('dialog', 'Save your changes?')
  await main.press('Enter')
  await main.until(`document.body.innerText.includes('Call back')`)
})

test('a half-written note is kept when the app ends, also behind the lock', async () => {
  const password = 'as long as it has to be'
  await main.click('button', 'More')
  await main.click('menuitem', 'Note')
  await main.fill('Your note on this email', 'Call back on Monday')
  await main.evaluate(`securityAPI.setMasterPassword({ password: '${password}' })`)
  // `void` drops the promise, so the evaluation does not wait for the locking to end; the password
  // box shows when it is done.
  await main.evaluate('void securityAPI.lockApp()')
  await main.sees('textbox', 'Master password')
  await app.kill()
  app.start()
  // `main` belonged to the process that was killed, so the new one needs a window handle of its
  // own.
  const again = await app.window()
  await again.fill('Master password', password)
  await again.press('Enter')
  await openMailIn(again, 'Stairs')
  // The full sentence matters, as the test before has already saved "Call back" on this
  // conversation.
  await again.until(`document.body.innerText.includes('Call back on Monday')`)
})
