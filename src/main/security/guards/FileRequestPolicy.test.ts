/*
 * Runs a table of requests through the policy for file addresses, one test per row, varying the
 * target, the resource type and the asking document.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isFileRequestAllowed } from './FileRequestPolicy.ts'

const PRINT = 'file:///tmp/print/index.html'
const APP = 'https://app.invalid/index.html'

/**
 * The URL parser does not resolve `%2e%2e%2f` or `%2e%2e%20` as a step upwards, so the policy
 * itself must catch them. An empty document address allows only main frames.
 */
const cases: [url: string, resourceType: string, documentUrl: string, isAllowed: boolean][] = [
  ['file:///tmp/print/index.html', 'mainFrame', '', true],
  ['file:////server/share/x.html', 'mainFrame', '', false],
  ['file:///tmp/print/script.js', 'script', PRINT, true],
  ['file:///tmp/other/script.js', 'script', PRINT, false],
  ['file:///tmp/print/%2e%2e%2fother/script.js', 'script', PRINT, false],
  ['file:///tmp/print/%2e%2e%20/other/script.js', 'script', PRINT, false],
  ['file:///home/user/picture.png', 'image', PRINT, true],
  ['file://server/share/picture.png', 'image', PRINT, false],
  ['file:///home/user/picture.png', 'image', APP, false],
  ['file:///home/user/picture.png', 'image', '', false],
]

for (const [url, type, documentUrl, isAllowed] of cases) {
  test(`${type} ${url} from "${documentUrl}"`, () => {
    assert.equal(isFileRequestAllowed({ url, resourceType: type, documentUrl }), isAllowed)
  })
}
