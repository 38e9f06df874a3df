/*
 * Checks against a real Dovecot that a mail in a folder without the right to expunge survives
 * deletion and each kind of move, with nothing left in the queue. It runs once with the server
 * announcing its rights and once with that announcement cut out, so that the refusal shows only
 * when the server is asked.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { ask, assertFolder, moveTo, queuedActions, selection, subjectsOf } from '#test/mailWorldActions.ts'
import { startDovecot } from '#test/servers/dovecot.ts'
import { startMailWorld, testMail } from '#test/syncedAccount.ts'

const world = await startMailWorld()
after(world.close)
const user = 'alice@example.test'
/**
 * Turns `IMAP4rev1 ACL RIGHTS=texk IDLE` into `IMAP4rev1 IDLE`.
 */
const withoutAcl = { edit: (line: string) => line.replace(/ ACL| RIGHTS=\w+/g, '') }

for (const tellsRights of [true, false]) {
  test(`from a folder where mails may be marked but not removed none goes away, ${tellsRights ? '' : 'not '}knowing it`, async t => {
    const server = await startDovecot({ withRights: true })
    t.after(() => server.stop())
    const account = await world.addAccount({ own: { port: server.port, user, password: 'secret' } })
    if (!tellsRights) account.proxy.onAnswer(/CAPABILITY/, withoutAcl)
    await (await account.other()).mailboxCreate('Shared')
    await account.append('Shared', testMail({ subject: 'a' }))
    // `expunge` is left out, while `write-deleted` lets a mail be flagged as deleted.
    const rights = ['lookup', 'read', 'write', 'write-seen', 'write-deleted', 'insert']
    await server.doveadm('acl', 'set', '-u', user, 'Shared', 'owner', ...rights)
    await account.sync()

    const held = selection(account, 'Shared')
    assert.equal(await ask('delete-messages-from-mailbox', held[0], held[1], account.id, 'Shared'), false)
    assert.match(world.sent('show-toast').at(-1)!.message, /write access/)
    const stayed = { ok: false, failedPids: held[0] }
    assert.deepEqual(await moveTo(held, account.id, 'Archive'), stayed)
    assert.deepEqual(await ask('move-messages-to-trash-mailbox', ...held, true), stayed)
    if (tellsRights) {
      const local = ensureLocalMailboxPath(['Kept'])
      const other = await world.addAccount()
      await other.sync()
      assert.ok(local.ok)
      assert.partialDeepStrictEqual(await moveTo(held, other.id, 'Archive'), { ok: false })
      assert.partialDeepStrictEqual(await moveTo(held, local.accountId, local.path), { ok: false })
      // No copy may have reached the other account, or the mail would exist twice.
      assert.equal(subjectsOf(await other.onServer('Archive')), '')
    }
    // A queued retry would meet the same refusal again.
    assert.deepEqual(queuedActions(account), [])
    // Syncing again brings in what the server really holds, so a mail lost there would show up
    // below.
    await account.sync()
    await assertFolder(account, 'Shared', 'a')
    await assertFolder(account, 'Archive', '')
  })
}
