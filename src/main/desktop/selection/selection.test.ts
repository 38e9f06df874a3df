/*
 * Runs the selection actions from request to result: moves, pins, blocks, tags and snoozes are
 * asked for the way a page asks, and the outcome is read from the database, the badge count or the
 * messages that the page received. One mail world serves all tests, and `selected` gives each test
 * an account of its own with two inbox mails, plus helpers that open the menu, choose an item and
 * look up what the page was sent.
 */
import assert from 'node:assert/strict'
import { after, mock, test } from 'node:test'
import { addBlockedPattern } from '#main/contacts/blocking.ts'
import { getContactEmailsWithGroupBySender } from '#main/contacts/store/ContactDAO.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { getTotalUnreadCount } from '#main/desktop/badge/badgeCount.ts'
import { getMailForMailPid } from '#main/localCopy/mails/mailsByPid.ts'
import { isPinned } from '#main/triage/PinDAO.ts'
import { Emitter } from '#platform/emitter.ts'
import { menus } from '#platform/menus.ts'
import type { MenuItem, PageEvents, RequestEvent } from '#platform/types.ts'
import { startMailWorld, testMail, until } from '#test/syncedAccount.ts'
import type { MessageMenuRequest } from '../channels.ts'
import { messageMenuRequests } from '../menus/messageMenu.ts'
import { groupExpansionRequests } from './groupExpansionConfirm.ts'
import { readSelection } from './selectionItems.ts'
import { selectionMoveRequests } from './selectionMoves.ts'
import { selectionSnoozeRequests } from './selectionSnooze.ts'

const world = await startMailWorld()
after(world.close)
/**
 * Shows nothing and only records its arguments; `openMenu` takes the menu's items from the latest
 * call.
 */
const popup = mock.method(menus, 'popup', async (_window: unknown, _items: MenuItem[]) => {})

/** An account with two mails in its inbox, and a page that has selected them. */
async function selected() {
  const account = await world.addAccount()
  for (const subject of ['One', 'Two']) await account.append('INBOX', testMail({ subject }))
  await account.sync()
  // Whole mail rows can go in because `readSelection` also accepts column names. A pid without a
  // mail would turn into an empty entry and be dropped.
  const itemsIn = (path: string) => readSelection(account.rows(path).map(({ pid }) => getMailForMailPid(pid)))
  // The payload is typed `never` so that `last` can return it as whatever type a test names.
  const sent: [string, never][] = []
  // A real emitter, so that a test can close the page by emitting `destroyed` while a question is
  // still open.
  const page = Object.assign(new Emitter<PageEvents>(), {
    id: 9,
    window: {},
    isDestroyed: () => false,
    send: (...event: [string, never]) => sent.push(event),
  })
  const event = { page } as unknown as RequestEvent

  // Returns the click instead of performing it, so that a test can answer a question while the
  // action is still waiting for it. Labels are matched by their beginning.
  async function openMenu(request: MessageMenuRequest, ...path: string[]): Promise<() => unknown> {
    await messageMenuRequests['show-message-context-menu'](event, JSON.stringify(request))
    // The whole menu is wrapped as the submenu of a nameless item, so one step serves every level:
    // 'Tags', 'Work' finds Tags in the menu and then Work in its submenu.
    let item: MenuItem | undefined = { submenu: popup.mock.calls.at(-1)!.arguments[1] }
    for (const label of path) item = item?.submenu?.find(one => one.label?.startsWith(label))
    // A label that was not found leaves `item` undefined, and the click then throws, so a missing
    // menu item fails the test.
    return () => item!.click!(null)
  }
  const choose = async (request: MessageMenuRequest, ...path: string[]) =>
    (await openMenu(request, ...path))()
  // The newest message on the channel counts, since one test may cause several; without one the
  // result is undefined.
  const last = <T>(channel: string) => sent.findLast(([name]) => name === channel)?.[1] as T
  const heard = (channel: string) => sent.some(([name]) => name === channel)
  return { account, selection: itemsIn('INBOX'), itemsIn, page, event, openMenu, choose, last, heard }
}

test('a move takes the rows out at once and reaches the server', async () => {
  const { account, selection, event, last } = await selected()
  const move = (targetMailboxPath: string) =>
    selectionMoveRequests['message-context-move-selection'](event, {
      selection,
      targetAccountId: account.id,
      targetMailboxPath,
    })
  // Both mails already lie in INBOX, so nothing is left to move and the answer is false.
  assert.equal(await move('INBOX'), false)
  // True only says that the move has started; the wait further down covers the rest.
  assert.equal(await move('Junk'), true)
  assert.deepEqual(
    last<{ pids: number[] }>('message-items-removing').pids,
    selection.map(({ pid }) => pid),
  )
  await until(() => account.rows('Junk').filter(row => row.uid > 0).length === 2)
  // The items still name INBOX, but their rows have moved on, so `inOwnFolders` drops both.
  assert.equal(await move('Trash'), false, 'the page names a folder that the mails have left')
})

test('an action on unloaded mails of a sender waits for a yes; a closed window is a no', async () => {
  const { selection, page, event, openMenu, last } = await selected()
  // The click is not awaited at first, because it finishes only after an answer. The question must
  // have been sent by the time `pin()` returns, as its id is read straight away.
  const pinWith = async (answer: (requestId: number) => void) => {
    const pin = await openMenu({ selectionDetails: selection, senderExpansion: { count: 12 } }, 'Pin to top')
    const done = pin()
    answer(last<{ requestId: number }>('group-selection:confirm-expansion-request').requestId)
    await done
    return isPinned(selection[0]!.pid)
  }
  const answer = groupExpansionRequests['group-selection:confirm-expansion']
  // The two refusals come before the yes: a pin that was already set would make their checks
  // meaningless.
  assert.equal(await pinWith(id => answer(event, false, id)), false)
  assert.equal(await pinWith(() => page.emit('destroyed')), false)
  assert.equal(await pinWith(id => answer(event, true, id)), true)
})

test('a sender is blocked, unblocked and grouped from the menu', async () => {
  const { selection, choose, last } = await selected()
  const request = { selectionDetails: selection, canBlock: true }
  // Reads the mail anew on each call, so it sees the effect of the action just before.
  const isMarked = () => getMailForMailPid(selection[0]!.pid)?.is_from_blocked_sender
  await choose(request, 'Block sender')
  assert.ok(isMarked())
  await choose(request, 'Unblock sender')
  assert.ok(!isMarked())
  // The domain rule covers the sender as well, so unblocking the address alone does not free it,
  // and the toast has to say so.
  await addBlockedPattern({ pattern: 'example.org', match_type: 'domain' })
  await choose(request, 'Unblock sender')
  assert.match(last<{ message: string }>('show-toast').message, /^Still blocked by a rule/)
  world.database.settings.set('appSettings.mailList.groupingMode', 'hybrid')
  await choose(request, 'Group by this sender')
  assert.deepEqual(getContactEmailsWithGroupBySender(), ['bob@example.org'])
})

test('senders are blocked in one step, without those who were blocked before', async () => {
  const { selection, choose, heard } = await selected()
  // Makes one item per name out of the first mail, with pids counting up: three names give p, p +
  // 1 and p + 2. Folder and message id stay the same; the sender is what matters here.
  const from = (...names: string[]) =>
    names.map((name, at) => ({
      ...selection[0]!,
      pid: selection[0]!.pid + at,
      from: [{ address: `${name}@news.example`, name }],
    }))
  const block = (...names: string[]) =>
    choose({ selectionDetails: from(...names), canBlock: true }, 'Block sender')
  await block('ann')
  await block('ann', 'ben', 'cleo')
  // The second block announces ben and cleo together and leaves out ann, who was blocked by the
  // first. Taking the last two entries skips what earlier tests announced.
  assert.deepEqual(world.sent('contact-blocked-status-changed').slice(-2), [
    { emails: ['ann@news.example'], blocked: true },
    { emails: ['ben@news.example', 'cleo@news.example'], blocked: true },
  ])
  // Neither block has sent this message, so the one found after the unblock must come from the
  // unblock.
  assert.ok(!heard('message-context-no-way-back'))
  await choose({ selectionDetails: from('ben'), canBlock: true }, 'Unblock sender')
  assert.ok(heard('message-context-no-way-back'))
})

test('a tag on one of two rows goes to both, and then comes off both', async () => {
  const { selection, choose } = await selected()
  const tagId = db
    .prepare(`INSERT INTO tags (name, color_hex) VALUES ('Work', 'ff0000')`)
    .run().lastInsertRowid
  const count = () => db.prepare('SELECT count(*) FROM mail_tag_metadata WHERE tag_id = ?').pluck().get(tagId)
  const counts = []
  // The first round tags only the second mail, giving 1. The next finds one of two tagged and adds
  // the other, giving 2. The last finds both tagged and takes the tag off both, giving 0.
  for (const selectionDetails of [selection.slice(1), selection, selection]) {
    await choose({ selectionDetails }, 'Tags', 'Work')
    counts.push(count())
  }
  assert.deepEqual(counts, [1, 2, 0])
})

test('a snooze into the past is refused; snoozed mail and reactions are not on the badge', async () => {
  const { account, selection, event } = await selected()
  const { settings } = world.database
  settings.set('appSettings.dock.badgeSource', 'accounts')
  // The source is set to accounts while no account is chosen yet, so nothing is counted.
  assert.equal(await getTotalUnreadCount(), 0)
  settings.set('appSettings.dock.badgeAccountIds', [account.id])
  // The current time is not later than now plus the minimum lead, so the request is refused. The
  // count of 2 afterwards shows that neither mail was snoozed.
  assert.equal(
    await selectionSnoozeRequests['message-context-apply-snooze'](event, { selection, wakeAt: Date.now() }),
    false,
  )
  assert.equal(await getTotalUnreadCount(), 2)

  // Snoozes only the second mail, which brings the badge from 2 to 1; marking the first as a
  // reaction then brings it to 0.
  const tomorrow = { selection: selection.slice(1), wakeAt: Date.now() + 24 * 60 * 60 * 1000 }
  assert.equal(await selectionSnoozeRequests['message-context-apply-snooze'](event, tomorrow), true)
  assert.equal(await getTotalUnreadCount(), 1)
  db.prepare('UPDATE mails SET is_reaction = 1 WHERE pid = ?').run(selection[0]!.pid)
  assert.equal(await getTotalUnreadCount(), 0)
})
