/*
 * Checks when note markup counts as empty and which text is left of it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeNoteInput, notePlainText } from './noteText.ts'

test('markup that shows nothing is no note', () => {
  for (const markup of ['<p><BR /></p>', ' &NBSP; ', null]) assert.equal(normalizeNoteInput(markup), null)
  assert.equal(normalizeNoteInput(' <p>a</p> '), '<p>a</p>')
})

test('a note reads as its visible text', () => {
  // Block tags become a space and inline ones vanish; "< 4 >" survives because no letter follows
  // its bracket.
  const texts = {
    '<p>a</p><br><p>b<b>c</b></p>': 'a bc',
    'a<script>x<y</script ><!-- <p> -->b<STYLE>p{}</style>': 'ab',
    '1 &lt; 2 &amp; 3 < 4 > 0': '1 < 2 & 3 < 4 > 0',
    'a <!-- b': 'a <!-- b',
  }
  for (const [markup, text] of Object.entries(texts)) assert.equal(notePlainText(markup), text)
})
