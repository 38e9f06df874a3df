/*
 * Checks how a connection's folder and capability state is read, with plain objects in place of a
 * live client, so no server is needed. Folder cases wrap a partial mailbox, capability cases a
 * bare map of names, and both go straight into the functions under test. What a case leaves out
 * counts too, since an absent field has a meaning of its own there.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ImapFlow, MailboxObject } from 'imapflow'
import {
  hasImapCapability,
  isMailboxSelected,
  mailboxAllowsFlag,
  mailboxTakesFlagColorBits,
  permittedKeywordSpelling,
  selectedHighestModseq,
  selectedValidityIfPath,
  serverKeywordSpelling,
} from './imapMailbox.ts'

function selected(mailbox: Partial<MailboxObject>): Pick<ImapFlow, 'mailbox'> {
  return { mailbox: mailbox as MailboxObject }
}

test('the selected folder is told by its exact path, INBOX in any letter case', () => {
  const inbox = selected({ path: 'INBOX', uidValidity: 7n, highestModseq: 9n })
  const cases: [path: unknown, isSelected: boolean][] = [
    ['inbox', true],
    ['INBOX/a', false],
    ['', false],
    [undefined, false],
  ]
  for (const [path, isSelected] of cases) assert.equal(isMailboxSelected(inbox, path), isSelected)
  assert.equal(isMailboxSelected(selected({ path: 'Sent' }), 'sent'), false)
  // The bigint 7n comes back as the number 7; a folder that is not selected gives 0.
  assert.deepEqual([selectedValidityIfPath(inbox, 'Inbox'), selectedValidityIfPath(inbox, 'Sent')], [7, 0])
  assert.deepEqual([selectedHighestModseq(inbox), selectedHighestModseq({ mailbox: false })], [9n, undefined])
})

test('which keywords a folder takes, and how it spells them', () => {
  const flags = new Set(['\\Seen', '$label1'])
  const closed = selected({ flags, permanentFlags: new Set(['\\Seen', '$label1']) })
  const open = selected({ flags, permanentFlags: new Set(['\\*']) })
  const silent = selected({ flags })
  const none = selected({ flags, permanentFlags: new Set() })
  // The spelling is found in `flags` even though nothing is permitted, so the permitted spelling
  // has to be checked separately.
  assert.equal(serverKeywordSpelling(none, '$Label1'), '$label1')
  assert.equal(permittedKeywordSpelling(closed, '$Label1'), '$label1')
  assert.equal(permittedKeywordSpelling(none, '$Label1'), undefined)
  // `$new` is in no list: closed refuses it, open takes it through `\\*`, silent for want of a
  // list, and none has an empty one.
  const takesNew = [closed, open, silent, none].map(folder => mailboxAllowsFlag(folder, '$new'))
  assert.deepEqual(takesNew, [false, true, true, false])
  assert.deepEqual([open, closed].map(mailboxTakesFlagColorBits), [true, false])
})

test('a capability that cannot be asked counts as present; IMAP4rev2 includes two', () => {
  const list = (...names: string[]) => ({ capabilities: new Map(names.map(name => [name, true] as const)) })
  // With both revisions offered, MOVE counts only once IMAP4rev2 is enabled; QUOTA is not a folded
  // name and stays false.
  const enabled = { ...list('IMAP4rev1', 'IMAP4rev2'), enabled: new Set(['IMAP4REV2']) }
  const cases: [client: Parameters<typeof hasImapCapability>[0], move: boolean, quota: boolean][] = [
    [{}, true, true],
    [list('IMAP4rev1'), false, false],
    [list('IMAP4rev1', 'MOVE', 'QUOTA'), true, true],
    [list('IMAP4rev1', 'IMAP4rev2'), false, false],
    [list('IMAP4rev2'), true, false],
    [enabled, true, false],
  ]
  for (const [client, move, quota] of cases) {
    assert.deepEqual([hasImapCapability(client, 'MOVE'), hasImapCapability(client, 'QUOTA')], [move, quota])
  }
})
