/*
 * Drives the app through the life of two accounts against test servers for IMAP, SMTP and sign-in;
 * one account uses a password, the other an access token. Servers and app start while the module
 * loads, and the after hook stops them. The single test is one sequence in which later steps build
 * on earlier ones: both accounts are set up, the first changes its server and is removed, then the
 * second signs in again and is removed.
 */
import assert from 'node:assert/strict'
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { mailProviderEnv } from '#test/app/mailProvider.ts'
import { startApp } from '#test/app.ts'
import { setUpAccount } from '#test/appWithMail.ts'
import { createAuthority } from '#test/servers/certificates.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startSignInServer } from '#test/servers/signIn.ts'
import { startSmtpServer } from '#test/servers/smtp.ts'

const [alice, bob] = ['alice@example.test', 'bob@gmail.com']
const authority = createAuthority()
const names = [
  'imap.example.test',
  'smtp.example.test',
  'mail.example.test',
  'imap.gmail.com',
  'smtp.gmail.com',
]
/**
 * One certificate covers every host name used, including mail.example.test, to which the first
 * account moves later.
 */
const certificate = authority.issue({ names })
const imap = await startDovecot({ certificate, users: { [alice]: 'secret', [bob]: 'not a password' } })
const accessToken = imap.accessToken(bob)
const smtp = await startSmtpServer({ certificate, users: { [alice]: 'secret', [bob]: accessToken } })
const google = await startSignInServer()
// A function, so that the test can swap the token handed out between two sign-ins.
google.newAccessToken = () => accessToken

const folder = mkdtempSync(join(tmpdir(), 'pendravell-names-'))
// The user's browser, which signs in at once.
const browser = join(folder, 'xdg-open')
// Runs the Node binary of this test to fetch the address it is given; fetch follows redirects, as
// a browser would. NODE_OPTIONS is emptied so that options of the test run do not reach that
// process.
writeFileSync(
  browser,
  `#!/bin/sh\nNODE_OPTIONS= exec '${process.execPath}' -e 'fetch(process.argv[1])' "$1"\n`,
)
chmodSync(browser, 0o755)

const app = await startApp({
  // A built app takes no stand-in for the sign-in servers.
  built: false,
  env: {
    ...mailProviderEnv(authority, imap, smtp),
    PATH: `${folder}:${process.env.PATH}`,
    GOOGLE_OAUTH_CLIENT_ID: 'app',
    ZV_SIGN_IN_SERVER: google.url,
  },
})
after(async () => {
  await Promise.all([app.close(), imap.stop(), smtp.stop()])
  google.stop()
  rmSync(folder, { recursive: true })
})

test('accounts are set up, changed and removed in the app', async ({ signal }) => {
  const main = await app.window()
  // Returns at once if the condition already holds. When the test is aborted, the delay rejects
  // and so ends the loop.
  const until = async (isTrue: () => boolean) => {
    while (!isTrue()) await delay(20, null, { signal })
  }
  const shown = (text: string) => main.until(`document.body.innerText.includes(${JSON.stringify(text)})`)
  const openSetup = async () => {
    // The setup window of the account before must be gone first, or the lookup below could find
    // that one.
    await until(() => !app.windows().some(({ url }) => url.includes('setup')))
    await main.evaluate('window.windowAPI.openMailAccountSetupWindow()')
    return app.window('#/setup-mailaccount')
  }

  // Without an account the app opens the setup by itself.
  await setUpAccount(app, alice)
  await shown(`${alice} is set up`)
  await imap.deliver(alice, 'Subject: Lunch\nMessage-ID: <lunch@example.test>\n\nAt one?')
  await shown('Lunch')

  const atGoogle = await openSetup()
  await atGoogle.fill('Your name', 'Bob')
  await atGoogle.fill('Email address', bob)
  await atGoogle.click('button', 'Sign in at Google')
  await shown(`${bob} is set up`)
  assert.ok(imap.logins(alice) > 0 && imap.logins(bob) > 0)

  await main.evaluate("window.windowAPI.openSettingsWindow('accounts')")
  const settings = await app.window('#/settings')
  await settings.click('button', `Alice ${alice}`)
  await settings.click('button', 'Change')
  await settings.fill('Server', 'mail.example.test')
  // The stored password belongs to the other server.
  await settings.click('button', 'Check and save')
  await settings.until("document.body.innerText.includes('Enter the password')")
  await settings.fill('Password', 'secret')
  await settings.click('button', 'Check and save')
  // It has the same mails, so nothing is asked about another mailbox.
  await settings.until("document.body.innerText.includes('at mail.example.test')")

  await settings.click('button', 'Remove account…')
  await settings.click('button', 'Remove')
  await settings.misses('button', `Alice ${alice}`)

  await settings.click('button', `Bob ${bob}`)
  // This token belongs to the other mailbox: the sign-in itself succeeds, but the app must refuse
  // its result.
  google.newAccessToken = () => imap.accessToken(alice)
  await settings.click('button', 'Sign in again')
  await settings.until(`document.body.innerText.includes('does not open the mailbox of ${bob}')`)
  google.newAccessToken = () => accessToken
  // Counts the requests that carry a code. The count is taken before the click, so the sign-ins
  // already made cannot satisfy the wait: from 2, say, it has to reach 3.
  const signIns = () => google.requests.filter(({ code }) => code).length
  const before = signIns()
  await settings.click('button', 'Sign in again')
  await until(() => signIns() > before)
  await settings.misses('button', 'Cancel')
  await settings.until("document.body.innerText.includes('The sign-in works.')")

  await settings.click('button', 'Remove account…')
  // Ticking this makes the removal revoke the token, which runs in the background. The test
  // therefore ends by waiting for that request instead of asserting it right away.
  await settings.click('checkbox', 'Also end Pendravell’s access at Google, on all your computers')
  await settings.click('button', 'Remove')
  await settings.until("document.body.innerText.includes('There is no account yet.')")
  // The app's access ends at Google, too.
  await until(() => google.requests.at(-1)?.token !== undefined)
})
