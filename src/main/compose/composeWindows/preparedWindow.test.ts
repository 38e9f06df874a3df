/*
 * Starts the desktop app once and checks the compose window that is loaded ahead of need: that it
 * catches up with later changes, carries nothing over from another mail, copes with several
 * openings at once and goes away under the lock. The tests share that one app, so settings, the
 * signature and the alias outlive the test that made them, and the order matters. Most go through
 * `compose`, which fails unless the prepared page itself is shown.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { AppWindow } from '#test/app.ts'
import { plainMail, startDesktopApp } from '#test/desktopApp.ts'
import { eventually } from '#test/pages/hands.ts'

/**
 * Pasted into a single-quoted string of evaluated code, so it must hold no quote or backslash.
 */
const PASSWORD = 'correct horse battery'

let desk: Awaited<ReturnType<typeof startDesktopApp>>
before(async () => {
  desk = await startDesktopApp({ mails: [plainMail('Harvest')] })
})
after(() => desk.close())

/** Opens a window for writing, which must be the prepared one. */
async function compose(payload: object): Promise<AppWindow> {
  const prepared = await desk.app.preparedWindow()
  // The mark lives on the page's global object: a page loaded afresh would lack it, and the wait
  // below would run out.
  await prepared.evaluate('void (window.wasPrepared = true)')
  await desk.main.evaluate(`void windowAPI.openComposeMailWindow(${JSON.stringify(payload)})`)
  const window = await desk.app.window('compose-mail')
  await window.until(
    `window.wasPrepared && document.querySelector('main:not([inert])') && document.hasFocus()`,
  )
  return window
}

/**
 * The text sits in a frame of its own, which queries on the outer document do not reach.
 */
const textOf = (window: AppWindow) =>
  window.evaluate<string>(`frames[0].document.getElementById('text').innerText.trim()`)

test('a window that was prepared knows what has changed since', async () => {
  // Waiting first makes sure the page has loaded under the old settings; otherwise it could simply
  // start with the new ones.
  await desk.app.preparedWindow()
  await desk.main.evaluate(`(async () => {
    const [{ id }] = await emailAPI.loadMailAccountsFromDB()
    const signature = await signatureAPI.upsert({ name: 'Work', content_html: '<div>Alice, Quay 4</div>' })
    await signatureAPI.setDefaultForMailAccount(id, signature.id)
    await store.set('appSettings.theme', 'dark')
    await store.set('appSettings.language', 'de')
  })()`)
  const window = await compose({ type: 'new' })
  await window.sees('button', 'Senden')
  assert.equal(await window.evaluate(`document.documentElement.className`), 'dark')
  assert.equal(await textOf(window), 'Alice, Quay 4')
  await window.close()
  // Later tests look for English labels, such as those of the lock screen.
  await desk.main.evaluate(`store.set('appSettings.language', 'en')`)
})

test('a window that was prepared proposes the address that has been used since', async () => {
  await desk.app.preparedWindow()
  await desk.main.evaluate(`(async () => {
    await store.set('appSettings.compose.senderMode', 'last-used')
    const [{ id }] = await emailAPI.loadMailAccountsFromDB()
    await aliasAPI.upsert({ mail_account_id: id, email_address: 'shop@example.test' })
    const mail = { mail_account_id: id, from: 'shop@example.test', to: '["bob@example.org"]' }
    await smtpAPI.scheduleDelayedSend({ ...mail, subject: 'Offer', mail_body: 'Hello', delaySeconds: 0 })
  })()`)
  const window = await compose({ type: 'new' })
  assert.match(await window.text(), /shop@example\.test/)
  await window.close()
})

test('nothing of one mail is in the next window', async () => {
  const secret = {
    type: 'mailto',
    to: ['bob@example.org'],
    cc: [],
    bcc: [],
    subject: 'Vault',
    body: 'At nine.',
  }
  const first = await compose(secret)
  assert.match(await textOf(first), /^At nine\./)
  // `outerHTML` leaves out what is inside frames, so the last check of this test reads the text
  // separately.
  const next = await desk.app.preparedWindow()
  assert.doesNotMatch(await next.evaluate('document.documentElement.outerHTML'), /Vault|bob@|At nine/)
  await first.close()
  // It saves its draft first.
  await eventually(() => !desk.app.windows().some(({ url }) => url.includes('compose-mail')), 'it closes')
  assert.doesNotMatch(await textOf(await compose({ type: 'new' })), /At nine/)
})

test('windows that are opened right after each other all have their page at once', async () => {
  await desk.app.preparedWindow()
  // At most one window is waiting, so `takePreparedWindow` loads the others on the spot; `load`
  // numbers those too, hence `prepared=` in all three addresses.
  await desk.main.evaluate(`void [1, 2, 3].map(() => windowAPI.openComposeMailWindow({ type: 'new' }))`)
  const windows = () => desk.app.windows().filter(({ url }) => url.includes('compose-mail'))
  await eventually(() => windows().length === 3, 'all three')
  for (const window of windows()) {
    assert.match(window.url, /prepared=/)
    await window.until(`document.querySelector('main:not([inert])')`)
    await window.close()
  }
  await desk.app.preparedWindow()
})

test('none waits behind the lock, and one does after it', async () => {
  await desk.app.preparedWindow()
  await desk.main.evaluate(`securityAPI.setMasterPassword({ password: '${PASSWORD}' })`)
  await desk.main.evaluate('void securityAPI.lockApp()')
  await desk.main.sees('heading', 'Pendravell is locked')
  await eventually(() => desk.app.preparedWindows().length === 0, 'the one that waited closes')
  await desk.main.fill('Master password', PASSWORD)
  await desk.main.press('Enter')
  // Unlocking prepares a new one only after `AFTER_FOCUS_MS`, so this has to wait.
  await desk.app.preparedWindow()
})
