/*
 * Runs secureStorage in fresh Node processes, so that a key cached in one process never helps the
 * next. The first test shares one bus with a secret service, started beforehand; the others start
 * a bus of their own, since they need the service absent or its keyring still empty. Results come
 * back as text on standard output.
 */
import assert from 'node:assert/strict'
import { execFile, execFileSync } from 'node:child_process'
import { after, before, test } from 'node:test'
import { promisify } from 'node:util'
import { startVirtualDisplay } from '#test/servers/display.ts'
import { startSecretService } from '#test/servers/secretService.ts'
import { type SessionBus, startSessionBus } from '#test/servers/sessionBus.ts'

let bus: SessionBus
before(async () => {
  bus = await startSecretService()
})
after(() => bus.stop())

/** In a process of its own, as after a restart of the app. */
function inNewProcess(expression: string, env = bus.env): string {
  // The expression goes into the script as source code, so a caller has to quote its own strings.
  const script = `import { secureStorage } from '#platform/secureStorage.ts'\nconsole.log(${expression})`
  const args = ['--input-type=module-typescript', '-e', script]
  // Imports of an inline script resolve from the working directory, which therefore has to lie
  // within the package for '#platform' to be found. When the child fails, this throws with the
  // child's error output in the message, which the test for tampering matches.
  return execFileSync(process.execPath, args, {
    env,
    encoding: 'utf8',
    cwd: import.meta.dirname,
    stdio: 'pipe',
  }).trim()
}

test('what was sealed opens after a restart, and only unchanged', () => {
  const sealed = inNewProcess(`secureStorage.encrypt('pässword').toString('hex')`)
  // As latin1 each byte becomes one character, so a plain ASCII tail of the password would show up
  // here.
  assert.doesNotMatch(Buffer.from(sealed, 'hex').toString('latin1'), /ssword/)
  const open = (hex: string) => inNewProcess(`secureStorage.decrypt(Buffer.from('${hex}', 'hex'))`)
  assert.equal(open(sealed), 'pässword')
  // The nine UTF-8 bytes of the password are sealed into 1 + 12 + 16 + 9 = 38 bytes, so the last
  // hex digit belongs to the ciphertext. Changing it makes the check of the tag fail.
  const last = sealed.endsWith('0') ? '1' : '0'
  assert.throws(() => open(sealed.slice(0, -1) + last), /authenticate/)
  assert.equal(
    inNewProcess('[secureStorage.isAvailable(), secureStorage.backend()].join()'),
    'true,secret-service',
  )
})

test('without a secret service there is no secure storage', async t => {
  const empty = await startSessionBus()
  t.after(() => empty.stop())
  assert.equal(
    inNewProcess('[secureStorage.isAvailable(), secureStorage.backend()].join()', empty.env),
    'false,basic_text',
  )
})

test('a keyring that has kept nothing yet asks for a password, and then keeps the key', {
  timeout: 60_000,
}, async t => {
  const [empty, display] = [await startSessionBus(), await startVirtualDisplay({ windowManager: true })]
  t.after(() => Promise.all([empty.stop(), display.stop()]))
  const env = { ...empty.env, DISPLAY: display.name }
  empty.start('gnome-keyring-daemon', ['--foreground', '--components=secrets'])
  empty.start('/usr/libexec/gcr-prompter', [], { env })
  // With '--args 1' xdotool types just one argument and reads what follows as its next command.
  const password = ['type', '--args', '1', 'new password']
  // The search waits until the dialog is visible, so it may start before anything has asked for
  // it.
  const dialog = ['search', '--sync', '--onlyvisible', '--class', 'gcr-prompter', 'windowfocus', '--sync']
  // On a busy machine its fields take keys only a moment later.
  const ready = ['sleep', '1']
  // The password is typed a second time after Tab, to confirm it, and Return closes the dialog.
  const answer = ['key', 'Tab', ...password, 'key', 'Return']
  // Not awaited here: the dialog appears only once the script below runs, and that script waits
  // for the typing.
  const typing = promisify(execFile)('xdotool', [...dialog, ...ready, ...password, ...answer], { env })
  // The interval keeps the process alive while setUp waits for the dialog; clearing it lets the
  // process end.
  const script = `import { secureStorage } from '#platform/secureStorage.ts'
    const open = setInterval(() => {}, 1000)
    const before = secureStorage.isAvailable()
    await secureStorage.setUp()
    console.log(before, secureStorage.isAvailable())
    clearInterval(open)`
  const args = ['--input-type=module-typescript', '-e', script]
  const { stdout } = await promisify(execFile)(process.execPath, args, { env, cwd: import.meta.dirname })
  await typing
  assert.equal(stdout.trim(), 'false true')
})
