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
