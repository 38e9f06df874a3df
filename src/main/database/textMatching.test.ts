/*
 * Runs the generated WHERE fragments in an in-memory SQLite database instead of comparing their
 * SQL text. A helper stores one mail, then asks whether a fragment and its negation select it,
 * which tells a false result from NULL. Tables of cases go through this helper, first for the
 * plain fragments and then for the matcher of search terms. The last test expects bad column and
 * parameter names to throw while the SQL is built.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openConnection, registerSqliteFunctions } from './connection.ts'
import {
  addressListAddressContainsSql,
  addressListContainsSql,
  addressListHasAddressSql,
  literalTermMatcher,
  textContainsSql,
  textEqualsSql,
} from './textMatching.ts'

const conn = openConnection(':memory:', null)
registerSqliteFunctions(conn)
conn.exec('CREATE TABLE mails (subject TEXT, mail_from TEXT)')

/** Whether the fragment, and whether its negation, holds for a mail. */
function holds(
  fragment: string,
  value: string | null,
  mail: { subject?: string; from?: unknown },
): boolean[] {
  // The table holds one mail at a time, so a row found can only be the one of this case.
  conn.exec('DELETE FROM mails')
  // A string is stored as it stands, which lets a case supply broken JSON or escapes that
  // JSON.stringify would not write.
  const from = typeof mail.from === 'string' ? mail.from : JSON.stringify(mail.from ?? [])
  conn.prepare('INSERT INTO mails VALUES (?, ?)').run(mail.subject ?? null, from)
  return [fragment, `NOT (${fragment})`].map(
    condition => conn.prepare(`SELECT 1 FROM mails m WHERE ${condition}`).get({ v: value }) !== undefined,
  )
}

const ADA = [{ name: 'Ärztehaus İzmir', address: 'Ada_L@Example.org' }]
/**
 * With NULL neither the condition nor its NOT selects the row, hence two times false. A value that
 * was never bound must end up there, or a negated search would return every mail.
 */
const [HOLDS, FAILS, UNKNOWN] = [
  [true, false],
  [false, true],
  [false, false],
]

test('the fragments match the user’s text literally and in any case', () => {
  const name = addressListContainsSql('m.mail_from', '@v')
  const address = addressListAddressContainsSql('m.mail_from', '@v')
  const same = addressListHasAddressSql('m.mail_from', '@v')
  const text = textContainsSql('m.subject', '@v')
  const equal = textEqualsSql('m.subject', '@v')
  // Some cases guard the quick look at the raw JSON that comes before the list is taken apart. The
  // quotes in We Say "Hi" and the escaped Ä are not found there as typed, and only the backslash
  // in the JSON lets them through. The text that is no list does contain the a, passes that look
  // and then fails for having no entries.
  const cases: [
    fragment: string,
    value: string | null,
    mail: Parameters<typeof holds>[2],
    expected: boolean[],
  ][] = [
    [name, 'ÄRZTEHAUS ızm', { from: ADA }, HOLDS],
    [name, 'ada_l@', { from: ADA }, HOLDS],
    [name, 'ada%', { from: ADA }, FAILS],
    [address, 'ärztehaus', { from: ADA }, FAILS],
    [same, 'ADA_L@example.org', { from: ADA }, HOLDS],
    [same, 'ada_l@example', { from: ADA }, FAILS],
    [name, 'say "hi"', { from: [{ name: 'We Say "Hi"' }] }, HOLDS],
    [name, 'ä', { from: '[{"name":"\\u00c4"}]' }, HOLDS],
    [name, 'text', { from: ['text'] }, FAILS],
    [name, '5', { from: [{ name: 5 }] }, HOLDS],
    [name, 'a', { from: 'no list: a' }, FAILS],
    [name, null, { from: ADA }, UNKNOWN],
    [text, '50%', { subject: 'now 50% off' }, HOLDS],
    [text, '50%', { subject: 'now 500 off' }, FAILS],
    [text, '', {}, HOLDS],
    [text, null, { subject: 'x' }, UNKNOWN],
    [equal, 'STRASSE', { subject: 'Strasse' }, HOLDS],
    [equal, 'x', {}, FAILS],
  ]
  for (const [fragment, value, mail, expected] of cases) {
    assert.deepEqual(
      holds(fragment, value, mail),
      expected,
      `${value} in ${JSON.stringify(mail)}: ${fragment}`,
    )
  }
})

test('a search term is folded only as far as its letters ask for it', () => {
  // The bound value shows which way was chosen. A term without cased letters, such as 50% or 会議,
  // is bound as it is for instr. One with ASCII letters alone becomes a LIKE pattern with its
  // wildcards escaped, so a_b does not find axb. Any other cased letter leaves the term unchanged
  // and has SQL fold both sides.
  const cases: [term: string, subject: string, isFound: boolean, bound: string][] = [
    ['50%', 'at 50% now', true, '50%'],
    ['a_b%', 'A_B%', true, '%a\\_b\\%%'],
    ['a_b', 'axb', false, '%a\\_b%'],
    ['ärzte', 'ÄRZTEHAUS', true, 'ärzte'],
    ['ıŞık', 'IŞIK', true, 'ıŞık'],
    ['会議', '明日の会議', true, '会議'],
  ]
  for (const [term, subject, isFound, bound] of cases) {
    const matcher = literalTermMatcher(term, '@v')
    assert.equal(matcher.value, bound)
    assert.equal(holds(matcher.text('m.subject'), matcher.value, { subject })[0], isFound, term)
    // The same text as the name of a sender must give the same answer as in the subject.
    const from = [{ name: subject, address: '' }]
    assert.equal(holds(matcher.addressList('m.mail_from'), matcher.value, { from })[0], isFound, term)
  }
})

test('nothing but known columns and named parameters gets into the SQL text', () => {
  // A well-formed column is still refused here, since address lists are checked against a fixed
  // set of names and text columns only by their form.
  assert.throws(
    () => addressListContainsSql('m.subject', '@v'),
    /^Error: Invalid address column: m\.subject$/,
  )
  assert.throws(() => textContainsSql('subject', '@v'), /^Error: Invalid text column: subject$/)
  assert.throws(() => textEqualsSql('m.subject) OR (1', '@v'), /Invalid text column/)
  assert.throws(() => textContainsSql('m.subject', '@v-1'), /^Error: Invalid address value reference: @v-1$/)
  assert.throws(() => literalTermMatcher('x', "'x'"), /Invalid address value reference/)
})
