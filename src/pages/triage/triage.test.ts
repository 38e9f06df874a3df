import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { eventually } from '#test/pages/hands.ts'
import { testMail } from '#test/syncedAccount.ts'

const { app, main, imap, shows, openMail, close } = await startAppWithMail({
  mails: [testMail({ subject: 'Lease' })],
})
after(close)

const NOTE = 'Ask <kim@example.org> about deposit & keys'

const onServer = (what: string, ...search: string[]) =>
  eventually(async () => (await imap.doveadm('search', '-u', ALICE, ...search).catch(() => '')).trim(), what)

async function chooseFromMore(item: string): Promise<void> {
  await main.click('button', 'More')
  await main.click('menuitem', item)
}

test('a mail gets a tag, a note and a follow-up, is snoozed and brought back', async () => {
  await openMail('Lease')
  await main.click('button', 'Tags')
  await main.fill('Find or create a tag', 'Workshop')
  await main.press('Enter')
  await onServer('the keyword', 'keyword', 'Workshop')
  const tells = (text: string) =>
    main.until(`document.querySelector('dialog [role=status]').innerText === '${text}'`)
  await tells('Tagged “Workshop”')
  for (const text of ['Tag “Workshop” removed', 'Tagged “Workshop”']) {
    await main.type('work')
    await main.press('Enter')
    await tells(text)
  }
  await onServer('the keyword again', 'keyword', 'Workshop')
  await main.click('button', 'Done')

  await chooseFromMore('Note')
  await main.fill('Your note on this email', NOTE)
  await main.click('button', 'Save')
  await shows(NOTE)

  await chooseFromMore('Follow up…')
  await main.click('button', 'Remind me')
  await eventually(
    async () => (await main.names('option')).some(name => /follow-up/i.test(name)),
    'the mark in the list',
  )
  await main.click('button', 'Cancel follow-up')
  await shows('Waiting for a reply', false)

  await main.click('button', 'Snooze')
  await main.click('menuitem', 'Choose a time…')
  await main.sees('dialog', 'Snooze until when?')
  await main.press('Enter')
  await onServer('snoozed', 'mailbox', 'Snoozed')
  const counted = async () => (await main.names('treeitem')).find(name => /^All Snoozed.*1/.test(name))
  await eventually(counted, 'the count of snoozed mail')
  const listed = async () => (await main.names('treeitem')).some(name => name.startsWith('Snoozed'))
  await eventually(listed, 'the new folder')
  await main.click('treeitem', (await counted())!)
  await openMail('Lease')
  await shows(NOTE)
  await main.evaluate(
    `document.querySelector('.mail-list .row').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))`,
  )
  await main.sees('menuitem', 'Remove snooze')
  await main.press('Escape')
  await main.misses('menuitem', 'Remove snooze')
  await main.click('button', 'Bring back now')
  await onServer('back with its tag', 'mailbox', 'INBOX', 'keyword', 'Workshop')
  assert.deepEqual(await main.accessibilityFaults(), [])
})

test('of two follow-ups in a conversation, each mail shows its own', async () => {
  const headers = { From: 'ben@example.org', 'Message-ID': '<ben@plan>', 'In-Reply-To': '<ann@plan>' }
  const first = { From: 'ann@example.org', 'Message-ID': '<ann@plan>' }
  await imap.deliver(ALICE, testMail({ subject: 'Plan', headers: first }))
  await imap.deliver(ALICE, testMail({ subject: 'Plan', headers }))
  const remindOfBoth = `(async () => {
    const mails = await window.emailAPI.getMailsForVirtualMailboxPaged('inbox', 0, 9)
    const pair = mails.filter(mail => mail.subject === 'Plan' && mail.thread.number_of_mails === 2)
    for (const { pid, mail_from } of pair)
      await window.emailAPI.scheduleFollowUp({ mailPid: pid, remind_at: Date.now() + 1e8, tracked_recipients: [mail_from[0].address] })
    return pair.length === 2
  })()`
  await eventually(() => main.evaluate(remindOfBoth), 'the conversation')
  await main.click('treeitem', (await main.names('treeitem')).find(name => name.startsWith('All Inboxes'))!)
  await openMail('Plan')
  for (const address of [first.From, headers.From]) await shows(`Waiting for a reply from ${address}`)
})

test('a snooze in a window of its own is taken back in the main window, and not what was done there before', async () => {
  await imap.deliver(ALICE, testMail({ subject: 'Survey' }))
  const inInbox = `emailAPI.getMailsForVirtualMailboxPaged('inbox').then(mails => mails.find(({ subject }) => subject === 'Survey')?.pid)`
  await eventually(() => main.evaluate(inInbox), 'the mail')
  await main.evaluate(`${inInbox}.then(mailPid => windowAPI.openThreadWindow({ mailPid }))`)
  const own = await app.window('#/thread-window')
  await own.sees('button', 'Snooze')
  await openMail('Lease')
  await main.click('button', 'Archive')
  await onServer('archived', 'mailbox', 'Archive', 'subject', 'Lease')

  await own.click('button', 'Snooze')
  await own.sees('menuitem', 'Choose a time…')
  await own.click('menuitem', (await own.names('menuitem'))[0]!)
  // Until then the key would mean the archived mail.
  await main.until(`document.querySelector('.toasts').innerText.includes('Snoozed until')`)
  await onServer('snoozed', 'mailbox', 'Snoozed', 'subject', 'Survey')
  await shows('Survey', false)
  await main.press('Control+z')
  await onServer('back', 'mailbox', 'INBOX', 'subject', 'Survey')
  await onServer('still archived', 'mailbox', 'Archive', 'subject', 'Lease')
})

test('Ctrl+Z takes back what was done last, also in the same moment, and nothing else', async () => {
  await imap.deliver(ALICE, testMail({ subject: 'Flyer', headers: { 'Message-ID': null } }))
  await imap.deliver(ALICE, testMail({ subject: 'Roof' }))
  const writeNote = async () => {
    await openMail('Roof')
    await chooseFromMore('Note')
    await main.fill('Your note on this email', 'Call the roofer')
    await main.click('button', 'Save')
    await shows('Call the roofer')
  }
  await writeNote()
  await main.evaluate(`new MutationObserver(() => {
    window.isPinUndone ||= document.body.innerText.includes('Undone: Pin')
  }).observe(document.body, { childList: true, subtree: true })`)
  await openMail('Flyer')
  await chooseFromMore('Pin to top')
  await shows('cannot be pinned')
  await main.press('Control+z')
  await main.press('Control+z')
  await shows('Undone: Note')
  assert.equal(await main.evaluate('window.isPinUndone'), false)

  await writeNote()
  await chooseFromMore('Follow up…')
  await main.sees('button', 'Remind me')
  const pressed = `{ key: 'z', code: 'KeyZ', keyCode: 90, ctrlKey: true, bubbles: true, cancelable: true }`
  await main.evaluate(`(async () => {
    [...document.querySelectorAll('dialog button')].find(button => button.innerText === 'Remind me').click()
    while (document.querySelector('dialog')) await new Promise(resolve => setTimeout(resolve))
    document.activeElement.dispatchEvent(new KeyboardEvent('keydown', ${pressed}))
  })()`)
  await shows('Undone: Follow-up')
  await shows('Call the roofer')

  await chooseFromMore('Follow up…')
  await main.click('button', 'Remind me')
  await main.click('button', 'Cancel follow-up')
  await shows('Waiting for a reply', false)
  await main.press('Control+z')
  await shows('Waiting for a reply')
  // It is set again by then, as another reminder.
  await main.press('Control+z')
  await shows('Waiting for a reply', false)
})
