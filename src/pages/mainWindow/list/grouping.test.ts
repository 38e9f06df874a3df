/*
 * Checks how a flat list of mails is folded into groups, both from scratch and on top of an
 * earlier grouping. Most tests write the result as a short string and compare that. Passing the
 * previous list matters: it lets groups keep their place and their identity, so several tests
 * group the same rows with and without it. The last test plays random changes and holds the two
 * ways against each other.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Mail } from '#main/foundation/records/Mail.ts'
import {
  type GroupedList,
  type GroupingOptions,
  groupMails,
  mergeCachedThreadMails,
  placeOfKey,
} from './grouping.ts'

/** The higher the pid, the older the mail. */
const mail = (pid: number, thread_id: string, address = 'ann@x', more: object = {}) =>
  new Mail({
    pid,
    thread_id,
    date: 100 - pid,
    message_id: `${pid}@x`,
    mailbox_id: '1-INBOX',
    mail_from: [{ address }],
    ...more,
  })

/**
 * Thread a has mails from two senders, so that folding by thread and by sender give different
 * groups.
 */
const rows = [mail(1, 'a'), mail(2, 'b', 'bob@x'), mail(3, 'a', 'bob@x'), mail(4, 'c')]
const by = (mode: GroupingOptions['mode']): GroupingOptions => ({
  mode,
  senders: new Set(['bob@x']),
  own: new Set(['me@x']),
  pinOrder: 'newestPinFirst',
})
/**
 * A plus joins the mails of one group and a space parts the groups: '1+3 2 4' is three groups, the
 * first led by mail 1.
 */
const shape = ({ groups }: GroupedList) =>
  groups.map(({ mails }) => mails.map(({ pid }) => pid).join('+')).join(' ')

test('each mode folds the rows, in the order of the list', () => {
  assert.equal(shape(groupMails(rows, by('none'))), '1 2 3 4')
  assert.equal(shape(groupMails(rows, by('thread'))), '1+3 2 4')
  assert.equal(shape(groupMails(rows, by('sender'))), '1+4 2+3')
  // Only bob is among the `senders`, so his mails fold together, even out of thread a, while ann's
  // 1 and 4 stay in their threads.
  assert.equal(shape(groupMails(rows, by('hybrid'))), '1 2+3 4')
  // Own mail is not folded by sender: the first two are known by address, whatever the case or the
  // plus tag, the last two by lying in a sent folder. Those share an address and still stay apart.
  const own = ['me@x', 'Me+shop@X', 'me@former', 'me@former'].map((address, at) =>
    mail(5 + at, 'a', address, { mb_special_use: at < 2 ? 'archive' : 'sent' }),
  )
  assert.equal(shape(groupMails([...rows, ...own], by('sender'))), '1+4 2+3 5 6 7 8')
  // A group stands where its first row does, here 3, but its newest mail leads it.
  assert.equal(shape(groupMails(rows.toReversed(), by('thread'))), '4 1+3 2')
  const ofOneSecond = [1, 2, 3].map(pid => mail(pid, 'a', 'ann@x', { date: 0 }))
  // With equal dates the higher pid comes first.
  assert.equal(shape(groupMails(ofOneSecond, by('thread'))), '3+2+1')
  const pinned = [mail(5, 'a', 'ann@x', { pinned_at: 9 }), mail(6, 'd', 'ann@x', { pinned_at: 1 })]
  assert.equal(shape(groupMails([...pinned, ...rows], by('thread'))), '6 1+3+5 2 4')
})

test('what a search has found is led by the best match or else the newest, and never by a mere quote', () => {
  const found = [mail(3, 'a'), mail(2, 'a'), mail(1, 'a')].map((row, at) =>
    Object.assign(row, { only_quotes: at === 2 }),
  )
  assert.equal(shape(groupMails(found, { ...by('thread'), isRanked: true })), '3+2+1')
  // Mail 1 is the newest but only quotes, so 2 leads and 1 goes last.
  assert.equal(shape(groupMails(found, by('thread'))), '2+3+1')
})

test('a further page joins its groups, and no group moves when its newest mail goes', () => {
  const options = by('thread')
  const first = groupMails(rows.slice(0, 2), options)
  const whole = groupMails(rows, options, first)
  assert.equal(shape(whole), '1+3 2 4')
  // Thread b got no new mail, so its group has to be the very same object.
  assert.equal(whole.groups[1], first.groups[1])
  const rest = groupMails(rows.slice(1), options, whole)
  // Without the earlier list this would be '2 3 4', since row 3 now stands behind 2.
  assert.equal(shape(rest), '3 2 4')
  assert.equal(placeOfKey(rest, 'b'), 1)
})

test('answers leave their rows where they are until the list is opened again, except among sent mail', () => {
  const sent = (pid: number, thread: string) => mail(pid, thread, 'me@x', { mb_special_use: 'sent' })
  const answers = [sent(-1, 'c'), sent(0, 'b')]
  const answerAll = (options: GroupingOptions) => {
    let list = groupMails(rows, options)
    // The one that was written first leaves last.
    for (const written of [answers.slice(1), answers, answers.toReversed()])
      list = groupMails([...written, ...rows], options, list)
    assert.equal(shape(list), '1+3 0+2 -1+4')
    return groupMails([mail(-2, 'd'), ...list.rows], options, list)
  }
  const options = by('thread')
  // The pids of the mails that the two answers belong to, in threads b and c.
  const here = answerAll({ ...options, answered: new Set([2, 4]) })
  assert.equal(shape(here), '-2 1+3 0+2 -1+4')
  // Without `answered`, or without an earlier list, the answered threads move up to where their
  // newest rows stand.
  for (const list of [answerAll(options), groupMails(here.rows, options)])
    assert.equal(shape(list), '-2 0+2 -1+4 1+3')

  const allSent = [sent(1, 'a'), sent(2, 'b')]
  // Where all rows are sent mail, a new one does take its thread to the top.
  assert.equal(shape(groupMails([sent(0, 'b'), ...allSent], options, groupMails(allSent, options))), '0+2 1')
})

test('pinned mails lead also where they arrive among the others, as in a smart folder', () => {
  const options = by('none')
  const pinned = (pid: number, pinned_at: number) => mail(pid, 'd', 'ann@x', { pinned_at })
  const longer = groupMails([...rows, pinned(5, 1)], options, groupMails(rows, options))
  assert.equal(shape(longer), '5 1 2 3 4')
  // Pins are taken from the new rows: 3 now leads, and 5, no longer pinned, falls back to its
  // place at the end.
  assert.equal(shape(groupMails([...rows.with(2, pinned(3, 2)), mail(5, 'd')], options, longer)), '3 1 2 4 5')
})

test('a conversation takes in one copy of each message that lies only elsewhere', () => {
  const elsewhere = (pid: number, message: number, mailbox_id: string) =>
    mail(pid, 'a', 'me@x', { mailbox_id, message_id: `${message}@x` })
  // Only 2 is taken in: 8 is a second copy of its message, 9 a copy of mail 1, and 7 lies in the
  // list's own folder without being among its rows.
  const conversation = [
    elsewhere(2, 2, '1-Sent'),
    elsewhere(8, 2, '1-Old'),
    elsewhere(9, 1, '1-Old'),
    mail(7, 'a'),
  ]
  const merged = mergeCachedThreadMails([rows[0]!, rows[2]!], conversation, '1-INBOX')
  assert.deepEqual(
    merged.map(({ pid }) => pid),
    [1, 2, 3],
  )
})

test('after any changes the groups are those of a list that is grouped again, and the untouched ones stay the same objects', () => {
  let state = 1
  const random = (below: number) => {
    state = (state * 48271) % 2147483647
    return state % below
  }
  let pid = 0
  const some = (newestDate = 9) =>
    Array.from({ length: 1 + random(4) }, () =>
      mail(++pid, `t${random(40)}`, 'ann@x', {
        date: newestDate - random(9),
        pinned_at: random(20) ? null : pid,
      }),
    )
  const options = by('thread')
  let list = groupMails(some(), options)
  for (let round = 0; round < 300; round++) {
    const before = new Map(list.groups.map(group => [group.key, group]))
    // About one row in thirty becomes an equal copy, which counts as a change because rows are
    // compared as objects.
    const rows = list.rows.map(row => (random(30) ? row : new Mail(row)))
    if (random(2)) rows.splice(random(rows.length + 1), random(9), ...some())
    list = groupMails(rows, options, list)
    // These are older than all rows so far, as a further page would be: the dates end at -9 * pid,
    // and pid grows with each call. They are pushed onto the same array that was just grouped.
    rows.push(...some(-pid * 9))
    list = groupMails(rows, options, list)

    assert.equal(shape(list), shape(groupMails(rows, options)), `round ${round}`)
    // A key is found exactly as long as a row of its thread is left.
    for (const key of before.keys())
      assert.equal(
        placeOfKey(list, key) >= 0,
        rows.some(row => row.thread_id === key),
      )
    for (const [at, group] of list.groups.entries()) {
      assert.equal(placeOfKey(list, group.key), at)
      assert.ok(group.mails.every(row => rows.includes(row)))
      const old = before.get(group.key)
      // Measured over both groupings of the round: the same mail objects as at its start must give
      // the same group object.
      const isUntouched = old && new Set(old.mails).symmetricDifference(new Set(group.mails)).size === 0
      if (isUntouched) assert.equal(group, old)
    }
  }
})
