/*
 * Pins the names that untrusted text turns into, by comparing exact results. The tables run from
 * cleaning through the byte limit to device names and slugs, and every case calls pure functions,
 * so the tests share no state and can run in any order.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  attachmentDiskName,
  defuseDeviceName,
  namesDirectory,
  sanitizeUntrustedFilename,
  slugify,
} from './fileNames.ts'

test('hostile names become one safe segment', () => {
  const cases: [hostile: string, safe: string][] = [
    ['../../etc/passwd', 'passwd'],
    ['..\\..\\Windows\\notepad.exe', 'notepad.exe'],
    ['C:evil.txt', 'C_evil.txt'],
    ['file.txt:stream', 'file.txt_stream'],
    ['invoice\u202Efdp.exe', 'invoicefdp.exe'],
    ['a\u0000b\nc.pdf', 'abc.pdf'],
    ['con', '_con'],
    ['CON .tar.gz', '_CON .tar.gz'],
    ['\u202Ecom\u00B9.txt', '_com\u00B9.txt'],
    ['console.log', 'console.log'],
    [' . .report. . ', 'report'],
    ['.bashrc', 'bashrc'],
    ['...', 'fallback'],
    ['..', 'fallback'],
    ['dir/', 'fallback'],
    ['\u00A0\u2003', 'fallback'],
    ['', 'fallback'],
  ]
  for (const [hostile, safe] of cases) {
    assert.equal(sanitizeUntrustedFilename(hostile, 'fallback'), safe, JSON.stringify(hostile))
  }
})

test('long names keep their extension and never split a character', () => {
  const bytes = (name: string) => Buffer.byteLength(name)
  assert.equal(sanitizeUntrustedFilename(`${'a'.repeat(4000)}.pdf`, ''), `${'a'.repeat(196)}.pdf`)
  // The extension takes 4 of the 200 bytes, and the other 196 hold 49 emoji of 4 bytes each.
  assert.equal(sanitizeUntrustedFilename(`${'😀'.repeat(1000)}.pdf`, ''), `${'😀'.repeat(49)}.pdf`)
  assert.equal(sanitizeUntrustedFilename(`ab${'😀'.repeat(1000)}`, ''), `ab${'😀'.repeat(49)}`)
  assert.equal(bytes(sanitizeUntrustedFilename(`a.${'long'.repeat(1000)}`, '')), 200)
  // The cut at 200 bytes ends on the dot, so the end is trimmed a second time.
  assert.equal(sanitizeUntrustedFilename(`${'a'.repeat(199)}. b c`.padEnd(300, 'd'), ''), 'a'.repeat(199))
  assert.equal(sanitizeUntrustedFilename('.'.repeat(1_000_000).concat('x', ' '.repeat(1_000_000)), ''), 'x')
})

test('an attachment keeps the slashes of its name as underscores', () => {
  assert.equal(attachmentDiskName('Invoice 03/2026.pdf', 7), 'Invoice 03_2026.pdf')
  assert.equal(attachmentDiskName(null, 7), 'attachment_7')
})

test('names that address a directory are told', () => {
  assert.deepEqual(['.', '..', '...', 'a/..', ''].map(namesDirectory), [true, true, false, false, false])
  assert.deepEqual(['nul', 'lpt9.txt', 'com10', 'aux:x'].map(defuseDeviceName), [
    '_nul',
    '_lpt9.txt',
    'com10',
    '_aux:x',
  ])
})

test('slugify', () => {
  // "ü" splits into "u" and a mark that is dropped, while "ß" does not decompose and vanishes
  // whole.
  assert.equal(slugify('Grüße, Welt!'), 'grue-welt')
  assert.equal(slugify('Hello', 'World'), 'hello-world')
})
