import { db } from '#main/database/sqliteDatabase.ts'
import { openMail } from '#test/appWithMail.ts'
import { reportRatio } from '#test/bench.ts'
import { startFilledApp } from '#test/filledApp.ts'
import { INSERT_MAIL, mailValues, storeManyMails } from '#test/mail/manyMails.ts'
import { storeAccount } from '#test/mail/storedMails.ts'

/** Whatever a heavy user's mailbox has to do, the window goes on answering. Meant for a quiet machine. */
const MOST_CLICK_MS = 200
const MOST_KEY_MS = 50

const MAILS = 100_000
const LONG_CONVERSATION = 1_500
const NEWSLETTER_BYTES = 3_000_000
const TAGGED = 5_000
const ARCHIVED = 950

function storeHeavyMailbox(): void {
  storeAccount(1)
  storeManyMails(MAILS)
  db.exec(`UPDATE mails SET mailbox_id = '1-INBOX' WHERE mailbox_id = '1'`)
  const insert = db.prepare(INSERT_MAIL)
  const columns = /\(([^)]+)\)/.exec(INSERT_MAIL)![1]!.split(',')
  const store = (number: number, own: Record<string, unknown>) =>
    insert.run(mailValues(number).map((value, at) => own[columns[at]!] ?? value))
  db.transaction(() => {
    const place = { mailbox_id: '1-INBOX', flags: '["seen"]' }
    for (let n = 1; n <= LONG_CONVERSATION; n++) {
      const date = Date.now() - (LONG_CONVERSATION - n) * 60_000
      store(MAILS + n, { ...place, thread_id: '1:long', subject: 'Long', date })
    }
    const story = '<tr><td style="padding: 12px"><h2>A story</h2><p>What happened this week.</p></td></tr>'
    const mail_body = `<table>${story.repeat(NEWSLETTER_BYTES / story.length)}</table>`
    const newsletter = { ...place, thread_id: '1:news', subject: 'Newsletter', date: Date.now(), mail_body }
    store(MAILS + LONG_CONVERSATION + 1, newsletter)
    db.exec(`
      INSERT INTO threads (thread_id, mail_account_id, number_of_mails, created_at)
      VALUES ('1:long', 1, ${LONG_CONVERSATION}, 0), ('1:news', 1, 1, 0);
      INSERT INTO tags (id, name, color_hex) VALUES (1, 'Project', '#aa3311')`)
  })()
}

const app = await startFilledApp(storeHeavyMailbox)
const main = await app.window()
await main.until(`document.querySelector('.mail-list [role=option]')`, 120_000)

// A key waits for the page, a click for the main process too.
await main.evaluate(`
  window.pause = ms => new Promise(done => setTimeout(done, ms))
  window.startMeter = () => {
    const longest = { key: 0, click: 0 }
    const started = {}
    const note = name => (longest[name] = Math.max(longest[name], performance.now() - started[name]))
    let isOn = true
    const watch = async (name, gap, step) => {
      while (isOn) {
        started[name] = performance.now()
        await step()
        if (isOn) note(name)
        await pause(gap)
      }
    }
    void watch('key', 0, () => pause(0))
    void watch('click', 0, () => emailAPI.getThreadFromThreadId('none'))
    // One that still waits for its answer counts, too.
    window.stopMeter = () => {
      isOn = false
      note('click')
      return longest
    }
  }
  window.older = []
  ;(async () => {
    for (let from = 2000; older.length < ${TAGGED}; from += 500)
      for (const { pid, uid, message_id } of await emailAPI.getMailsByMailboxIdPaged('1-INBOX', from, 500))
        older.push({ pid, uid, message_id })
  })()`)

const works: Record<string, () => Promise<unknown>> = {
  'a conversation of 1,500 mails opens': () => openMail(main, 'Long'),
  'a newsletter of 3 MB opens': () => openMail(main, 'Newsletter'),
  '5,000 mails get a tag': () =>
    main.evaluate('mailtagAPI.applyTagsToMails(1, older.map(mail => mail.pid), [])'),
  'their tag is deleted': () => main.evaluate('mailtagAPI.deleteTag(1)'),
  '950 mails are archived': () =>
    main.evaluate(`(mails => emailAPI.moveMessagesToArchiveMailbox(
      mails.map(mail => mail.pid), mails.map(mail => mail.uid), mails.map(mail => mail.message_id), 1,
      mails.map(() => 'INBOX')))(older.slice(0, ${ARCHIVED}))`),
  'a search is typed': () =>
    main.evaluate(`Promise.all(['r', 're', 'rep', 'repo'].map((text, at) =>
      pause(at * 150).then(() => emailAPI.searchMailsFirstPage({ text }, 50))))`),
  'the statistics of a year are read': () =>
    main.evaluate(`channelAPI.invoke('statistics:overview', { parts: ['calendar', 'summary', 'senders'] })`),
}
for (const [name, work] of Object.entries(works)) {
  await main.evaluate('startMeter()')
  await work()
  // What follows, such as the reload of the list, counts too.
  await main.evaluate('pause(3000)')
  const { key, click } = await main.evaluate<{ key: number; click: number }>('stopMeter()')
  reportRatio(`the longest wait of a key while ${name}`, key, MOST_KEY_MS, 1)
  reportRatio(`the longest wait of a click while ${name}`, click, MOST_CLICK_MS, 1)
}
await app.close()
