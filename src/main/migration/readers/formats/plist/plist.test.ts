/*
 * Checks the property list readers from raw bytes to plain values, for the binary, XML and ASCII
 * forms and for keyed archives. Sound input comes largely from Python's plistlib, so the expected
 * values do not depend on our own code. The other tests feed in damaged, circular or exploding
 * input and expect a clean refusal within the limits on depth, work and file size. The last ones
 * use real files, a named pipe and a small script in the converter's place.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chmodSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { folderWith, keyedArchive, plist, pythonPlist } from '#test/otherPrograms.ts'
import { parseBinaryPlist, readKeyedArchive } from './BinaryPlist.ts'
import { parsePlist, readPlist, readPlistFile } from './PlistReader.ts'

const parseText = (text: string) => parsePlist(Buffer.from(text))

test('every kind of value reads back as plistlib wrote it, in binary and in XML', () => {
  // Python source. The values cover different storage paths: -1 and 2**40 need eight-byte
  // integers, the emoji needs UTF-16, and 300 characters exceed the 14 that fit in a marker.
  const written = `value = {'numbers': [0, 255, 65535, 4294967295, -1, 2**40, 1.5], 'truth': [True, False],
    'texts': ['', ' a < b & c ', 'Grüße 🙂', 'x' * 300], 'data': b'\\x00\\xff', '__proto__': {'empty': []},
    'date': datetime.datetime(2024, 2, 29, 12, 30)}`
  // The computed key creates an own property; written plainly, __proto__ would set the prototype
  // instead.
  const expected = {
    numbers: [0, 255, 65535, 4294967295, -1, 2 ** 40, 1.5],
    truth: [true, false],
    texts: ['', ' a < b & c ', 'Grüße 🙂', 'x'.repeat(300)],
    data: Buffer.from([0, 255]),
    ['__proto__']: { empty: [] },
    date: new Date('2024-02-29T12:30:00Z'),
  }
  for (const format of ['BINARY', 'XML'] as const)
    assert.deepEqual(parsePlist(pythonPlist(written, format)), expected)
})

test('a binary list that is cut, circular or multiplies its references gives no value', () => {
  const sound = keyedArchive({ name: 'Grüße', items: [1, 2.5, true] })
  assert.deepEqual(readKeyedArchive(sound), { name: 'Grüße', items: [1, 2.5, true] })
  // Every cut must give undefined, but a single overwritten byte may still leave a readable list,
  // so there only the absence of an exception is asserted. Buffer.from copies, which keeps the
  // sound bytes intact for the next round.
  for (let at = 0; at < sound.length; at++) {
    assert.equal(parseBinaryPlist(sound.subarray(0, at)), undefined)
    assert.doesNotThrow(() => readKeyedArchive(Buffer.from(sound).fill(0xff, at, at + 1)))
  }
  // A list that contains itself runs into the depth limit.
  assert.equal(parseBinaryPlist(pythonPlist('value = []\nvalue.append(value)')), undefined)
  // Sixty levels stay below the depth limit of 64, but reading them would take about 2**60 steps,
  // so only the work limit can stop this.
  assert.equal(
    parseBinaryPlist(pythonPlist('value = []\nfor _ in range(60): value = [value, value]')),
    undefined,
  )
})

test('a keyed archive is cut where its references form a ring, and refused when they multiply', () => {
  // "$null" takes index 0, so the first object given is UID(1). Without a $top, resolving starts
  // there.
  const archiveOf = (objects: string) =>
    readKeyedArchive(
      pythonPlist(`value = {'$archiver': 'NSKeyedArchiver', '$objects': ['$null'] + ${objects}}`),
    )
  // UID(1) refers to itself and is cut to undefined, UID(0) means null, and UID(2) is a date 60
  // seconds into 2001.
  const ring = `[{'self': UID(1), 'none': UID(0), 'made': UID(2), 'name': {'NS.string': 'a'}},
    {'$class': UID(3), 'NS.time': 60}, {'$classname': 'NSDate'}]`
  assert.deepEqual(archiveOf(ring), {
    self: undefined,
    none: null,
    made: new Date('2001-01-01T00:01:00Z'),
    name: 'a',
  })
  // Nine references per level multiply to 9**30. Two depth steps per level reach only 60, so the
  // work limit has to refuse it.
  assert.equal(archiveOf(`[{'NS.objects': [UID(n + 2)] * 9} for n in range(30)]`), undefined)
})

test('the ASCII form reads with its comments, escapes and byte-order marks', () => {
  const text = String.raw`{ a = 1; /* note */ b = (x, :true, ); // note
    c = <0fbd 77>; "d e" = "\U00E9\101\q\n\""; f = 'it''s \n' }`
  const expected = { a: '1', b: ['x', true], c: Buffer.from('0fbd77', 'hex'), 'd e': 'éAq\n"', f: "it's \\n" }
  // Built anew at each call, because swap16 reverses the bytes in place.
  const utf16 = () => Buffer.from(`\uFEFF${text}`, 'utf16le')
  for (const bytes of [Buffer.from(`\uFEFF${text}`), utf16(), utf16().swap16()]) {
    assert.deepEqual(parsePlist(bytes), expected)
  }
})

test('a damaged text list says what is wrong', () => {
  // Offsets point to where reading stopped, behind any white space: 8 is the "b" that should have
  // been a semicolon. The deep lists must fail with a message and not by exhausting the call
  // stack.
  const faults = {
    '{ a = 1 b = 2 }': '";" expected at offset 8',
    '{ a = 1;': 'dictionary without an end at offset 8',
    '("a': 'string without an end at offset 3',
    '() x': 'unexpected text after the value at offset 3',
    ['('.repeat(50_000)]: 'nested too deep at offset 101',
    '<?xml version="1.0"?><dict/>': 'damaged XML',
    '<plist><array><string>a</string>': 'damaged XML',
    '<plist><integer>x</integer></plist>': '<integer> is not a number',
    '<plist><dict><key>a</key></dict></plist>': '<key> and value expected',
    [`<plist>${'<array>'.repeat(50_000)}`]: 'damaged XML',
    '<!DOCTYPE plist [<!ENTITY x SYSTEM "file:///etc/passwd">]><plist><string>&x;</string></plist>':
      'damaged XML',
  }
  for (const [text, fault] of Object.entries(faults)) {
    assert.throws(() => parseText(text), { message: `Property list: ${fault}` })
  }
})

test('a huge file and a named pipe are refused without being read', t => {
  const folder = folderWith(t, { huge: '' })
  // Extends the file to one byte over the limit without writing its content.
  truncateSync(join(folder, 'huge'), 32 * 1024 * 1024 + 1)
  // Opening a pipe that has no writer would normally block, so the reader has to look at the file
  // type first.
  execFileSync('mkfifo', [join(folder, 'pipe')])
  assert.throws(() => readPlistFile(join(folder, 'huge')), /file too large/)
  assert.throws(() => readPlistFile(join(folder, 'pipe')), /not a regular file/)
  assert.equal(readPlistFile(join(folder, 'missing')), undefined)
  assert.equal(readPlist(join(folder, 'pipe')), null)
})

test("what our own readers refuse goes to the system's converter", t => {
  // The path is the fifth argument, so "list" prints list.xml. There is no junk.xml, hence empty
  // output and null.
  const converter = `#!/bin/sh
[ "$1 $2" = '-convert xml1' ] && cat "$5.xml"`
  const folder = folderWith(t, {
    converter,
    list: 'bplist15',
    'list.xml': plist({ a: [1] }, 'XML'),
    junk: 'bplist15',
  })
  chmodSync(join(folder, 'converter'), 0o755)
  assert.deepEqual(
    ['list', 'junk'].map(name => readPlist(join(folder, name), join(folder, 'converter'))),
    [{ a: [1] }, null],
  )
})
