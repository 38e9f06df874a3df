/*
 * Drives the running app from outside, against a local mail server, SMTP server and display, and
 * checks what becomes of compose windows, drafts and waiting mails when a page dies, an undo comes
 * or the process ends. All tests share one app, one account and its folders, so their order
 * matters: the first creates the account, and later ones count on the mails that earlier ones have
 * sent. Actions go through the API of a page, while results are read from windows, the log or the
 * servers themselves. Line proxies sit between app and servers, so that a test can hold up a
 * command or cut the line.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { type AppWindow, startApp } from '#test/app.ts'
import { startVirtualDisplay } from '#test/servers/display.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startLineProxy } from '#test/servers/lineProxy.ts'
import { startSmtpServer } from '#test/servers/smtp.ts'
import { until } from '#test/syncedAccount.ts'

/** The running app, its compose windows driven through their bridge. */

const user = 'alice@example.test'
const [imap, smtp] = await Promise.all([startDovecot(), startSmtpServer({ withoutTls: true })])
/**
 * The proxies need the ports of the servers, so they start second. Only the app goes through them;
 * doveadm asks the server directly.
 */
const [imapLine, smtpLine] = await Promise.all([startLineProxy(imap.port), startLineProxy(smtp.port)])
const app = await startApp({ args: ['mailto:bob@example.org?subject=From%20the%20start'] })
after(() => Promise.all([app.close(), imap.stop(), smtp.stop(), imapLine.stop(), smtpLine.stop()]))

/**
 * Waits for the bridge, as a page that has just opened may not have it yet. The arguments become
 * JSON inside the evaluated source, so only plain data gets through: no arguments give
 * `aliasAPI.list(...[])`.
 */
const call = <T>(window: AppWindow, method: string, ...args: unknown[]) =>
  window.until('window.emailAPI').then(() => window.evaluate<T>(`${method}(...${JSON.stringify(args)})`))
const composeWindows = () => app.windows().filter(({ url }) => url.includes('compose-mail'))
/**
 * An empty folder gives no match, hence the empty list instead of null.
 */
const subjectsIn = async (folder: string) =>
  (await imap.doveadm('fetch', '-u', user, 'hdr.subject', 'mailbox', folder)).match(
    /(?<=hdr.subject: ).*/g,
  ) ?? []
/**
 * Compares the complete list in its order, so a duplicate fails as well: two copies read
 * "Typed,Typed", which never equals "Typed".
 */
const holds = (folder: string, ...subjects: string[]) =>
  until(async () => String(await subjectsIn(folder)) === String(subjects))

/**
 * Stays 0 until the first test has created the account; the later tests read it when they run.
 */
let accountId = 0
const schedule = async (subject: string, delaySeconds: number) =>
  call<{ sendId: string }>(await app.window(), 'smtpAPI.scheduleDelayedSend', {
    ...{ mail_account_id: accountId, from: user, to: '["bob@example.org"]', mail_body: '<p>Text</p>' },
    subject,
    delaySeconds,
  })

/**
 * Waits until they are gone, because the tests count compose windows and find them by their URL,
 * where a leftover would be mistaken for a new one.
 */
async function closeComposeWindows(): Promise<void> {
  await Promise.all(composeWindows().map(window => window.close()))
  await until(() => composeWindows().length === 0)
}

// The second link carries an encoded line break, %0D%0A, and the title must show a single space in
// its place.
test('mailto links of the first and of a second start open compose windows', async () => {
  await app.window('Pendravell: From the start')
  assert.equal(await app.startSecond(['mailto:bob@example.org?subject=Second%0D%0Astart']), 0)
  await app.window('Pendravell: Second start')
  await closeComposeWindows()

  const main = await app.window()
  const account = await call<{ id: number }>(main, 'emailAPI.createOrUpdateMailaccount', {
    name: 'Alice',
    email_address: user,
  })
  accountId = account.id
  // Turns one server into prefixed fields: "incoming" gives incoming_server, incoming_port and so
  // on, and "outgoing" the same for SMTP.
  const side = (name: string, port: number) =>
    Object.entries({
      server: '127.0.0.1',
      port,
      secure: false,
      starttls: false,
      username: user,
      password: 'secret',
    }).map(([field, value]) => [`${name}_${field}`, value])
  await call(main, 'emailAPI.createOrUpdateMailAccountCredentials', {
    ...{ mail_account_id: accountId, email_address: user, provider: 'imap' },
    ...Object.fromEntries([...side('incoming', imapLine.port), ...side('outgoing', smtpLine.port)]),
  })
  // Drafts go up only once the folders of the account have been listed, so the tests that look
  // into Drafts on the server build on this sync.
  await call(main, 'emailAPI.triggerNewAccountSync', accountId)
})

test('what was typed comes back after the browser is killed, in one window', async () => {
  await call(await app.window(), 'windowAPI.openComposeMailWindow', { type: 'new' })
  const compose = await app.window('#/compose-mail')
  // No draft exists yet, so the subject lives only in this snapshot, and recovery has to make the
  // draft from it.
  await call(compose, 'windowAPI.setSessionEndSnapshot', {
    payload: { mail_account_id: accountId, subject: 'Typed' },
    draftPid: null,
  })
  // Messages and requests of a page arrive in order.
  await call(compose, 'aliasAPI.list')
  app.killBrowser()
  await holds('Drafts', 'Typed')
  await until(() => composeWindows().some(window => window !== compose))

  // Recovery logs the pid of the draft that it saved: "snapshot: saved, draft: 12" yields 12.
  // Asking for that draft again must lead to the window that already holds it, not to a second
  // one.
  const mailPid = Number(/snapshot: saved, draft: (\d+)/.exec(app.log())![1])
  await call(await app.window(), 'windowAPI.openComposeMailWindow', { type: 'editdraft', mailPid })
  await app.window('#/compose-mail')
  assert.equal(composeWindows().length, 1)
  await closeComposeWindows()
})

// With neither a snapshot nor a saved draft the window holds no pid, so nothing is reopened and
// only the notice remains.
test('the user hears of a window that the browser took with it before anything was saved', async () => {
  await call(await app.window(), 'windowAPI.openComposeMailWindow', { type: 'new' })
  const compose = await app.window('#/compose-mail')
  app.killBrowser()
  await until(() => !app.windows().includes(compose))
  await (await app.window()).until("document.body.innerText.includes('No draft had been saved yet')")
})

test('a draft is not replaced by what its window had handed over before it was saved', async () => {
  const main = await app.window()
  await call(main, 'windowAPI.openComposeMailWindow', { type: 'new' })
  const compose = await app.window('#/compose-mail')
  const payload = { mail_account_id: accountId, attachments: [] }
  await call(compose, 'windowAPI.setSessionEndSnapshot', {
    payload: { ...payload, subject: 'Half' },
    draftPid: null,
  })
  const { pid } = await call<{ pid: number }>(compose, 'emailAPI.saveDraftMail', {
    ...payload,
    subject: 'Half of it and the rest',
  })
  app.killBrowser()
  // Recovery saves the snapshot before it opens the new window, so once that window is there, the
  // row shows whether the older text has replaced the newer.
  await until(() => composeWindows().some(window => window !== compose))
  const draft = await call<{ subject: string }>(await app.window(), 'emailAPI.getMailForMailPid', pid)
  assert.equal(draft.subject, 'Half of it and the rest')
  await closeComposeWindows()
})

test('an undo that comes before the window of the mail is gone goes on with its draft', async () => {
  const main = await app.window()
  await call(main, 'windowAPI.openComposeMailWindow', { type: 'new' })
  const compose = await app.window('compose-mail')
  const mail = { mail_account_id: accountId, subject: 'Hasty' }
  const { pid: draftPid } = await call<{ pid: number }>(compose, 'emailAPI.saveDraftMail', mail)
  const sent = { ...mail, from: user, to: '["bob@example.org"]', mail_body: '<p>Text</p>', delaySeconds: 600 }
  const { sendId } = await call<{ sendId: string }>(compose, 'smtpAPI.scheduleDelayedSend', {
    ...sent,
    draftPid,
  })
  // Not awaited here: the undo has to be under way while the window of the mail is still open, and
  // the pause gives it time to arrive before the window closes.
  const undone = call(main, 'smtpAPI.cancelDelayedSend', sendId)
  await delay(300)
  await compose.close()
  assert.deepEqual(await undone, { ok: true })
  await app.window('Pendravell: Hasty')
  const drafts = await main.evaluate(`emailAPI.loadMailAccountsFromDB()
    .then(accounts => accounts.flatMap(({ mailboxes }) => mailboxes).find(({ path }) => path === 'Drafts'))
    .then(folder => emailAPI.getMailsByMailboxIdPaged(folder.id))
    .then(mails => mails.filter(({ subject }) => subject === 'Hasty').map(({ pid }) => pid))`)
  // Exactly one row with the old pid: the undo has gone on with the draft and made no second one.
  assert.deepEqual(drafts, [draftPid])
  await closeComposeWindows()
  await call(main, 'emailAPI.deleteDraftMail', draftPid)
})

test('a mail that is taken back after its draft was sent from another device says so', async () => {
  const main = await app.window()
  await call(main, 'windowAPI.openComposeMailWindow', { type: 'new' })
  const compose = await app.window('compose-mail')
  const mail = { mail_account_id: accountId, subject: 'Elsewhere' }
  const { pid: draftPid } = await call<{ pid: number }>(compose, 'emailAPI.saveDraftMail', mail)
  const sent = { ...mail, from: user, to: '["bob@example.org"]', mail_body: '<p>Text</p>', draftPid }
  const { sendId } = await call<{ sendId: string }>(main, 'smtpAPI.scheduleDelayedSend', {
    ...sent,
    delaySeconds: 600,
  })
  await closeComposeWindows()
  // The draft must have reached the server before it can be expunged there, which plays the part
  // of the other device. Drafts of earlier tests may lie beside it, so this looks for the subject
  // instead of comparing the list.
  await until(async () => String(await subjectsIn('Drafts')).includes(mail.subject))
  await imap.doveadm('expunge', '-u', user, 'mailbox', 'Drafts', 'subject', mail.subject)
  // Syncs anew in each round until the local row is gone; only then does the undo meet a missing
  // draft.
  await until(async () => {
    await call(main, 'emailAPI.syncAllMailsFromImap')
    return !(await call(main, 'emailAPI.getMailForMailPid', draftPid))
  })
  assert.deepEqual(await call(main, 'smtpAPI.cancelDelayedSend', sendId), { ok: true })
  const again = await app.window('Pendravell: Elsewhere')
  await again.until("document.body.innerText.includes('changed, sent or deleted on another device')")
  await closeComposeWindows()
})

test('an undo sends nothing and hands the mail to a compose window, which it outlives', async () => {
  const { sendId } = await schedule('Undone', 600)
  const main = await app.window()
  assert.deepEqual(await call(main, 'smtpAPI.cancelDelayedSend', sendId), { ok: true })
  await app.window('Pendravell: Undone')
  // Once the outbox no longer knows the mail, the draft alone carries it, and the kill that
  // follows tests just that.
  await until(
    async () =>
      (await call<{ ok: boolean; error: string }>(main, 'channelAPI.invoke', 'outbox:edit', Number(sendId)))
        .error === 'not_found',
  )
  // Its page may not have saved anything yet.
  await app.kill('SIGKILL')
  app.start([])
  await until(async () => String(await subjectsIn('Drafts')).includes('Undone'))
  // Nothing has been sent in the whole run so far; the next two tests rely on this when they count
  // the received mails.
  assert.deepEqual(smtp.received, [])
})

test('killed before the server has the mail, the app sends it at the next start; killed after, it only files the copy', async () => {
  // Each delay holds its command far longer than the test needs to kill the app in the middle of
  // it: first while the mail is being handed over, then while its copy is being filed.
  smtpLine.onCommand(/^DATA/, { delay: 60_000 }, 1)
  imapLine.onCommand(/ APPEND "?Sent/, { delay: 60_000 }, 1)
  await schedule('Survivor', 0)
  await until(() => smtpLine.commands.some(line => line.startsWith('DATA')))
  await app.kill('SIGKILL')
  // Ends the held connection, so that the delayed command of the killed app cannot still go
  // through.
  smtpLine.cut()

  app.start([])
  await until(() => imapLine.commands.some(line => / APPEND "?Sent/.test(line)))
  await app.kill('SIGKILL')
  imapLine.cut()

  app.start([])
  await call(await app.window(), 'channelAPI.invoke', 'sent-sync:retry-all')
  await holds('Sent', 'Survivor')
  // One mail after three starts: the second start delivered it, and the third only filed the copy.
  assert.equal(smtp.received.length, 1)
})

test('quitting ends the delay of a mail, and the next start leads back to the letter that it has closed', async () => {
  await schedule('On quit', 600)
  await call(await app.window(), 'windowAPI.openComposeMailWindow', { type: 'new' })
  const letter = await app.window('#/compose-mail')
  await letter.fill('Subject', 'Half of a letter')
  // Without a signal name this is an orderly quit, which has to send the waiting mail despite its
  // 600 seconds. Survivor was the first mail received, so this one has index 1.
  assert.equal(await app.kill(), 0)
  assert.match(smtp.received[1]!.raw.toString(), /^Subject: On quit/m)

  app.start([])
  const main = await app.window()
  // The doubled backslash leaves `\s+` for the page, which matches the line break between subject
  // and text of the toast.
  await main.until(`/Half of a letter\\s+Kept in Drafts/.test(document.querySelector('.toast')?.innerText)`)
  await main.click('button', 'Open')
  const again = await app.window('#/compose-mail')
  // The text of an input is not part of innerText, so the values are searched.
  await again.until(
    `[...document.querySelectorAll('input')].some(({ value }) => value === 'Half of a letter')`,
  )
  await again.until(`document.title.endsWith(': Half of a letter')`)
})

test('after a log-off with an open letter, the next start brings the app back', async () => {
  const { DISPLAY } = app.env
  await app.kill()
  // A display of its own can be taken away like that of a session that ends. The app reads DISPLAY
  // when it starts, hence the kill before.
  const display = await startVirtualDisplay()
  app.env.DISPLAY = display.name
  app.start([])
  await call(await app.window(), 'windowAPI.openComposeMailWindow', { type: 'new' })
  const letter = await app.window('#/compose-mail')
  await call(letter, 'emailAPI.saveDraftMail', { mail_account_id: accountId, subject: 'Open' })
  await display.stop()
  await until(() => app.log().includes('Missing X server'))

  app.env.DISPLAY = DISPLAY
  app.start([])
  // Needs no assertion: the test passes once the main window is there again.
  await app.window()
})
