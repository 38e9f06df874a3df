import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, before, test } from 'node:test'
import { startSecretService } from '#test/servers/secretService.ts'
import { type SessionBus, startSessionBus } from '#test/servers/sessionBus.ts'

let bus: SessionBus
before(async () => {
  bus = await startSecretService()
})
after(() => bus.stop())

/** In a process of its own, as after a restart of the app. */
function inNewProcess(expression: string, env = bus.env): string {
  const script = `import { secureStorage } from '#platform/secureStorage.ts'\nconsole.log(${expression})`
  const args = ['--input-type=module-typescript', '-e', script]
  return execFileSync(process.execPath, args, {
    env,
    encoding: 'utf8',
    cwd: import.meta.dirname,
    stdio: 'pipe',
  }).trim()
}

test('what was sealed opens after a restart, and only unchanged', () => {
  const sealed = inNewProcess(`secureStorage.encrypt('pässword').toString('hex')`)
  assert.doesNotMatch(Buffer.from(sealed, 'hex').toString('latin1'), /ssword/)
  const open = (hex: string) => inNewProcess(`secureStorage.decrypt(Buffer.from('${hex}', 'hex'))`)
  assert.equal(open(sealed), 'pässword')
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
