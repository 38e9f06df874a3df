/*
 * Checks the rules for subjects, ids, copies and list groups on plain strings and objects, mostly
 * as tables of input and expected result, without any stored mails.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { groupKeyOf, messagesNotShown } from '#main/foundation/mails/groupKeys.ts'
import { builderThreadId, normalizeSubject, threadSubjectKey, threadSubjectKeysAgree } from './joinRules.ts'

test('subjects without their prefixes', () => {
  // The key drops words of one letter, such as "a", but keeps "会", whose script has no spaces
  // between words.
  const cases: [subject: string, normalized: string, key: string][] = [
    ['AW: Fwd : RE[2]: Big   Plan', 'big plan', 'big plan'],
    ['[list] Re: Big plan (was: Lunch)', '[list] re: big plan (was: lunch)', 'big plan'],
    ['Ｒｅ：Ｂｉｇ plan', 'ｒｅ：ｂｉｇ plan', 'big plan'],
    ['RÉP: a plan, a pl\u00adan', 'a plan, a pl\u00adan', 'plan'],
    ['回复: 会', '会', '会'],
    [`${'Re: '.repeat(21)}plan`, 'plan', 're plan'],
    ['Re: ...', '...', ''],
    ['[list] Open [end', '[list] open [end', 'open end'],
  ]
  for (const [subject, normalized, key] of cases)
    assert.deepEqual([normalizeSubject(subject), threadSubjectKey(subject)], [normalized, key])
})

test('two subjects agree when more than half of the shorter one is in the other', () => {
  // "Plan for Monday" shares 2 of its 3 words, and 4 > 3 agrees. "Big plan" shares 1 of 2, and 2 >
  // 2 does not. An empty key agrees with anything.
  const cases: [string, string, boolean][] = [
    ['Plan for Monday', 'Accepted: plan for Friday', true],
    ['Big plan', 'Big lunch', false],
    ['', 'Anything', true],
    ['会議の予定', '明日の会議の予定', true],
  ]
  for (const [a, b, agree] of cases)
    assert.equal(threadSubjectKeysAgree(threadSubjectKey(a), threadSubjectKey(b)), agree, a)
})

test('a made-up Message-ID names neither a thread nor a message by itself', () => {
  assert.equal(builderThreadId(3, 'a@b__dup_uid7', 9), '3:a@b')
  assert.equal(builderThreadId(3, 'abc', 9), '3:abc#9')
  assert.equal(builderThreadId(3, 'abc'), null)
  const mails = ['a@b', 'c@d__dup_uid2', 'c@d', 'abc', 'abc'].map(message_id => ({ message_id }))
  // Both rows of c@d count as one message, while each "abc" stands for itself, so even the one
  // shown is returned.
  assert.deepEqual(messagesNotShown(mails, [mails[0]!, mails[3]!]), [mails[1], mails[3], mails[4]])
})

test('copies of a message lie in different folders, or have come within an hour with the same text', () => {
  const copy = (mailbox_id: string, minute: number, mail_preview = 'Battery low') => ({
    message_id: 'report@ups',
    mailbox_id,
    date: new Date(minute * 60_000),
    mail_preview,
  })
  // A mail is a copy if nothing of it remains to be shown beside the mail of minute 59.
  const isCopy = (mail: ReturnType<typeof copy>) =>
    messagesNotShown([mail], [copy('1-INBOX', 59)]).length === 0
  const copies = [
    copy('1-INBOX', 61),
    copy('1-INBOX', 61, 'Battery low. To leave this list'),
    copy('1-INBOX', 61, ''),
    copy('1-Sent', 5000),
  ]
  // Same folder, but with another text or days later.
  const others = [copy('1-INBOX', 61, 'Battery gone'), copy('1-INBOX', 5000)]
  assert.deepEqual([copies.every(isCopy), others.some(isCopy)], [true, false])
})

test('the group of a list row', () => {
  const mail = { pid: 4, thread_id: '1:a@b', mail_from: '[{"address":"Bob@X.org"}]' }
  assert.deepEqual(
    ['thread', 'sender', 'hybrid', 'none'].map(mode => groupKeyOf(mail, mode)),
    ['1:a@b', 'sender:bob@x.org', '1:a@b', 'single-4'],
  )
  // Hybrid mode groups by sender only for addresses in the set, compared in lower case.
  assert.equal(groupKeyOf(mail, 'hybrid', new Set(['bob@x.org'])), 'sender:bob@x.org')
  assert.equal(groupKeyOf({ pid: 4, mail_from: '[]' }, 'sender'), 'single-4')
})
