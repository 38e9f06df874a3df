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
  assert.equal(isEnabledWith('forward', 'delete'), false)
  assert.equal(isEnabledWith('delete'), true)
})

test('a rule for any of several conditions goes on where no other account could be meant', () => {
  const source = {
    name: 'Clubs',
    sourceClient: 'thunderbird',
    enabled: true,
    matchMode: 'any',
    account: { address: 'ann@example.test' },
    conditions: ['club', 'choir'].map(value => ({ field: 'subject', operator: 'contains', value })),
    actions: [{ type: 'markread' }],
  } as ParsedRule
  const ruleWith = (isOnly: boolean) =>
    mapRule(source, { resolveBoundAccount: () => 1, isOnlyAccount: () => isOnly }).rule
  assert.partialDeepStrictEqual(ruleWith(true), { enabled: true, matchMode: 'ANY' })
  assert.equal(ruleWith(true).conditions.length, 2)
  assert.equal(ruleWith(false).enabled, false)
})

test('a condition that would compare its text otherwise here is adapted or reported', () => {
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
