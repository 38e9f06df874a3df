import { db } from '#main/database/sqliteDatabase.ts'
import { createTriggers, dropTriggers } from '#main/search/FTSService.ts'
import { mailsFTSConfig } from '#main/search/ftsIndexes.ts'
import { findByMailboxPaged } from '#main/search/lists/listPages.ts'
import { median, reportRatio } from '#test/bench.ts'
import { openTestDatabase } from '#test/database.ts'
import { openPages } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

const MAILS = { Large: 200_000, Small: 200 }
const ROUNDS = 15
const WORST_FRAME_MS = 50

const database = openTestDatabase()
dropTriggers(db, mailsFTSConfig)
for (const [path, count] of Object.entries(MAILS)) {
  db.prepare(
    `INSERT INTO mailboxes (id, path, name, mail_account_id) VALUES ('1-' || @path, @path, @path, 1)`,
  ).run({ path })
  db.prepare(`
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < @count)
    INSERT INTO mails (uid, message_id, mailbox_id, mail_account_id, subject, date, mail_from, flags, mail_preview)
    SELECT n, @path || n || '@example.org', '1-' || @path, 1, @path || ' ' || n, 1700000000000 - n * 60000,
      json_array(json_object('name', 'Person ' || (n % 500), 'address', (n % 500) || '@example.org')),
      '["seen"]', 'The first words of the mail, as many as a row has room for'
    FROM numbers
  `).run({ path, count })
}
createTriggers(db, mailsFTSConfig)

const pages = await openPages()
const page = await pages.open({
  width: 1500,
  height: 900,
  answers: {
    ...calmAnswers([accountRecord(1, 'Studio', { Large: 0, Small: 0 })]),
    'get-mails-for-mailboxid-paged': findByMailboxPaged,
    'get-mail-for-mailpid': () => undefined,
    'group-selection:members': () => new Promise(() => {}),
  },
})
// Not by its role: that starts an accessibility tree whose changes nobody fetches, so they pile up.
await page.until(`document.querySelector('[title=Large]')`)
await page.evaluate(`
  window.frame = () => new Promise(requestAnimationFrame)
  window.list = document.querySelector('.mail-list')
  window.firstSubject = () => list.querySelector('.subject')?.textContent
  null`)

const timeToRows = (path: string) =>
  page.evaluate<number>(`(async () => {
    await frame()
    const started = performance.now()
    document.querySelector('[title=${path}]').click()
    while (firstSubject() !== '${path} 1') await frame()
    await frame()
    return performance.now() - started
  })()`)

const times = { Large: [] as number[], Small: [] as number[] }
for (let round = 0; round < ROUNDS; round++) {
  for (const path of ['Small', 'Large'] as const) times[path].push(await timeToRows(path))
}
reportRatio('click to rows, 200,000 mails against 200', median(times.Large), median(times.Small), 1.5)

const framesToLeave = await page.evaluate<number>(`(async () => {
  const press = key => list.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  press('ArrowDown')
  await frame()
  press('Delete')
  let frames = 0
  while (firstSubject() === 'Large 1') await frame().then(() => frames++)
  press('Escape')
  return frames
})()`)
reportRatio('frames until a deleted row has left, without any answer', framesToLeave, 1, 1)

/** The lengths of some frames, in each of which the list goes on by so many pixels. */
const frames = (step: number) =>
  page.evaluate<number[]>(`(async () => {
    const lengths = []
    for (let last = await frame(); lengths.length < 120; ) {
      list.scrollTop += ${step}
      const now = await frame()
      lengths.push(now - last)
      last = now
    }
    return lengths
  })()`)

const idle = await frames(0)
const scrolling: number[] = []
const isAtEnd = `list.textContent.includes('Large ${MAILS.Large}')`
while (!(await page.evaluate(isAtEnd))) scrolling.push(...(await frames(3000)))
reportRatio('median frame while scrolling through 200,000 mails', median(scrolling), median(idle), 1.05)
reportRatio('longest of those frames', Math.max(...scrolling), WORST_FRAME_MS, 1)

await pages.close()
await database.close()
