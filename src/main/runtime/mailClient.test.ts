/*
 * Checks that `becomeMailClient` opens the Windows settings only while the app is not yet the
 * default handler, with the platform calls mocked and `process.platform` overridden.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { app } from '#platform/app.ts'
import { opener } from '#platform/opener.ts'
import { becomeMailClient } from './mailClient.ts'

test("the settings of Windows open for a choice that is the user's alone, until he has made it", t => {
  const own = process.platform
  // The override holds for the whole process, so it has to be undone.
  t.after(() => Object.defineProperty(process, 'platform', { value: own }))
  let isChosen = false
  t.mock.method(app, 'setAsDefaultProtocolClient', () => true)
  t.mock.method(app, 'isDefaultProtocolClient', () => isChosen)
  const open = t.mock.method(opener, 'openExternal', async () => {})

  assert.equal(becomeMailClient(), true)
  Object.defineProperty(process, 'platform', { value: 'win32' })
  assert.equal(becomeMailClient(), true)
  isChosen = true
  assert.equal(becomeMailClient(), true)
  // The third call adds no entry, because the app counts as chosen by then.
  assert.deepEqual(
    open.mock.calls.map(call => call.arguments),
    [['ms-settings:defaultapps']],
  )
})
