/*
 * Checks how the UID list copes with mail that arrives while the search is running. Fake clients
 * raise the folder's message count before they answer, so the list falls short of it.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ImapFlow } from 'imapflow'
import { collectMailboxUids } from './uidCollection.ts'

/** A folder that is empty when it is selected, and announces a mail with its first answer. */
function fillingFolder(...answers: number[][]): ImapFlow {
  const mailbox = { exists: 0, uidNext: 1 }
  const search = async () => {
    mailbox.exists = 1
    return answers.shift()
  }
  return { usable: true, mailbox, search } as unknown as ImapFlow
}

test('a first mail that arrives during the search is found; a list that stays empty is not believed', async () => {
  assert.deepEqual(await collectMailboxUids(fillingFolder([], [1])), { uids: [1] })
  // The second round starts with a count of 1, so the folder no longer passes as empty and the
  // retry ends there.
  assert.deepEqual(await collectMailboxUids(fillingFolder([], [])), {
    uids: null,
    reason: 'empty-enumeration',
  })
})

test('mail that arrives during the search of a large folder costs a short question, not a second list of all', async () => {
  const mailbox = { exists: 3, uidNext: 4 }
  const asked: unknown[] = []
  const search = async (query: object) => {
    asked.push(query)
    mailbox.exists = 5
    return asked.length === 1 ? [1, 2, 3] : [4, 5]
  }
  const client = { usable: true, mailbox, search } as unknown as ImapFlow
  assert.deepEqual(await collectMailboxUids(client), { uids: [1, 2, 3, 4, 5] })
  // Three UIDs against a count of 5 lead to a question from 4 upwards, and its two answers close
  // the gap.
  assert.deepEqual(asked, [{ all: true }, { uid: '4:*' }])
})
