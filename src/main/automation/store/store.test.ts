/*
 * Runs the stores of rules and smart folders against one test database that the tests share. The
 * tests on rules first write a whole set with `replaceAutomationRules`, which also removes what an
 * earlier test stored. They then retire a folder, delete a tag or name an absent account, and read
 * back the stored rules and the marks on them. Smart folders are stored apart from rules, so the
 * last test creates its own.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { createSmartFolder, listSmartFolders } from '#main/search/smartFolders/SmartFolderStore.ts'
import { openTestDatabase } from '#test/database.ts'
import { storeAccount } from '#test/mail/storedMails.ts'
import { testRule } from '#test/rules.ts'
import { rulesNeedingAttentionNow } from './AutomationRuleAttentionDAO.ts'
import { insertAutomationRule, listAutomationRules, replaceAutomationRules } from './AutomationRuleDAO.ts'
import { adaptRulesToRetiredFolders, adaptSmartFoldersToRetiredFolders } from './labelFolderRetirement.ts'
import { markRulesNamingTag } from './tagReferences.ts'

const database = openTestDatabase()
after(() => database.close())

/**
 * The key is a mailbox id as rules store it, and `tagId` is the tag that takes the folder's place.
 */
const retired = new Map([['3-Work', { accountId: 3, label: 'Work', tagId: 9 }]])

test('rules are normalised, keep their order, and survive a failed replacement', () => {
  // The first rule claims to be created a minute from now, yet the one inserted after it must be
  // listed second: the order does not follow this date.
  const future = Date.now() + 60_000
  replaceAutomationRules([
    {
      id: 'a',
      name: '[1]',
      matchMode: 'any',
      createdAt: future,
      conditions: [{ field: 'from', operator: 'not_contains', value: 'X <x@y>' }],
    },
  ])
  // The id is already in use, and the insert must still give a second rule instead of replacing
  // the first.
  const added = insertAutomationRule({ id: 'a', enabled: 0 })
  // Two equal ids make the replacement throw, and it must leave nothing half done: the list read
  // next still holds both earlier rules.
  assert.throws(() => replaceAutomationRules([{ id: 'b' }, { id: 'b' }]))
  const [first, second] = listAutomationRules()
  assert.deepEqual(
    [first!.name, first!.matchMode, first!.conditions],
    ['[1]', 'ANY', [{ field: 'from_address', operator: 'not_contains', value: 'x@y' }]],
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
  // The first rule takes mail of account 3 only, where the folder was, so its move becomes tag 9
  // plus archiving, ahead of the untouched `notify`. The second may meet mail of other accounts,
  // so it is switched off and reported.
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

  // A second run finds the rule already switched off and must leave it as it was stored,
  // `updatedAt` included.
  const switchedOff = replaceAutomationRules([{ ...any, updatedAt: 1 }])
  adaptRulesToRetiredFolders(retired)
  assert.deepEqual(listAutomationRules(), switchedOff)

  // Switching the rule on again does not clear the mark, since its action still names the folder.
  // Taking that action out does.
  replaceAutomationRules([{ ...any, enabled: true }])
  assert.deepEqual(rulesNeedingAttentionNow(), { any: { reason: 'gmail-label-folders', labels: ['Work'] } })
  replaceAutomationRules([{ ...any, actions: [] }])
  assert.deepEqual(rulesNeedingAttentionNow(), {})
})

test('a rule that is limited to a removed account says so', () => {
  storeAccount(1)
  // Account 1 exists and account 2 does not. Only `gone` has no account left to match: `both`
  // still has account 1, and `others` merely excludes the missing one.
  const limits = { gone: ['equals', 2], both: ['in', [1, 2]], others: ['not_equals', 2] } as const
  const tests = Object.entries(limits).map(([id, limit]) =>
    testRule([['mail_account', ...limit]], [['mark_as_read']], { id }),
  )
  replaceAutomationRules(tests)
  assert.deepEqual(rulesNeedingAttentionNow(), { gone: { reason: 'missing-account', labels: [] } })
})

test('every rule that names a deleted tag says so, and one that would take other mails without it is switched off', () => {
  // Without tag 9, `spares` would match every mail and is switched off. `asks` and `adds` stay on:
  // the one matches nothing, the other moves nothing. The incomplete conditions must neither throw
  // nor earn a mark.
  replaceAutomationRules([
    testRule([['tag', 'not_equals', 9]], [], { id: 'spares' }),
    testRule([['tag', 'equals', 9]], [], { id: 'asks' }),
    testRule([], [['add_tag', 9]], { id: 'adds' }),
    { id: 'incomplete', conditions: [null, { field: 'tag' }] },
  ])
  markRulesNamingTag({ id: 9, name: 'Work' })
  assert.deepEqual(
    listAutomationRules().map(({ enabled }) => enabled),
    [false, true, true, true],
  )
  const mark = { reason: 'deleted-tags', labels: ['Work'] }
  assert.deepEqual(rulesNeedingAttentionNow(), { spares: mark, asks: mark, adds: mark })
})

test('a smart folder trades a single retired folder for its tag', () => {
  // `Single` keeps its operator and trades the folder for tag 9. `List` is only reported, even
  // with a single entry, and `Other` names a folder that is not retired.
  const conditions = {
    Single: { field: 'mailbox', operator: 'not_equals', value: '3-Work' },
    List: { field: 'mailbox', operator: 'in', value: ['3-Work'] },
    Other: { field: 'mailbox', operator: 'equals', value: '3-Other' },
  }
  for (const [name, condition] of Object.entries(conditions))
    createSmartFolder({ name, criteria: { matchMode: 'ALL', conditions: [condition] } })
  assert.deepEqual(adaptSmartFoldersToRetiredFolders(retired), {
    smartFoldersRewritten: ['Single'],
    smartFoldersNeedingAttention: ['List'],
  })
  assert.partialDeepStrictEqual(
    Object.fromEntries(listSmartFolders().map(({ name, criteria }) => [name, criteria.conditions[0]])),
    { ...conditions, Single: { field: 'tag', operator: 'not_equals', value: 9 } },
  )
})
