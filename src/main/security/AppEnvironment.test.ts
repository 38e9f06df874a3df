/*
 * Loads a temporary environment file as a packaged and as a development build, and checks where
 * its values end up. The three names stand for a known registration, a developer switch and an
 * unknown key. The cleanup also removes them from `process.env`, which a development build writes
 * to.
 */
import assert from 'node:assert/strict'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, test } from 'node:test'
import { appEnv, loadAppEnvironment } from './AppEnvironment.ts'

const NAMES = ['GOOGLE_OAUTH_CLIENT_ID', 'ZV_DEBUG_SYNC', 'SIGNING_KEY']

let folder: string
let file: string

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'environment-'))
  file = path.join(folder, '.env')
  fs.writeFileSync(file, 'GOOGLE_OAUTH_CLIENT_ID=from-file\nZV_DEBUG_SYNC=1\nSIGNING_KEY=secret\n')
})

afterEach(() => {
  for (const name of NAMES) delete process.env[name]
  fs.rmSync(folder, { recursive: true })
})

test('only known names are taken, and none enters the process environment', () => {
  assert.deepEqual(loadAppEnvironment(file, true), { skippedKeys: ['SIGNING_KEY', 'ZV_DEBUG_SYNC'] })
  assert.equal(appEnv('GOOGLE_OAUTH_CLIENT_ID'), 'from-file')
  assert.deepEqual(
    NAMES.filter(name => name in process.env),
    [],
  )

  // An empty value counts as set, since `??` passes over nothing but null and undefined.
  process.env.GOOGLE_OAUTH_CLIENT_ID = ''
  assert.equal(appEnv('GOOGLE_OAUTH_CLIENT_ID'), '')
  delete process.env.GOOGLE_OAUTH_CLIENT_ID
  // A missing file reads as one without pairs, and loading replaces all earlier values, so
  // 'from-file' is gone.
  loadAppEnvironment(path.join(folder, 'missing'), true)
  assert.equal(appEnv('GOOGLE_OAUTH_CLIENT_ID'), '')
})

test('a development build takes switches for developers from the file, unless it was started with them', () => {
  assert.deepEqual(loadAppEnvironment(file, false), { skippedKeys: ['SIGNING_KEY'] })
  assert.equal(process.env.ZV_DEBUG_SYNC, '1')
  process.env.ZV_DEBUG_SYNC = '0'
  loadAppEnvironment(file, false)
  assert.equal(process.env.ZV_DEBUG_SYNC, '0')
})
