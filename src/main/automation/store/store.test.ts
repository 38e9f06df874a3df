import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { openTestDatabase } from '#test/database.ts'
import { testRule } from '#test/rules.ts'
import { rulesNeedingAttentionNow } from './AutomationRuleAttentionDAO.ts'
import { insertAutomationRule, listAutomationRules, replaceAutomationRules } from './AutomationRuleDAO.ts'
import { adaptRulesToRetiredFolders } from './labelFolderRetirement.ts'
import { rewriteSmartFolderForLabelFolders } from './labelFolderRewrite.ts'

const database = openTestDatabase()
after(() => database.close())

const retired = new Map([['3-Work', { accountId: 3, label: 'Work', tagId: 9 }]])

test('rules are normalised, keep their order, and survive a failed replacement', () => {
  const future = Date.now() + 60_000
  replaceAutomationRules([
    {
      id: 'a',
      name: '[1]',
      matchMode: 'any',
      createdAt: future,
      conditions: [{ field: 'from', value: 'x@y' }],
    },
  ])
  const added = insertAutomationRule({ id: 'a', enabled: 0 })
  assert.throws(() => replaceAutomationRules([{ id: 'b' }, { id: 'b' }]))
  const [first, second] = listAutomationRules()
  assert.deepEqual(
    [first!.name, first!.matchMode, first!.conditions[0]!.field],
    ['[1]', 'ANY', 'from_address'],
  )
  assert.deepEqual(second, { ...added, name: 'Automation rule', enabled: false })
})

test('a rule on a retired label folder is rewritten, or marked until it is edited', () => {
  replaceAutomationRules([
    testRule([['mail_account', 'equals', 3]], [['move_to_mailbox', '3-Work'], ['notify']], {
      name: 'Pinned',
    }),
    testRule([['subject', 'contains', 'x']], [['move_to_mailbox', '3-Work']], {
      id: 'any',
      name: 'Any account',
    }),
  ])
  assert.deepEqual(adaptRulesToRetiredFolders(retired), {
    rulesRewritten: ['Pinned'],
    rulesNeedingAttention: ['Any account'],
  })
  const [pinned, any] = listAutomationRules()
  assert.deepEqual(
    pinned!.actions.map(({ type }) => type),
    ['add_tag', 'move_to_archive', 'notify'],
  )
  assert.equal(any!.enabled, false)

  replaceAutomationRules([{ ...any, enabled: true }])
  assert.deepEqual(rulesNeedingAttentionNow(), { any: { reason: 'gmail-label-folders', labels: ['Work'] } })
  replaceAutomationRules([{ ...any, actions: [] }])
  assert.deepEqual(rulesNeedingAttentionNow(), {})
})

test('a smart folder trades a single retired folder for its tag', () => {
  const rewrite = (operator: string, value: unknown) =>
    rewriteSmartFolderForLabelFolders({ conditions: [{ field: 'mailbox', operator, value }] }, retired)
  assert.deepEqual(rewrite('not_equals', '3-Work'), {
    kind: 'rewritten',
    value: { conditions: [{ field: 'tag', operator: 'not_equals', value: 9 }] },
  })
  assert.deepEqual(rewrite('in', ['3-Work']), { kind: 'attention', labels: ['Work'] })
  assert.deepEqual(rewrite('equals', '3-Other'), { kind: 'unchanged' })
})
