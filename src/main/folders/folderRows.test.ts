/*
 * Checks the rules by which folders get and lose roles, counts, order, identity and mail bodies.
 * Tests that store something run against one real test database, mostly by saving listed folders
 * and reading the rows back; the planning functions get plain arrays instead. Folder ids here are
 * the account id, a hyphen and the path, as in `1-Sent`.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { mailboxIdentityOf } from '#main/accounts/MailboxSwitch.ts'
import { SAVED_DEBT_KEY } from '#main/compose/upload/DraftUploadDebt.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { METADATA_BODY_PLACEHOLDER } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { ensureRoleFolder } from '#main/localCopy/folders/expectedFolder.ts'
import type { FolderRecord } from '#main/localCopy/folders/MailboxDAO.ts'
import {
  createOrUpdateMailbox,
  findAllForMailAccount,
  findFolder,
  saveListedFolder,
  updateSpecialUseMapping,
} from '#main/localCopy/folders/MailboxDAO.ts'
import {
  applyListedMailboxOrder,
  reorderMailboxes,
  resetMailboxOrder,
} from '#main/localCopy/folders/MailboxListOrder.ts'
import { preferShallowestNamedRoles } from '#main/localCopy/folders/MailboxListRoles.ts'
import type { PruneInput } from '#main/sync/cycle/MailboxPrunePlan.ts'
import { computeMailboxPrunePlan } from '#main/sync/cycle/MailboxPrunePlan.ts'
import { openTestDatabase } from '#test/database.ts'
import { planFolderRoleReset } from './FolderRoleReset.ts'
import { resetMailboxForResync } from './MailboxResyncReset.ts'

/**
 * One database serves all the tests, so each must set up the rows it needs.
 */
const database = openTestDatabase()
after(() => database.close())
// Only these two tables are emptied; what a test writes elsewhere, such as the key stored by the
// last one, stays.
beforeEach(() => db.exec('DELETE FROM mailboxes; DELETE FROM mails'))

/**
 * The smallest listed folder: the name equals the path, and `more` can override any field,
 * including the delimiter.
 */
const folder = (path: string, more: Partial<FolderRecord> = {}) => ({
  path,
  name: path,
  delimiter: '/',
  ...more,
})
/**
 * Account 1 only, as a map from path to role, so that a comparison ignores the display order.
 */
const roles = () =>
  Object.fromEntries(findAllForMailAccount(1).map(({ path, specialUse }) => [path, specialUse]))
/**
 * Keeps the display order, which the ordering test depends on.
 */
const paths = () => findAllForMailAccount(1).map(({ path }) => path)
const mailCount = () => db.prepare('SELECT count(*) FROM mails').pluck().get()

test('a role given by hand outlives every listing, and a folder holds one role', () => {
  for (const listed of [
    folder('Sent', { specialUse: '\\Sent' }),
    folder('Copies'),
    folder('Old', { specialUse: 'archive' }),
  ])
    saveListedFolder(listed, 1)
  // Refused, because Old already holds the archive role and a folder holds no more than one.
  assert.equal(updateSpecialUseMapping(1, 'sent', '1-Old'), false)
  // Refused, because the folder belongs to account 1 and not to account 2.
  assert.equal(updateSpecialUseMapping(2, 'sent', '1-Copies'), false)
  assert.equal(updateSpecialUseMapping(1, 'sent', '1-Copies'), true)
  // The server still claims Sent for the role and now calls Copies junk; neither may undo the
  // user's choice, so Sent ends up with no role.
  saveListedFolder(folder('Sent', { specialUse: 'sent' }), 1)
  saveListedFolder(folder('Copies', { specialUse: 'junk' }), 1)
  assert.deepEqual(roles(), { Sent: '', Copies: 'sent', Old: 'archive' })
})

test('only another known UIDVALIDITY costs a folder its counts, and none its mails', () => {
  assert.equal(
    saveListedFolder(folder('A', { uid_validity: 5n, amountMessages: 5 }), 1, {
      serverConfirmed: true,
    }),
    true,
  )
  db.exec("INSERT INTO mails (mailbox_id, mail_account_id) VALUES ('1-A', 1)")
  // The first three stand for an unknown value and '5' equals the stored 5n, so none of them
  // counts as a change, and the 7 messages are not taken over.
  for (const uid_validity of [0, null, '', '5']) {
    assert.equal(saveListedFolder(folder('A', { uid_validity, amountMessages: 7 }), 1), false)
  }
  assert.partialDeepStrictEqual(findFolder('1-A'), {
    uid_validity: 5,
    amount_messages: 5,
    server_confirmed: 1,
  })
  // From 5 to 6 is a real change: the count becomes 7, while the one stored mail stays.
  saveListedFolder(folder('A', { uid_validity: 6, amountMessages: 7 }), 1)
  assert.deepEqual([findFolder('1-A')?.amount_messages, mailCount()], [7, 1])
})

test('a missing Trash or Drafts folder gets the path that it will have on the server', () => {
  // Account 1 keeps its folders below INBOX with a dot as delimiter, account 2 at the top level,
  // so the same missing role leads to different paths.
  for (const path of ['INBOX', 'INBOX.Sent', 'INBOX.Trash'])
    saveListedFolder(folder(path, { delimiter: '.' }), 1, { serverConfirmed: true })
  saveListedFolder(folder('Sent'), 2, { serverConfirmed: true })
  assert.deepEqual(
    [1, 2].flatMap(id => [ensureRoleFolder(id, 'trash')?.path, ensureRoleFolder(id, 'drafts')?.path]),
    ['INBOX.Trash', 'INBOX.Drafts', 'Trash', 'Drafts'],
  )
  // The three saved folders plus the new INBOX.Drafts; the existing Trash was found and not
  // created twice.
  assert.equal(paths().length, 4)
})

test("the user's order stands above the listing's until it is reset", () => {
  const listing = [folder('Zeta'), folder('Bin', { specialUse: '\\Trash' }), folder('Sent'), folder('INBOX')]
  for (const listed of listing) createOrUpdateMailbox(listed, 1)
  createOrUpdateMailbox(folder('Other'), 2)
  // Refused in turn: an empty list, a folder named twice, an unknown folder, and folders of two
  // accounts.
  for (const ids of [[], ['1-Zeta', '1-Zeta'], ['1-Zeta', '1-Gone'], ['1-Zeta', '2-Other']])
    assert.equal(reorderMailboxes(ids), false)
  assert.equal(reorderMailboxes(['1-Zeta', '1-Bin']), true)
  // Zeta and Bin keep the places the user gave them; INBOX and Sent follow in the order worked out
  // from the listing, which puts INBOX first though it was listed last.
  applyListedMailboxOrder(1, listing)
  assert.deepEqual(paths(), ['Zeta', 'Bin', 'INBOX', 'Sent'])
  resetMailboxOrder(1)
  // Without the custom order Bin and Zeta fall back behind INBOX and Sent.
  assert.deepEqual(paths(), ['INBOX', 'Sent', 'Bin', 'Zeta'])
})

test('a role guessed from a name goes to the shallowest folder; one that the server gave stays', () => {
  // Three cases: a guess moves up to the top-level Archive, a role from the server stays where it
  // is, and a guess also stays when the top-level folder cannot be selected.
  for (const [source, topFlags, holder] of [
    ['name', [], 'Archive'],
    ['extension', [], 'Projects/Archive'],
    ['name', ['\\Noselect'], 'Projects/Archive'],
  ] as const) {
    const entries = [
      {
        ...folder('Projects/Archive'),
        name: 'Archive',
        flags: new Set<string>(),
        specialUse: '\\Archive',
        specialUseSource: source,
      },
      { ...folder('Archive'), flags: new Set<string>(topFlags), specialUse: undefined },
    ]
    // Works on the entries in place, which is why the same array is checked afterwards.
    preferShallowestNamedRoles(entries)
    assert.deepEqual(
      entries.filter(entry => entry.specialUse).map(entry => entry.path),
      [holder],
    )
  }
})

test('a role reset hands the role to the listed folder, or only unpins without a listing', () => {
  const row = (path: string, special_use: string, special_use_override = 0) => ({
    id: path,
    path,
    special_use,
    special_use_override,
  })
  // Copies is pinned to the role being reset, Stray holds it without a pin, and Bin is pinned to
  // trash.
  const rows = [row('Copies', 'sent', 1), row('Sent', ''), row('Stray', 'sent'), row('Bin', 'trash', 1)]
  const listing = [
    { path: 'Sent', specialUse: '\\Sent' },
    { path: 'Copies', specialUse: '\\Trash' },
  ]
  // The server lists Copies as trash, but Bin is pinned to that, so Copies gets nothing. Sent
  // takes the role as listed, and Stray loses it because the server does not list it. Bin is not
  // in the plan at all.
  assert.deepEqual(planFolderRoleReset(rows, 'sent', listing), [
    { id: 'Copies', special_use: '', unpin: true },
    { id: 'Sent', special_use: 'sent', unpin: false },
    { id: 'Stray', special_use: '', unpin: false },
  ])
  assert.deepEqual(planFolderRoleReset(rows, 'sent', null), [
    { id: 'Copies', special_use: 'sent', unpin: true },
  ])
})

test('the prune removes only what it is sure of', () => {
  // Ten folders that the server has confirmed before, and below them two that it has not.
  const rows = [...'abcdefghij'].map(path => ({ id: `1-${path}`, path, server_confirmed: 1 }))
  const localRows = [
    ...rows,
    ...['new', 'twin'].map(path => ({ id: `1-${path}`, path, server_confirmed: 0 })),
  ]
  // `missing` is how many of the ten, counted from a, the server no longer lists. INBOX.twin is
  // always listed unless a test replaces the set, so twin has a counterpart under the namespace
  // prefix and new has none.
  const plan = (missing: number, more: Partial<PruneInput> = {}) =>
    computeMailboxPrunePlan({
      localRows,
      serverMailboxIds: new Set([...rows.slice(missing).map(row => row.id), '1-INBOX.twin']),
      blockedByQueue: new Set(),
      listWasFresh: true,
      hadFailedMailboxes: false,
      connectionLost: false,
      mailboxIdOf: path => `1-${path}`,
      namespacePrefix: 'INBOX.',
      now: 0,
      ...more,
    })
  const removed = (...args: Parameters<typeof plan>) =>
    plan(...args)
      .toRemove.map(row => row.path)
      .join(' ')
  // Four of ten are few enough to go at once. twin goes too, as its counterpart is on the server,
  // while new stays because it may not have been created there yet.
  assert.equal(removed(4), 'a b c d twin')
  // A folder that queued actions still need is spared, even though the server lacks it.
  assert.equal(removed(2, { blockedByQueue: new Set(['1-a']) }), 'b twin')
  // The first move into it has created it on the server, where it has another path.
  const twin = { id: '1-twin', path: 'twin', server_confirmed: 1 }
  // A confirmed twin is reported separately as a pair.
  assert.deepEqual(plan(0, { localRows: [...rows, twin] }).namespaceTwins, [twin])
  // Each doubt alone stops all removals, even that of twin; an empty server list counts as doubt
  // too.
  for (const doubt of [
    { listWasFresh: false },
    { connectionLost: true },
    { hadFailedMailboxes: true },
    { serverMailboxIds: new Set<string>() },
  ]) {
    assert.equal(removed(1, doubt), '')
  }
  // Five of ten is too many for one look, so the plan names a reason and remembers the removal as
  // pending.
  const { reason, pendingMassRemoval } = plan(5)
  assert.equal(reason, 'implausible-mass-deletion')
  // After 240 seconds it is still too early, and the pending record comes back unchanged.
  assert.deepEqual(plan(5, { pendingMassRemoval, now: 240_000 }).pendingMassRemoval, pendingMassRemoval)
  // After 360 seconds the remembered five go. f is missing as well by now, but it was not among
  // them and stays.
  assert.equal(removed(6, { pendingMassRemoval, now: 360_000 }), 'a b c d e twin')
})

test('another server or user is another mailbox; another spelling is not', () => {
  const identity = (incoming_server: string, incoming_username: string) =>
    mailboxIdentityOf({ incoming_server, incoming_username })
  // Spaces, case, a trailing dot and the Unicode or punycode form of the host make no difference.
  assert.equal(identity(' Mail.Bücher.example. ', 'Ann'), identity('mail.xn--bcher-kva.example', 'ann'))
  // Both Gmail host names and mail domains count as one, and dots in the user name are ignored.
  assert.equal(
    identity('imap.googlemail.com', 'a.nn@googlemail.com'),
    identity('imap.gmail.com', 'ann@gmail.com'),
  )
  // Elsewhere a bare user name and a full address are different users, because nothing proves that
  // they share a mailbox.
  assert.notEqual(identity('mail.example', 'ann'), identity('mail.example', 'ann@mail.example'))
})

test('a resync keeps the body of a mail that the server does not have', async () => {
  // Uid 0 marks the mail without a copy on the server. `last_insert_rowid()` is the third row, so
  // the draft with uid 5 is the one noted as not yet uploaded.
  db.exec(`
    INSERT INTO mails (mailbox_id, mail_account_id, uid, mail_body)
    VALUES ('1-A', 1, 4, 'synced'), ('1-A', 1, 0, 'only here'), ('1-A', 1, 5, 'a draft that was changed since');
    INSERT INTO tag_keyword_meta (key, value)
    VALUES ('${SAVED_DEBT_KEY}', json_object('pids', json_array(last_insert_rowid())))`)
  // No row was added to `mailbox_state`, so there is no cursor to reset and `stateReset` is false.
  // Uid 5 is passed in as held by the server, yet only the body of uid 4 is reset.
  assert.deepEqual(await resetMailboxForResync(1, '1-A', { uids: [4, 5], uidValidity: 1 }), {
    stateReset: false,
    bodiesReset: 1,
  })
  // Sorted by uid, so the results stand for 0, 4 and 5.
  assert.deepEqual(db.prepare('SELECT mail_body FROM mails ORDER BY uid').pluck().all(), [
    'only here',
    METADATA_BODY_PLACEHOLDER,
    'a draft that was changed since',
  ])
})
