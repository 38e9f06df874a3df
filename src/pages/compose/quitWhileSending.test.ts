/*
 * Quits the app with SIGTERM around the moment of sending, starts it again and checks the outcome
 * on real mail servers as well as in the windows. The tests share one app and one pair of servers,
 * so a test has to leave the app running and the SMTP server accepting mail for the next. What
 * happens after a restart takes its time, hence the repeated checks instead of single ones.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { composeWindowsOf } from '#test/composeWindows.ts'
import { eventually } from '#test/pages/hands.ts'

const { app, imap, smtp, shows, close } = await startAppWithMail()
after(close)
const { open, setDelay } = composeWindowsOf(app)

async function onServer(mailbox: string): Promise<string[]> {
  // Mails flagged as deleted are left out, since they can stay in the mailbox until it is
  // expunged. The subjects are sorted, so the order of arrival does not matter.
  const answer = await imap.doveadm('fetch', '-u', ALICE, 'hdr.subject', 'mailbox', mailbox, 'undeleted')
  return [...answer.matchAll(/^hdr.subject: (.*)/gm)].map(match => match[1]!).sort()
}

async function writeMail(subject: string, to = ['zoe@example.org']) {
  const window = await open({ type: 'new', to, subject })
  // Without a subject, that is where the cursor stands.
  if (!subject) await window.press('Tab')
  await window.type('Good night')
  // Waiting for the saved draft makes sure that there is one to clear away when the mail is sent.
  await window.until(`document.body.innerText.includes('Draft saved')`)
  return window
}

test('a quit at any moment after Send sends the mail once, files it once and leaves no draft', async () => {
  const subjects: string[] = []
  // Four rounds cover a quit right after the click and one 200 ms later, both without an undo
  // delay and within one of five seconds.
  for (const undoSeconds of [0, 5]) {
    for (const pauseMs of [0, 200]) {
      // Each round has its own subject, which later shows whether its mail is lost or doubled.
      const subject = `${undoSeconds} s, ${pauseMs} ms`
      subjects.push(subject)
      await setDelay(undoSeconds)
      const window = await writeMail(subject)
      await window.click('button', 'Send')
      await delay(pauseMs)
      // Exit code 0 shows that the app ended by itself and was not torn down by the signal.
      assert.equal(await app.kill('SIGTERM'), 0)
      assert.doesNotMatch(app.log(), /TypeError/, subject)
      app.start()
      await shows('Inbox')
    }
  }
  const sent = () => smtp.received.map(({ raw }) => /^Subject: (.*)/m.exec(String(raw))![1]!).sort()
  subjects.sort()
  await eventually(() => subjects.every(subject => sent().includes(subject)), 'all mails arrive')
  await eventually(async () => (await onServer('Sent')).length >= subjects.length, 'all copies are filed')
  await eventually(async () => (await onServer('Drafts')).length === 0, 'no draft stays')
  // The waits above accept surplus mails, but this comparison does not: a mail sent or filed twice
  // would make a list longer than the subjects.
  assert.deepEqual([sent(), await onServer('Sent')], [subjects, subjects])
})

test('the next start tells whom the server refused during a quit, and only they get the mail again', async () => {
  // Zoe is still accepted, so the mail is delivered in part and the refusal concerns Bob alone.
  smtp.refuse('recipient', 550, 'No such user', 'bob@example.org')
  const window = await writeMail('For two', ['zoe@example.org', 'bob@example.org'])
  await window.click('button', 'Send')
  assert.equal(await app.kill('SIGTERM'), 0)
  app.start()
  await shows('“For two” did not reach everyone. Refused: bob@example.org (550 No such user)')
  smtp.accept()
  const main = await app.window()
  await main.click('button', 'Outbox')
  await main.click('button', 'Try again')
  // The joined list has to be Bob's address and nothing else, so a second copy to Zoe in the same
  // delivery would fail here.
  await eventually(() => smtp.received.at(-1)!.to.join() === 'bob@example.org', 'the other one gets it')
  await shows('Nothing is waiting')
})

test('a mail that still asked for its subject when the app quit opens again', async () => {
  const window = await writeMail('')
  await window.click('button', 'Send')
  // The question is left unanswered, so the quit comes while the mail is neither sent nor given
  // up.
  await window.until(`document.body.innerText.includes('without a subject')`)
  assert.equal(await app.kill('SIGTERM'), 0)
  app.start()
  // The window has to come back by itself, as nothing is clicked after the start. The recipient
  // shows that it holds the same mail.
  const again = await app.window('compose-mail')
  await again.until(`document.body.innerText.includes('zoe@example.org')`)
})
