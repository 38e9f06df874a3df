/*
 * Runs `lastNewLine` over quotes of one mail, each altered in another way, and checks three
 * results: the index of the last new line, null where nothing is new, and undefined for a text
 * that is of another mail.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { lastNewLine } from './saidBefore.ts'

const MAIL = `Hi Tom,
do you bring “the tent”? It’s the green one: https://shop.example/tent
Who drives?
And when?
Now I go and pack.`
const OLDER_MAIL = 'On 1 March 2026 at 8:12, Tom wrote:\nShall we go to the lake?'
/** What a server puts into each mail, or somebody answers again and again. */
const STANDARD = 'Please ask my sister, who has all of the keys.'

/**
 * A quote, then how its last new line begins, if it has one. With Paul's answer that is index 2,
 * behind the greeting and the first question. `STANDARD` counts as new only between the mail's
 * lines, not above or below them.
 */
const QUOTES = [
  [MAIL],
  [`${MAIL}\n<Packing list 2026.pdf>`],
  [
    MAIL.replace(/“|”/g, '"')
      .replace('’', "'")
      .replace('https://shop.example/', 'https://safe.example/?u=shop'),
  ],
  ['do you bring "the tent"? It\'s the\ngreen one:\nhttps://shop.example/tent\n1. Who drives?\n2. And when?'],
  [`${MAIL.replace('/tent', '/tent [1]')}\n\nLinks:\n------\n[1] https://shop.example/tent`],
  [MAIL.replace('drives?', 'drives? Paul, who is back by then, and his sister'), 'Who drives? Paul'],
  [MAIL.replace(/Now.*/, 'No'), 'No'],
  [`${STANDARD}\n${MAIL}`],
  [`${MAIL}\n${STANDARD}`],
  [`${MAIL}\n${STANDARD}\n${OLDER_MAIL}`],
  [MAIL.replace('And', `${STANDARD}\nAnd`), STANDARD],
  [MAIL.replace('And', `${STANDARD.replace(' who', '\nwho')}\nAnd`), 'who has'],
] as const

test('the last line of a quote that is new is found, whatever else programs and servers have changed', () => {
  const earlier = { answered: [`${MAIL}\n\n${OLDER_MAIL}`], before: [`Hi,\n${STANDARD}\nTom`] }
  for (const [quote, answer] of QUOTES) {
    const lines = quote.split('\n')
    const last = lastNewLine(lines, earlier)
    // Null and undefined both become -1, where no line is, so either fails here.
    if (answer) assert.ok(lines[last ?? -1]?.startsWith(answer), `${quote}\n→ ${last}`)
    else assert.equal(last, null, quote)
  }
  assert.equal(lastNewLine(['Weather for Friday: 20° and dry'], earlier), undefined)
})
