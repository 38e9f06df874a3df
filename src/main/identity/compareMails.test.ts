import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { FetchMessageObject } from 'imapflow'
import { compareMails, type MailTraits, traitsOf } from './compareMails.ts'

const received = new Date('2026-03-01T08:00:00.400Z')
const fetched = (more: object = {}) =>
  ({
    uid: 4,
    internalDate: received,
    size: 900,
    envelope: { messageId: '<a@x>', subject: 'Plan' },
    ...more,
  }) as FetchMessageObject
const row = {
  message_id: 'a@x__dup_uid7',
  uid: 9,
  date: received.getTime() + 300,
  size: 900,
  subject: 'Plan',
}

test('mails are the same only beyond doubt', () => {
  const cases: [object, object, string][] = [
    [fetched(), row, 'same'],
    // A copied Message-ID.
    [fetched({ size: 901 }), row, 'different'],
    [fetched({ internalDate: new Date('2026-03-01T08:00:01Z') }), row, 'different'],
    [fetched({ envelope: { messageId: '<a@x>', subject: 'Other plan' } }), row, 'different'],
    [fetched({ envelope: { messageId: '<b@x>', subject: 'Plan' } }), row, 'different'],
    // An id that an earlier version made up.
    [fetched({ envelope: { subject: 'Plan' } }), { ...row, message_id: 'f00d' }, 'unknown'],
    [fetched({ envelope: { subject: 'Plan' }, size: 901 }), { ...row, message_id: 'f00d' }, 'different'],
    // A server's id outweighs them, and the bytes outweigh everything.
    [fetched({ emailId: 'M1' }), { ...row, server_id: 'M1', size: 1 }, 'same'],
    [fetched({ emailId: 'M1' }), { ...row, server_id: 'M2' }, 'different'],
    [{ ...row, sha256: 'f0', server_id: 'M1' }, { ...row, sha256: 'f1', server_id: 'M1' }, 'different'],
    // A sent mail that waits for its copy on the server, and mails of Local Folders without their source.
    [fetched(), { ...row, uid: 0, date: 1, size: 0 }, 'unknown'],
    [{ ...row, uid: null }, { ...row, uid: null }, 'unknown'],
    [fetched({ size: undefined }), row, 'unknown'],
  ]
  for (const [one, other, answer] of cases) {
    const traits: [MailTraits, MailTraits] = [traitsOf(one), traitsOf(other)]
    assert.equal(compareMails(...traits), answer, JSON.stringify(traits))
    assert.equal(compareMails(traits[1], traits[0]), answer)
  }
})
