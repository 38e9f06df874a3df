import assert from 'node:assert/strict'
import { after, type TestContext, test } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import type { RoleMoveAnswer } from '#main/actions/channels.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import { MailTag } from '#main/foundation/records/MailTag.ts'
import type { QueueItem } from '#main/queue/channels.ts'
import type { OutboxItem } from '#main/sending/channels.ts'
import type { ListedSnooze, OpenFollowUp } from '#main/triage/channels.ts'
import { eventually } from '#test/pages/hands.ts'
import { listMail, mailAnswers, storedConversation } from '#test/pages/mailStore.ts'
import { type Answers, openPages, type TestPage } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

const pages = await openPages()
after(() => pages.close())

const mailsUpTo = (count: number) => Array.from({ length: count }, (_, at) => listMail(at + 1))

const subjectsOf = (selector: string) =>
  `[...document.querySelectorAll('.mail-list ${selector} .subject')].map(one => one.innerText.slice(8)).join(' ')`

async function openWith(t: TestContext, mails: Mail[], answers: Answers = {}, settings: object = {}) {
  const accounts = [accountRecord(1, 'Studio', { INBOX: 0, Sent: 0, Archive: 0, Trash: 0, Invoices: 0 })]
  const page = await pages.open({
    answers: { ...calmAnswers(accounts), ...mailAnswers(mails), ...answers },
    settings: { mail: { markAsReadMode: 'manual' }, ...settings },
    width: 1500,
  })
  t.after(() => page.close())
  await page.until('document.querySelector(".mail-list .row")')
  const callsOf = (name: string) =>
    page.calls.filter(([channel]) => channel === name).map(call => call.slice(1))
  return {
    ...page,
    accounts,
    callsOf,
    /** The numbers in the subjects of the rows, such as "1 2 3". */
    lists: (numbers: string) => page.until(`${subjectsOf('')} === '${numbers}'`),
    selects: (numbers: string) => page.until(`${subjectsOf('[aria-selected=true]')} === '${numbers}'`),
    async call(name: string): Promise<unknown[]> {
      await eventually(() => callsOf(name).length > 0, name)
      return callsOf(name).at(-1)!
    },
  }
}

async function snoozeOpenMail(page: TestPage): Promise<void> {
  await page.click('button', 'Snooze')
  await page.click('menuitem', 'Choose a time…')
  await page.sees('dialog', 'Snooze until when?')
  await page.press('Enter')
}

test('the list works from the keyboard and tells a screen reader what its rows hold', async t => {
  const mails = mailsUpTo(5)
  mails[1] = listMail(2, {
    flags: ['flagged'],
    flag_color: 'red',
    amount_attachments: 1,
    thread_id: 't',
    number_of_mails: 3,
  })
  const page = await openWith(t, mails)
  await page.sees('option', 'Unread. Sender 2. Subject 2. May 14, 2025. 3 emails. Attachment, Flagged Red')
  // Whoever comes from the search field is on the first row, and reads none yet.
  await page.press('Control+f')
  await page.evaluate('document.querySelector(".mail-list").focus()')
  await page.until(`document.querySelector('.mail-list:focus .cursor .subject').innerText === 'Subject 1'`)
  await page.selects('')
  for (const [key, selected] of [
    ['ArrowDown', '1'],
    ['Shift+ArrowDown', '1 2'],
    ['Control+ArrowDown', '1 2'],
    ['Control+ArrowDown', '1 2'],
    ['Control+Space', '1 2 4'],
    ['End', '5'],
    ['s', '1'],
    ['Control+a', '1 2 3 4 5'],
  ] as const) {
    await page.press(key)
    await page.selects(selected)
  }
  await page.sees('heading', '5 conversations selected')
  assert.deepEqual(await page.accessibilityFaults(), [])
  await page.press('Escape')
  await page.selects('')
  await page.click('tab', 'All')
  await page.press('ArrowDown')
  await page.selects('1')
  await page.click('tab', 'All')
  await page.press('Control+a')
  await page.selects('1 2 3 4 5')
  await page.until(`document.activeElement.role === 'listbox' && getSelection().isCollapsed`)
})

test('new mail and rebuilt conversations move neither the selection nor the rows in sight', async t => {
  const mails = mailsUpTo(400)
  const page = await openWith(t, mails)
  const place = `(() => { const row = document.querySelector('.mail-list [aria-selected=true]')
    return [row.querySelector('.subject').innerText, row.getBoundingClientRect().top, document.activeElement.role] })()`
  for (let times = 0; times < 4; times++) await page.press('PageDown')
  await page.until('document.querySelector(".mail-list").scrollTop > 1000')
  const before = await page.evaluate(place)

  for (const mail of mails) mail.thread_id = `thread ${mail.pid}`
  mails.push(...mailsUpTo(150).map(({ pid }) => listMail(1000 + pid, { date: Date.UTC(2025, 5, 1, 0, pid) })))
  await page.push('refresh-all-mail-data-from-db')
  await page.until('document.querySelector(".mail-list [aria-selected=true]")?.ariaPosInSet > 150')
  assert.deepEqual(await page.evaluate(place), before)
})

test('when all rows in sight are deleted, the list goes on at the row behind them', async t => {
  const page = await openWith(t, mailsUpTo(400), {
    'move-messages-to-trash-mailbox': () => new Promise(() => {}),
  })
  await page.press('ArrowDown')
  await page.press('ArrowDown')
  for (let times = 0; times < 3; times++) await page.press('Shift+PageDown')
  const selected = await page.evaluate<number>(
    'document.querySelector(".mail-list .cursor").ariaPosInSet - 1',
  )
  await page.press('Delete')
  await page.selects(String(selected + 2))
  await page.until(`(({ left, top }) =>
    document.elementFromPoint(left + 50, top + 5).closest('.row')?.matches('[aria-selected=true]')
  )(document.querySelector('.mail-list').getBoundingClientRect())`)
})

test('the end of the list can be scrolled above a notice, and stays there when that goes, until it is left', async t => {
  const page = await openWith(t, mailsUpTo(30))
  await page.push('show-toast', { type: 'info', title: '', message: 'New mail from Ann', timeoutMs: 0 })
  const list = `document.querySelector('.mail-list')`
  await page.until(`(list => {
    list.scrollTop = list.scrollHeight
    const last = list.querySelector('[aria-posinset="30"]')
    const notice = document.querySelector('.toast')
    return last?.getBoundingClientRect().bottom <= notice?.getBoundingClientRect().top
  })(${list})`)
  const place = await page.evaluate<number>(`${list}.scrollTop`)
  await page.click('button', 'Close')
  await page.until(`!document.querySelector('.toast')`)
  await page.evaluate('new Promise(drawn => requestAnimationFrame(() => setTimeout(drawn)))')
  assert.equal(await page.evaluate(`${list}.scrollTop`), place)
  await page.evaluate(`${list}.scrollTop = 0`)
  await page.until(`${list}.scrollHeight - ${list}.clientHeight < ${place}`)
})

test('that a mail was answered or forwarded is told in the list and in the open mail, also when a colleague does it', async t => {
  const mails = [listMail(1), listMail(2, { flags: ['seen', '$forwarded'] })]
  const page = await openWith(t, mails)
  await page.sees('option', 'Sender 2. Subject 2. May 14, 2025. Forwarded')
  mails[0] = listMail(1, { flags: ['seen', 'answered'] })
  await page.push('refresh-all-mail-data-from-db')
  await page.sees('option', 'Sender 1. Subject 1. May 14, 2025. Answered')
  await page.press('ArrowDown')
  await page.until(`document.querySelector('.open-message').innerText.includes('Answered')`)
})

test('of two selected mails, the one that is left when the other goes by itself is not opened by that', async t => {
  const mails = mailsUpTo(3)
  const page = await openWith(t, mails)
  await page.press('ArrowDown')
  await page.press('Shift+ArrowDown')
  await page.selects('1 2')
  mails.shift()
  await page.push('sidebar-counts-changed')
  await page.selects('2')
  await page.sees('heading', '1 conversation selected')
  await page.click('button', 'Delete')
  await page.lists('3')
})

test('whoever clicks into the list for a menu is on no other row', async t => {
  const page = await openWith(t, mailsUpTo(3), { 'show-message-context-menu': () => {} })
  await page.press('Control+f')
  await page.click('option', 'Sender 3. Subject 3. May 14, 2025', { button: 'right' })
  await page.call('show-message-context-menu')
  await page.until('document.activeElement.matches(".mail-list")')
  assert.equal(await page.evaluate('document.querySelector(".mail-list .cursor")'), null)
})

test('rows that scroll in take over the elements of those that left, but never that of the keyboard', async t => {
  const page = await openWith(t, mailsUpTo(50))
  const rows = `[...document.querySelectorAll('.mail-list .row')]`
  const cursor = `document.getElementById(document.activeElement.getAttribute('aria-activedescendant'))`
  await page.press('ArrowDown')
  await page.selects('1')
  await page.evaluate(`window.first = ${cursor}, window.others = ${rows}.slice(1), null`)
  await page.press('End')
  await page.selects('50')
  assert.equal(await page.evaluate(`${cursor}.querySelector('.subject').innerText`), 'Subject 50')
  assert.deepEqual(await page.evaluate('[first.isConnected, others.every(row => row.isConnected)]'), [
    false,
    true,
  ])
})

test('a slow answer for the last folder never shows in this one', async t => {
  const slow = Promise.withResolvers<Mail[]>()
  const page = await openWith(t, mailsUpTo(2), {
    'get-mails-for-mailboxid-paged': id => (id === '1-Invoices' ? slow.promise : [listMail(7)]),
  })
  await page.click('treeitem', 'Invoices')
  await page.click('treeitem', 'Archive')
  await page.lists('7')
  slow.resolve([listMail(9)])
  await page.push('sidebar-counts-changed')
  await page.lists('7')
  assert.deepEqual(page.callsOf('mail:folder-opened'), [
    [{ mailboxId: '1-Invoices' }],
    [{ mailboxId: '1-Archive' }],
  ])
})

test('rows leave before the server answers, those that stayed come back, and undo moves the others back', async t => {
  const mails = mailsUpTo(4)
  mails[1] = listMail(2, { flags: [] })
  const answer = Promise.withResolvers<RoleMoveAnswer>()
  const page = await openWith(t, mails, {
    'move-messages-to-archive-mailbox': () => answer.promise,
    'move-messages-to-mailbox': () => true,
    'set-mails-as-seen-or-unseen': () => true,
  })
  for (const key of ['ArrowDown', 'Shift+ArrowDown', 'Control+e']) await page.press(key)
  await page.lists('3 4')
  await page.selects('3')
  await page.call('move-messages-to-archive-mailbox')

  mails[1] = listMail(2, { mailbox_id: '1-Archive', uid: 77 })
  answer.resolve({ ok: false, failedPids: [1] })
  await page.lists('1 3 4')
  await page.selects('3')
  await page.until('document.body.innerText.includes("1 email was not moved.")')

  await page.click('button', 'Undo')
  const [pids, uids, , , paths, , to, history] = await page.call('move-messages-to-mailbox')
  assert.deepEqual(
    [pids, uids, paths, to, (history as { reason: string }).reason],
    [[2], [77], ['Archive'], 'INBOX', 'undo'],
  )
  assert.deepEqual(await page.call('set-mails-as-seen-or-unseen'), ['unseen', [77], [1], ['Archive'], [2]])
})

test('after an undo the mail that is back is selected, unless the user has chosen another one meanwhile', async t => {
  const mails = mailsUpTo(5)
  const moveTo = (folder: string) => (pids: number[]) => {
    for (const pid of pids) mails[pid - 1] = listMail(pid, { mailbox_id: folder })
    return true
  }
  const page = await openWith(t, mails, {
    'move-messages-to-trash-mailbox': moveTo('1-Trash'),
    'move-messages-to-mailbox': moveTo('1-INBOX'),
  })
  for (const [key, listed, selected] of [
    ['ArrowDown', '1 2 3 4 5', '1'],
    ['Delete', '2 3 4 5', '2'],
    ['Delete', '3 4 5', '3'],
    ['Control+z', '2 3 4 5', '2'],
    ['Control+z', '1 2 3 4 5', '1'],
    ['Delete', '2 3 4 5', '2'],
    ['ArrowDown', '2 3 4 5', '3'],
    ['Control+z', '1 2 3 4 5', '3'],
  ] as const) {
    await page.press(key)
    await page.lists(listed)
    await page.selects(selected)
  }
})

test('a long undo says that it is at work; the key then takes the step before back, too, unless many mails are on their way', async t => {
  for (const [count, back] of [
    [3, '1 2'],
    [102, '2'],
  ] as const) {
    const slow = Promise.withResolvers<void>()
    const inFolder = (pid: number, folder: string) =>
      listMail(pid, { mailbox_id: folder, thread_id: pid === 1 ? 'short' : 'long' })
    const mails = Array.from({ length: count }, (_, at) => inFolder(at + 1, '1-INBOX'))
    const moveTo = (folder: string) => (pids: number[]) => {
      for (const pid of pids) mails[pid - 1] = inFolder(pid, folder)
      return true
    }
    const page = await openWith(t, mails, {
      'move-messages-to-trash-mailbox': moveTo('1-Trash'),
      'move-messages-to-mailbox': pids => slow.promise.then(() => moveTo('1-INBOX')(pids)),
    })
    for (const key of ['ArrowDown', 'Delete', 'Delete']) await page.press(key)
    await page.lists('')
    await page.press('Control+z')
    await page.until(`document.body.innerText.includes('Undoing…')`)
    await page.press('Control+z')
    slow.resolve()
    await page.lists(back)
    await page.until(`document.body.innerText.includes('Back in ')`)
    assert.equal(page.callsOf('move-messages-to-mailbox').length, back === '2' ? 1 : 2)
  }
})

test('who has moved a further mail before a slow undo brings one back stays where that has led', async t => {
  const slow = Promise.withResolvers<RoleMoveAnswer>()
  const mails = mailsUpTo(4)
  const page = await openWith(t, mails, {
    'move-messages-to-archive-mailbox': () => slow.promise,
    'move-messages-to-trash-mailbox'() {
      mails[1] = listMail(2, { mailbox_id: '1-Trash' })
      return true
    },
    'move-messages-to-mailbox': () => true,
  })
  for (const [key, selected] of [
    ['ArrowDown', '1'],
    ['Control+e', '2'],
    ['Control+z', '1'],
    ['ArrowDown', '2'],
    ['Delete', '3'],
  ] as const) {
    await page.press(key)
    await page.selects(selected)
  }
  await page.lists('1 3 4')
  await page.selects('3')
  mails[0] = listMail(1, { mailbox_id: '1-Archive' })
  slow.resolve(true)
  await page.call('move-messages-to-mailbox')
  mails[0] = listMail(1)
  await page.until(`document.body.innerText.includes('Back in ')`)
  await page.push('sidebar-counts-changed')
  await page.lists('1 3 4')
  await page.selects('3')
})

test('a key right behind an undo means what that brings back, and not the mail that followed it', async t => {
  const mails = mailsUpTo(3)
  const back = Promise.withResolvers<void>()
  const page = await openWith(t, mails, {
    async 'move-messages-to-trash-mailbox'() {
      mails[0] = listMail(1, { mailbox_id: '1-Trash' })
      return true
    },
    async 'move-messages-to-mailbox'() {
      await back.promise
      mails[0] = listMail(1)
      return true
    },
    'move-messages-to-archive-mailbox': () => true,
  })
  await page.press('ArrowDown')
  await page.press('Delete')
  await page.selects('2')
  await page.push('sidebar-counts-changed')
  await page.press('Control+z')
  await page.press('Control+e')
  await page.selects('2')
  back.resolve()
  assert.deepEqual((await page.call('move-messages-to-archive-mailbox'))[0], [1])
})

test('a key right behind an undo means the message of a conversation that it brings back', async t => {
  const mails = [1, 2, 3].map(pid => listMail(pid, { thread_id: 't' }))
  const page = await openWith(t, mails, {
    'move-messages-to-trash-mailbox'() {
      mails[1] = listMail(2, { thread_id: 't', mailbox_id: '1-Trash' })
      return true
    },
    'move-messages-to-mailbox'() {
      mails[1] = listMail(2, { thread_id: 't' })
      return true
    },
    'move-messages-to-archive-mailbox': () => true,
  })
  await page.press('ArrowDown')
  const message = `document.querySelector('.pane article[data-pid="2"]')`
  await page.until(message)
  await page.evaluate(`${message}.querySelector('h3 button').click()`)
  await page.until(`${message}.matches('[aria-current]')`)
  await page.press('Delete')
  await page.push('refresh-all-mail-data-from-db')
  await page.until(`!${message}`)
  for (const key of ['Control+z', 'Control+e']) await page.press(key)
  assert.deepEqual((await page.call('move-messages-to-archive-mailbox'))[0], [2])
})

test('mail that comes in right before a key stays, and the next row opens', async t => {
  const mails = [listMail(1, { thread_id: 't' }), listMail(2, { thread_id: 't' }), listMail(3)]
  const page = await openWith(t, mails, { 'move-messages-to-archive-mailbox': () => true })
  await page.press('ArrowDown')
  await page.until('document.querySelectorAll(".pane article").length === 2')
  mails.unshift(listMail(4, { thread_id: 't', flags: [], date: Date.UTC(2025, 5, 1) }))
  await page.push('sidebar-counts-changed')
  await page.lists('4 3')
  await page.press('Control+e')
  assert.deepEqual((await page.call('move-messages-to-archive-mailbox'))[0], [1, 2])
  await page.lists('4 3')
  await page.selects('3')
})

test('behind a row that a new mail has lifted to the top, the list goes on where that one was chosen', async t => {
  for (const [keys, filedElsewhere, next] of [
    ['ArrowDown ArrowDown ArrowDown', 6, '4'],
    ['ArrowDown ArrowDown ArrowDown', 4, '5'],
    ['ArrowDown ArrowDown ArrowDown ArrowDown Shift+ArrowUp', 6, '5'],
  ] as const) {
    const mails = mailsUpTo(6)
    const page = await openWith(t, mails, {
      'move-messages-to-trash-mailbox': () => true,
      'move-messages-to-mailbox': () => true,
    })
    for (const key of keys.split(' ')) await page.press(key)
    // The first answer makes a conversation of it.
    mails[2] = listMail(3, { thread_id: 't' })
    mails[filedElsewhere - 1] = listMail(7, { thread_id: 't', flags: [], date: Date.UTC(2025, 5, 1) })
    await page.push('sidebar-counts-changed')
    await page.until(`${subjectsOf('')}.startsWith('7 1 2 ')`)
    await page.press('Delete')
    await page.selects(next)
    await page.press('Delete')
    for (const chosen of [next, keys.includes('Shift') ? '7 4' : '7']) {
      await page.press('Control+z')
      await page.selects(chosen)
    }
    await page.press('Delete')
    await page.selects(next)
  }
})

test('behind what another device has filed, a key means nothing until the user has chosen again', async t => {
  const mails = [1, 2, 3, 4, 5].map(pid => listMail(pid, pid < 4 ? { thread_id: 't' } : {}))
  const moved: number[][] = []
  const move = (pids: number[]) => moved.push(pids) > 0
  const page = await openWith(t, mails, {
    'move-messages-to-archive-mailbox': move,
    'move-messages-to-trash-mailbox': move,
  })
  await page.press('ArrowDown')
  const message = `document.querySelector('.pane article[data-pid="2"]')`
  await page.until(message)
  await page.evaluate(`${message}.querySelector('h3 button').click()`)
  await page.until(`${message}.matches('[aria-current]')`)
  mails.splice(1, 1)
  await page.push('sidebar-counts-changed')
  await page.push('refresh-all-mail-data-from-db')
  await page.until(`!${message}`)
  for (const key of ['Delete', 'Control+e', 'Control+r']) await page.press(key)

  mails.splice(0, 2)
  await page.push('sidebar-counts-changed')
  await page.lists('4 5')
  await page.until(`document.querySelector('.pane').innerText.includes('No conversation open')`)
  for (const key of ['Delete', 'Control+e', 'Control+r']) await page.press(key)
  await page.press('ArrowDown')
  await page.selects('4')
  await page.press('Delete')
  await page.selects('5')
  assert.deepEqual(moved, [[4]])
  assert.ok(!page.calls.some(([channel]) => channel.includes('compose')))
})

test('an undo selects what was selected, once all of it is back, and opens nothing else', async t => {
  const mails = mailsUpTo(6)
  const move = (pids: number[], folder: string) => {
    for (const pid of pids) mails[pid - 1] = listMail(pid, { mailbox_id: folder })
  }
  const slow = Promise.withResolvers<void>()
  const page = await openWith(t, mails, {
    'move-messages-to-trash-mailbox': pids => {
      move(pids, '1-Trash')
      return true
    },
    'move-messages-to-mailbox': async ([first, ...others]) => {
      move([first!], '1-INBOX')
      await page.push('sidebar-counts-changed')
      if (others.length > 0) await slow.promise
      move(others, '1-INBOX')
      return true
    },
    'show-message-context-menu': () => {},
  })
  for (const key of ['ArrowDown', 'Shift+ArrowDown', 'Delete']) await page.press(key)
  await page.lists('3 4 5 6')
  await page.selects('3')
  await page.evaluate(
    `document.querySelector('.mail-list .row:last-child').dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))`,
  )
  await page.call('show-message-context-menu')
  await page.push('message-context-run-mail-action', { action: 'delete', selection: [] })
  await page.lists('3 4 5')
  await page.press('Control+z')
  await page.lists('3 4 5 6')
  await page.selects('3')
  await page.press('Control+z')
  await page.lists('1 3 4 5 6')
  await page.selects('1')
  slow.resolve()
  await page.lists('1 2 3 4 5 6')
  await page.selects('1 2')
})

test('a mail that was read in the list of unread ones is back there after an undo', async t => {
  const mails = [...[1, 2, 3].map(pid => listMail(pid, { flags: [] })), listMail(4)]
  const moveTo = (folder: string) => (pids: number[]) => {
    const moves = pids.map(mailPid => {
      const { mailbox_id: fromMailboxId, flags } = mails[mailPid - 1]!
      mails[mailPid - 1] = listMail(mailPid, { mailbox_id: `1-${folder}`, flags })
      const accounts = { fromAccountId: 1, toAccountId: 1, fromSpecialUse: null, toSpecialUse: null }
      const paths = {
        fromMailboxPath: null,
        toMailboxPath: folder,
        fromMailboxId,
        toMailboxId: `1-${folder}`,
      }
      return { mailPid, mailUid: mailPid, ...accounts, ...paths }
    })
    void page.push('mail-moved', { moves })
    return true
  }
  const page = await openWith(t, mails, {
    'move-messages-to-archive-mailbox': moveTo('Archive'),
    'move-messages-to-mailbox': moveTo('INBOX'),
  })
  await page.click('tab', 'Unread')
  await page.lists('1 2 3')
  await page.evaluate('document.querySelector(".mail-list").focus()')
  await page.press('ArrowDown')
  await page.selects('1')
  mails[0] = listMail(1)
  await page.push('mail-seen-updated', [{ pid: 1, is_seen: true }])
  await page.until('!document.querySelector(".mail-list .row").matches(".unread")')
  await page.lists('1 2 3')
  await page.press('Control+e')
  await page.lists('2 3')
  await page.press('Control+z')
  await page.lists('1 2 3')
  await page.selects('1')
})

test('a double click on a button takes one mail, and who clicks on takes more', async t => {
  const mails = mailsUpTo(6)
  const page = await openWith(t, mails, {
    'move-messages-to-archive-mailbox'(pids) {
      for (const pid of pids) mails[pid - 1] = listMail(pid, { mailbox_id: '1-Archive' })
      return true
    },
  })
  await page.press('ArrowDown')
  await page.click('button', 'Archive', { count: 2 })
  await page.lists('2 3 4 5 6')
  await page.selects('2')
  await page.click('button', 'Archive')
  await page.lists('3 4 5 6')
  await page.click('button', 'Archive', { count: 3 })
  await page.lists('5 6')
})

test('a received mail that lies in Drafts opens for reading, and only a draft for writing', async t => {
  const inDrafts = { mailbox_id: '1-Drafts' }
  const draft = { ...inDrafts, flags: ['seen', 'draft'] }
  const mails = [listMail(1), listMail(2, inDrafts), listMail(3, draft)]
  const page = await openWith(t, mails, {
    ...calmAnswers([accountRecord(1, 'Studio', { INBOX: 0, Drafts: 0 })]),
    ...mailAnswers(mails),
    'open-thread-window': () => {},
    'open-compose-mail-window': () => false,
  })
  await page.click('treeitem', 'Drafts')
  await page.lists('2 3')
  await page.click('option', 'Sender 2. Subject 2. May 14, 2025', { count: 2 })
  assert.partialDeepStrictEqual(await page.call('open-thread-window'), [{ mailPid: 2 }])
  await page.sees('button', 'Reply')
  assert.deepEqual(page.callsOf('open-compose-mail-window'), [])
  await page.click('option', 'Sender 3. Subject 3. May 14, 2025', { count: 2 })
  assert.partialDeepStrictEqual(await page.call('open-compose-mail-window'), [
    { type: 'editdraft', mailPid: 3 },
  ])
})

test('undo waits for no server: other mails are back at once, and those of a slow one show, and can go again', async t => {
  const slow = Promise.withResolvers<RoleMoveAnswer>()
  const mails = [listMail(1), listMail(2, { mail_account_id: 2, mailbox_id: '2-INBOX' })]
  const folders = { INBOX: 0, Archive: 0 }
  const page = await openWith(t, mails, {
    ...calmAnswers([accountRecord(1, 'Studio', folders), accountRecord(2, 'Personal', folders)]),
    ...mailAnswers(mails),
    'move-messages-to-archive-mailbox': (...[, , , accountId]) => (accountId === 2 ? slow.promise : true),
    'move-messages-to-mailbox': () => true,
    'move-messages-to-trash-mailbox': () => true,
  })
  for (const key of ['ArrowDown', 'Shift+ArrowDown', 'Control+e']) await page.press(key)
  await page.lists('')
  mails[0] = listMail(1, { mailbox_id: '1-Archive' })
  await page.press('Control+z')
  assert.deepEqual((await page.call('move-messages-to-mailbox'))[0], [1])
  await page.until(`${subjectsOf('')}.includes('2')`)
  await page.click('option', 'Sender 2. Subject 2. May 14, 2025. Personal')
  await page.press('Delete')

  mails[1] = listMail(2, { mail_account_id: 2, mailbox_id: '2-Archive' })
  slow.resolve(true)
  assert.deepEqual((await page.call('move-messages-to-trash-mailbox'))[0], [2])
  const broughtBack = page.callsOf('move-messages-to-mailbox').map(([pids]) => pids)
  assert.deepEqual(broughtBack, [[1], [2]])
})

test('what the server refuses for now is not tried again after an undo, and one that it refuses does not pass for done', async t => {
  const slow = Promise.withResolvers<RoleMoveAnswer>()
  const mails = [listMail(1, { flags: [] }), listMail(2)]
  const page = await openWith(t, mails, {
    'move-messages-to-archive-mailbox': () => slow.promise,
    'move-messages-to-mailbox': pids => ({ ok: false, failedPids: pids }),
    'offline-queue:withdraw-moves': () => [],
    'set-mails-as-seen-or-unseen': () => true,
  })
  for (const key of ['ArrowDown', 'Shift+ArrowDown', 'Control+e', 'Control+z']) await page.press(key)
  mails[0] = listMail(1)
  mails[1] = listMail(2, { mailbox_id: '1-Archive' })
  slow.resolve({ ok: false, queuedPids: [1] })
  assert.deepEqual((await page.call('move-messages-to-mailbox'))[0], [2])
  assert.deepEqual(page.callsOf('offline-queue:withdraw-moves'), [[[1]]])
  assert.deepEqual((await page.call('set-mails-as-seen-or-unseen'))[4], [1])
  await page.until('document.body.innerText.includes("1 email was not moved.")')
  assert.equal(await page.evaluate('/Undone|next try/.test(document.body.innerText)'), false)
})

test('an undo whose move ends behind the lock keeps what has not left, and brings the rest home after it', async t => {
  const slow = Promise.withResolvers<RoleMoveAnswer>()
  const mails = mailsUpTo(2)
  const page = await openWith(t, mails, {
    'move-messages-to-archive-mailbox': () => slow.promise,
    'move-messages-to-mailbox': () => true,
    'offline-queue:withdraw-moves': () => [],
  })
  for (const key of ['ArrowDown', 'Shift+ArrowDown', 'Control+e', 'Control+z']) await page.press(key)
  page.answers['security:master-password-status'] = () => new Promise(() => {})
  await page.push('security:lock-changed', { locked: true })
  mails[1] = listMail(2, { mailbox_id: '1-Archive' })
  slow.resolve({ ok: false, queuedPids: [1] })
  assert.deepEqual(await page.call('offline-queue:withdraw-moves'), [[1]])
  await delay(200)
  assert.deepEqual(page.callsOf('move-messages-to-mailbox'), [])
  await page.push('security:lock-changed', { locked: false })
  assert.deepEqual((await page.call('move-messages-to-mailbox'))[0], [2])
})

test('an undo leaves no mail in Snoozed whose time has come meanwhile', async t => {
  const mail = listMail(1, { mailbox_id: '1-Snoozed', mb_special_use: 'snoozed' })
  const page = await openWith(t, [mail], {
    'get-mails-for-virtual-mailbox-paged': () => [mail],
    'snooze:list': () => [{ id: 3, mail_pid: 1, status: 'pending' } as ListedSnooze],
    'move-messages-to-archive-mailbox': () => true,
    'move-messages-to-mailbox': () => true,
    'snooze:wake-orphan': () => true,
  })
  for (const key of ['ArrowDown', 'Control+e', 'Control+z']) await page.press(key)
  assert.deepEqual(await page.call('snooze:wake-orphan'), [1])
})

test('snoozes, moves and undos of one mail wait for each other', async t => {
  const slow = Promise.withResolvers<RoleMoveAnswer>()
  const mails = [listMail(1)]
  const steps: string[] = []
  const page = await openWith(t, mails, {
    'group-selection:members': () =>
      delay(300).then(() => ({ rows: [], unloadedOfSenders: 0, truncated: false })),
    'move-messages-to-archive-mailbox': () => slow.promise,
    'move-messages-to-mailbox': () => steps.push('back') > 0,
    'snooze:schedule-many': () => ({ snoozedPids: steps.push('snoozed') > 0 ? [1] : [] }),
    'snooze:list': () => [{ id: 3, mail_pid: 1, status: 'pending' } as ListedSnooze],
    'snooze:unsnooze-many': () =>
      delay(1000).then(() => ({ attempted: 1, success: Number(steps.push('awake') > 0) })),
    'move-messages-to-trash-mailbox': () => steps.push('deleted') > 0,
  })
  const row = 'Sender 1. Subject 1. May 14, 2025'
  for (const key of ['ArrowDown', 'Control+e', 'Control+z']) await page.press(key)
  await page.click('option', row)
  await snoozeOpenMail(page)
  mails[0] = listMail(1, { mailbox_id: '1-Archive' })
  slow.resolve(true)
  await page.call('snooze:schedule-many')

  await page.press('Control+z')
  await page.call('snooze:unsnooze-many')
  mails[0] = listMail(1)
  await page.push('refresh-all-mail-data-from-db')
  await page.click('option', row)
  await page.press('Delete')
  await page.call('move-messages-to-trash-mailbox')
  assert.deepEqual(steps, ['back', 'snoozed', 'awake', 'deleted'])
})

test('undo pressed right behind a mark or a snooze means that, and not the move before', async t => {
  const page = await openWith(t, mailsUpTo(2), {
    'group-selection:members': () => delay(300, { rows: [], truncated: false }),
    'move-messages-to-archive-mailbox': () => true,
    'set-flag-color-for-mails': () => true,
    'snooze:schedule-many': () => ({ snoozedPids: [2] }),
    'snooze:list': () => [{ id: 3, mail_pid: 2, status: 'pending' } as ListedSnooze],
    'snooze:unsnooze-many': () => ({ attempted: 1, success: 1 }),
  })
  for (const key of ['ArrowDown', 'Control+e']) await page.press(key)
  await page.sees('button', 'Undo')
  for (const key of ['Control+Shift+l', 'Control+z']) await page.press(key)
  await eventually(() => page.callsOf('set-flag-color-for-mails').length === 2, 'the flag is taken off')

  await snoozeOpenMail(page)
  await page.misses('dialog', 'Snooze until when?')
  await page.press('Control+z')
  assert.deepEqual(await page.call('snooze:unsnooze-many'), [[3], false])
  assert.deepEqual(page.callsOf('move-messages-to-mailbox'), [])
})

test('a snooze takes the mails that were answered, and not the answers', async t => {
  const [inSent, answered] = [{ mailbox_id: '1-Sent' }, { thread_id: 'a' }]
  const mails = [
    listMail(1, { ...answered, ...inSent }),
    listMail(2, { ...answered, mailbox_id: '1-Archive' }),
    listMail(3, answered),
    listMail(4, { thread_id: 'b' }),
    listMail(5, { thread_id: 'b', ...inSent }),
  ]
  const page = await openWith(t, mails, {
    'get-mails-for-virtual-mailbox-paged': () => mails,
    'snooze:schedule-many': ({ mailPids }) => ({ snoozedPids: [...mailPids] }),
  })
  for (const key of ['ArrowDown', 'Control+a']) await page.press(key)
  await page.selects('1 4')
  await snoozeOpenMail(page)
  const [request] = await page.call('snooze:schedule-many')
  assert.deepEqual((request as { mailPids: number[] }).mailPids, [3, 4])
})

test('in a window of its own, the answer that it was opened with stays when its conversation is put away', async t => {
  const mails = [listMail(1, { thread_id: 'a', mailbox_id: '1-Sent' }), listMail(2, { thread_id: 'a' })]
  const taken: number[][] = []
  const take = (pids: readonly number[]) => taken.push([...pids]) > 0
  const openWindow = async (mailPid: number) => {
    const page = await pages.open({
      route: 'thread-window',
      answers: {
        ...calmAnswers([accountRecord(1, 'Studio', { INBOX: 0, Sent: 0, Archive: 0, Trash: 0 })]),
        ...mailAnswers(mails),
        'move-messages-to-archive-mailbox': take,
        'move-messages-to-trash-mailbox': take,
        'snooze:schedule-many': ({ mailPids }) => ({ snoozedPids: take(mailPids) ? [...mailPids] : [] }),
        'offer-undo-in-main': () => {},
      },
    })
    t.after(() => page.close())
    await page.evaluate('window.close = () => { window.isClosed = true }')
    await page.push('init-thread-window-data', { mailPid, subject: '', contactEmail: '' })
    await page.until('document.querySelector("article")')
    return page
  }
  for (const act of [
    (page: TestPage) => page.press('Control+e'),
    snoozeOpenMail,
    (page: TestPage) => page.press('Delete'),
  ]) {
    const page = await openWindow(1)
    await act(page)
    await page.until('window.isClosed')
  }
  const page = await openWindow(2)
  await page.evaluate(`document.querySelector('article[data-pid="2"] h3').click()`)
  await page.until(`document.querySelector('article[aria-current]')`)
  await page.press('Control+e')
  await page.until('window.isClosed')
  assert.deepEqual(taken, [[2], [2], [1], [2]])
})

test('a mail that stays open over night tells its times, and those of a snooze, by the new day', async t => {
  const mails = [1, 2].map(pid => listMail(pid, { thread_id: 'a', date: Date.now() }))
  const page = await openWith(t, mails, {
    'snooze:schedule-many': ({ mailPids }) => ({ snoozedPids: [...mailPids] }),
  })
  await page.evaluate(`{
    const startTimer = setInterval
    window.setInterval = run => startTimer(run, 50)
  }`)
  await page.press('ArrowDown')
  await page.until(`document.querySelector('article time')?.innerText.startsWith('Today')`)
  // With a message that was clicked, nothing draws the toolbar again.
  await page.evaluate(`document.querySelector('article h3 + *').click()`)
  await page.until(`document.querySelector('article[aria-current]')`)
  const clock = (hour: number) => new Date().setHours(3 * 24 + hour, 0, 0, 0)
  await page.evaluate(`window.Date = class extends Date {
    static now = () => ${clock(10)}
    constructor(...given) {
      super(...(given.length > 0 ? given : [window.Date.now()]))
    }
  }`)
  await page.until(`!document.querySelector('article time').innerText.startsWith('Today')`)
  await page.evaluate(`Date.now = () => ${clock(18)}`)
  await page.click('button', 'Snooze')
  await page.click('menuitem', 'Later today')
  const [request] = await page.call('snooze:schedule-many')
  assert.equal((request as { wake_at: number }).wake_at, clock(19))
})

test('a key right behind a snooze means the next mail, however long the others of its conversation take', async t => {
  const page = await openWith(t, mailsUpTo(3), {
    'group-selection:members': () => delay(500, { rows: [], truncated: false }),
    'snooze:schedule-many': () => ({ snoozedPids: [1] }),
    'move-messages-to-archive-mailbox': () => true,
  })
  await page.press('ArrowDown')
  await snoozeOpenMail(page)
  await page.press('Control+e')
  assert.deepEqual((await page.call('move-messages-to-archive-mailbox'))[0], [2])
})

test('what a read-only folder refuses does not count as marked as read', async t => {
  let unread = [1, 2]
  const page = await openWith(t, mailsUpTo(2), {
    'load-mailaccounts-from-db': () => [accountRecord(1, 'Studio', { INBOX: 2 })],
    'get-unread-pids': () => unread,
    'mark-all-as-read-in-all-inboxes': () => {
      unread = [2]
      return { readOnlyMailboxIds: ['2-INBOX'] }
    },
    'mark-as-unread-again': () => true,
  })
  await page.click('button', 'Folder options')
  await page.click('menuitem', 'Mark all as read')
  await page.until(`document.body.innerText.includes('Email marked as read')`)
  await page.press('Control+z')
  assert.deepEqual(await page.call('mark-as-unread-again'), [[1]])
})

test('the undo of marks does not pass for done where the server refuses it', async t => {
  const takenOnce = () => {
    const answers = [true, false]
    return () => answers.shift()!
  }
  const unread = [[1], []]
  const page = await openWith(t, mailsUpTo(2), {
    'load-mailaccounts-from-db': () => [accountRecord(1, 'Studio', { INBOX: 2 })],
    'set-flag-color-for-mails': takenOnce(),
    'set-mails-as-seen-or-unseen': takenOnce(),
    'get-unread-pids': () => unread.shift()!,
    'mark-all-as-read-in-all-inboxes': () => ({ readOnlyMailboxIds: [] }),
    'mark-as-unread-again': () => false,
  })
  for (const key of ['ArrowDown', 'Control+Shift+l', 'Control+Shift+u']) await page.press(key)
  await page.click('button', 'Folder options')
  await page.click('menuitem', 'Mark all as read')
  await page.until(`document.body.innerText.includes('Email marked as read')`)
  for (const key of Array(3).fill('Control+z')) await page.press(key)
  await page.until(`document.body.innerText.includes('The flag could not be changed')`)
  assert.equal(await page.evaluate('document.body.innerText.includes("Undone")'), false)
})

test('a mail without Message-ID cannot be pinned, and the user hears of it', async t => {
  const page = await openWith(t, mailsUpTo(1), {
    'pin:bulk-set': () => ({ ok: false, isPinned: true, pinned_at: null, affectedPids: [], skipped: 1 }),
  })
  await page.press('ArrowDown')
  await page.click('button', 'More')
  await page.click('menuitem', 'Pin to top')
  await page.until(`document.body.innerText.includes('without a message ID cannot be pinned')`)
})

test('a note goes on from what is stored, also where the row in the list is older', async t => {
  const stored = listMail(1, { note: '<p>Call back</p>' })
  const page = await openWith(t, mailsUpTo(1), { 'get-open-mails': () => [stored] })
  await page.press('ArrowDown')
  await page.click('button', 'More')
  await page.click('menuitem', 'Note')
  await page.until(`document.querySelector('textarea')?.value === 'Call back'`)
})

test('the app ends with a note that the user had just emptied to write it anew: the old one stays', async t => {
  const stored = listMail(1, { note: '<p>Call back</p>' })
  const page = await openWith(t, mailsUpTo(1), {
    'get-open-mails': () => [stored],
    'mail:set-note': () => ({ success: false, note: null }),
  })
  await page.press('ArrowDown')
  await page.click('button', 'More')
  await page.click('menuitem', 'Note')
  for (const text of ['', 'Call Ann']) {
    await page.fill('Your note on this email', text)
    await page.push('compose:save-for-quit', { requestId: text })
  }
  await eventually(() => page.callsOf('mail:set-note').length > 0, 'a text is saved')
  assert.deepEqual(page.callsOf('mail:set-note'), [[{ mailPid: 1, note: 'Call Ann' }]])
})

test('undo takes back a read mark that is not written yet', async t => {
  const page = await openWith(t, mailsUpTo(1), {
    'set-mails-as-seen-or-unseen': () => new Promise(() => {}),
  })
  for (const key of ['ArrowDown', 'Control+Shift+u', 'Control+z']) await page.press(key)
  const marks = () => page.callsOf('set-mails-as-seen-or-unseen').map(([state]) => state)
  await eventually(() => marks().length === 2, 'the mark and its undo')
  assert.deepEqual(marks(), ['unseen', 'seen'])
})

for (const [key, reason] of [
  ['Control+e', 'Only emails in the inbox can be archived.'],
  ['Control+Shift+j', 'Already there: 1.'],
] as const) {
  test(`what the provider leaves in place comes back with the reason: ${reason}`, async t => {
    const answer = () => ({ ok: true, keptInPlacePids: [1] })
    const mails = [1, 2].map(pid => listMail(pid, { mailbox_id: '1-Sent' }))
    const page = await openWith(t, [...mails, listMail(3)], {
      'move-messages-to-archive-mailbox': answer,
      'move-messages-to-inbox-mailbox': answer,
    })
    await page.click('treeitem', 'Sent')
    await page.lists('1 2')
    await page.evaluate('document.querySelector(".mail-list").focus()')
    for (const each of ['ArrowDown', key]) await page.press(each)
    await page.until(`document.body.innerText.includes("${reason}")`)
    await page.lists('1 2')
  })
}

test('undo takes a mail back to its folder, also when that has been renamed since', async t => {
  const mails = [listMail(1, { mailbox_id: '1-Invoices' }), listMail(2)]
  const page = await openWith(t, mails, {
    'move-messages-to-archive-mailbox': () => true,
    'move-messages-to-mailbox': () => true,
  })
  await page.click('treeitem', 'Invoices')
  await page.lists('1')
  await page.evaluate('document.querySelector(".mail-list").focus()')
  for (const key of ['ArrowDown', 'Control+e']) await page.press(key)
  await page.call('move-messages-to-archive-mailbox')
  mails[0] = listMail(1, { mailbox_id: '1-Archive', uid: 77 })
  const renamed = [{ from: '1-Invoices', to: '1-Bills' }]
  await page.push('mailbox-folders-changed', { accountId: 1, renamed, removed: [] })
  await page.click('button', 'Undo')
  assert.equal((await page.call('move-messages-to-mailbox'))[6], 'Bills')
})

test('a conversation moves with the mails that its tab hides, and a row that was read stays in the tab', async t => {
  const mails = [
    listMail(1, { flags: [], thread_id: 't' }),
    listMail(2, { flags: [] }),
    listMail(3, { thread_id: 't' }),
    listMail(5),
  ]
  const page = await openWith(t, mails, { 'move-messages-to-mailbox': () => true })
  await page.lists('1 2 5')
  await page.click('tab', 'Unread')
  await page.lists('1 2')
  mails[1]!.setSeen()
  await page.push('mail-seen-updated', [{ pid: 2, is_seen: true }])
  mails.push(listMail(4, { flags: [] }))
  await page.push('refresh-all-mail-data-from-db')
  await page.lists('1 2 4')

  await page.evaluate('document.querySelector(".mail-list").focus()')
  for (const key of ['ArrowDown', 'Control+Shift+m']) await page.press(key)
  await page.sees('combobox', 'Find a folder')
  assert.deepEqual(await page.accessibilityFaults(), [])
  await page.type('invo')
  await page.press('Enter')
  const [pids, , , , , , to] = await page.call('move-messages-to-mailbox')
  assert.deepEqual([pids, to], [[1, 3], 'Invoices'])
})

test('of conversations that move, deleted mails and those of other users stay but where a row shows one', async t => {
  const [inTrash, inTeam] = [{ mailbox_id: '1-Trash' }, { mailbox_id: '1-Team' }]
  const account = accountRecord(1, 'Studio', { Team: 0, INBOX: 0, Archive: 0, Trash: 0 })
  account.mailboxes[0]!.is_of_others = 1
  const mails = [
    listMail(1, { thread_id: 'a' }),
    listMail(2, { thread_id: 'a', ...inTrash }),
    listMail(3, { thread_id: 'b', ...inTrash }),
    listMail(4, { thread_id: 'b', ...inTrash }),
    listMail(5, { thread_id: 'c' }),
    listMail(6, { thread_id: 'c', ...inTeam }),
    listMail(7, { thread_id: 'd', ...inTeam }),
  ]
  const page = await openWith(t, mails, {
    'load-mailaccounts-from-db': () => [account],
    'search-mails-first-page': () => ({ mails, total: 7 }),
    'search-global': () => ({ totalCount: 0, counts: { mail: 0, contact: 0, attachment: 0 } }),
    'move-messages-to-archive-mailbox': () => true,
  })
  await page.fill('Search all mail', 'subject', 'combobox')
  await page.sees('tab', 'Mail 7')
  await page.press('Enter')
  for (const key of ['ArrowDown', 'Control+a']) await page.press(key)
  await page.selects('1 3 5 7')
  await page.press('Control+e')
  assert.deepEqual((await page.call('move-messages-to-archive-mailbox'))[0], [1, 3, 4, 5, 7])
})

test('a message that is on its way out of a conversation does not move again with the others', async t => {
  const mails = [listMail(1, { thread_id: 't' }), listMail(2, { thread_id: 't' }), listMail(3)]
  const page = await openWith(t, mails, {
    'move-messages-to-archive-mailbox': () => new Promise(() => {}),
    'move-messages-to-trash-mailbox': () => true,
  })
  await page.press('ArrowDown')
  await page.until('document.querySelector(".pane .closed")')
  await page.evaluate('document.querySelector(".pane .closed").click()')
  await page.until('!document.querySelector(".pane .closed")')
  await page.press('Control+e')
  assert.deepEqual((await page.call('move-messages-to-archive-mailbox'))[0], [2])
  await page.click('option', 'Sender 1. Subject 1. May 14, 2025')
  await page.press('Delete')
  assert.deepEqual((await page.call('move-messages-to-trash-mailbox'))[0], [1])
})

test('back in the list by key, a command takes the whole conversation and not the message that was clicked', async t => {
  const mails = [listMail(1, { thread_id: 't' }), listMail(2, { thread_id: 't' })]
  for (const key of ['Shift+F6', 'Shift+Tab']) {
    const page = await openWith(t, mails, { 'move-messages-to-archive-mailbox': () => true })
    await page.press('ArrowDown')
    await page.until('document.querySelector(".pane article")')
    await page.evaluate('document.querySelector(".pane article:last-child h3").click()')
    await page.until('document.querySelector(".pane article[aria-current]")')
    await page.evaluate('document.querySelector(".pane [tabindex]").focus()')
    const isBack = 'document.activeElement.matches(".list, [role=listbox]")'
    for (let times = 0; times < 5 && !(await page.evaluate(isBack)); times++) await page.press(key)
    await page.until(isBack)
    await page.press('Control+e')
    assert.deepEqual((await page.call('move-messages-to-archive-mailbox'))[0], [1, 2], key)
  }
})

test('behind a message that was archived comes the next one of its folder, not the answer between them', async t => {
  const inThread = { thread_id: 't' }
  const mails = [
    listMail(1, inThread),
    listMail(2, { ...inThread, mailbox_id: '1-Sent' }),
    listMail(3, inThread),
  ]
  const page = await openWith(t, mails, { 'move-messages-to-archive-mailbox': () => true })
  await page.press('ArrowDown')
  const newest = `document.querySelector('.pane article[data-pid="1"]')`
  await page.until(newest)
  await page.evaluate(`${newest}.querySelector('h3').click()`)
  await page.until(`${newest}.matches('[aria-current]')`)
  for (const count of [1, 2]) {
    await page.press('Control+e')
    await eventually(() => page.callsOf('move-messages-to-archive-mailbox').length === count, 'archived')
  }
  const archived = page.callsOf('move-messages-to-archive-mailbox').map(([pids]) => pids)
  assert.deepEqual(archived, [[1], [3]])
})

test('the row of a sender opens their other mails too, and asks before it takes unloaded ones along', async t => {
  const mail_from = [{ name: 'Ann', address: 'ann@example.test' }]
  const mails = [
    listMail(1, { mail_from }),
    listMail(2, { mail_from, mail_preview: 'The older one' }),
    listMail(4),
  ]
  const answers: Answers = {
    'get-sender-conversation': () => storedConversation(mails.slice(0, 2)),
    'group-selection:members': () => ({
      rows: [{ ...listMail(3), gkey: 'sender:ann@example.test' }],
      truncated: false,
    }),
  }
  const page = await openWith(t, mails, answers, { mailList: { groupingMode: 'sender' } })
  await page.press('ArrowDown')
  await page.until('document.querySelectorAll(".pane article").length === 2')
  await page.press('Delete')
  await page.sees('dialog', 'Include 1 more email?')
  await page.press('Escape')
  await page.misses('dialog', 'Include 1 more email?')
  await page.lists('1 4')
  // Another key would hit the neighbour if that were selected by now.
  await page.selects('1')
  assert.deepEqual(page.callsOf('move-messages-to-trash-mailbox'), [])
})

test('grouped by sender, sent mail is no single row that one key would delete', async t => {
  const mail_from = [{ name: 'Mara', address: 'mara@studio.example' }]
  const mails = ['INBOX', 'INBOX', 'Sent', 'Sent', 'Invoices', 'Invoices'].map((folder, at) =>
    listMail(at + 1, { mail_from, mailbox_id: `1-${folder}`, thread_id: `t${at}` }),
  )
  const page = await openWith(t, mails, {}, { mailList: { groupingMode: 'sender' } })
  await page.lists('1')
  await page.click('treeitem', 'Sent')
  await page.lists('3 4')
  await page.click('treeitem', 'Invoices')
  await page.lists('5 6')
  await page.click('treeitem', 'Inbox')
  await page.lists('1')
})

test('a copy into Local Folders goes its own way, and tells why mails were left out', async t => {
  const page = await openWith(t, mailsUpTo(2), {
    'load-mailaccounts-from-db': () => [
      accountRecord(1, 'Studio', { INBOX: 0 }),
      accountRecord(2, 'Local', { Keepsakes: 0 }, { account_type: 'local' }),
    ],
    'copy-mails-to-local-folder': () => ({
      success: false,
      copiedCount: 1,
      keptPids: [2],
      skipped: [{ reason: 'offline', count: 1 }],
    }),
  })
  for (const key of ['ArrowDown', 'Shift+ArrowDown']) await page.press(key)
  await page.click('button', 'More')
  await page.click('menuitem', 'Copy to folder…')
  await page.sees('combobox', 'Find a folder')
  await page.type('keep')
  await page.press('Enter')
  assert.deepEqual(await page.call('copy-mails-to-local-folder'), [[1, 2], '2-Keepsakes', false])
  await page.until('document.body.innerText.includes("could not be copied. You are offline")')
})

test('what is typed right behind the key for tags is the name of one, however long its answers take', async t => {
  let answers = Promise.resolve()
  const page = await openWith(t, mailsUpTo(3), {
    'get-all-mailtags': () =>
      answers.then(() => [new MailTag({ id: 7, name: 'All paid invoices', color_hex: 'ff0000' })]),
    'get-tags-of-conversations': pids => answers.then(() => pids.map(pid => [pid, []])),
    'apply-tags-to-mails': () => true,
    'create-tag': (name, color_hex) => ({ success: true, tag: { id: 8, name, color_hex } }),
  })
  await page.press('ArrowDown')
  for (const [typed, tagId] of [
    ['invoice', 7],
    ['paid in', 7],
    ['spring', 8],
    ['voice', 8],
  ] as const) {
    const come = Promise.withResolvers<void>()
    answers = come.promise
    const before = page.callsOf('apply-tags-to-mails').length
    for (const key of ['Control+t', ...typed, 'Enter', 'Enter']) await page.press(key)
    assert.equal(page.callsOf('apply-tags-to-mails').length, before)
    come.resolve()
    await eventually(() => page.callsOf('apply-tags-to-mails').length > before, typed)
    assert.deepEqual(page.callsOf('apply-tags-to-mails').at(-1)!.slice(0, 2), [tagId, [1]])
    await page.misses('dialog', 'Tags')
  }
  assert.deepEqual(
    page.callsOf('create-tag').map(([name]) => name),
    ['spring', 'voice'],
  )
  await page.selects('1')

  for (const key of ['Control+Shift+s', 'Enter']) await page.press(key)
  await page.call('snooze:schedule-many')
})

test('who undoes the removal of a tag that is gone by now hears that it did not work', async t => {
  const tagged = new Set([7])
  const tags = [new MailTag({ id: 7, name: 'Invoice' })]
  const page = await openWith(t, [listMail(1, { tags })], {
    'get-all-mailtags': () => tags,
    'get-tags-of-conversations': pids => pids.map(pid => [pid, [...tagged]]),
    'apply-tags-to-mails': (id, add) => add.length === 0 && tagged.delete(id),
  })
  await page.press('ArrowDown')
  for (const key of ['Control+t', ...'invoice', 'Enter']) await page.press(key)
  await eventually(() => tagged.size === 0, 'the tag is off')
  await page.click('button', 'Done')
  await page.press('Control+z')
  await page.until(`document.body.innerText.includes('Could not be undone: Tags')`)
})

test('a name that no folder has makes one, and the mail goes there', async t => {
  const folders = { INBOX: 0 }
  const page = await openWith(t, mailsUpTo(2), {
    'load-mailaccounts-from-db': () => [accountRecord(1, 'Studio', folders)],
    'create-new-mailbox': ({ name }) => {
      Object.assign(folders, { [name]: 0 })
      return { ok: true, path: name }
    },
    'move-messages-to-mailbox': () => true,
  })
  for (const key of ['ArrowDown', 'Control+Shift+m']) await page.press(key)
  await page.sees('combobox', 'Find a folder')
  for (const key of [...'trips', 'Enter']) await page.press(key)
  await page.sees('dialog', 'New folder')
  await page.press('Enter')
  assert.deepEqual((await page.call('move-messages-to-mailbox')).slice(5, 7), [1, 'trips'])
})

test("a folder's whole name leads to it, past those that only contain the name", async t => {
  const page = await openWith(t, mailsUpTo(9), {
    'load-mailaccounts-from-db': () => [
      accountRecord(1, 'Studio', {
        INBOX: 0,
        'Miller/Old': 0,
        Clients: 0,
        'Clients/Miller': 0,
        Miller: 0,
        Taxi: 0,
      }),
      accountRecord(2, 'Home', { INBOX: 0, Miller: 0, Clients: 0, Tax: 0 }),
    ],
    'move-messages-to-mailbox': () => true,
  })
  const folders: unknown[] = []
  for (const typed of ['miller', 'clients / miller', 'tax', 'clients']) {
    await page.press('ArrowDown')
    await page.press('Control+Shift+m')
    await page.sees('combobox', 'Find a folder')
    for (const letter of typed) await page.press(letter)
    await page.press('Enter')
    await eventually(() => page.callsOf('move-messages-to-mailbox').length > folders.length, typed)
    folders.push(page.callsOf('move-messages-to-mailbox').at(-1)!.slice(5, 7).join('-'))
  }
  assert.deepEqual(folders, ['1-Miller', '1-Clients/Miller', '2-Tax', '1-Clients'])

  await page.press('ArrowDown')
  await page.press('Control+Shift+m')
  await page.sees('combobox', 'Find a folder')
  await page.press('Space')
  await page.press('Enter')
  await page.evaluate(`document.activeElement.value = 'tax'`)
  await page.evaluate(`document.activeElement.dispatchEvent(new Event('input'))`)
  await page.evaluate(
    `document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', isComposing: true }))`,
  )
  await page.sees('dialog', 'Move to folder')
})

test('a mail that lies in the named folder already stays there, and goes to no folder below it or in another account', async t => {
  for (const [ownFolder, typed] of [
    ['Clients', 'inbo'],
    ['INBOX/Clients', 'inbox'],
  ] as const) {
    const page = await openWith(t, mailsUpTo(2), {
      'load-mailaccounts-from-db': () => [
        accountRecord(1, 'Studio', { INBOX: 0, [ownFolder]: 0 }),
        accountRecord(2, 'Home', { INBOX: 0, Taxes: 0 }),
      ],
      'move-messages-to-mailbox': () => true,
    })
    for (const key of ['ArrowDown', 'Control+Shift+m']) await page.press(key)
    await page.sees('combobox', 'Find a folder')
    for (const key of [...typed, 'Enter', 'Control+a', ...'taxe', 'Enter']) await page.press(key)
    assert.deepEqual((await page.call('move-messages-to-mailbox')).slice(5, 7), [2, 'Taxes'])
  }
})

test('a mail of Local Folders can be deleted, but not go to folders that exist on servers only', async t => {
  const mails = [listMail(1, { mail_account_id: 2, mailbox_id: '2-Keepsakes' }), listMail(2)]
  const page = await openWith(t, mails, {
    'load-mailaccounts-from-db': () => [
      accountRecord(1, 'Studio', { INBOX: 0, Archive: 0, Junk: 0 }),
      accountRecord(2, 'Local', { Keepsakes: 0 }, { account_type: 'local' }),
    ],
    'move-messages-to-trash-mailbox': () => true,
  })
  await page.click('treeitem', 'Keepsakes')
  await page.lists('1')
  await page.evaluate('document.querySelector(".mail-list").focus()')
  for (const key of ['ArrowDown', 'Control+e', 'Control+j', 'Control+Shift+j', 'Delete'])
    await page.press(key)
  await page.call('move-messages-to-trash-mailbox')
  for (const role of ['archive', 'junk', 'inbox'])
    assert.deepEqual(page.callsOf(`move-messages-to-${role}-mailbox`), [])
})

test('a task can go into no project only where the service would not take the default one for that', async t => {
  const settings = { defaultWorkspaceId: 'office', defaultProjectId: 'deleted' }
  const service = { id: 'asana', name: 'Asana', description: '', updatedAt: 0 } as const
  const page = await openWith(t, mailsUpTo(1), {
    'integrations:list': () => [{ ...service, enabled: true, connected: true, settings }],
    'integrations:mail-description': () => ({ ok: false }),
    'integrations:asana:workspaces': () => ['office', 'club'].map(name => ({ gid: name, name })),
    'integrations:asana:projects': () => [{ gid: 'launch', name: 'Launch' }],
    'integrations:asana:sections': () => [],
  })
  await page.press('ArrowDown')
  await page.click('button', 'More')
  await page.click('menuitem', 'Send to a task service…')
  const fields = `[...document.querySelectorAll('dialog .pair select')]`
  const offers = (names: string) =>
    page.until(`${fields}[1] && [...${fields}[1].options].map(({ text }) => text).join() === '${names}'`)
  await offers('As chosen before,Launch')
  for (const [workspace, projects] of [
    ['club', 'None,Launch'],
    ['office', 'As chosen before,Launch'],
  ] as const) {
    await page.evaluate(
      `Object.assign(${fields}[0], { value: '${workspace}' }).dispatchEvent(new Event('change'))`,
    )
    await offers(projects)
  }
  await page.click('button', 'Cancel')
})

const people = (...addresses: string[]) => addresses.map(address => ({ name: '', address }))

test('a follow-up of a mail from an alias waits for all whom it was sent to, not for the user', async t => {
  const [alias, self, kim] = ['Sales@studio.example', 'mara@studio.example', 'kim@example.org']
  const lists = { mail_to: people(self), mail_cc: people(kim, alias), mail_bcc: people('lea@example.org') }
  const mail = listMail(1, { mail_from: people(alias), ...lists })
  const sender = { id: 7, mail_account_id: 1, email_address: alias, display_name: null }
  const page = await openWith(t, [mail], {
    'list-aliases': () => [{ ...sender, default_signature_id: null, order_number: 0 }],
    'followup:schedule': () => true,
    'followup:list-pending': () => [],
    'mail:is-from-shared-alias': () => false,
  })
  await page.press('ArrowDown')
  await page.click('button', 'More')
  await page.click('menuitem', 'Follow up…')
  await page.click('button', 'Remind me')
  assert.partialDeepStrictEqual(await page.call('followup:schedule'), [
    { tracked_recipients: [kim, 'lea@example.org'] },
  ])
})

test('whoever filled in a web form is waited for, also where the form sends in the name of the user', async t => {
  const [self, customer, list] = ['mara@studio.example', 'customer@example.org', 'list@example.org']
  const inConversation = { thread_id: '1:form', mail_from: people(self), mail_replyto: people(customer) }
  const page = await openWith(
    t,
    [
      listMail(1, { ...inConversation, mail_to: people(self) }),
      listMail(2, { ...inConversation, mail_to: people(self) }),
      listMail(3, { mail_from: people('form@example.org'), mail_replyto: people(customer) }),
      listMail(4, {
        mail_from: people('ann@example.org'),
        mail_replyto: people(list),
        mail_to: people(list),
      }),
    ],
    {
      'mail:is-from-shared-alias': () => true,
      'followup:schedule': () => true,
      'followup:list-pending': () => [],
    },
  )
  const awaited: unknown[] = []
  for (const row of [1, 3, 4]) {
    await page.press('ArrowDown')
    if (row === 1)
      await page.until(`document.querySelector('article .closed .sender')?.innerText === '${self}'`)
    await page.click('button', 'More')
    await page.click('menuitem', 'Follow up…')
    await page.click('button', 'Remind me')
    await eventually(() => page.callsOf('followup:schedule').length > awaited.length, 'it is set')
    awaited.push(page.callsOf('followup:schedule').at(-1))
  }
  assert.partialDeepStrictEqual(awaited, [
    [{ tracked_recipients: [customer] }],
    [{ tracked_recipients: ['form@example.org', customer] }],
    [{ tracked_recipients: ['ann@example.org'] }],
  ])
})

test('whoever writes from an alias that the user shares stands by name, and is waited for', async t => {
  const office = { name: 'Office', address: 'office@studio.example' }
  const columns = {
    thread_id: '1:plan',
    mail_from: [office],
    mail_to: [{ name: '', address: 'kim@example.org' }],
  }
  const sender = { id: 7, mail_account_id: 1, email_address: office.address, display_name: null }
  const page = await openWith(t, [listMail(1, columns), listMail(2, columns)], {
    'list-aliases': () => [{ ...sender, default_signature_id: null, order_number: 0 }],
    'mail:is-from-shared-alias': () => true,
    'followup:schedule': () => true,
    'followup:list-pending': () => [],
  })
  await page.press('ArrowDown')
  await page.until(`document.querySelector('article .closed .sender')?.innerText === 'Office'`)
  await page.click('button', 'More')
  await page.click('menuitem', 'Follow up…')
  await page.click('button', 'Remind me')
  assert.partialDeepStrictEqual(await page.call('followup:schedule'), [
    { tracked_recipients: [office.address] },
  ])
})

test('in the mail of one account, whoever has another one in the app is not the user', async t => {
  const accounts = [accountRecord(1, 'Studio', { INBOX: 0 }), accountRecord(2, 'Home')]
  const [self, anna] = accounts.map(({ email_address }) => ({ name: '', address: email_address }))
  const columns = { thread_id: '1:plan', mail_from: [{ ...anna, name: 'Anna' }], mail_to: [self, anna] }
  const page = await openWith(t, [listMail(1, columns), listMail(2, columns)], {
    'load-mailaccounts-from-db': () => accounts,
    'followup:schedule': () => true,
    'followup:list-pending': () => [],
  })
  await page.press('ArrowDown')
  await page.until(`document.querySelector('article .closed .sender')?.innerText === 'Anna'`)
  await page.until(`document.querySelector('article .summary')?.innerText === 'To you, ${anna!.address}'`)
  await page.click('button', 'More')
  await page.click('menuitem', 'Follow up…')
  await page.click('button', 'Remind me')
  assert.partialDeepStrictEqual(await page.call('followup:schedule'), [
    { tracked_recipients: [anna!.address] },
  ])
})

test('each undo has a notice of its own, though it has the words of the one before', async t => {
  const mails = mailsUpTo(3)
  const page = await openWith(t, mails, {
    'move-messages-to-archive-mailbox': () => true,
    'move-messages-to-mailbox': () => true,
  })
  await page.press('ArrowDown')
  for (const [at, rest] of ['2 3', '3'].entries()) {
    await page.press('Control+e')
    mails[at] = listMail(at + 1, { mailbox_id: '1-Archive' })
    await page.lists(rest)
  }
  const notice = `[...document.querySelectorAll('.toast')].find(one => one.innerText.startsWith('Back in'))`
  await page.press('Control+z')
  await page.until(`window.first = ${notice}`)
  await page.press('Control+z')
  await page.until(`!first.isConnected && ${notice}?.innerText === first.innerText`)
})

test('undoing a later time for a snooze or a follow-up brings the earlier one back', async t => {
  const mail = listMail(1, { mailbox_id: '1-Snoozed', mb_special_use: 'snoozed' })
  const kept = { id: 3, mail_pid: 1, status: 'pending', note: 'Call', notify: 0 }
  const page = await openWith(t, [mail], {
    'get-mails-for-virtual-mailbox-paged': () => [mail],
    'snooze:list': () => [{ ...kept, wake_at: 5e12 } as ListedSnooze],
    // A slow server: the undo comes first.
    'snooze:schedule-many': () => delay(500, { snoozedPids: [1] }),
    'snooze:schedule': () => ({ ok: true }),
    'snooze:unsnooze-many': () => ({ attempted: 0, success: 0 }),
    'followup:list-pending': () => [{ ...kept, remind_at: 5e12 } as OpenFollowUp],
    'followup:schedule': () => true,
  })
  await page.press('ArrowDown')
  await snoozeOpenMail(page)
  const [later] = await page.call('snooze:schedule-many')
  assert.deepEqual(Object.keys(later as object), ['mailPids', 'wake_at'], 'its note stays')
  await page.press('Control+z')
  assert.partialDeepStrictEqual(await page.call('snooze:schedule'), [
    { mailPid: 1, wake_at: 5e12, note: 'Call' },
  ])
  assert.deepEqual(await page.call('snooze:unsnooze-many'), [[], false])

  await page.click('button', 'More')
  await page.click('menuitem', 'Follow up…')
  await page.click('button', 'Remind me')
  await page.until(`document.body.innerText.includes('Follow-up set for')`)
  await page.press('Control+z')
  const calls = () => page.callsOf('followup:schedule')
  await eventually(() => calls().length === 2, 'the earlier follow-up')
  assert.partialDeepStrictEqual(calls(), [
    [{ note: 'Call', notify: false }],
    [{ mailPid: 1, remind_at: 5e12 }],
  ])
})

test('undoing a time for a mail that another device snoozed leaves it in Snoozed', async t => {
  const mail = listMail(1, { mailbox_id: '1-Snoozed', mb_special_use: 'snoozed' })
  const snoozes: ListedSnooze[] = []
  const page = await openWith(t, [mail], {
    'get-mails-for-virtual-mailbox-paged': () => [mail],
    'snooze:list': () => snoozes,
    'snooze:schedule-many': () => {
      snoozes.push({ id: 3, mail_pid: 1, status: 'pending' } as ListedSnooze)
      return { snoozedPids: [1] }
    },
    'snooze:cancel': () => true,
    'snooze:unsnooze-many': () => ({ attempted: 0, success: 0 }),
  })
  await page.press('ArrowDown')
  await snoozeOpenMail(page)
  await page.call('snooze:schedule-many')
  await page.press('Control+z')
  assert.deepEqual(await page.call('snooze:unsnooze-many'), [[], false])
  assert.deepEqual(page.callsOf('snooze:cancel'), [[3]])
})

test('a row that is dropped on a folder moves there', async t => {
  const page = await openWith(t, mailsUpTo(2), { 'move-messages-to-mailbox': () => new Promise(() => {}) })
  const takesDrop = (name: string) =>
    page.evaluate<boolean>(`(() => {
      const send = (element, type) => element.dispatchEvent(new DragEvent(type, { dataTransfer: new DataTransfer(), bubbles: true, cancelable: true }))
      const folder = document.querySelector('.account [title="${name}"]').parentElement
      send(document.querySelector('.mail-list .row'), 'dragstart')
      return !send(folder, 'dragover') && !send(folder, 'drop')
    })()`)
  assert.equal(await takesDrop('Inbox'), false)
  assert.equal(await takesDrop('Invoices'), true)
  await page.lists('2')
  assert.equal((await page.call('move-messages-to-mailbox'))[6], 'Invoices')
})

test('deleting in the trash asks first, and a refused row comes back, but none that is gone', async t => {
  const inTrash = { mailbox_id: '1-Trash' }
  const mails = [listMail(1), listMail(2, inTrash), listMail(3, inTrash), listMail(4, inTrash)]
  const page = await openWith(t, mails, {
    'delete-messages-from-mailbox': () => {
      mails.splice(2, 2, listMail(4))
      return false
    },
  })
  await page.click('treeitem', 'Trash')
  await page.lists('2 3 4')
  await page.evaluate('document.querySelector(".mail-list").focus()')
  for (const key of ['Control+a', 'Delete']) await page.press(key)
  await page.sees('dialog', 'Delete 3 emails for good?')
  for (const key of ['Tab', 'Enter']) await page.press(key)
  assert.deepEqual(await page.call('delete-messages-from-mailbox'), [[2, 3, 4], [2, 3, 4], 1, 'Trash'])
  await page.until('document.body.innerText.includes("was not deleted")')
  await page.lists('2')
})

test('behind the lock screen no key reaches the mail, and a notice waits for its reader', async t => {
  const page = await openWith(t, mailsUpTo(2))
  await page.press('ArrowDown')
  await page.selects('1')
  page.answers['security:master-password-status'] = () => new Promise(() => {})
  await page.push('security:lock-changed', { locked: true })
  await page.misses('option', 'Sender 1. Subject 1. May 14, 2025')
  await page.evaluate('document.activeElement.blur()')
  await page.press('Delete')
  assert.deepEqual(page.callsOf('group-selection:members'), [])
  await page.push('show-toast', { type: 'error', title: '', message: 'Refused', timeoutMs: 10 })
  await delay(200)
  assert.equal(await page.evaluate(`document.querySelector('.toast')?.innerText`), 'Refused')
})

test('a color that is being written outlasts a reload, and goes when the write fails', async t => {
  const mails = mailsUpTo(1)
  const page = await openWith(t, mails)
  const isFlagged = 'document.querySelector(".mail-list .row").textContent.includes("Flagged Blue")'
  await page.push('mail-flags-pending', [{ pid: 1, flag_color: 'blue' }])
  mails.push(listMail(2))
  await page.push('refresh-all-mail-data-from-db')
  await page.lists('1 2')
  assert.equal(await page.evaluate(isFlagged), true)
  await page.push('mail-flags-update-failed', { pids: [1], flag_color: 'blue' })
  await page.until(`!${isFlagged}`)
})

/** A job over all 300 mails does them all, unless the answers say otherwise. */
async function openWithAllSelected(t: TestContext, answers: Answers = {}) {
  const page = await openWith(t, mailsUpTo(300), {
    'bulk-scope-action:count': () => 300,
    'bulk-scope-action:newest-pid': () => 301,
    'bulk-scope-action:run': ({ jobId }) => ({ jobId, total: 300, done: 300, failed: 0, cancelled: false }),
    ...answers,
  })
  await page.press('Control+a')
  await page.sees('heading', '300 conversations selected')
  return page
}

test('everything in a view goes as one job', async t => {
  const page = await openWithAllSelected(t)
  await page.press('Control+e')
  await page.sees('dialog', 'Archive all 300 emails?')
  await page.click('button', 'Archive')
  const [request] = await page.call('bulk-scope-action:run')
  assert.partialDeepStrictEqual(request, {
    scope: { kind: 'virtual', specialUse: 'inbox' },
    action: 'archive',
    grouping: { mode: 'thread' },
    newestPid: 301,
  })
  await page.until('document.body.innerText.includes("300 emails archived")')
})

test('the menu of a row among everything in a view is for all of it', async t => {
  const page = await openWithAllSelected(t, { 'show-message-context-menu': () => {} })
  await page.click('option', 'Sender 3. Subject 3. May 14, 2025', { button: 'right' })
  const [request] = await page.call('show-message-context-menu')
  assert.equal(JSON.parse(request as string).isWholeView, true)
  await page.push('message-context-run-mail-action', { action: 'mark-read', selection: [] })
  await page.sees('dialog', 'Mark all 300 as read?')
})

test('who groups a selected view in another way has nothing selected that the list does not show', async t => {
  const page = await openWithAllSelected(t)
  await page.click('button', 'Order and grouping')
  await page.click('menuitemradio', 'Not at all')
  await page.selects('')
})

test('a whole view is deleted by no careless Enter, and one that goes on showing its mail keeps none of it selected', async t => {
  const page = await openWithAllSelected(t, { 'bulk-scope-action:pids-in-trash': () => [] })
  await page.press('Delete')
  await page.sees('dialog', 'Move all 300 emails to the trash?')
  await page.press('Enter')
  await page.misses('dialog', 'Move all 300 emails to the trash?')
  assert.deepEqual(page.callsOf('bulk-scope-action:run'), [])
  await page.press('Delete')
  await page.click('button', 'Move to the trash')
  await page.until('document.body.innerText.includes("300 emails moved to the trash")')
  await page.selects('')
})

test('deleting everything in the trash takes what the question named', async t => {
  const inTrash = Array.from({ length: 300 }, (_, index) => index + 1)
  const page = await openWithAllSelected(t, { 'bulk-scope-action:pids-in-trash': () => inTrash })
  await page.press('Delete')
  await page.sees('dialog', 'Delete 300 emails for good?')
  await page.click('button', 'Delete')
  const [request] = await page.call('bulk-scope-action:run')
  assert.partialDeepStrictEqual(request, { action: 'trash', deletablePids: inTrash })
})

/** Such a list shows a mail wherever it lies. */
async function openTag(t: TestContext, mails: Mail[], answers: Answers) {
  const page = await openWith(t, mails, {
    'get-all-mailtags': () => [new MailTag({ id: 4, name: 'Client A' })],
    'get-mails-for-virtual-mailbox-paged': (_view, offset = 0, limit = 50) =>
      mails.slice(offset, offset + limit),
    ...answers,
  })
  await page.click('treeitem', 'Client A')
  await page.sees('heading', 'Client A')
  await page.evaluate('document.querySelector(".mail-list").focus()')
  return page
}

test('where answers are listed too, they stay in their rows, and the next key means the row behind', async t => {
  for (const [key, channel] of [
    ['Delete', 'move-messages-to-trash-mailbox'],
    ['Control+e', 'move-messages-to-archive-mailbox'],
  ] as const) {
    const mails = [
      listMail(1, { thread_id: 'a' }),
      listMail(2, { thread_id: 'a', mailbox_id: '1-Sent' }),
      listMail(3, { thread_id: 'b' }),
      listMail(4, { thread_id: 'b', mailbox_id: '1-Sent' }),
      listMail(5),
    ]
    // As in a smart folder that leaves out what was filed.
    const file = async ([pid]: readonly number[]) => {
      mails.splice(
        mails.findIndex(mail => mail.pid === pid),
        1,
      )
      await page.push('sidebar-counts-changed')
      return true
    }
    const page = await openTag(t, mails, { [channel]: file })
    await page.press('ArrowDown')
    for (const selected of ['1', '3', '5']) {
      await page.selects(selected)
      await page.press(key)
    }
    await page.lists('2 4')
    assert.deepEqual(
      page.callsOf(channel).map(([pids]) => pids),
      [[1], [3], [5]],
    )
  }
})

test('who deletes mail of several accounts for good is told whose it is', async t => {
  const mails = ['1-Trash', '1-Trash', '2-Trash'].map((mailbox_id, at) =>
    listMail(at + 1, { mailbox_id, mail_account_id: Number(mailbox_id[0]) }),
  )
  const page = await openTag(t, mails, {
    'load-mailaccounts-from-db': () =>
      ['Studio', 'Personal'].map((name, at) => accountRecord(at + 1, name, { INBOX: 0, Trash: 3 })),
  })
  for (const key of ['Control+a', 'Delete']) await page.press(key)
  await page.sees('dialog', 'Delete 3 emails for good?')
  await page.until(
    `document.querySelector('dialog .text').innerText.startsWith('Studio (2 emails)\\nPersonal (1 email)\\n')`,
  )
})

test('answers that stay in their row stay unselected, too, when its mail goes again behind an undo', async t => {
  const sent = listMail(2, { thread_id: 'a', mailbox_id: '1-Sent' })
  const mails = [listMail(1, { thread_id: 'a' }), sent, listMail(3), listMail(4)]
  const move = async (mailbox_id: string) => {
    mails[0] = listMail(1, { thread_id: 'a', mailbox_id })
    await page.push('sidebar-counts-changed')
    return true
  }
  const back = Promise.withResolvers<void>()
  const page = await openTag(t, mails, {
    'move-messages-to-trash-mailbox': () => move('1-Trash'),
    'move-messages-to-mailbox': () => back.promise.then(() => move('1-INBOX')),
    'get-mails-for-virtual-mailbox-paged': () => mails.filter(mail => mail.mailbox_id !== '1-Trash'),
  })
  for (const [key, selected] of [
    ['ArrowDown', '1'],
    ['Delete', '3'],
    ['Control+z', '2'],
    ['Delete', '3'],
  ] as const) {
    await page.press(key)
    await page.selects(selected)
  }
  back.resolve()
  await eventually(() => page.callsOf('move-messages-to-trash-mailbox').length === 2, 'it goes again')
  await page.press('Control+z')
  await page.selects('1')
})

test('where the row of an answered mail shows the answer, a key takes the mail, and the answer only by itself', async t => {
  const mails = [listMail(1, { thread_id: 'a' }), listMail(2)]
  const page = await openTag(t, mails, {
    'move-messages-to-trash-mailbox'([pid]) {
      mails.splice(
        mails.findIndex(mail => mail.pid === pid),
        1,
      )
      return true
    },
  })
  // The answer has the number of its draft.
  for (const pid of [1, 3]) await page.evaluate(`new BroadcastChannel('answered').postMessage(${pid})`)
  mails.unshift(listMail(3, { thread_id: 'a', mailbox_id: '1-Sent', date: Date.UTC(2025, 5, 1) }))
  await page.push('sidebar-counts-changed')
  await page.lists('3 2')
  for (let times = 0; times < 2; times++) {
    await page.press('Home')
    await page.selects('3')
    await page.press('Delete')
    await page.selects('2')
  }
  assert.deepEqual(
    page.callsOf('move-messages-to-trash-mailbox').map(([pids]) => pids),
    [[1], [3]],
  )
})

test('a job over a tag leaves out what was deleted there, and leaves the undo of that when it is refused', async t => {
  const mails = mailsUpTo(300)
  const moveTo = (pids: readonly number[], name: string) => {
    for (const pid of pids) mails[pid - 1] = listMail(pid, { mailbox_id: `1-${name}` })
    return true
  }
  const page = await openTag(t, mails, {
    'move-messages-to-trash-mailbox': pids => moveTo(pids, 'Trash'),
    'move-messages-to-mailbox': pids => moveTo(pids, 'INBOX'),
    'bulk-scope-action:count': () => 299,
    'bulk-scope-action:newest-pid': () => 301,
    'bulk-scope-action:run': ({ jobId }) => ({ jobId, error: 'offline' }),
  })
  for (const key of ['ArrowDown', 'Delete', 'Delete']) await page.press(key)
  await page.selects('3')
  await page.press('Control+z')
  assert.deepEqual((await page.call('move-messages-to-mailbox'))[0], [2])
  const toInbox = { toMailboxId: '1-INBOX', toAccountId: 1, toMailboxPath: 'INBOX', toSpecialUse: 'inbox' }
  const fromTrash = { fromMailboxId: '1-Trash', fromAccountId: 1, fromMailboxPath: 'Trash' }
  const move = { mailPid: 2, mailUid: 2, fromSpecialUse: 'trash', ...fromTrash, ...toInbox }
  await page.push('mail-moved', { moves: [move] })
  await page.until(`${subjectsOf('')}.startsWith('2 3')`)

  await page.press('Control+a')
  await page.sees('heading', '299 conversations selected')
  await page.press('Control+e')
  await page.sees('dialog', 'Archive all 299 emails?')
  await page.click('button', 'Archive')
  const [request] = await page.call('bulk-scope-action:run')
  const scope = { kind: 'virtual', specialUse: 'tag-id:4', excludePids: [1] }
  assert.partialDeepStrictEqual(request, { scope })
  await page.until('document.body.innerText.includes("This needs a connection")')
  await page.press('Control+z')
  await eventually(() => page.callsOf('move-messages-to-mailbox').length === 2, 'the deletion is undone')
})

test('what a job has deleted from the list of a tag leaves it, and nothing else does', async t => {
  const mails = mailsUpTo(300)
  mails[4] = listMail(5, { mailbox_id: '1-Trash' })
  const inTrash = () => mails.filter(({ mailbox_id }) => mailbox_id === '1-Trash').map(({ pid }) => pid)
  const page = await openTag(t, mails, {
    'bulk-scope-action:count': () => 300,
    'bulk-scope-action:newest-pid': () => 301,
    'bulk-scope-action:pids-in-trash': inTrash,
    'bulk-scope-action:run': ({ jobId }) => {
      // The server has refused one, and one that was to go for good.
      for (const { pid } of mails) if (pid !== 7) mails[pid - 1] = listMail(pid, { mailbox_id: '1-Trash' })
      return { jobId, total: 300, done: 298, failed: 2, cancelled: false }
    },
  })
  await page.press('Control+a')
  await page.sees('heading', '300 conversations selected')
  await page.press('Delete')
  await page.sees('dialog', 'Move all 300 emails to the trash?')
  await page.click('button', 'Move to the trash')
  await page.lists('5 7')
})

test('a key for a mail that is still on its way means it where it has come to', async t => {
  const slow = Promise.withResolvers<RoleMoveAnswer>()
  const mails = mailsUpTo(2)
  const page = await openTag(t, mails, {
    'move-messages-to-archive-mailbox': () => slow.promise,
    'move-messages-to-trash-mailbox': () => true,
  })
  for (const key of ['ArrowDown', 'Control+e', 'Control+e', 'Delete']) await page.press(key)
  await page.lists('2')
  mails[0] = listMail(1, { mailbox_id: '1-Archive' })
  slow.resolve(true)
  const [pids, , , , paths] = await page.call('move-messages-to-trash-mailbox')
  assert.deepEqual([pids, paths], [[1], ['Archive']])
  assert.equal(page.callsOf('move-messages-to-archive-mailbox').length, 1)
})

test('a mail that opens by itself while the user is elsewhere counts as read once the window is in front', async t => {
  const mail = { markAsReadMode: 'delay', markAsReadDelaySeconds: 0 }
  const mails = [listMail(1), listMail(2, { flags: [] })]
  const page = await openWith(t, mails, { 'set-mails-as-seen-or-unseen': () => true }, { mail })
  await page.press('ArrowDown')
  await page.selects('1')
  await page.evaluate('window.focusChecks = 0; document.hasFocus = () => focusChecks++ < 0')
  await page.push('mail-moves-pending', {
    mails: [{ pid: 1, accountId: 1, path: 'INBOX', wasUnseen: false }],
    target: { kind: 'mailbox', accountId: 1, path: 'Archive' },
    markedRead: false,
  })
  await page.selects('2')
  await page.until('focusChecks > 2')
  assert.deepEqual(page.callsOf('set-mails-as-seen-or-unseen'), [])
  await page.evaluate('document.hasFocus = () => true')
  assert.deepEqual((await page.call('set-mails-as-seen-or-unseen'))[4], [2])
})

test('of everything in a view, the user hears what another job kept back', async t => {
  const page = await openWithAllSelected(t, {
    'bulk-scope-action:run': ({ jobId }) => {
      const counts = { total: 120, done: 120, failed: 0, passedOver: 180 }
      return { jobId, cancelled: false, ...counts }
    },
  })
  await page.press('Control+e')
  await page.sees('dialog', 'Archive all 300 emails?')
  await page.click('button', 'Archive')
  await page.until('document.body.innerText.includes("120 of 300 emails done")')
  await page.until('document.body.innerText.includes("Another job over many emails is still running")')
})

test('everything in a very long view goes to Local Folders as one job, once the user agrees that it leaves its server', async t => {
  const page = await openWith(t, mailsUpTo(5_300), {
    'load-mailaccounts-from-db': () => [
      accountRecord(1, 'Studio', { INBOX: 0 }),
      accountRecord(2, 'Local', { Keepsakes: 0 }, { account_type: 'local' }),
    ],
    'bulk-scope-action:count': () => 5_300,
    'bulk-scope-action:newest-pid': () => 5_300,
    'bulk-scope-action:run': ({ jobId }) => ({
      jobId,
      total: 5_300,
      done: 5_300,
      failed: 0,
      cancelled: false,
    }),
  })
  await page.press('Control+a')
  await page.sees('heading', '5,300 conversations selected')
  await page.press('Control+Shift+m')
  await page.sees('combobox', 'Find a folder')
  await page.type('keep')
  await page.press('Enter')
  await page.sees('dialog', 'Move all 5,300 emails?')
  await page.until(`document.querySelector('dialog').innerText.includes('server')`)
  await page.click('button', 'Move to Keepsakes')
  const [request] = await page.call('bulk-scope-action:run')
  assert.partialDeepStrictEqual(request, { target: { toMailAccountId: 2, toMailboxPath: 'Keepsakes' } })
})

test('older mail of a sender leaves its server only when the user agrees', async t => {
  const mail_from = [{ name: 'Ann', address: 'ann@example.test' }]
  const local = accountRecord(2, 'Local', { Keepsakes: 0, Letters: 0 }, { account_type: 'local' })
  const letter = listMail(1, { mail_from, mail_account_id: 2, mailbox_id: '2-Letters' })
  const answers: Answers = {
    'load-mailaccounts-from-db': () => [
      accountRecord(1, 'Studio', { INBOX: 0 }, { provider: 'gmail' }),
      local,
    ],
    'get-sender-conversation': () => storedConversation([letter]),
    'group-selection:members': () => ({
      rows: [{ ...listMail(3), gkey: 'sender:ann@example.test' }],
      truncated: false,
    }),
  }
  const page = await openWith(t, [letter, listMail(2)], answers, { mailList: { groupingMode: 'sender' } })
  await page.click('treeitem', 'Letters')
  await page.lists('1')
  await page.evaluate(`document.querySelector('.mail-list .row').click()`)
  await page.selects('1')
  await page.press('Control+Shift+m')
  await page.sees('combobox', 'Find a folder')
  await page.type('keep')
  await page.press('Enter')
  await page.sees('dialog', 'Include 1 more email?')
  await page.click('button', 'Include')
  await page.sees('dialog', 'Move to “Keepsakes” on this device?')
  await page.until(`document.querySelector('dialog').innerText.includes('Gmail')`)
})

test('mail of another account goes along to the folder that the user chose only when he agrees', async t => {
  const mail_from = [{ name: 'Ann', address: 'ann@example.test' }]
  const elsewhere = { mail_account_id: 2, mailbox_id: '2-INBOX', gkey: 'sender:ann@example.test' }
  const mails = [listMail(1, { mail_from }), listMail(2)]
  const answers: Answers = {
    'load-mailaccounts-from-db': () =>
      ['Studio', 'Personal'].map((name, at) => accountRecord(at + 1, name, { INBOX: 0, Archive: 0 })),
    'get-sender-conversation': () => storedConversation(mails.slice(0, 1)),
    'group-selection:members': () => ({ rows: [{ ...listMail(3), ...elsewhere }], truncated: false }),
    'move-messages-to-mailbox': () => true,
  }
  const page = await openWith(t, mails, answers, { mailList: { groupingMode: 'sender' } })
  for (const key of ['ArrowDown', 'Control+Shift+m']) await page.press(key)
  await page.sees('combobox', 'Find a folder')
  await page.type('archive')
  await page.press('Enter')
  await page.click('button', 'Include')
  await page.sees('dialog', 'Move emails of several accounts to “Archive (Studio)”?')
  await page.until(
    `document.querySelector('dialog .text').innerText === 'Studio (1 email)\\nPersonal (1 email)'`,
  )
  assert.deepEqual(page.callsOf('move-messages-to-mailbox'), [])
  for (const key of ['Tab', 'Enter']) await page.press(key)
  const [pids, , , , , account, path] = await page.call('move-messages-to-mailbox')
  assert.deepEqual([pids, account, path], [[1, 3], 1, 'Archive'])
})

test('a selection whose folder is gone when its target is chosen takes no other mail along', async t => {
  const local = (folders: Record<string, number>) =>
    accountRecord(2, 'Local', { Keepsakes: 0, ...folders }, { account_type: 'local' })
  const accounts = [accountRecord(1, 'Studio', { INBOX: 0 }), local({ Invoices: 0 })]
  const invoices = mailsUpTo(300).map(({ pid }) =>
    listMail(pid, { mailbox_id: '2-Invoices', mail_account_id: 2 }),
  )
  const page = await openWith(t, [listMail(999), ...invoices], {
    'load-mailaccounts-from-db': () => accounts,
    'bulk-scope-action:count': () => 300,
    'move-messages-to-mailbox': () => true,
  })
  await page.lists('999')
  await page.click('treeitem', 'Invoices')
  await page.until(`${subjectsOf('')}.startsWith('1 2')`)
  await page.press('Control+a')
  await page.sees('heading', '300 conversations selected')
  await page.press('Control+Shift+m')
  await page.sees('combobox', 'Find a folder')
  await page.type('keep')
  accounts[1] = local({})
  await page.push('mailbox-folders-changed', { accountId: 2, renamed: [], removed: ['2-Invoices'] })
  await page.lists('999')
  await page.press('Enter')
  await page.until(`document.body.innerText.includes("That did not work")`)
  assert.deepEqual(page.callsOf('move-messages-to-mailbox'), [])
})

test('of a view with few mails each is selected by itself, for every command and with a way back', async t => {
  const page = await openWith(t, mailsUpTo(130), {
    'bulk-scope-action:count': () => 130,
    'move-messages-to-trash-mailbox': () => ({ ok: true }),
  })
  await page.press('Control+a')
  await page.sees('heading', '130 conversations selected')
  await page.until(`!document.body.innerText.includes('Everything in')`)
  await page.press('Delete')
  const [pids] = await page.call('move-messages-to-trash-mailbox')
  assert.equal((pids as number[]).length, 130)
  await page.sees('button', 'Undo')
})

test('everything that a search has found can be selected, deleted and brought back', async t => {
  const mails = mailsUpTo(300)
  const moveAllTo = (name: string) => {
    const toMailboxId = `1-${name}`
    const moves = mails.map(({ pid: mailPid, uid: mailUid, mailbox_id: fromMailboxId }) => ({
      ...{ mailPid, mailUid, fromMailboxId, toMailboxId, fromAccountId: 1, toAccountId: 1 },
      ...{ fromMailboxPath: null, toMailboxPath: null, fromSpecialUse: null, toSpecialUse: null },
    }))
    for (const mail of mails) mail.mailbox_id = toMailboxId
    return page.push('mail-moved', { moves })
  }
  const page = await openWith(t, mails, {
    'search-mails-first-page': (_criteria, limit) => ({ mails: mails.slice(0, limit), total: 300 }),
    'search-mails-paged': (_criteria, offset = 0, limit = 50) => mails.slice(offset, offset + limit),
    'search-global': () => ({ totalCount: 0, counts: { mail: 0, contact: 0, attachment: 0 } }),
    'bulk-scope-action:count': () => 300,
    'bulk-scope-action:newest-pid': () => 301,
    'move-messages-to-trash-mailbox': () => {
      void moveAllTo('Trash')
      return { ok: true }
    },
  })
  await page.fill('Search all mail', 'subject', 'combobox')
  await page.sees('tab', 'Mail 300')
  await page.press('Enter')
  await page.press('ArrowDown')
  await page.press('Control+a')
  await page.sees('heading', '300 conversations selected')
  await page.until(`document.querySelector('.summary .details').innerText === ''`)
  await page.press('Delete')
  await page.sees('tab', 'Mail 0')
  await moveAllTo('INBOX')
  await page.sees('tab', 'Mail 300')
})

test('a key that comes before all that a search has found is counted takes all of it, not the loaded rows', async t => {
  const mails = mailsUpTo(300)
  const counting = Promise.withResolvers<number>()
  const page = await openWith(t, mails, {
    'search-mails-first-page': (_criteria, limit) => ({
      mails: mails.slice(0, limit),
      total: 6_000,
      otherEndings: true,
    }),
    'hydration:get-status': () => ({ ...calmAnswers([])['hydration:get-status']!(), totalPendingInDB: 200 }),
    'search-mails-paged': (_criteria, offset = 0, limit = 50) => mails.slice(offset, offset + limit),
    'search-global': () => ({ totalCount: 0, counts: { mail: 0, contact: 0, attachment: 0 } }),
    'bulk-scope-action:count': () => counting.promise,
    'bulk-scope-action:newest-pid': () => 6_001,
    'bulk-scope-action:pids-in-trash': () => [],
    'bulk-scope-action:run': ({ jobId }) => ({
      jobId,
      total: 6_000,
      done: 6_000,
      failed: 0,
      cancelled: false,
    }),
  })
  await page.fill('Search all mail', 'subject', 'combobox')
  await page.sees('tab', 'Mail 6,000')
  await page.until(
    `document.querySelector('.remarks')?.innerText.startsWith('Includes words with other endings. Not all of your mail has been downloaded yet.')`,
  )
  for (const key of ['Enter', 'ArrowDown', 'Control+a', 'Delete']) await page.press(key)
  counting.resolve(6_000)
  await page.sees('dialog', 'Move all 6,000 emails to the trash?')
  await page.click('button', 'Move to the trash')
  const [request] = await page.call('bulk-scope-action:run')
  assert.partialDeepStrictEqual(request, {
    scope: { kind: 'search', criteria: { text: 'subject', otherEndings: true } },
  })
})

test('who selects all mails without a word hears that the texts of some are still to come', async t => {
  const mails = mailsUpTo(2)
  const answers = calmAnswers([])
  const page = await openWith(t, mails, {
    'search-mails-first-page': () => ({ mails, total: 2 }),
    'search-global': () => ({ totalCount: 0, counts: { mail: 0, contact: 0, attachment: 0 } }),
    'hydration:get-status': () => ({ ...answers['hydration:get-status']!(), totalPendingInDB: 1 }),
  })
  const selectAllOf = async (search: string) => {
    await page.fill('Search all mail', search, 'combobox')
    await page.until(`document.querySelector('.list-column [role=status]')?.innerText === 'Mail 2'`)
    for (const key of ['Enter', 'ArrowDown', 'Control+a']) await page.press(key)
    await page.selects('1 2')
  }
  const warning = `document.body.innerText.includes('Not all of your mail has been downloaded yet.')`
  await selectAllOf('from:shop')
  assert.equal(await page.evaluate(warning), false)
  await selectAllOf('from:shop -invoice')
  await page.until(warning)
})

test('a saved search that is edited while it is open keeps the place that it was given meanwhile', async t => {
  const saved = { id: 's', name: 'Rent', criteria: { text: 'rent' }, created_at: 1, updated_at: 1 }
  let order_number = 0
  const page = await openWith(t, mailsUpTo(1), {
    'saved-searches:list': () => [{ ...saved, order_number }],
    'saved-searches:update': search => search,
    'saved-searches:update-cached-count': () => true,
    'count-search-mails': () => 1,
    'search-mails-first-page': () => ({ mails: [listMail(1)], total: 1 }),
    'search-global': () => ({ totalCount: 0, counts: { mail: 0, contact: 0, attachment: 0 } }),
  })
  await page.click('treeitem', 'Rent')
  await page.sees('tab', 'Mail 1')
  order_number = 4
  await page.push('saved-searches:changed')
  await eventually(() => page.callsOf('saved-searches:list').length > 1, 'the new order')
  await page.click('button', 'Folder options')
  await page.click('menuitem', 'Edit search…')
  await page.click('button', 'Save')
  assert.partialDeepStrictEqual(await page.call('saved-searches:update'), [{ id: 's', order_number: 4 }])
})

test('after a search that found only files, the next one shows its mail', async t => {
  const mails = mailsUpTo(2)
  const page = await openWith(t, mails, {
    'search-mails-first-page': ({ text }) =>
      text === 'scan' ? { mails: [], total: 0 } : { mails, total: mails.length },
    'search-global': ({ query }) => {
      const attachment = Number(query === 'scan')
      return { totalCount: attachment, counts: { mail: 0, contact: 0, attachment }, attachments: [] }
    },
  })
  for (const [text, tab] of [
    ['scan', 'Files 1'],
    ['subject', 'Mail 2'],
  ] as const) {
    await page.fill('Search all mail', text, 'combobox')
    await page.until(`document.querySelector('[role=tab][aria-selected=true]').innerText === '${tab}'`)
  }
})

test('a search that does not work is read out', async t => {
  const unreadable = () => {
    throw new Error('disk I/O error')
  }
  const page = await openWith(t, mailsUpTo(1), {
    'search-mails-first-page': unreadable,
    'search-global': unreadable,
  })
  const alerts = (text: string) =>
    page.until(`document.querySelector('.list [role=alert]')?.innerText.includes('${text}')`)
  await page.fill('Search all mail', 'lease', 'combobox')
  await alerts('The list could not be loaded')
  await page.click('tab', 'Contacts')
  await alerts('The search did not work')
})

test('the starting folder opens, takes pushed counters and is followed when it is renamed', async t => {
  const mails = [listMail(1, { mailbox_id: '1-Invoices' })]
  const page = await openWith(t, mails, {}, { startingMailboxId: '1-Invoices' })
  const counters = { mailboxId: '1-Invoices', mailboxPath: 'Invoices', mailAccountId: 1, specialUse: null }
  await page.push('mailbox-counters-updated', { updates: [{ ...counters, messages: 9, unseen: 4 }] })
  await page.sees('treeitem', 'Invoices 4 unread')

  page.accounts[0] = accountRecord(1, 'Studio', { INBOX: 0, Bills: 0 })
  mails[0] = listMail(5, { mailbox_id: '1-Bills' })
  await page.push('mailbox-folders-changed', {
    accountId: 1,
    renamed: [{ from: '1-Invoices', to: '1-Bills' }],
    removed: [],
  })
  await page.sees('heading', 'Bills')
  await page.lists('5')
})

test('the list of a tag takes its new name, and gives way to the inbox when the tag is gone', async t => {
  let tags = [new MailTag({ id: 4, name: 'Client A' })]
  const page = await openWith(t, mailsUpTo(1), {
    'get-all-mailtags': () => tags,
    'search-mails-first-page': () => ({ mails: [], total: 0 }),
    'search-global': () => ({ totalCount: 0, counts: { mail: 0, contact: 0, attachment: 0 } }),
  })
  await page.click('treeitem', 'Client A')
  await page.sees('heading', 'Client A')
  tags = [new MailTag({ id: 4, name: 'Client B' })]
  await page.push('mail-tags-updated')
  await page.sees('heading', 'Client B')
  await page.fill('Search all mail', 'subject', 'combobox')
  await page.sees('heading', 'Search results')
  tags = []
  await page.push('mail-tags-updated')
  await page.click('button', 'Clear the search')
  await page.sees('heading', 'All Inboxes')
})

test('an empty list tells a folder without mail from one that no sync has reached', async t => {
  const page = await openWith(t, mailsUpTo(1))
  page.accounts[0] = accountRecord(1, 'Studio', { INBOX: 0, 'Old/Empty': 0, 'Old/Waiting': 0 })
  page.accounts[0].mailboxes[2]!.uid_validity = null
  await page.push('refresh-all-mail-data-from-db')
  const says = (text: string) => page.until(`document.querySelector('.list').innerText.includes('${text}')`)
  await page.click('treeitem', 'Old / Empty')
  await says('Mail you move to this folder appears here.')
  await page.click('treeitem', 'Old / Waiting')
  await says('still only on the server')
  await page.push('imap-sync-start', { accountId: 1 })
  await says('being checked')
})

test('a sync shows, and a lasting failure is told once, until the account has recovered', async t => {
  const page = await openWith(t, mailsUpTo(1))
  const failure = {
    stage: 'account-failed',
    accountId: 1,
    accountName: 'Studio',
  } as const
  const notices = () => page.evaluate<number>('document.querySelectorAll(".toast").length')
  await page.push('imap-sync-progress', { ...failure, nextRetryMs: 5000 })
  await page.until('document.querySelector("header").innerText.includes("Checking Studio")')
  await page.push('imap-sync-done', { accountId: 1 })
  await page.until('!document.querySelector(".syncing")')
  assert.equal(await notices(), 0)

  const push = (stage: 'account-failed' | 'account-complete') =>
    page.push('imap-sync-progress', { ...failure, stage, quiet: true })
  await push('account-failed')
  await push('account-failed')
  await page.until('document.querySelector(".sidebar .problem")')
  assert.equal(await notices(), 1)
  await push('account-complete')
  await page.until('!document.querySelector(".toast")')
  await push('account-failed')
  await page.until('document.querySelectorAll(".toast").length === 1')
  assert.equal(await page.evaluate('document.querySelector(".syncing")'), null)
  const folder = { accountId: 1, mailboxPath: 'Invoices', total: 60_000 }
  await page.push('imap-sync-progress', { stage: 'mailbox-metadata-start', ...folder })
  await page.until('!document.querySelector(".toast")')
  await page.until('document.querySelector("header").innerText.includes("Invoices: 0 of 60,000")')

  // A server that may be back soon is only marked, unless somebody waits for it.
  const silence = { ...failure, nextRetryMs: 5000, isSilent: true }
  await page.push('imap-sync-progress', silence)
  await page.until('document.querySelector(".sidebar .problem")?.title.includes("does not answer")')
  assert.equal(await notices(), 0)
  await page.push('imap-sync-progress', { ...silence, isAwaited: true })
  await page.until('document.querySelector(".toast")?.innerText.includes("does not answer")')
})

test('the offline mark leads to the waiting changes, and only what can run again is offered a retry', async t => {
  const failed = (id: number, last_error: string) =>
    ({
      id,
      last_error,
      status: 'failed',
      action_type: 'move_to_trash',
      mail_account_id: 1,
      created_at: 0,
      payload: { mailPids: [1] },
    }) as unknown as QueueItem
  const page = await openWith(t, mailsUpTo(1), {
    'network:status': () => ({ isOnline: false, lastCheck: 0 }),
    'offline-queue:status': () => ({
      pendingCount: 0,
      failedCount: 2,
      items: [failed(1, 'dependency: gone'), failed(2, 'Over quota')],
    }),
    'offline-queue:retry': () => ({ ok: true }),
  })
  await page.click('button', 'Offline, 2 changes waiting')
  assert.equal(await page.evaluate(`document.querySelector('.header [role=status]').innerText`), 'Offline')
  await page.click('button', 'Try again')
  assert.deepEqual(await page.call('offline-queue:retry'), [2])
  assert.deepEqual(await page.accessibilityFaults(), [])
})

test('the user hears who did not get a mail, and that it has left while the outbox asked whether to delete it', async t => {
  const mail = {
    id: 7,
    subject: 'Offer',
    status: 'pending',
    to_addresses: ['ann@example.test', 'bob@example.test'],
    last_error: 'refused:ann@example.test, bob@example.test',
  } as OutboxItem
  const page = await openWith(t, mailsUpTo(1), {
    'network:status': () => ({ isOnline: false, lastCheck: 0 }),
    'outbox:count': () => ({ pending: 1, failed: 0 }),
    'outbox:list': () => [mail],
    'outbox:delete': () => ({ ok: false }),
  })
  const refusal = '“Offer” did not reach everyone. Refused: bob@example.test (450 Later)'
  await page.until(`document.querySelector('.toast')?.innerText.includes('ann@')`)
  mail.last_error = 'refused:bob@example.test (450 Later)'
  await page.push('outbox:changed', { pending: 1, failed: 0 })
  await page.until(`document.querySelector('.toast')?.innerText.includes(${JSON.stringify(refusal)})`)
  await page.click('button', 'Offline, 1 change waiting')
  await page.until(`document.querySelector('.outbox-row')?.innerText.includes(${JSON.stringify(refusal)})`)
  await page.evaluate(`document.querySelector('.outbox-row button:last-of-type').click()`)
  await page.sees('dialog', 'Delete this email?')
  for (const key of ['Tab', 'Enter']) await page.press(key)
  assert.deepEqual(await page.call('outbox:delete'), [7])
  await page.until('document.body.innerText.includes("already on its way")')
})

test('from the third mail that waits on, one notice counts them, and says what keeps them', async t => {
  const waiting = (count: number) =>
    Array.from({ length: count }, (_, index) => ({
      id: index + 1,
      subject: `Mail ${index + 1}`,
      status: 'pending',
      to_addresses: ['bob@example.test'],
      last_error: 'waits:server',
    })) as OutboxItem[]
  let mails = waiting(2)
  const page = await openWith(t, mailsUpTo(1), { 'outbox:list': () => mails })
  const notices = () =>
    page.evaluate<string[]>(`[...document.querySelectorAll('.toast')].map(toast => toast.innerText)`)
  await eventually(async () => (await notices()).length === 2, 'each has its notice')
  mails = waiting(10)
  await page.push('outbox:changed', { pending: 10, failed: 0 })
  await eventually(async () => (await notices()).length === 1, 'one notice for all')
  assert.match((await notices())[0]!, /10 emails leave .* does not answer/)
})

test('a list of snoozed mail tells when each comes back', async t => {
  const mails = mailsUpTo(2)
  const page = await openWith(t, mails, {
    'get-mails-for-virtual-mailbox-paged': () => mails,
    'snooze:list': () => [{ mail_pid: 2, wake_at: new Date(2031, 0, 6, 9).getTime() } as ListedSnooze],
  })
  const shows = (times: string) =>
    page.until(
      `[...document.querySelectorAll('.mail-list .time')].map(one => one.innerText.replace(/\\s/g, ' ')).join('; ') === '${times}'`,
    )
  await shows('May 14, 2025; May 14, 2025')
  await page.click('treeitem', 'All Snoozed')
  await shows('May 14, 2025; Jan 6, 2031')
})
