/*
 * Sends account requests through the same channels as a page and checks what is stored, matched,
 * renamed and kept back. The handlers are registered once on one test database, whose account
 * tables are emptied before each test. Where a test needs a state that set-up wouldn't give, it
 * writes through the data layer directly and then asks over the channel.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { db } from '#main/database/sqliteDatabase.ts'
import { ACCOUNT_COLOR_PRESETS } from '#main/foundation/accountColors.ts'
import { accountDisplayName } from '#main/foundation/addresses/accountLabels.ts'
import { createLocalMailbox, ensureLocalMailboxPath } from '#main/localCopy/accounts/LocalFolders.ts'
import { createOrUpdate, findAll, reorderMailAccounts } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { handleRequests } from '#main/runtime/requests.ts'
import { savedSearchRequests } from '#main/search/saved/savedSearches.ts'
import { answerRequest, channels } from '#platform/channels.ts'
import type { RequestEvent } from '#platform/types.ts'
import { openTestDatabase } from '#test/database.ts'
import { findSetupMatch } from './AccountSetupMatch.ts'
import type { AccountRequests } from './channels.ts'
import { accountsSubsystem } from './subsystem.ts'

const database = openTestDatabase()
handleRequests(accountsSubsystem.requests)
channels.setGuard(() => null)
after(() => database.close())
// Folders and credentials go before the accounts they belong to, an order that also holds under
// foreign keys.
beforeEach(() =>
  db.exec('DELETE FROM mailboxes; DELETE FROM mail_account_credentials; DELETE FROM mail_accounts'),
)

/** As a page of the app would. */
async function ask<C extends keyof AccountRequests>(channel: C, ...args: Parameters<AccountRequests[C]>) {
  return (await answerRequest({} as RequestEvent, channel, args)) as Awaited<ReturnType<AccountRequests[C]>>
}

/**
 * User name and password are the same for each account, so accounts made here differ only in
 * address, server and name. The password is also the word that the test on secrets searches for.
 */
function setUp(email_address: string, incoming_server: string, name = '') {
  return ask('mail-account:save-from-setup', {
    account: { name, email_address, internal_name: null, hide_from_compose: false },
    credentials: {
      provider: 'imap',
      incoming_server,
      incoming_username: 'alice',
      incoming_password: 'secret',
    },
  })
}

test('an account is known by its address and its server', async () => {
  const first = await setUp('alice@example.test', 'mail.example.test')
  // The space, the capitals and the final dot are noise to be normalized away. What remains is the
  // first address on a second server, so a new account is created and the first server is reported
  // in otherServers.
  const second = await setUp(' Alice@Example.test', 'new.example.test.', 'Work')
  assert.deepEqual(
    [first.status, second],
    [
      'created',
      {
        status: 'created',
        accountId: (second as { accountId: number }).accountId,
        otherServers: ['mail.example.test'],
      },
    ],
  )
  // A local account with the same address must not count as a match: the search without a server
  // below still finds 2, not 3.
  createOrUpdate({ name: 'Local Folders', email_address: 'alice@example.test', account_type: 'local' })
  const gmail = await setUp('bob@gmail.com', 'imap.gmail.com')

  // Shortens a match to the mailbox found, by internal name or else by id, and the number of
  // accounts with that address elsewhere.
  const match = (address: unknown, server: unknown) => {
    const { sameMailbox, sameAddressElsewhere } = findSetupMatch(db, address, server)
    return [sameMailbox?.internal_name ?? sameMailbox?.id, sameAddressElsewhere.length]
  }
  // Set-up passed no internal name, so this one was made from the name and the server.
  assert.deepEqual(match('ALICE@example.test ', 'NEW.example.test'), ['Work (new.example.test)', 1])
  // Without a server no mailbox can be the same one, and both accounts of the address count as
  // elsewhere.
  assert.deepEqual(match('alice@example.test', ''), [undefined, 2])
  // Both Gmail host names stand for one server. This account has no internal name, so its id
  // appears.
  assert.deepEqual(match('bob@gmail.com', 'imap.googlemail.com'), [
    (gmail as { accountId: number }).accountId,
    0,
  ])
  assert.deepEqual(match(undefined, 'new.example.test'), [undefined, 0])
})

test('two accounts of one person are listed under different names', async () => {
  await setUp('alice@example.test', 'mail.example.test', 'Alice')
  await setUp('work@example.test', 'mail.example.test', 'Alice')
  // The first keeps the shared name, the second is shown by its address.
  assert.deepEqual(findAll().map(accountDisplayName), ['Alice', 'work@example.test'])
})

test('accounts keep their order and get colours of their own', async () => {
  const accounts = ['a', 'b', 'c'].map(name =>
    createOrUpdate({ name, email_address: `${name}@example.test` }),
  )
  assert.deepEqual(
    accounts.map(({ color }) => color),
    ACCOUNT_COLOR_PRESETS.slice(0, 3),
  )
  const [a, b, c] = accounts.map(({ id }) => id) as [number, number, number]
  assert.equal(reorderMailAccounts([c, b, a]), true)
  await ask('mail-account:set-notifications-enabled', b, false)
  // Leaves out the notification setting and the position; the list below shows that both survive
  // the update, with Bob still second and switched off.
  await ask('create-or-update-mailaccount', { id: b, name: 'Bob', email_address: 'b@example.test' })
  assert.deepEqual(
    findAll().map(({ id, name, notifications_enabled }) => [id, name, notifications_enabled]),
    [
      [c, 'c', 1],
      [b, 'Bob', 0],
      [a, 'a', 1],
    ],
  )
  assert.equal(await ask('mail-account:set-notifications-enabled', 999, true), false)
  // An unknown id must fail with that id in the message instead of creating an account.
  await assert.rejects(ask('create-or-update-mailaccount', { id: 999, name: '', email_address: '' }), /999/)
})

test('saved searches follow an account to its new name, unless another has the old one', async () => {
  const [work] = ['Work', null].map((internal_name, at) =>
    createOrUpdate({ name: 'Alice', internal_name, email_address: `${at}@example.test` }),
  )
  const exclude = [{ field: 'accountName' as const, value: 'Alice' }]
  // Written in lower case on purpose: the search must follow 'Work' regardless of case.
  const { id } = savedSearchRequests['saved-searches:create'](null as never, {
    criteria: { accountName: 'work', exclude },
  })
  const { email_address } = work!
  await ask('create-or-update-mailaccount', {
    id: work!.id,
    name: 'Ada',
    internal_name: 'Desk',
    email_address,
  })
  const { criteria } = savedSearchRequests['saved-searches:get'](null as never, id)!
  // No account is called 'Work' any more, so that criterion moves to 'Desk'. 'Alice' still names
  // the second account, so the exclusion stays.
  assert.deepEqual(criteria, { accountName: 'Desk', exclude })
})

test('no secret of an account reaches a page', async () => {
  const { accountId } = (await setUp('alice@example.test', 'mail.example.test')) as { accountId: number }
  const answers = [
    await ask('create-or-update-mailaccountcredentials', {
      mail_account_id: accountId,
      provider: 'imap',
      incoming_server: 'mail.example.test',
      incoming_username: 'alice',
      oauth_access_token: 'secret token',
    }),
    await ask('get-mail-account-credentials-summary', accountId),
    await ask('load-mailaccounts-from-db'),
  ]
  // Searching the whole serialized answers catches a secret in any nested field, be it the
  // password from setUp or the token sent here.
  assert.doesNotMatch(JSON.stringify(answers), /secret/)
  // The second request sent no password, yet the one from set-up is still there.
  assert.partialDeepStrictEqual(answers[1], { hasIncomingPassword: true, usesOAuth: true })

  // Makes the stored secrets unreadable. The account must then be reported as lacking credentials,
  // while its server name can still be shown.
  database.settings.set('mailCredentials', 'sealed on another computer')
  assert.deepEqual(await ask('get-mail-accounts-without-credentials'), [accountId])
  const summary = await ask('get-mail-account-credentials-summary', accountId)
  assert.partialDeepStrictEqual(summary, { credentialsMissing: true, incoming_server: 'mail.example.test' })
})

test('local folders come with their account, and refused ones leave nothing behind', async () => {
  for (const [name, parent, code] of [
    [' ', '', 'empty-name'],
    ['a/b', '', 'name-contains-delimiter'],
    ['inbox', '', 'reserved-name'],
    ['a', 'missing', 'not-found'],
  ] as const) {
    assert.deepEqual(await ask('create-local-mailbox', name, parent), { ok: false, code })
  }
  // The refusals above must not have created the local account either; it comes with the first
  // folder that succeeds.
  assert.equal(findAll().length, 0)
  assert.equal(createLocalMailbox('Archive').ok, true)
  assert.deepEqual(createLocalMailbox(' Archive '), { ok: false, code: 'already-exists' })
  const accountId = findAll()[0]!.id
  // The existing 'Archive' is reused and only '2024' is added below it, hence two folders at the
  // end.
  assert.deepEqual(ensureLocalMailboxPath(['Archive', '2024']), { ok: true, accountId, path: 'Archive/2024' })
  const accounts = await ask('load-mailaccounts-from-db')
  const folders = accounts.flatMap(({ mailboxes }) => mailboxes.map(({ path }) => path))
  assert.deepEqual(folders.toSorted(), ['Archive', 'Archive/2024'])
})
