/*
 * Checks the label decisions on small hand-made inputs, with no server or database: which rows are
 * one message, what to do with a tag whose label is absent, and what a shrunken label list means.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { diffLabelLists, matchVanishedLabels } from './GmailLabelListDiff.ts'
import { planLabelReconcile } from './GmailLabelReconcile.ts'
import { groupGmailCopies } from './GmailMessageCopies.ts'

test('the rows of one message are grouped, and the inbox row stands for it', () => {
  const row = (mailbox_path: string, message_id: string, server_id?: string, special_use?: string) => {
    return { mail_account_id: 1, mailbox_path, message_id, server_id, special_use }
  }
  // The INBOX row loses its "__dup_uid4" suffix and links a@x to server id 77, which draws in the
  // All row that has no server id. "made-up" has no @ and thus no key, so those two rows stay
  // apart.
  const rows = [
    row('All', 'a@x', '', '\\All'),
    row('X', 'made-up'),
    row('INBOX', 'a@x__dup_uid4', '77'),
    row('Y', 'made-up'),
  ]
  assert.deepEqual(
    groupGmailCopies(rows).map(({ keep, copies }) => [keep, ...copies].map(each => each.mailbox_path)),
    [['INBOX', 'All'], ['X'], ['Y']],
  )
})

test('a tag without its label stays while a keyword holds it, unless the label had been there', () => {
  // Tag 2 is on both sides and needs nothing. Tag 4 stays, as a keyword holds it and its label was
  // never seen. Tag 6 would be added but is recent, so it only sets heldBack.
  const input = {
    desiredIds: new Set([1, 2, 6]),
    currentIds: new Set([2, 3, 4, 5]),
    recent: (id: number) => id === 6,
    mayDelete: (id: number) => id === 3,
    labelSeen: (id: number) => id === 5,
  }
  assert.deepEqual(planLabelReconcile({ ...input, writesLabels: true }), {
    add: [1],
    remove: [3],
    takeOff: [5],
    heldBack: true,
  })
  assert.deepEqual(planLabelReconcile({ ...input, writesLabels: false }).takeOff, [])
})

test('too many labels gone at once is a broken list; nested ones count with their parent', () => {
  const labels = [...'abcdefghijk']
  // Five gone of ten is held back, while five of eleven passes.
  assert.ok(diffLabelLists(labels.slice(0, 10), labels.slice(5, 10)).held)
  assert.equal(diffLabelLists(labels, labels.slice(5)).vanished.length, 5)
  assert.equal(diffLabelLists(['a', ...labels.map(label => `a/${label}`)], []).held, undefined)
})

test('the mails of a vanished label tell what became of it', () => {
  type Labels = Record<string, string>
  // Each character is one mail. Work's mails 1 and 2 are both under Jobs, but only 1 is under
  // Other, so Jobs it is. Where two old labels compete for the same new ones, neither gets a
  // verdict. In the fifth case A finds only one of its two mails again, B's mail is nowhere, and
  // Unseen had none to go by.
  const cases: [before: Labels, after: Labels, verdicts: string[]][] = [
    [{ Work: '12' }, { Jobs: '123', Other: '1' }, ['Jobs']],
    [{ A: '1', 'A/B': '1' }, { C: '1', 'C/B': '1' }, ['C', 'moved']],
    [{ A: '1', B: '12' }, { X: '1', Y: '12' }, ['unclear', 'unclear']],
    [{ A: '1', B: '2' }, { X: '12' }, ['unclear', 'unclear']],
    [{ A: '12', B: '3', Unseen: '' }, { X: '1' }, ['unclear', 'deleted', 'unclear']],
    [{ A: '1' }, { Owned: '1' }, ['unclear']],
  ]
  for (const [before, now, expected] of cases) {
    const verdicts = matchVanishedLabels({
      facts: Object.entries(before).map(([label, mails], tagId) => ({
        label,
        tagId,
        carriers: [...mails],
        onAccount: true,
      })),
      vanished: Object.keys(before),
      appeared: Object.keys(now),
      mailsOf: new Map(Object.entries(now).map(([label, mails]) => [label, new Set(mails)])),
      // Any id but the vanished label's own will do: a name that belongs to another tag is no
      // rename target.
      ownerOf: label => (label === 'Owned' ? 99 : null),
    })
    assert.deepEqual(
      [...verdicts.values()].map(verdict => ('to' in verdict ? verdict.to : verdict.kind)),
      expected,
    )
  }
})
