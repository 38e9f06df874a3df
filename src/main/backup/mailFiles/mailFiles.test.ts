/*
 * Exercises the readers and writers of mbox and emlx files on small buffers built in memory. Text
 * goes through latin1 in both directions, so one character is one byte and 8-bit content can be
 * compared exactly. The mbox cases cover splitting, a round trip through an entry, and the state
 * headers.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseEmlxFile } from './EmlxFormat.ts'
import { mboxEntry } from './MboxFormat.ts'
import { mboxMessagesOf } from './MboxReader.ts'
import { readMboxStatus, withMboxStatus } from './MboxStatus.ts'

const bytes = (text: string) => Buffer.from(text, 'latin1')
const SEPARATOR = 'From ann@example.org Sun Oct  4 08:05:09 2026'

/**
 * Cuts the file into pieces as a stream would deliver them, so a separator or a line end can fall
 * across two pieces.
 */
async function messagesOf(file: Buffer, pieceSize: number): Promise<string[]> {
  const pieces = []
  for (let at = 0; at < file.length; at += pieceSize) pieces.push(file.subarray(at, at + pieceSize))
  const messages = []
  for await (const { raw } of mboxMessagesOf(pieces)) messages.push(raw.toString('latin1'))
  return messages
}

/**
 * Each case is a name, the file and the messages expected from it. One ">" goes from each quoted
 * From line, and the blank line before the next separator belongs to no message.
 */
const FILES: [string, string, string[]][] = [
  [
    'escaped From lines and 8-bit text',
    `${SEPARATOR}\nA: 1\n\n>From here\n>>From there\n\xfc\xff\n\n${SEPARATOR}\r\nB: 2\r\n\r\nEnd\r\n\r\n`,
    ['A: 1\n\nFrom here\n>From there\n\xfc\xff\n', 'B: 2\r\n\r\nEnd\r\n'],
  ],
  [
    'a sentence that begins with From',
    `${SEPARATOR}\nA: 1\n\nFrom now on\nall is well`,
    ['A: 1\n\nFrom now on\nall is well'],
  ],
  [
    'bare separators',
    'From \nA: 1\n\nFrom me to you\nwith love\n\nFrom \nB: 2\n',
    ['A: 1\n\nFrom me to you\nwith love\n', 'B: 2\n'],
  ],
]

for (const [name, file, messages] of FILES) {
  test(`an mbox file with ${name} is split alike wherever its pieces end`, async () => {
    // Size 1 puts a border between all neighbouring bytes, also inside CRLF; the file's full
    // length gives a single piece.
    for (const pieceSize of [1, 7, file.length])
      assert.deepEqual(await messagesOf(bytes(file), pieceSize), messages)
  })
}

test('a message comes out of an entry as it went in', async () => {
  const message = `Subject: \xe4\r\n\r\n${SEPARATOR}\r\n>From a quote\rFrom a Mac\r\n\r\n`
  const entry = mboxEntry('ann@example.org', new Date(0), bytes(message))
  assert.deepEqual(await messagesOf(Buffer.concat([entry, entry]), 5), [message, message])
})

test('the state of a message survives an export, whatever its own header claimed', () => {
  const flags = ['\\Answered', '\\Flagged']
  const tags = ['work', 'Miller,=20Anna']
  // The old header claims read and deleted while the flags passed in say neither, so neither claim
  // may come back.
  const exported = withMboxStatus(
    bytes('Status: RO\r\nX-Status: D\r\nSubject: A\r\n\r\nStatus: R\r\n'),
    flags,
    tags,
  )
  const status = readMboxStatus(exported)
  assert.deepEqual([status?.flags.sort(), status?.deleted, status?.keywords], [flags, false, tags])
  assert.ok(exported.toString().endsWith('\r\n\r\nStatus: R\r\n'))
})

test('an emlx file gives its message by length and its flags', () => {
  const file = bytes('9\nA: \xfc\n\nBye<plist><key>flags</key><integer>8589934609</integer></plist>')
  assert.deepEqual(parseEmlxFile(file), {
    rawBuffer: bytes('A: \xfc\n\nBye'),
    flags: ['\\Seen', '\\Flagged'],
  })
  assert.throws(() => parseEmlxFile(bytes('Subject: A\n\n')), /invalid byte count/)
})
