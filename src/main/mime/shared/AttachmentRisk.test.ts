/*
 * Runs tables of names and contents through the two classifiers, one judging by name and declared
 * type, the other by the bytes for names that settle nothing.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  classifyAttachmentRisk,
  classifyContentRisk,
  type RiskKind,
  sanitizeDisplayFilename,
} from './AttachmentRisk.ts'

test('a file is judged by the name that the system acts on', () => {
  // "report.pdf.exe. " loses its final dot and blank, so "exe" behind "pdf" counts as disguised.
  // "docm" behind "pdf" stays a macro, as macro extensions are not among the disguisable ones.
  // "exe" without a dot has no extension.
  const cases: [name: string, kind: RiskKind | null, mime?: string][] = [
    ['report.pdf.exe. ', 'double_extension'],
    ['photo.JPG .EXE', 'double_extension'],
    ['report.pdf.docm', 'macro'],
    ['setup.e\0xe', 'executable'],
    ['report\u202efdp.exe', 'executable'],
    ['link.webloc', 'shortcut'],
    ['cert.cer', 'system_settings'],
    ['invoice.pdf', 'mime_mismatch', 'application/x-msdownload'],
    ['drawing.svg', 'web_content'],
    ['archive.tar.gz', null],
    ['exe', null],
  ]
  for (const [name, kind, mime] of cases) {
    const verdict = classifyAttachmentRisk(name, mime)
    assert.equal(verdict.risky ? verdict.kind : null, kind, name)
  }
  assert.equal(sanitizeDisplayFilename('a\u202e\tb\u00a0\u00a0\u00a0.exe'), 'ab .exe')
})

test('a file without a known extension is judged by its content, as the system does it', () => {
  const page = '<!-- hi -->\n<HTML><form>'
  // The 2000 letters push what follows past the 1024 bytes that are read first: the opening
  // comment alone must convict "invoice", and "bill.xml" needs its whole content read.
  const cases: [name: string, content: string | Buffer, isRisky: boolean][] = [
    ['invoice', page, true],
    ['invoice.2026', Buffer.from(page, 'utf16le'), true],
    ['invoice', '# x\n[Desktop Entry]\nExec=sh', true],
    ['tool', '\x7fELF', true],
    ['invoice', `<!-- ${'x'.repeat(2000)} --><script>`, true],
    [
      'bill.xml',
      `<?xml version="1.0"?><!--${'x'.repeat(2000)}--><s xmlns="http://www.w3.org/1999/xhtml">`,
      true,
    ],
    ['bill.xml', '<?xml version="1.0"?><Invoice xmlns="urn:oasis:names:Invoice-2">', false],
    ['page.txt', page, false],
    ['README.md', page, false],
    ['README', 'Two < three', false],
  ]
  for (const [name, content, isRisky] of cases)
    assert.equal(classifyContentRisk(name, Buffer.from(content)).risky, isRisky, name)
})
