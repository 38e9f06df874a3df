import { setTimeout as delay } from 'node:timers/promises'
import { db } from '#main/database/sqliteDatabase.ts'
import { settings } from '#main/foundation/settings.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import { mailBodySearchText } from '#main/mime/text/mailSearchText.ts'
import type { AppWindow } from '#test/app.ts'
import { openMail } from '#test/appWithMail.ts'
import { reportRatio } from '#test/bench.ts'
import { startFilledApp } from '#test/filledApp.ts'
import { type MailboxSize, storeWholeMailbox } from '#test/mail/wholeMailbox.ts'

/** Whatever a heavy user's mailbox has to do, the window goes on answering. Meant for a quiet machine. */
const MOST_CLICK_MS = 200
const MOST_KEY_MS = 50
const KEY_REPEAT_MS = 20
/** What each work may take, in times of the same work in a small mailbox. What nobody notices is quick in both. */
const MOST_TIMES = 2
const UNNOTICED_MS = 50

const HEAVY = { mails: 300_000, folders: 405, tags: 200, rules: 300, contacts: 20_000 }
const SMALL = { mails: 5_000, folders: 30, tags: 10, rules: 10, contacts: 300 }

const LONG_CONVERSATION = 1_500
const NEWSLETTER_BYTES = 3_000_000
const TAGGED = 5_000
const ARCHIVED = 950
const SNOOZED = 30
const LOCAL = 15_000

interface Work {
  /** As it follows "while". */
  name: string
  /** An expression for the main window, or what is done with it. */
  run: string | ((main: AppWindow) => Promise<unknown>)
  /** Left out of the small mailbox, which has nothing like it. */
  isHeavyOnly?: boolean
}

const folder = (name: string) => `shown(() => rowNamed('[role=treeitem]', '${name}').click())`
const tab = (name: string) => `shown(() => rowNamed('[role=tab]', '${name}').click())`
/** As many as the list asks for at once. */
const listOf = (order: string) => `emailAPI.getMailsByMailboxIdPaged('1-INBOX', 0, 50, '${order}')`
const sheet = (name: string, text: string) => `(async () => {
  rowNamed('[role=treeitem]', '${name}').click()
  while (!document.querySelector('.sheet')?.textContent.includes('${text}')) await pause(5)
})()`
const search = (criteria: object) => `emailAPI.searchMailsFirstPage(${JSON.stringify(criteria)}, 50)`

const WORKS: readonly Work[] = [
  { name: 'a conversation of 1,500 mails opens', run: main => openMail(main, 'Long'), isHeavyOnly: true },
  {
    name: 'that conversation is scrolled through',
    run: `(async () => {
      rowNamed('button', 'Show earlier emails').click()
      const scroller = document.querySelector('.conversation-view .scroller')
      for (let step = 0; step <= 100; step++) {
        scroller.scrollTop = (scroller.scrollHeight * step) / 100
        await new Promise(requestAnimationFrame)
      }
    })()`,
    isHeavyOnly: true,
  },
  { name: 'a newsletter of 3 MB opens', run: main => openMail(main, 'Newsletter'), isHeavyOnly: true },

  { name: 'a folder opens', run: folder('Project 4') },
  { name: 'the unified inbox opens', run: folder('All Inboxes') },
  { name: 'the list shows what is unread', run: tab('Unread') },
  { name: 'the list shows what has files', run: tab('Attachments') },
  { name: 'the list shows all again', run: tab('All') },
  ...['newest', 'oldest', 'largest', 'smallest'].map(order => ({
    name: `the ${order} mails are listed`,
    run: listOf(order),
  })),
  {
    name: 'the read mails of all tags are listed',
    run: `emailAPI.getMailsForVirtualMailboxPaged('tags', 0, 50, 'newest', 'read')`,
  },
  {
    name: 'the files of all mails are listed',
    run: `attachmentAPI.listPaged({ sortBy: 'created_at', limit: 50 })`,
  },
  { name: 'the sidebar counts', run: 'emailAPI.getAllSidebarCounts()' },

  {
    name: 'a search is typed',
    run: `Promise.all(['r', 're', 'rep', 'repo'].map((text, at) =>
      pause(at * 150).then(() => emailAPI.searchMailsFirstPage({ text }, 50))))`,
  },
  // Word and contact fill a page in both mailboxes.
  { name: 'a word is searched', run: search({ text: 'bebeka' }) },
  { name: 'a sender is searched', run: search({ fromEmail: 'person31@example.org' }) },
  { name: 'all mails with a contact are searched', run: search({ contactEmail: 'person31@example.org' }) },

  { name: 'the dashboard opens', run: sheet('Dashboard', 'Bounces and receipts') },
  { name: 'the statistics open', run: sheet('Statistics', 'The last year') },
  { name: 'the contacts open', run: sheet('Contacts', 'person0@example.org') },
  { name: 'a contact is searched', run: `contactAPI.listPaged({ q: 'person 1', limit: 100 })` },
  { name: 'a recipient is typed', run: `contactAPI.suggestRecipients('person 77', [])` },
  {
    name: 'the rules and tags are read',
    run: 'Promise.all([automationRulesAPI.list(), mailtagAPI.getAllMailTags()])',
  },
  { name: 'the unified inbox opens again', run: folder('All Inboxes') },

  {
    name: 'the list is scrolled quickly',
    run: `(async () => {
      const list = document.querySelector('.mail-list')
      for (let step = 0; step < 120; step++) {
        list.scrollTop += 600
        await new Promise(requestAnimationFrame)
      }
    })()`,
  },
  {
    name: 'its mails are selected',
    run: async main => {
      await main.evaluate(`document.querySelector('.mail-list').focus()`)
      await main.press('Control+a')
      await main.until(`document.querySelector('.mail-list [role=option]').ariaSelected === 'true'`)
    },
  },
  {
    name: 'they are dragged',
    run: `(async row => {
      row.dispatchEvent(new DragEvent('dragstart', { bubbles: true, dataTransfer: new DataTransfer() }))
      await pause(100)
      row.dispatchEvent(new DragEvent('dragend', { bubbles: true }))
    })(document.querySelector('.mail-list [role=option]'))`,
  },
  {
    name: 'their menu opens',
    run: async main => {
      await main.evaluate(`document.querySelector('.mail-list [role=option]')
        .dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, button: 2 }))`)
      await delay(1_000)
      await main.press('Escape')
    },
  },

  {
    name: '30 mails are snoozed',
    run: `emailAPI.scheduleSnoozes({
      mailPids: older.slice(-${SNOOZED}).map(mail => mail.pid), wake_at: Date.now() + 86_400_000 })`,
    isHeavyOnly: true,
  },
  {
    name: 'they are back',
    run: 'emailAPI.listSnoozes().then(all => emailAPI.unsnoozeMany(all.map(({ id }) => id), false))',
    isHeavyOnly: true,
  },
  {
    name: '5,000 mails get a tag',
    run: 'mailtagAPI.applyTagsToMails(1, older.map(mail => mail.pid), [])',
    isHeavyOnly: true,
  },
  { name: 'their tag is deleted', run: 'mailtagAPI.deleteTag(1)', isHeavyOnly: true },
  {
    name: '950 mails are archived',
    run: `(mails => emailAPI.moveMessagesToArchiveMailbox(
      mails.map(mail => mail.pid), mails.map(mail => mail.uid), mails.map(mail => mail.message_id), 1,
      mails.map(() => 'INBOX')))(older.slice(0, ${ARCHIVED}))`,
    isHeavyOnly: true,
  },
  {
    name: 'a folder of 15,000 mails is renamed and others are pinned',
    run: `(async () => {
      await windowAPI.renameMailbox({ mailboxId: '6-Old mail', name: 'Older mail' })
      const last = () => emailAPI.getMailsByMailboxIdPaged('6-Older mail', ${LOCAL - 1}, 1)
      while ((await last()).length === 0) await Promise.all([pause(50), emailAPI.togglePin(older[0].pid)])
    })()`,
    isHeavyOnly: true,
  },
  {
    name: 'a folder with 7,500 unread mails is marked as read',
    run: `emailAPI.markAllAsReadInMailbox(1, 'INBOX')`,
    isHeavyOnly: true,
  },
]

/** With a conversation that went on for two months, a long mail on top, and the oldest mails in a local folder. */
function storeMailbox(size: MailboxSize): void {
  storeWholeMailbox(size)
  createLocalMailbox('Old mail')
  db.prepare(`
    UPDATE mails SET mailbox_id = '6-Old mail', mail_account_id = 6, uid = NULL
    WHERE pid IN (SELECT pid FROM mails WHERE mailbox_id <> '1-INBOX' ORDER BY pid LIMIT ?)`).run(
    Math.min(LOCAL, size.mails / 10),
  )
  // Both are done once after an update.
  settings().set('threadBuildRefreshVersion', 99)
  settings().set('threadRebuildSchemaVersion', 99)

  const insert = db.prepare(`
    INSERT INTO mails (uid, uid_validity, id, message_id, mailbox_id, mail_account_id, flags, thread_id, subject, date, mail_from,
      is_contact_synced, bounce_checked, auth_checked, body_search_text, mail_body)
    VALUES (@uid, 1, @uid, @uid || '@example.org', '1-INBOX', 1, '["seen"]', @thread, @subject, @date, '[]', 1, 1, 1, @text, @body)`)
  const store = (row: { uid: number; thread: string; subject: string; date: number; body: string }) =>
    insert.run({ ...row, text: mailBodySearchText(row.body) })
  db.transaction(() => {
    for (let n = 1; n <= LONG_CONVERSATION; n++) {
      const date = Date.now() - (LONG_CONVERSATION - n) * 3_600_000
      store({ uid: size.mails + n, thread: '1:long', subject: 'Long', date, body: '<p>And I say</p>' })
    }
    const story = '<tr><td style="padding: 12px"><h2>A story</h2><p>What happened this week.</p></td></tr>'
    const body = `<table>${story.repeat(NEWSLETTER_BYTES / story.length)}</table>`
    const uid = size.mails + LONG_CONVERSATION + 1
    store({ uid, thread: '1:news', subject: 'Newsletter', date: Date.now(), body })
    db.exec(`
      INSERT INTO threads (thread_id, mail_account_id, number_of_mails, created_at)
      VALUES ('1:long', 1, ${LONG_CONVERSATION}, 0), ('1:news', 1, 1, 0)`)
  })()
}

// A key waits for the page, a click for the main process too. The keys are real ones: the browser
// hands them over before it draws the next frame, while a timer waits for several.
const HELPERS = `
  window.pause = ms => new Promise(done => setTimeout(done, ms))
  window.startMeter = () => {
    const longest = { key: 0, click: 0 }
    const note = (name, since) => (longest[name] = Math.max(longest[name], performance.now() - since))
    const noteKey = event => note('key', event.timeStamp)
    let clickedAt
    let isOn = true
    const click = async () => {
      while (isOn) {
        clickedAt = performance.now()
        await emailAPI.getThreadFromThreadId('none')
        if (isOn) note('click', clickedAt)
        await pause(0)
      }
    }
    addEventListener('keydown', noteKey, true)
    void click()
    // One that still waits for its answer counts, too.
    window.stopMeter = () => {
      isOn = false
      removeEventListener('keydown', noteKey, true)
      note('click', clickedAt)
      return longest
    }
  }
  window.rowNamed = (selector, name) => [...document.querySelectorAll(selector)].find(row => row.textContent.includes(name))
  // Resolves when the list shows other mails than before.
  window.shown = async action => {
    const top = () => document.querySelector('.mail-list [role=option]')?.textContent
    const before = top()
    action()
    while (top() === before) await pause(5)
  }`

interface Figure {
  name: string
  ms: number
  against: number
  atMost: number
}

/** Faster than a held key repeats, until the returned function is called. With no pause at all, the browser does little else. */
function pressKeys(main: AppWindow) {
  let isOn = true
  const press = async () => {
    while (isOn) {
      await main.press('Shift')
      await delay(KEY_REPEAT_MS)
    }
  }
  const pressed = press()
  return () => {
    isOn = false
    return pressed
  }
}

async function measure(size: MailboxSize, works: readonly Work[]) {
  const app = await startFilledApp(() => storeMailbox(size))
  const main = await app.window()
  await main.until(`document.querySelector('.mail-list [role=option]')`)
  await main.evaluate(HELPERS)
  await main.evaluate(`(async () => {
    window.older = []
    for (let from = 2000; older.length < ${Math.min(TAGGED, size.mails / 5)}; from += 500)
      for (const { pid, uid, message_id } of await emailAPI.getMailsByMailboxIdPaged('1-INBOX', from, 500))
        older.push({ pid, uid, message_id })
  })()`)
  const figures = new Map<string, { ms: number; key: number; click: number }>()
  for (const { name, run } of works) {
    await main.evaluate('startMeter()')
    const stopKeys = pressKeys(main)
    const started = performance.now()
    await (typeof run === 'string' ? main.evaluate(`${run}.then(() => {})`) : run(main))
    const ms = performance.now() - started
    // What follows, such as the reload of the list, counts too.
    await delay(1_500)
    await stopKeys()
    figures.set(name, { ms, ...(await main.evaluate<{ key: number; click: number }>('stopMeter()')) })
  }
  await app.close()
  return figures
}

const inSmall = await measure(
  SMALL,
  WORKS.filter(({ isHeavyOnly }) => !isHeavyOnly),
)

async function measureHeavy(): Promise<Figure[]> {
  const figures: Figure[] = []
  for (const [name, { ms, key, click }] of await measure(HEAVY, WORKS)) {
    figures.push(
      { name: `the longest wait of a key while ${name}`, ms: key, against: MOST_KEY_MS, atMost: 1 },
      { name: `the longest wait of a click while ${name}`, ms: click, against: MOST_CLICK_MS, atMost: 1 },
    )
    const small = inSmall.get(name)
    if (small)
      figures.push({
        name: `the time until ${name}, against a small mailbox`,
        ms,
        against: Math.max(small.ms, UNNOTICED_MS),
        atMost: MOST_TIMES,
      })
  }
  return figures
}

const figures = await measureHeavy()
// Among so many figures, a busy moment of the machine spoils one now and then. What is slow is slow again.
const again = figures.some(({ ms, against, atMost }) => ms > against * atMost)
  ? await measureHeavy()
  : figures
for (const [at, { name, ms, against, atMost }] of figures.entries())
  reportRatio(name, Math.min(ms, again[at]!.ms), against, atMost)
