import assert from 'node:assert/strict'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { findBrowser } from './findBrowser.ts'

test('the browser is the chosen one, else one that can use any folder, else whatever there is', t => {
  const folder = mkdtempSync(join(tmpdir(), 'browsers-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const install = (path: string, content = '') => {
    const file = join(folder, path)
    mkdirSync(join(file, '..'), { recursive: true })
    writeFileSync(file, content)
    chmodSync(file, 0o755)
    return file
  }
  const env = { PATH: `${folder}/a::${folder}/b` }
  const find = (more = {}) => findBrowser('linux', { ...env, ...more })
  assert.equal(find(), null)
  const packaged = install('a/chromium-browser', '#!/bin/sh\nexec /snap/bin/chromium "$@"\n')
  assert.equal(find(), packaged)
  const full = install('b/microsoft-edge')
  assert.equal(find(), full)
  assert.equal(find({ PENDRAVELL_BROWSER: packaged }), packaged)
  assert.equal(find({ PENDRAVELL_BROWSER: folder }), null)

  const chrome = install('Applications/Google Chrome.app/Contents/MacOS/Google Chrome')
  assert.equal(findBrowser('darwin', { HOME: folder }), chrome)
})
