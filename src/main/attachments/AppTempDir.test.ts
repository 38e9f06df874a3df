/*
 * Runs the sweep on a real scratch directory that stands in for the system's temporary folder,
 * then checks what is left on disk and what was logged.
 */
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { mock, test } from 'node:test'
import { app } from '#platform/app.ts'
import { sweepStaleAppTempDirs } from './AppTempDir.ts'

test('the sweep takes folders of this profile and no links', async t => {
  const base = fs.mkdtempSync(path.join(os.tmpdir(), 'sweep-'))
  t.after(() => {
    mock.restoreAll()
    fs.rmSync(base, { recursive: true })
  })
  mock.method(app, 'getPath', (name: string) => (name === 'temp' ? base : '/home/me/profile'))
  const log = mock.method(console, 'log', () => {})
  // Must be derived just as `sessionDirPrefix` does it, from the mocked profile path.
  const tag = createHash('sha256').update('/home/me/profile').digest('hex').slice(0, 8)

  // The first two must go, by prefix and by legacy name; the others carry another profile's tag or
  // no known name.
  for (const name of [`pendravell-${tag}-old`, 'pendravell_previews', 'pendravell-00000000-old', 'mine']) {
    fs.mkdirSync(path.join(base, name))
    fs.writeFileSync(path.join(base, name, 'file'), 'content')
  }
  // Its name matches the prefix, so only the `lstat` check keeps it.
  fs.symlinkSync(path.join(base, 'mine'), path.join(base, `pendravell-${tag}-link`))

  await sweepStaleAppTempDirs()
  assert.deepEqual(fs.readdirSync(base).sort(), ['mine', 'pendravell-00000000-old', `pendravell-${tag}-link`])
  assert.ok(fs.existsSync(path.join(base, 'mine', 'file')))
  assert.deepEqual(log.mock.calls[0]?.arguments, [
    '[AppTempDir] removed 2 temp folder(s) of earlier sessions',
  ])
})
