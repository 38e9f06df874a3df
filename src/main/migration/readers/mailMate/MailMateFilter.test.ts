/*
 * Checks how filter lines turn into flat conditions, by comparing short text forms of the result.
 * Each expected list starts with the match mode, followed by one `field|operator|value` entry per
 * condition. The cases go from single comparisons through nested groups and flag colours to lines
 * that cannot be parsed. Entries ending in `||` are conditions that carry only a name, which is
 * how unsupported text is kept.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { conditionLines } from '#test/otherPrograms.ts'
import { readMailMateFilter } from './MailMateFilter.ts'

const read = (line: string) => conditionLines(readMailMateFilter(line, name => `key:${name}`))

test('a comparison becomes a condition, or keeps its own words where there is none', () => {
  // The zone decides one case: 20:00 at -0500 on 1 March is 01:00 UTC on 2 March and 10:00 in
  // Tokyo, so the local day is 2 March.
  process.env.TZ = 'Asia/Tokyo'
  const cases = {
    "From.Address !~[c] 'it''s'": "from|not_contains|it's",
    'from.name ~ "Ann"': 'sender_name|contains|Ann',
    'to.name ~ Ann': 'to.name|~|Ann',
    '#any-address != $SENT.from': 'all addresses|not_in|$SENT.from',
    'cc.domain = a.test': 'cc|ends_with|@a.test',
    'cc.domain != a.test': 'cc.domain|!=|a.test',
    'subject > 5': 'subject|>|5',
    "#unquoted ~ ''": 'body|contains|',
    '#filename !exists': 'has_attachments|equals|false',
    '#filename.extension = .pdf': 'attachment_name|ends_with|.pdf',
    '#date-received > 2 Weeks ago': 'age in days|less_than|14',
    '#date < 48 hours ago': 'age in days|greater_than|2',
    '#date > 36 hours ago': 'Date|>|36 hours ago',
    '#date !> 1 day ago': 'Date|!>|1 days ago',
    "#date < '2024-03-01'": 'date|before|2024-03-01',
    "#date > '2024-03-01 20:00:00 -0500'": 'date|after|2024-03-02',
    "#flags.flag != '\\Seen'": 'Message is not Read||',
    "#flags.flag = '$MailFlagBit1'": '#flags.flag|=|$MailFlagBit1',
    '#flags.flag != Work': 'tag|not_equals|Work',
    '##tags.tag = Work': 'tag|equals|key:Work',
    '##tags.tag ~ Work': '##tags.tag|~|Work',
    'constructor = x': 'constructor|=|x',
  }
  for (const [line, condition] of Object.entries(cases)) assert.deepEqual(read(line), ['all', condition])
})

test('groups of the same mode are flattened, others are named by their text', () => {
  assert.deepEqual(read('(to = a OR to = b) or ((to = c))'), [
    'any',
    'to|equals|a',
    'to|equals|b',
    'to|equals|c',
  ])
  // `and` binds tighter than `or`, so the first two comparisons form an inner group, which a flat
  // `any` list can only name by its text.
  assert.deepEqual(read('to = a and cc = b  or to = c'), ['any', 'to = a and cc = b||', 'to|equals|c'])
  assert.deepEqual(read('to = a and (cc = b or to = c)'), ['all', 'to|equals|a', '(cc = b or to = c)||'])
})

test('the four comparisons of a flag colour fold into one', () => {
  // The order matters: `line` pairs the operators with these flags by position.
  const flags = ['\\Flagged', '$MailFlagBit0', '$MailFlagBit1', '$MailFlagBit2']
  const line = (word: string, ...operators: string[]) =>
    operators.map((operator, at) => `#flags.flag ${operator} '${flags[at]}'`).join(` ${word} `)
  // Bits 0 and 2 are set and bit 1 is not: 1 + 4 = 5, which is purple.
  assert.deepEqual(read(line('and', '=', '=', '!=', '=')), ['all', 'flag|equals|purple'])
  assert.deepEqual(read(`to = a and (${line('or', '!=', '!=', '=', '!=')})`), [
    'all',
    'to|equals|a',
    'flag|not_equals|purple',
  ])
  // With all three bits set the sum is 7, which has no colour, so the comparisons stay apart.
  assert.equal(read(line('and', '=', '=', '=', '='))[1], 'Message is Flagged||')
  // One bit is not tested, so the colour is not certain and nothing is folded.
  assert.equal(read(line('and', '=', '=', '!='))[1], 'Message is Flagged||')
})

test('a line that cannot be read is one condition, never none', () => {
  // Forty levels of brackets are read; the forty-first makes the whole line unreadable.
  const nested = (depth: number) => `${'('.repeat(depth)}to = a${')'.repeat(depth)}`
  assert.deepEqual(read(nested(40)), ['all', 'to|equals|a'])
  assert.deepEqual(read(''), ['all'])
  const lines = [
    "to = 'a",
    "to = 'a''",
    'to = a)',
    '(to = a',
    'to == a',
    'to =',
    'to = a b',
    "'to' = a",
    'to = a and',
  ]
  // The last line has an odd number of quotes, 800,001, so its text never ends. It also shows that
  // a very long line is handled without failing.
  for (const line of [...lines, nested(41), `to = ${"''".repeat(400_000)}'`]) {
    assert.deepEqual(read(line), ['all', `${line}||`])
  }
})
