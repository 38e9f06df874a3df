/*
 * Drives the app from its first-run wizard to a mail account that works, with two mail servers
 * behind it. Both servers start while the module loads, and the hook after the test closes them
 * together. The steps build on each other: each wrong entry has to be reported before the next one
 * corrects it.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { startAppWithServers } from '#test/appWithMail.ts'
import { startDovecot } from '#test/servers/dovecot.ts'

/** Its certificate comes from somebody whom this computer does not trust. */
const stranger = await startDovecot()

const { app, imap, close } = await startAppWithServers({ settings: {} })
after(() => Promise.all([close(), stranger.stop()]))

test('somebody new comes from the first start to a working account', async () => {
  const main = await app.window()
  await main.sees('button', 'Continue')
  await main.press('Enter')
  // Enter has passed the first step, so this loop presses Continue five times, for steps 2 to 6,
  // and leaves Finish for the last.
  for (let step = 2; step < 7; step++) await main.click('button', 'Continue')
  await main.click('button', 'Finish')

  const setup = await app.window('#/setup-mailaccount')
  // The text goes into a script that runs in the page, and JSON.stringify makes it a quoted
  // literal there.
  const shown = (text: string) => setup.until(`document.body.innerText.includes(${JSON.stringify(text)})`)

  await setup.fill('Your name', 'Alice')
  await setup.fill('Email address', 'alice@example')
  await setup.fill('Password', 'not the one')
  await setup.press('Enter')
  await shown('not a complete email address')
  await setup.fill('Email address', 'alice@example.test')
  await setup.press('Enter')
  await shown('refused this password')

  await setup.click('button', 'Enter servers by hand')
  await setup.fill('Password', 'secret')
  await setup.fill('Server', 'localhost')
  await setup.fill('Port', String(stranger.tlsPort))
  await setup.press('Enter')
  // The outgoing server seems to be another company's, until the user says otherwise.
  await shown('Enter the password for this server')
  await setup.click('checkbox', 'The outgoing server has its own user name and password')
  await setup.press('Enter')
  await shown('certificate is not trusted')
  // The certificate has to be refused before the login, or the password would already have gone to
  // that server.
  assert.equal(stranger.logins(), 0)
  assert.deepEqual(await setup.accessibilityFaults(), [])

  await setup.click('button', 'Change server name')
  await setup.fill('Server', 'imap.example.test')
  await setup.fill('Port', '993')
  await setup.press('Enter')

  await main.until("document.body.innerText.includes('alice@example.test is set up')")
  await main.sees('treeitem', 'Alice')
  assert.ok(imap.logins('alice@example.test') > 0)
  // The encrypted database took the place of the one that the start had filled.
  assert.ok((await main.evaluate<object[]>('smimeAPI.trustedCAs.list()')).length > 100)
})
