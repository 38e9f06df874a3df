/*
 * Runs the header readers over huge fields full of nested brackets, escaped quotes, spaces, folds
 * and @ signs, where a pattern that backtracks would take far too long.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseAuthenticationResults } from '#main/authenticity/AuthenticationResultsParser.ts'
import { readDkimMessage } from '#main/authenticity/dkim/dkimMessage.ts'
import { answeredIdIn, parseHeadersBuffer } from '#main/mime/content/headerValues.ts'
import { topLevelContentType } from '#main/mime/raw/boundedHeader.ts'

/**
 * Folds after every 900 characters; the 255,002 of a bracket field get 283 folds.
 */
const folded = (value: string) => value.replace(/.{900}/g, '$&\r\n ')

test('no header that a stranger made up holds the main thread', () => {
  const fields = [
    `Authentication-Results: mx; spf=none\r\nReceived: ${folded(`("${'(\\"'.repeat(85_000)}`)}`,
    `Received-SPF: pass ${folded(`("${'(\\"'.repeat(85_000)}`)}`,
    `X${' '.repeat(60_000)}y: z`,
    `X: ${'\n x'.repeat(1_000_000)}`,
    'a: b\r\n'.repeat(1_000_000),
  ]
  const before = process.cpuUsage()
  for (const field of fields) {
    const source = Buffer.from(`${field}\r\n\r\ntext`)
    parseAuthenticationResults(parseHeadersBuffer(source), () => 'full')
    topLevelContentType(source)
    readDkimMessage(source)
  }
  answeredIdIn(`<${'@'.repeat(100_000)}`)
  // cpuUsage counts microseconds, so all calls together may take three seconds of user time,
  // whatever else the machine is doing.
  assert.ok(process.cpuUsage(before).user < 3_000_000)
})
