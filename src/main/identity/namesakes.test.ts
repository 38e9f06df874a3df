import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTagOnMail } from '#main/tags/changes/userTagChanges.ts'
import { startMailWorld, type TestAccount, testMail } from '#test/syncedAccount.ts'
import { newTag, tagsOf } from '#test/tagging.ts'

const world = await startMailWorld()
after(world.close)

const tagged = (account: TestAccount, path: string) =>
  account.rows(path).map(({ pid, subject }) => [subject, ...tagsOf(pid)].join(':'))

test('two mails that share a Message-ID stay two, whatever the id is made of', async () => {
  const ids = ['same@x', '[1]@x', '{"a":"b"}@x', `${'long'.repeat(2500)}@x`, 'same@x__dup_uid1']
  for (const id of ids) {
    const account = await world.addAccount()
    const headers = { 'Message-ID': `<${id}>` }
    for (const subject of ['first', 'second']) await account.append('INBOX', testMail({ subject, headers }))
    await account.sync()
    await setTagOnMail(account.rows('INBOX')[1]!.pid, newTag(`Tag ${ids.indexOf(id)}`), true)
    const tag = `Tag ${ids.indexOf(id)}`
    assert.deepEqual(tagged(account, 'INBOX'), ['first', `second:${tag}`])
    const marked = (await account.onServer('INBOX')).map(({ flags }) =>
      [...flags].some(flag => /^Tag/.test(flag)),
    )
    assert.deepEqual(marked, [false, true])

    // Moved by another program, alone and then after the other.
    await (await account.other('INBOX')).messageMove('2', 'Archive')
    await account.sync()
    assert.deepEqual([tagged(account, 'INBOX'), tagged(account, 'Archive')], [['first'], [`second:${tag}`]])
    await (await account.other('INBOX')).messageMove('1', 'Archive')
    await account.sync()
    assert.deepEqual(tagged(account, 'Archive').sort(), ['first', `second:${tag}`])
    await (await world.server()).setUidValidity(account.user, 'Archive', 77)
    await account.sync()
    await account.sync()
    assert.deepEqual(tagged(account, 'Archive').sort(), ['first', `second:${tag}`])
  }
})

test('a mail without a Message-ID is refused a tag, and the user is told', async () => {
  const account = await world.addAccount()
  await account.append('INBOX', testMail({ headers: { 'Message-ID': null } }))
  await account.sync()
  const [mail] = account.rows('INBOX')
  assert.equal(await setTagOnMail(mail!.pid, newTag('Nowhere'), true), false)
  assert.deepEqual((await account.onServer('INBOX'))[0]!.flags.size, 0)
  assert.match(world.sent('show-toast').at(-1)!.message!, /without a message ID/)
})
