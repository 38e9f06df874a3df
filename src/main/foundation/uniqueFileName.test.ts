/*
 * Tries out the naming and writing of new files in temporary folders on the real disk. Names are
 * checked first, then writes that run at once into folders where names are taken, and at last
 * writes that fail.
 */
import assert from 'node:assert/strict'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { candidateName, writeFileWithoutOverwriting } from './uniqueFileName.ts'

test('a copy gets its number before the extension', () => {
  // Only the last extension is split off, and a leading dot does not begin one.
  const names = ['report.pdf', 'archiv.tar.gz', 'README', '.profile'].map(name => candidateName(name, 1))
  assert.deepEqual(names, ['report (1).pdf', 'archiv.tar (1).gz', 'README (1)', '.profile (1)'])
})

test('a folder takes any number of files of one name', async t => {
  const folder = await mkdtemp(join(tmpdir(), 'unique-name-'))
  t.after(() => rm(folder, { recursive: true }))
  // Takes the plain name and the numbers 1 to 999, so both writes must fall back to a random mark
  // of eight hex digits.
  for (let n = 0; n < 1_000; n++) await writeFile(join(folder, candidateName('Scan.pdf', n)), '')
  const written = await Promise.all(
    ['one', 'two'].map(text => writeFileWithoutOverwriting(folder, 'Scan.pdf', text)),
  )
  assert.deepEqual(await Promise.all(written.map(path => readFile(path, 'utf8'))), ['one', 'two'])
  assert.match(written[0]!, /Scan \(\w{8}\)\.pdf$/)
})

test('writing never replaces a file and leaves nothing behind when it fails', async t => {
  const folder = await mkdtemp(join(tmpdir(), 'unique-name-'))
  t.after(() => rm(folder, { recursive: true }))
  await writeFile(join(folder, 'report.pdf'), 'old')
  // A folder takes up a name just as a file does.
  await mkdir(join(folder, 'report (1).pdf'))

  const written = await Promise.all(
    ['one', 'two'].map(text => writeFileWithoutOverwriting(folder, 'report.pdf', text)),
  )
  // Sorted, because either of the two writes may get number 2.
  assert.deepEqual(written.sort(), [join(folder, 'report (2).pdf'), join(folder, 'report (3).pdf')])
  assert.equal(await readFile(join(folder, 'report.pdf'), 'utf8'), 'old')

  // `writeFile` also accepts an iterable: this one fails after its first piece, when the file
  // already exists and has to be removed.
  const failing = (function* () {
    yield 'half'
    throw new Error('device is gone')
  })() as unknown as string
  await assert.rejects(writeFileWithoutOverwriting(folder, 'new.pdf', failing), /device is gone/)
  assert.ok(!(await readdir(folder)).includes('new.pdf'))
  // Only a taken name leads to another try; a missing folder fails at once.
  await assert.rejects(writeFileWithoutOverwriting(join(folder, 'missing'), 'a', ''), { code: 'ENOENT' })
})
