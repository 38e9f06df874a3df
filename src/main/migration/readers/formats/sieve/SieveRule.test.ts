/*
 * Checks how a Sieve script becomes one rule, from its text to the conditions, actions and stop
 * flag. The helpers conditionLines and actionLines flatten a rule into short strings, so that a
 * case reads as script and outcome. The later tests cover what must not change silently: a header
 * pattern hitting another header, a mail deleted although it is filed, and scripts that have to be
 * refused with a reason.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { actionLines, conditionLines } from '#test/otherPrograms.ts'
import { sieveToRule } from './SieveRule.ts'

/**
 * The require line and both comments surround every case, so they must never affect the outcome.
 * The assertion also narrows the type to a successful result.
 */
function ruleOf(sieveTest: string, commands = '') {
  const rule = sieveToRule(`require ["fileinto"]; # note\nif ${sieveTest} /* note */ { ${commands} }`)
  assert.ok(rule.ok, sieveTest)
  return rule
}

test('tests become a flat list of conditions', () => {
  // The first entry is the match mode. Several headers or values multiply into one condition each,
  // and "not anyof" turns into "all" with every condition negated. Sizes come out in kilobytes, so
  // 1M gives 1024.
  const cases = {
    'header :comparator "i;octet" :contains ["Subject", "To"] "a\\"b"': [
      'any',
      'subject|contains|a"b',
      'to|contains|a"b',
    ],
    'header :matches "subject" ["a*", "*a", "**a**", "a?b*."]': [
      'any',
      'subject|starts_with|a',
      'subject|ends_with|a',
      'subject|contains|a',
      'subject|matches|^a.b.*\\.$',
    ],
    'allof (address :domain "from" "a.test", envelope :localpart "to" "ann", size :over 1M)': [
      'all',
      'from|ends_with|@a.test',
      'to|starts_with|ann@',
      'size|greater_than|1024',
    ],
    'not anyof (header "subject" ["a", "b"], size :over 10K)': [
      'all',
      'subject|not_equals|a',
      'subject|not_equals|b',
      'size|less_or_equal|10',
    ],
    'body :contains text:\r\n..a\r\nb\r\n.\r\n': ['any', 'body|contains|.a\nb'],
  }
  for (const [written, expected] of Object.entries(cases))
    assert.deepEqual(conditionLines(ruleOf(written)), expected)
})

test('a test of another header matches in that header only', () => {
  // X-List-Id stands first to catch a pattern that matches the end of a name or takes "other" from
  // the wrong header. The x in the To line catches a wildcard that runs across a line break.
  const headers = 'Subject: news.b\r\nX-List-Id: other\r\nList-Id: news.a.test\r\nTo: x\r\n'
  const cases = {
    'exists "List-Id"': true,
    'exists "Id"': false,
    'header :is "List-Id" "news.a.test"': true,
    'header :is "List-Id" "news"': false,
    'header :contains "List-Id" "other"': false,
    'header :matches "List-Id" "n?ws*test"': true,
    'header :matches "List-Id" "news*x"': false,
  }
  for (const [written, matches] of Object.entries(cases)) {
    // The condition's value is a regular expression over the whole header block.
    assert.equal(new RegExp(ruleOf(written).conditions[0]!.value, 'i').test(headers), matches, written)
  }
})

test('commands become actions', () => {
  // The test is a mere carrier here. Keep and stop add no action, "flags" is dropped as a variable
  // name, one flag string yields two actions, and "100%" stays as written because it cannot be
  // decoded.
  const rule = ruleOf(
    'size :under 1',
    String.raw`fileinto "special://Spam"; fileinto :copy "special://sent"; fileinto "imap://host/A%20B/C"; keep; stop;
      fileinto "imap://host/100%"; addflag "flags" "\\Seen Work"; removeflag "\\Flagged"; vacation "away";`,
  )
  const expected = 'junk, copy Sent, move A B/C, move 100%, mark_read, add_tag Work, unflag, vacation'
  assert.equal(actionLines(rule).join(', '), expected)
  assert.equal(rule.stopProcessing, true)
})

test('a mail that the script keeps or files is not deleted', () => {
  // Order does not matter: a keep or a plain fileinto cancels the discard even when it comes
  // later, while a copy does not.
  const cases = {
    'discard; stop;': ['delete'],
    'fileinto :copy "A"; discard;': ['copy A', 'delete'],
    'discard; keep;': [],
    'discard; fileinto "A";': ['move A'],
  }
  for (const [commands, expected] of Object.entries(cases))
    assert.deepEqual(actionLines(ruleOf('size :over 1', commands)), expected, commands)
})

test('a script that would come in with another meaning is refused with its reason', () => {
  // Several of these would need a group inside a group, which a flat list with one match mode
  // cannot hold. The last case must be refused without exhausting the call stack.
  const cases = {
    '': 'not one if with a test',
    'if size :over 1 {} else {}': 'elsif or else',
    'if size :over 1 { if true {} }': '"if" with a block inside the rule',
    'if size :over 1 { discard;': 'expected "}"',
    'if true {}': 'test "true"',
    'if header "subject" "a': 'unterminated string',
    'if allof (header "to" ["a", "b"], size :over 1) {}': 'anyof inside allof',
    'if not header :matches "subject" "a*" {}': 'not on subject starts_with',
    'if header :matches "subject" "*" {}': 'pattern matches every value',
    'if header :matches "X-A" "a*b*c" {}': 'pattern with several wildcards in a header',
    'if header :regex "subject" "(" {}': 'pattern the rules refuse to run',
    'if address "X-A" "a" {}': 'address on "X-A"',
    [`if ${'not '.repeat(50_000)}true {}`]: 'nested too deep',
  }
  for (const [script, reason] of Object.entries(cases))
    assert.deepEqual(sieveToRule(script), { ok: false, reason })
})
