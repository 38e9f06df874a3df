/*
 * Runs `mapRule` on small hand-made rules without any resolvers and looks at whether the rule
 * stays on, which condition comes out and whether a warning goes with it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ParsedRule } from '../importModel.ts'
import { mapRule } from './RuleMapper.ts'

test('a rule that forwards and deletes does not go on deleting without the forward', () => {
  const isEnabledWith = (...types: string[]) =>
    mapRule({
      name: 'Pass on',
      sourceClient: 'thunderbird',
      enabled: true,
      matchMode: 'all',
      conditions: [{ field: 'subject', operator: 'contains', value: 'invoice' }],
      actions: types.map(type => ({ type })),
    } as ParsedRule).rule.enabled
  // Forward has no counterpart here, so one action of two is left and the rule goes off; delete
  // alone loses nothing and stays on.
  assert.equal(isEnabledWith('forward', 'delete'), false)
  assert.equal(isEnabledWith('delete'), true)
})

test('a condition that would compare its text otherwise here is adapted or reported', () => {
  // Undefined stands for a dropped condition, which must come with a warning; any other outcome
  // must come without one.
  const cases: [string, string | undefined][] = [
    ['from contains Ann Lee <ann@example.test>', 'from equals ann@example.test'],
    ['cc not_contains "Lee, Ann" <ann@example.test>', 'cc not_equals ann@example.test'],
    ['to not_contains Ann <ann@example.test>, Bob <bob@example.test>', undefined],
    ['subject contains a < b', 'subject contains a < b'],
    ['cc not_contains ', undefined],
    ['subject not_equals ', 'subject not_equals '],
    ['subject matches (?i)offer', undefined],
  ]
  for (const [written, expected] of cases) {
    // The value may be empty, so the trailing space in "cc not_contains " is needed for a match.
    const [, field, operator, value] = /^(\S+) (\S+) (.*)$/.exec(written)!
    const source = {
      conditions: [{ field, operator, value }],
      actions: [{ type: 'delete' }],
      matchMode: 'all',
    }
    const { rule, warnings } = mapRule(source as ParsedRule)
    const [condition] = rule.conditions
    assert.equal(condition && `${condition.field} ${condition.operator} ${condition.value}`, expected)
    assert.equal(warnings.length > 0, !expected, written)
  }
})
