/*
 * Runs literal header text and ids through the helpers that read incoming headers and write
 * outgoing ones. `headersOf` parses a string into the list that the reference and priority helpers
 * take, so their tests cover the parser as well. The last test checks subject prefixes, which come
 * from another module.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { prefixedSubject } from '../shared/subjectPrefix.ts'
import {
  answeredIdIn,
  buildMailReferencesValue,
  buildThreadingHeaders,
  extractEmailPriority,
  parseHeadersBuffer,
  stripUndisclosedRecipients,
  toWireMessageId,
} from './headerValues.ts'

const headersOf = (text: string) => parseHeadersBuffer(Buffer.from(text))

test('headers are unfolded and end at the first blank line of either kind', () => {
  // A line without a name before its colon is dropped. The blank line here is a bare `\n`, and a
  // later `\r\n\r\n` must not carry the reading on into `Body`.
  assert.deepEqual(headersOf('Subject: a\r\n\tb\r\nno colon\r\n:x\r\nX-Empty:\n\nBody: no\r\n\r\n'), [
    { key: 'Subject', value: 'a b' },
    { key: 'X-Empty', value: '' },
  ])
  assert.equal(buildMailReferencesValue(null, headersOf('References: <a@x>\r\n <b@y>')), '["a@x","b@y"]')
})

test('ids are found however old programs wrote them', () => {
  const references = headersOf('References: <a@x><b@x>,<c@x>\r\n\t<d@x>')
  assert.equal(buildMailReferencesValue(null, references), '["a@x","b@x","c@x","d@x"]')
  // Of several bracketed ids the last one wins, so Bob's address is passed over; without brackets
  // the whole value is taken.
  const answered = ['<a@x>', 'Message from Bob <bob@y> of "Mon, 5 Oct." <a@x>', 'a@x', ''].map(answeredIdIn)
  assert.deepEqual(answered, ['a@x', 'a@x', 'a@x', null])
})

test('only real ids go out, and no line break with them', () => {
  // Control characters go first, which joins the fourth id into `a@xBcc: e@vil`; the blank left in
  // it gets it refused.
  const ids = ['a@x__dup_uid42', '\r\n<a@x>\t', 'd41d8cd98f00b204e9800998ecf8427e', 'a@x\r\nBcc: e@vil', null]
  assert.deepEqual(ids.map(toWireMessageId), ['<a@x>', '<a@x>', null, null, null])
})

test('a long chain of references keeps its first id and its last ones', () => {
  // 25 ids and the new one make 26, so six are cut after the first: 0, then 7 to 24, then the new
  // id, 20 in all.
  const chain = Array.from({ length: 25 }, (_, n) => `${n}@x`)
  const { inReplyToFull, referencesHeader } = buildThreadingHeaders('new@x', {
    mail_references: JSON.stringify(chain),
  })
  assert.equal(inReplyToFull, '<new@x>')
  assert.deepEqual(
    referencesHeader?.split(' '),
    ['0@x', ...chain.slice(-18), 'new@x'].map(id => `<${id}>`),
  )
  assert.deepEqual(buildThreadingHeaders('madeup'), {})
})

test('the first header that decides gives the priority', () => {
  // A 3 in X-Priority settles the matter before Importance is read, while a word there decides
  // nothing.
  const cases = {
    'X-Priority: 1 (Highest)': 'high',
    'X-Priority: 3\nImportance: high': 'normal',
    'X-Priority: Normal\nImportance: High': 'high',
    'Priority: non-urgent': 'low',
    'Subject: x': 'normal',
  }
  for (const [text, priority] of Object.entries(cases))
    assert.equal(extractEmailPriority({ headers: headersOf(text) }), priority)
})

test('the group of undisclosed recipients names nobody', () => {
  // The third address has a domain, so it is kept as a real mailbox.
  const list = ['undisclosed-recipients@', 'Undisclosed Recipients', 'undisclosed-recipients@x.test'].map(
    address => ({ address }),
  )
  const group = { address: '', name: 'undisclosed-recipients' }
  assert.deepEqual(stripUndisclosedRecipients([group, ...list]), list.slice(2))
})

test('a prefix of the same kind is not repeated, in any language', () => {
  // `WG` marks a forward, so a reply still gets its own prefix in front.
  const cases = [
    ['', 'reply', 'Re:'],
    ['AW (12): x', 'replyall', 'AW (12): x'],
    ['ОТГ: x', 'reply', 'ОТГ: x'],
    ['\u200bRe: x', 'reply', 'Re: x'],
    ['WG: x', 'reply', 'Re: WG: x'],
    ['Re: x', 'forward', 'Fwd: Re: x'],
    ['İlt: x', 'forward', 'İlt: x'],
  ]
  for (const [subject, type, expected] of cases) assert.equal(prefixedSubject(subject, type!), expected)
})
