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
  assert.deepEqual(await collectMailboxUids(fillingFolder([], [])), {
    uids: null,
    reason: 'empty-enumeration',
  })
})
