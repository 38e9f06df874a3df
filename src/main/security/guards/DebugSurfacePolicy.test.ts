/*
 * Checks the plan for both kinds of build: a packaged one removes and reports, a development one
 * opens a port only for a valid number.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { planDebugSurface } from './DebugSurfacePolicy.ts'

test('a packaged build drops every switch for developers and says which', () => {
  // The value '0' still counts as set, the repeated port switch is reported once, and the argument
  // after `--` is ignored.
  const plan = planDebugSurface(true, { ZV_DEBUG_SYNC: '0', PATH: '/bin' }, [
    'app',
    '--remote-debugging-port=9222',
    '/Remote-Debugging-New',
    '--remote-debugging-port',
    '--',
    '--remote-debugging-late=1',
  ])
  assert.deepEqual(plan, {
    envToDelete: ['ZV_DEBUG_SYNC'],
    switchesToRemove: [
      'remote-debugging-port',
      'remote-debugging-pipe',
      'remote-debugging-address',
      'remote-debugging-io-pipes',
      'remote-debugging-new',
    ],
    switchesToAppend: [],
    warnings: ['Ignoring ZV_DEBUG_SYNC, --remote-debugging-port, --remote-debugging-new in a packaged build'],
  })
  assert.deepEqual(planDebugSurface(true, {}, []).warnings, [])
})

test('a development build opens only a real port', () => {
  const portOf = (value: string) =>
    planDebugSurface(false, { REMOTE_DEBUGGING_PORT: value }, []).switchesToAppend[0]?.[1]
  // Blanks and a leading zero are dropped, so '09222' gives '9222'; six digits fail before the
  // range is checked.
  const ports = [' 9222 ', '09222', '65535', '0', '65536', '123456', '92a', ''].map(portOf)
  assert.deepEqual(ports, ['9222', '9222', '65535', undefined, undefined, undefined, undefined, undefined])

  // The quote in the value appears escaped in the warning.
  const { warnings } = planDebugSurface(false, { REMOTE_DEBUGGING_PORT: '9"2' }, [])
  assert.deepEqual(warnings, [
    'REMOTE_DEBUGGING_PORT="9\\"2" is not a port between 1 and 65535, remote debugging stays off',
  ])
})
