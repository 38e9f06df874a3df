/*
 * Checks the conversion of mail HTML to Markdown and of a description to Jira's document format,
 * including the time that deep nesting may take.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { htmlToMarkdown } from './htmlToMarkdown.ts'
import { textToAdf } from './textToAdf.ts'

test('the HTML of a mail becomes Markdown', async () => {
  const cases = [
    [
      '<style>p {}</style><h2> Title </h2><p>Hello <b>world</b> &amp;lt;</p><!-- open',
      '## Title\n\nHello **world** &lt;',
    ],
    ['<ol><li>a</li><li><a href="https://b">b</a></li></ol>', '1. a\n2. [b](https://b)'],
    ['<ol><li>a</li><ul><li>b</li></ul><li>c</li></ol>', '1. a\n- b\n2. c'],
    ['<a href="JAVASCRIPT:x">text</a> <img src="cid:logo" alt="Logo">', 'text Logo'],
    ['<table><tr><th>h</th></tr><tr><td>a|b</td></tr></table>', '| h |\n| --- |\n| a\\|b |'],
    ['x'.repeat(200), `${'x'.repeat(97)}...`],
  ] as const
  // The limit of 100 includes the dots: 200 letters give 97 and "...".
  for (const [html, markdown] of cases) assert.equal(await htmlToMarkdown(html, 100), markdown)
  // If outer tables also collected the rows of inner ones, the word would appear many times.
  const nested = await htmlToMarkdown(
    `${'<table><tr><td>'.repeat(30)}once${'</td></tr></table>'.repeat(30)}`,
    9000,
  )
  assert.equal(nested.match(/once/g)?.length, 1)
})

test('quotes in quotes cannot hold the process up', async () => {
  // Processor time, in microseconds, does not grow when other programs keep the machine busy, as
  // the clock would.
  const before = process.cpuUsage()
  // About 110,000 characters, enough for the conversion to leave the calling thread.
  const html = `${'<blockquote>'.repeat(400)}${'a<br>'.repeat(20_000)}${'</blockquote>'.repeat(400)}`
  assert.match(await htmlToMarkdown(html, 1000), /^(> ){400}a\n/)
  assert.ok(process.cpuUsage(before).user < 5_000_000)
})

test('a description becomes a document for Jira', () => {
  const text = (value: string, mark?: string) => ({
    type: 'text',
    text: value,
    ...(mark && { marks: [{ type: mark }] }),
  })
  // An empty description still gives a paragraph, with a single space in it.
  assert.deepEqual(textToAdf('').content, [{ type: 'paragraph', content: [text(' ')] }])
  assert.deepEqual(textToAdf('# A\n\n---\n\n**b** c\n*d*').content, [
    { type: 'heading', attrs: { level: 1 }, content: [text('A')] },
    { type: 'rule' },
    { type: 'paragraph', content: [text('b', 'strong'), text(' c'), { type: 'hardBreak' }, text('d', 'em')] },
  ])
})
