/*
 * Simulates a failing disk by replacing fs.readSync with a version that refuses chosen pages a set
 * number of times. A file of random bytes is then checked and copied through it, and the copy is
 * compared with the original bytes. In the end every full page is refused, and copying must fail.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { createTestProfile } from '#test/profile.ts'
import { copyReadablePages, isReadToItsEnd } from './badBlocks.ts'

const PAGE = 4096
const PAGES = 600
const profile = createTestProfile()
after(profile.remove)
const path = join(profile.folder, 'file')
const copy = join(profile.folder, 'copy')
/**
 * The extra 100 bytes make a short last page, number 600, so the end of the file is not on a page
 * boundary.
 */
const bytes = randomBytes(PAGES * PAGE + 100)
fs.writeFileSync(path, bytes)

/** How often the disk refuses each page. */
const refusals = new Map<number, number>()
/**
 * Taken before the mock is set, which needs the real function for the reads it lets through.
 */
const read = fs.readSync as (...args: unknown[]) => number

test('a file on a bad disk is copied but for what stays refused, unless the disk is away', t => {
  t.mock.method(Atomics, 'wait', () => 'timed-out')
  t.mock.method(
    fs,
    'readSync',
    (file: number, buffer: Buffer, offset: number, length: number, position: number) => {
      const first = (position || 0) / PAGE
      // The first refused page that this read touches, or Infinity if there is none, and then the
      // whole length is read.
      const bad = Math.min(
        ...[...refusals.keys()].filter(page => page >= first && page * PAGE < position + length),
      )
      // As a system does: what comes before the bad page is read.
      if (bad > first) return read(file, buffer, offset, Math.min(length, (bad - first) * PAGE), position)
      // Only a read that starts on a refused page gets here. A count of 3 gives three errors and
      // then success; Infinity less one stays Infinity, so such a page never recovers.
      const left = refusals.get(first)! - 1
      if (left > 0) refusals.set(first, left)
      else refusals.delete(first)
      throw Object.assign(new Error('EIO: i/o error, read'), { code: 'EIO' })
    },
  )
  // Named imports of node:fs see the replaced function only after this call, and the restored one
  // only after it is called again.
  syncBuiltinESMExports()
  t.after(() => {
    t.mock.restoreAll()
    syncBuiltinESMExports()
  })
  assert.equal(isReadToItsEnd(path), true)

  refusals.set(3, 3).set(300, Number.POSITIVE_INFINITY).set(PAGES, 2)
  assert.equal(isReadToItsEnd(path), false)
  copyReadablePages(path, copy)
  refusals.clear()
  // Pages 3 and 600 recover when tried again and must be copied whole. Page 300 never does, and
  // its 4096 bytes are zeros in the copy, with everything behind it still in place.
  const expected = Buffer.from(bytes).fill(0, 300 * PAGE, 301 * PAGE)
  assert.ok(expected.equals(fs.readFileSync(copy)))

  for (let page = 0; page < PAGES; page++) refusals.set(page, Number.POSITIVE_INFINITY)
  assert.throws(() => copyReadablePages(path, copy), { code: 'EIO' })
})
