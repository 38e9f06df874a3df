import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chmodSync, copyFileSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type jsQR from 'jsqr'
import sharp from 'sharp'
import { startApp, type TestApp } from '#test/app.ts'
import { findSecrets } from '#test/secrets.ts'

// Its types describe a module that it is not.
const readQrCode: typeof jsQR.default = createRequire(import.meta.url)('jsqr')

const folder = mkdtempSync(join(tmpdir(), 'recovery-'))
const pdf = join(folder, 'key.pdf')
let app: TestApp

after(async () => {
  await app.close()
  rmSync(folder, { recursive: true })
})

/** Answers every question for a place to save to. */
function createFileDialog(): NodeJS.ProcessEnv {
  // Found first in PATH under the name of the real dialog program, and prints a path as that one
  // does once the user has chosen.
  const program = join(folder, 'zenity')
  writeFileSync(program, `#!/bin/sh\necho '${pdf}'\n`)
  chmodSync(program, 0o755)
  // `mkdtempSync` opens the folder to its owner only; now others can reach the program in it too.
  chmodSync(folder, 0o755)
  return { PATH: `${folder}:${process.env.PATH}` }
}

async function scan(): Promise<string | undefined> {
  // With no output name the image goes to standard output. The QR reader wants four bytes a pixel,
  // hence the alpha channel below.
  const page = execFileSync('pdftoppm', ['-r', '150', '-png', pdf])
  const { data, info } = await sharp(page).ensureAlpha().raw().toBuffer({ resolveWithObject: true })
  return readQrCode(new Uint8ClampedArray(data), info.width, info.height)?.data
}

test('the saved key opens the mail on a computer that has never seen it', async () => {
  app = await startApp({ env: createFileDialog() })
  const main = await app.window()
  await main.evaluate(`store.set('appSettings.theme', 'dark')`)
  await main.evaluate(`windowAPI.openSettingsWindow('security')`)
  const settings = await app.window('#/settings')
  await settings.click('button', 'Show key')
  await settings.misses('button', 'Set password')
  await settings.click('button', 'Show key')
  await settings.click('button', 'Save as PDF')
  await settings.until(`document.body.innerText.includes('Saved')`)

  // Only the owner may read and write the file.
  assert.equal(statSync(pdf).mode & 0o777, 0o600)
  const key = await scan()
  // The QR code carries the bare 64 digits, the printed instructions the same with `0x` in front.
  assert.match(key ?? '', /^[0-9a-f]{64}$/)
  assert.ok(execFileSync('pdftotext', [pdf, '-'], { encoding: 'utf8' }).includes(`0x${key}`))

  // Set before the files are copied, so the copies hold a master password record that a later
  // start has to deal with.
  await main.evaluate(`securityAPI.setMasterPassword({ password: 'the old master password' })`)
  await main.evaluate(
    `emailAPI.createOrUpdateMailaccount({ name: 'Mara', email_address: 'mara@example.test' })`,
  )
  await app.kill()
  // The 64 digits are turned into 32 raw bytes for the search, which must find nothing in the
  // app's home folder.
  assert.deepEqual(findSecrets(app.env.HOME!, { key: Buffer.from(key!, 'hex') }), [])
  for (const name of ['mails', 'config.json']) copyFileSync(join(app.profile, name), join(folder, name))
  await app.close()

  app = await startApp({
    prepare: profile => {
      for (const name of ['mails', 'config.json']) copyFileSync(join(folder, name), join(profile, name))
    },
  })
  await (await app.window('data:')).click('button', 'Enter recovery key…')
  const prompt = await app.window('document.pendravell.invalid')
  // Nothing of the app can be reached from there.
  assert.equal(await prompt.evaluate('typeof channelAPI + Object.keys(dbkeyAPI)'), 'undefinedsubmit,cancel')
  // One sign too many.
  const printed = key!.toUpperCase().replaceAll('0', 'O').replaceAll('1', 'l')
  const typed = `${printed.replace(/(.{4})/g, '$1 ')}A`
  await prompt.fill('Recovery key', typed)
  // Not awaited: the window may be gone before the key is let go.
  prompt.press('Enter').catch(() => {})
  await (await app.window('data:')).click('button', 'OK')
  const second = await app.window('document.pendravell.invalid')
  // After the refusal the new prompt must hold what was typed, with the cursor in the field.
  // Taking away the last sign is then enough, and the odd letters and spaces are accepted.
  await second.until(`document.querySelector('input:focus')?.value === '${typed}'`)
  await second.press('End')
  await second.press('Backspace')
  second.press('Enter').catch(() => {})
  // The old master password went with the keyring.
  const recovered = await app.window()
  await recovered.sees('button', 'Open security settings')
  await recovered.press('Enter')
  await (await app.window('#/settings')).sees('button', 'Set password')
  // The log may say that a value was there, but never which.
  assert.doesNotMatch(app.log(), new RegExp(key!, 'i'))
  assert.match(app.log(), /finish called, value present: true/)
  await app.close()

  app = await startApp({
    secretService: false,
    prepare: profile => {
      for (const name of ['mails', 'config.json']) copyFileSync(join(folder, name), join(profile, name))
    },
  })
  await (await app.window('data:')).click('button', 'Enter recovery key…')
  const again = await app.window('document.pendravell.invalid')
  await again.fill('Recovery key', key!)
  again.press('Enter').catch(() => {})
  await (await app.window('data:')).click('button', 'This session only')
  await (await app.window()).sees('button', 'Open security settings')
  // Both open again once the keyring is back.
  const stored = (place: string) => {
    const settings = JSON.parse(readFileSync(join(place, 'config.json'), 'utf8'))
    return [settings.encryptedDbKey, settings.masterPasswordHash, settings.masterPasswordSalt]
  }
  // A session without the keyring must write over neither the stored key nor the master password
  // record: all three values still equal those in the copies.
  assert.deepEqual(stored(app.profile), stored(folder))
})
