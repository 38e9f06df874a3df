/*
 * Checks which references are found in picture tags, and what may replace them.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findCidImageRefs, replaceCidImages } from './cidImages.ts'

// "data-src" has no blank before "src", so it does not count. The first and last pictures share
// one key after decoding and lower-casing, and "100%" stays as written because it cannot be
// decoded.
test('only the source of a picture tag is a reference', () => {
  const html = `<IMG alt="a > b" src = 'CID:%3CLogo%40x%3E'><img data-src="cid:no"><a href="cid:no"><img src=cid:100%><img src="cid:logo@x">`
  assert.deepEqual(findCidImageRefs(html), ['logo@x', '100%'])
})

test('nothing but a picture in base64 is put into a tag', () => {
  const urls: Record<string, string> = {
    a: 'data:image/png;base64,AA==',
    b: 'data:image/png;base64,AA" onerror="x',
    c: 'https://x.test',
  }
  assert.deepEqual(
    replaceCidImages(
      '<img src=cid:a alt="$&"><img src="cid:b"><img src="cid:c">.',
      key => urls[key],
      'remove',
    ),
    {
      html: `<img src="${urls.a}" alt="$&">.`,
      unresolved: ['b', 'c'],
    },
  )
})
