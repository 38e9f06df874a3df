/*
 * Drives the app through its first run, an account setup and a master password, then searches the
 * user's home directory for the secrets that were typed or shown on the way. The steps build on
 * each other: the key must be read during the wizard, and the password set before the window can
 * be locked. The search runs once with the app open and once after it was killed.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { after, test } from 'node:test'
import { ALICE, setUpAccount, startAppWithServers } from '#test/appWithMail.ts'
import { findSecrets } from '#test/secrets.ts'

/**
 * Random values, so a hit in a file can only come from this run.
 */
const accountPassword = `account-${randomBytes(9).toString('base64url')}`
const masterPassword = `master-${randomBytes(9).toString('base64url')}`

/**
 * The draft is typed but never submitted, while the hint is saved with the password.
 */
const draft = `draft-${randomBytes(9).toString('base64url')}`
const hint = `hint-${randomBytes(9).toString('base64url')}`

const { app, close } = await startAppWithServers({ settings: {}, users: { [ALICE]: accountPassword } })
after(close)

test('no file of the user holds a secret that can be read', async () => {
  const main = await app.window()
  for (let step = 1; step < 7; step++) await main.click('button', 'Continue')
  await main.sees('button', 'Save as PDF')
  // This has to come before Finish, because the main process hands out the key only while the
  // first run is pending.
  const { key } = await main.evaluate<{ key: string }>('setupAPI.getEncryptionKeyForDisplay()')
  await main.click('button', 'Finish')

  await setUpAccount(app, ALICE, accountPassword)
  await main.until(`document.body.innerText.includes('${ALICE} is set up')`)

  await main.evaluate(`windowAPI.openSettingsWindow('security')`)
  const settings = await app.window('#/settings')
  await settings.click('button', 'Set password')
  await settings.fill('New password', masterPassword)
  await settings.fill('New password again', masterPassword)
  await settings.fill('Hint (optional)', hint)
  await settings.press('Enter')
  // Locking and unlocking sends the password through the app a second time, as typed by the user.
  await settings.click('button', 'Lock')
  await main.fill('Master password', masterPassword)
  await main.press('Enter')
  await main.misses('textbox', 'Master password')

  // What a window shows, and what its user has begun to write.
  await settings.evaluate(`document.title = '${draft}'`)
  await settings.click('button', 'Change')
  await settings.fill('Hint (optional)', draft)

  const secrets = {
    'account password': Buffer.from(accountPassword),
    'master password': Buffer.from(masterPassword),
    'database key': Buffer.from(key, 'hex'),
    draft: Buffer.from(draft),
  }
  // With the app still running, this covers files that exist only while it is open.
  assert.deepEqual(findSecrets(app.env.HOME!, secrets), [])
  await app.kill()
  // The hint is no secret; that it is found shows what the search is worth.
  assert.deepEqual(findSecrets(app.env.HOME!, { ...secrets, hint: Buffer.from(hint) }), [
    'hint in .config/Pendravell/config.json',
  ])
})
