import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { provideSettings } from '../settings.ts'
import { isDebugLoggingEnabled, logger, overrideConsole, startLog, updateLogLevel } from './Logger.ts'

const originalConsole = { ...console }
let folder: string
let enableDebugLogs: boolean | undefined

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'log-test-'))
  enableDebugLogs = undefined
  provideSettings({
    get: key => (key === 'appSettings.logging.enableDebugLogs' ? enableDebugLogs : undefined),
    set: () => {},
    delete: () => {},
    has: () => false,
  })
})

afterEach(() => {
  Object.assign(console, originalConsole)
  rmSync(folder, { recursive: true, force: true })
})

async function written(): Promise<string> {
  await nextTurn()
  await nextTurn()
  return readFileSync(join(folder, 'logs', 'main.log'), 'utf8')
}

test('console messages of a packaged build land in the file alone, redacted', async () => {
  startLog({ logsPath: join(folder, 'logs'), isPackaged: true })
  overrideConsole()
  console.log('[sync] started', 3, { password: 'hunter2' })
  console.warn('slow')
  console.error('[imap]', new Error('LOGIN ann hunter2'))
  console.debug('hidden')
  logger.verbose('hidden')

  const lines = (await written()).split('\n')
  assert.match(
    lines[0] ?? '',
    /^\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}\] \[info\] \[sync\] started 3 \{ password: '\[REDACTED\]' \}$/,
  )
  assert.match(lines[1] ?? '', /\[warn\] slow$/)
  assert.match(lines[2] ?? '', /\[error\] \[imap\] Error: LOGIN ann \[REDACTED\]$/)
  assert.doesNotMatch(lines.join('\n'), /hidden|hunter2/)
  if (process.platform !== 'win32') {
    assert.equal(statSync(join(folder, 'logs', 'main.log')).mode & 0o777, 0o600)
  }
})

test('the debug switch counts for the file once the level is updated', async () => {
  startLog({ logsPath: join(folder, 'logs'), isPackaged: true })
  enableDebugLogs = true
  logger.debug('too early')
  updateLogLevel()
  logger.debug('in time')
  assert.match(await written(), /^\S+ \S+ \[debug\] in time\n$/)
})

test('without a switch, or without readable settings, debug logging follows the build', () => {
  startLog({ logsPath: folder, isPackaged: true })
  assert.equal(isDebugLoggingEnabled(), false)
  startLog({ logsPath: folder, isPackaged: false })
  assert.equal(isDebugLoggingEnabled(), true)
  enableDebugLogs = false
  assert.equal(isDebugLoggingEnabled(), false)
  provideSettings({ get: () => assert.fail(), set: () => {}, delete: () => {}, has: () => false })
  assert.equal(isDebugLoggingEnabled(), true)
})

test('a log folder that vanishes is made again', async () => {
  startLog({ logsPath: join(folder, 'logs'), isPackaged: true })
  logger.info('one')
  await written()
  rmSync(join(folder, 'logs'), { recursive: true })
  logger.info('two')
  assert.match(await written(), /^[^\n]* two\n$/)
})

test('a full disk or an unusable folder disturbs nobody', {
  skip: process.platform !== 'linux',
}, async () => {
  symlinkSync('/dev/full', join(folder, 'main.log'))
  startLog({ logsPath: folder, isPackaged: true })
  logger.error('lost')
  await nextTurn()
  writeFileSync(join(folder, 'file'), '')
  startLog({ logsPath: join(folder, 'file'), isPackaged: true })
  logger.error('lost')
  await nextTurn()
  await nextTurn()
})

test('the file keeps to its size and one older copy stays', async () => {
  startLog({ logsPath: join(folder, 'logs'), isPackaged: true })
  for (let i = 0; i < 3000; i++) logger.info(String(i), 'x'.repeat(3900))
  const current = await written()
  const older = statSync(join(folder, 'logs', 'main.old.log')).size
  assert.ok(Buffer.byteLength(current) <= 5_242_880 && older <= 5_242_880)
  assert.match(current, / 2999 x+\n$/)
})

test('texts for error dialogs', () => {
  const failure = Object.assign(new Error('disk is full'), {
    stack: `Error: disk is full\n${'at x\n'.repeat(300)}`,
  })
  startLog({ logsPath: folder, isPackaged: true })
  const texts = [null, '', 'plain', new Error(''), failure].map(logger.getUserFriendlyError)
  assert.deepEqual(texts, ['Unknown error', 'Unknown error', 'plain', 'Error', 'disk is full'])
  startLog({ logsPath: folder, isPackaged: false })
  const text = logger.getUserFriendlyError(failure)
  assert.equal(text, `disk is full\n\nStack trace:\n${failure.stack.slice(0, 500)}`)
})
