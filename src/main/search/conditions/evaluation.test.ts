/*
 * Checks the way from a single condition to the actions of matched rules, and the time limit on
 * regular expressions. Nearly all condition tests read one fixture mail, changed by spreading it
 * into a copy. The regex module keeps its time-outs for each pattern between calls, so the steps
 * of the time-out test build on each other, and the stall test needs a pattern that has not timed
 * out before.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Script } from 'node:vm'
import { testRule } from '#test/rules.ts'
import { isEvaluableOperatorForField, isValidOperatorForField } from '../shared/conditionValidation.ts'
import { presetsForAddress } from '../shared/rulePresets.ts'
import { conditionVerdict } from './conditionVerdict.ts'
import type { ConditionFacts, Verdict } from './contextTypes.ts'
import { collectExecutableActions, combineVerdicts, evaluateRules } from './RuleEvaluator.ts'
import { timedRegexTest } from './timedRegex.ts'

/**
 * Gaps are deliberate: the body is unknown, and headers, thread count and snooze state are
 * missing, so their conditions can be tested as undecided. The pending PGP signature is neither
 * valid nor invalid, and the failed S/MIME content counts as encrypted.
 */
const facts: ConditionFacts = {
  mail: { flag_color: 'red' },
  mailAccountId: 3,
  mailboxId: '3-INBOX',
  size: 2.4 * 1024 ** 2,
  date: new Date(2026, 2, 5, 9).getTime(),
  subject: 'İstanbul invoice',
  bodyKnown: false,
  bodyText: '',
  bodyLinks: '',
  from: [{ name: 'Billing Team', address: 'pay@example.org' }],
  to: [],
  cc: [{ address: 'carol@example.net' }],
  bcc: [],
  replyTo: [],
  tags: [{ id: 7, name: 'Work' }],
  attachments: [{ filename: 'Report.PDF', mimeType: 'application/pdf', size: 1 }],
  pgpStatus: 'signed',
  pgpSignatureValid: null,
  pgpSignatureState: 'pending',
  pgpSignatureReasons: null,
  smimeStatus: 'error',
  smimeSignatureValid: null,
  cryptoContentStatus: 'failed',
  note: '<p>Call <b>back</b></p>',
}

test('conditions hold, fail or stay undecided', () => {
  // The expected verdict comes first, the unit last. An unusable value gives false even for a
  // negated operator, and even where the fact is missing: "many" as a thread count is false, while
  // 1 is undecided. Sizes are equal within a tolerance but ordered exactly, so 2.4 MB equals 2 MB
  // yet is not at most 2 MB. "constructor" makes sure that a name every object inherits does not
  // pass for a field.
  const cases: [Verdict, string, string, unknown, string?][] = [
    [true, 'subject', 'starts_with', ' ISTANBUL '],
    [false, 'subject', 'contains', ' '],
    [false, 'subject', 'not_contains', ''],
    [true, 'subject', 'matches', 'INV.*e$'],
    [false, 'subject', 'matches', '('],
    [true, 'from', 'equals', 'billing team'],
    [false, 'from_address', 'equals', 'billing team'],
    [true, 'to', 'not_contains', 'x'],
    [false, 'to', 'contains', 'x'],
    [true, 'recipient', 'ends_with', '@example.net'],
    [null, 'body', 'not_contains', 'x'],
    [null, 'full_headers', 'not_contains', 'x'],
    [null, 'is_snoozed', 'equals', false],
    [null, 'thread_count', 'equals', 1],
    [false, 'thread_count', 'equals', 'many'],
    [true, 'mailbox', 'in', ['3-Work', ' 3-INBOX']],
    [false, 'mailbox', 'not_in', '3-Work'],
    [true, 'mail_account', 'equals', '3'],
    [true, 'flag_color', 'not_equals', 'blue'],
    [false, 'flag_color', 'not_equals', 'pink'],
    [true, 'tag', 'in', ['7']],
    [false, 'attachment_name', 'not_contains', ''],
    [true, 'attachment_extension', 'in', '.pdf, docx'],
    [true, 'has_calendar_invite', 'equals', false],
    [true, 'size', 'equals', 2, 'mb'],
    [false, 'size', 'less_or_equal', '2', 'mb'],
    [true, 'size', 'greater_than', 2000],
    [true, 'date_received', 'after', '2026-03-05'],
    [false, 'date_received', 'before', '2026-03-05'],
    [false, 'date_received', 'after', '2026-02-30'],
    [true, 'pgp_status', 'not_equals', 'signed_valid'],
    [false, 'pgp_status', 'equals', 'signed_invalid'],
    [false, 'pgp_status', 'not_equals', 'unsigned'],
    [true, 'smime_status', 'equals', 'encrypted'],
    [true, 'note_text', 'equals', 'call back'],
    [false, 'constructor', 'equals', 'x'],
  ]
  for (const [expected, field, operator, value, unit] of cases)
    assert.equal(
      conditionVerdict({ field, operator, value, options: { unit } }, facts),
      expected,
      `${field} ${operator} ${value}`,
    )
})

test('a mail that could not be decrypted does not pass for one without files', () => {
  const closed = { ...facts, attachments: [] }
  // Asked both ways, because an empty list proves neither answer while the content is closed.
  const has = (value: boolean) =>
    conditionVerdict({ field: 'has_attachments', operator: 'equals', value }, closed)
  assert.deepEqual([has(false), has(true)], [null, null])
})

test('a text holds what its reader sees, wherever its lines end and however macOS writes an umlaut', () => {
  // NFD splits the "ü" into a "u" and a combining mark, so the stored name differs in its code
  // units from the one in the cases below.
  const filename = 'Kündigung.pdf'.normalize('NFD')
  const seen = {
    ...facts,
    bodyKnown: true,
    bodyText: '会議\n室: About your\norder',
    attachments: [{ filename, size: 1 }],
  }
  // A line break between Latin words counts as one blank, and one inside Chinese or Japanese text
  // as nothing. Only "matches" still sees the break itself.
  const cases: [Verdict, string, string, string][] = [
    [false, 'body', 'not_contains', 'your  order'],
    [true, 'body', 'ends_with', 'your order'],
    [true, 'body', 'starts_with', '会議室'],
    [true, 'body', 'matches', 'your\\norder'],
    [true, 'attachment_name', 'starts_with', 'kündigung'],
    [false, 'attachment_name', 'not_equals', 'Kündigung.pdf'],
  ]
  for (const [expected, field, operator, value] of cases)
    assert.equal(conditionVerdict({ field, operator, value }, seen), expected, `${field} ${operator}`)
})

test('an undecided verdict leaves the result open only where it could change it', () => {
  // With EXACTLY_ONE, one true beside a null stays open, since the null could be a second match;
  // two trues settle it as false. An unknown mode such as SOME never holds.
  const cases: [string, Verdict[], Verdict][] = [
    ['ALL', [null, false], false],
    ['ALL', [true, null], null],
    ['ALL', [], true],
    ['ANY', [null, true], true],
    ['ANY', [], false],
    ['NONE', [false, null], null],
    ['NONE', [true, null], false],
    ['EXACTLY_ONE', [true, null], null],
    ['EXACTLY_ONE', [true, true, null], false],
    ['EXACTLY_ONE', [false, true], true],
    ['SOME', [true], false],
  ]
  for (const [mode, verdicts, expected] of cases)
    assert.equal(combineVerdicts(mode, verdicts), expected, `${mode} ${verdicts}`)
})

test('only a matched rule stops later ones, and actions get their rule on a copy', () => {
  const stop = { stopProcessing: true }
  // The body is unknown, so the first rule is undecided and its stop has no effect. The second has
  // no conditions, matches, and keeps the third from running.
  const rules = [
    testRule([['body', 'contains', 'x']], [['move_to_trash']], stop),
    testRule([], [['send_webhook', 'hook']], { ...stop, name: 'Second' }),
    testRule([], [['notify']]),
  ]
  assert.deepEqual(
    collectExecutableActions(evaluateRules(rules, facts)).map(action => action.value),
    [{ endpointId: 'hook', ruleName: 'Second' }],
  )
  // The stored action must keep its plain value, or a later evaluation would start from the
  // wrapped one.
  assert.equal(rules[1]!.actions[0]!.value, 'hook')
})

test('a catastrophic pattern is stopped, not tried again on that text, and rests after twenty', t => {
  // Without a replacement the mock still runs the real method and only counts the runs.
  const { mock } = t.mock.method(Script.prototype, 'runInContext')
  // The "!" keeps a run of "a" from reaching the end, which forces the backtracking. The number
  // makes each text a new one, since a text known to be slow is not run again.
  const slow = (number: number) => `${'a'.repeat(60)}!${number}`
  // Fifty groups with two equal branches give 2^50 ways to fail, without any quantifier.
  assert.equal(timedRegexTest(`^${'(a|a)'.repeat(50)}$`, [slow(0)]), 'timeout')
  assert.equal(
    conditionVerdict(
      { field: 'subject', operator: 'matches', value: '(a+)+$' },
      { ...facts, subject: slow(0) },
    ),
    null,
  )
  // The condition above has already timed out on this text, so the next call must answer from
  // memory.
  const runs = mock.callCount()
  assert.equal(timedRegexTest('(a+)+$', [slow(0)]), 'timeout')
  assert.equal(mock.callCount(), runs)
  assert.equal(timedRegexTest('(a+)+$', ['a']), true)
  // Both texts go into one call and share its limit, so each round adds one time-out: 1 from above
  // and 19 here reach the threshold of 20.
  for (let number = 1; number < 20; number++) timedRegexTest('(a+)+$', [slow(number), slow(-number)])
  mock.resetCalls()
  // The pattern rests now, so even a text that it matched before gets no run.
  assert.equal(timedRegexTest('(a+)+$', ['a']), 'timeout')
  assert.equal(mock.callCount(), 0)
  // 61 seconds on, all the time-outs lie outside the window of 60 seconds and are dropped.
  const later = performance.now() + 61_000
  t.mock.method(performance, 'now', () => later)
  assert.equal(timedRegexTest('(a+)+$', ['a']), true)
})

test('a stall of the machine is not held against a pattern', t => {
  // 50,000 microseconds are 50 ms, above half the limit, so the failed run looks as if the pattern
  // had used the processor. Only the second try, given to a pattern without earlier time-outs, can
  // still find the match.
  t.mock.method(process, 'threadCpuUsage', () => ({ user: 50_000, system: 0 }))
  const { mock } = t.mock.method(Script.prototype, 'runInContext')
  mock.mockImplementationOnce(() => {
    throw new Error('Script execution timed out after 50ms')
  })
  assert.equal(timedRegexTest('^b+$', ['bb']), true)
})

test('smart folders accept more operators than the editor offers', () => {
  // The editor's check comes first, the one for evaluation second.
  assert.deepEqual(
    [isValidOperatorForField, isEvaluableOperatorForField].map(check =>
      check('thread_count', 'greater_than'),
    ),
    [false, true],
  )
  assert.equal(isEvaluableOperatorForField('priority', 'equals'), false)
})

test('a rule on a whole domain is not offered for a public provider', () => {
  // Blanks around the address and capitals in it do not matter. A copy recipient gets no domain
  // preset, even at a domain that is not a public provider's.
  assert.deepEqual(presetsForAddress('from', ' Bob@Example.org '), ['sender', 'domain'])
  assert.deepEqual(presetsForAddress('from', 'bob@yahoo.co.uk'), ['sender'])
  assert.deepEqual(presetsForAddress('cc', 'bob@example.org'), ['recipient'])
})
