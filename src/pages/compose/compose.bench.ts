import { setTimeout as delay } from 'node:timers/promises'
import { suggestRecipients } from '#main/contacts/list/recipientSuggestions.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { median, reportRatio } from '#test/bench.ts'
import { TAKES_KEYS } from '#test/composeWindows.ts'
import { openTestDatabase } from '#test/database.ts'
import { eventually } from '#test/pages/hands.ts'

const ROUNDS = 9
const FRAME_MS = 1_000 / 60
const CONTACTS = 20_000
const NEXT_KEY_MS = 50
const LONG_FILE_BYTES = 20_000_000
/** In which the copy gets into the Sent folder. */
const FILED_MS = 5_000
const MOST_CLICK_MS = 200
/** The frame that cleans a long quote may stand before it. */
const EDITOR = `document.querySelector('main iframe').contentWindow`

/** Notes, for each key in a window, the time from its coming to the end of the frame that shows it. */
const timeKeysIn = (target: string) => `{
  window.keyTimes = []
  ${target}.addEventListener('keydown', () => {
    const came = performance.now()
    requestAnimationFrame(() => setTimeout(() => keyTimes.push(performance.now() - came)))
  }, true)
}`

async function timeKeys(
  window: {
    press(key: string): Promise<void>
    until(test: string): Promise<void>
    evaluate<T>(code: string): Promise<T>
  },
  keys: string[],
) {
  for (const [done, key] of keys.entries()) {
    await window.press(key)
    await window.until(`keyTimes.length > ${done}`)
  }
  return median(await window.evaluate<number[]>('keyTimes'))
}

async function benchWindow(): Promise<void> {
  const row =
    '<tr><td style="padding: 8px; color: #333">An item of the newsletter</td><td><b>12.00</b></td></tr>\r\n'
  const head = `From: news@example.org\r\nTo: ${ALICE}\r\nSubject: News\r\nContent-Type: text/html\r\n\r\n`
  const { app, main, shows, openMail, close } = await startAppWithMail({
    mails: [`${head}<table>${row.repeat(100_000 / row.length)}</table>`],
  })
  await shows('News')

  async function timeToOpen(opening: string, route: string, isReady: string): Promise<number> {
    const started = performance.now()
    await main.evaluate(opening)
    const window = await app.window(route)
    await window.until(isReady)
    const took = performance.now() - started
    await window.close()
    await eventually(() => app.windows().length === 1, 'the window closes')
    return took
  }
  const times = { compose: [] as number[], plain: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    await app.preparedWindow()
    times.compose.push(
      await timeToOpen(`windowAPI.openComposeMailWindow({ type: 'new' })`, 'compose-mail', TAKES_KEYS),
    )
    // The app has no empty window. This one stands for it, up to its first frame and before any of its content.
    times.plain.push(
      await timeToOpen(
        'windowAPI.openSettingsWindow()',
        '#/settings',
        `document.getElementById('app') && performance.getEntriesByType('navigation')[0].domContentLoadedEventEnd`,
      ),
    )
  }
  reportRatio(
    'New mail to a window that takes keys, against a blank window',
    median(times.compose),
    median(times.plain),
    1,
  )

  await openMail('News')
  await main.click('button', 'Reply')
  const reply = await app.window('compose-mail')
  await reply.until(TAKES_KEYS)
  await reply.click('button', 'Quoted text')
  await reply.until(`${EDITOR}.document.querySelectorAll('tr').length > 900`)
  await reply.evaluate(timeKeysIn(EDITOR))
  const keys = [...'the third flight is narrower than the drawing says'].map(key =>
    key === ' ' ? 'Space' : key,
  )
  reportRatio('a key above a 100 KB quote, against one frame', await timeKeys(reply, keys), FRAME_MS, 2)
  await close()
}

/** It is saved with the draft, kept in the outbox, sent, and filed. */
async function benchLongFile(): Promise<void> {
  const { app, main, smtp, shows, close } = await startAppWithMail({ quota: '1G' })
  await main.evaluate(`channelAPI.invoke('store-set', 'appSettings.compose.undoSendDelay', 0)`)
  await main.evaluate(
    `windowAPI.openComposeMailWindow({ type: 'new', to: ['bob@example.org'], subject: 'Long' })`,
  )
  const window = await app.window('compose-mail')
  await window.until(TAKES_KEYS)
  await main.evaluate(`{
    window.longestClick = 0
    const click = async () => {
      const started = performance.now()
      await emailAPI.getThreadFromThreadId('none')
      longestClick = Math.max(longestClick, performance.now() - started)
      setTimeout(click)
    }
    void click()
  }`)
  await window.evaluate(`{
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([new Uint8Array(${LONG_FILE_BYTES})], 'long.bin'))
    document.querySelector('main').dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true }))
  }`)
  await window.until(
    `document.body.innerText.includes('long.bin') && document.body.innerText.includes('Draft saved')`,
  )
  await window.click('button', 'Send')
  await eventually(() => smtp.received.length > 0, 'the mail arrives')
  await shows('Sent')
  await delay(FILED_MS)
  const longest = await main.evaluate<number>('longestClick')
  reportRatio('the longest wait of a click while a file of 20 MB is sent', longest, MOST_CLICK_MS, 1)
  await close()
}

/** They come from a database worker, so no key waits for them, but they should be there before the next one. */
async function benchSuggestions(): Promise<void> {
  const database = openTestDatabase({ encrypted: true })
  const names = ['Anna', 'Bruno', 'Carla', 'Deniz', 'Elif', 'Frode', 'Giorgos', 'Hanna']
  const contact = db.prepare(`INSERT INTO contacts (id, name, email_search_text) VALUES (?, ?, ?)`)
  const address = db.prepare(`INSERT INTO contact_emails (contact_id, email, sent_count) VALUES (?, ?, ?)`)
  db.transaction(() => {
    for (let n = 1; n <= CONTACTS; n++) {
      contact.run(n, `${names[n % names.length]} Lind${n}`, `p${n}@example.org`)
      address.run(n, `p${n}@example.org`, n % 40)
    }
  })()
  const times: number[] = []
  for (const typed of ['a', 'an', 'ann', 'anna', 'e', 'ex', 'lind49', 'z', 'zz'].flatMap(word => [
    word,
    word,
  ])) {
    const started = performance.now()
    await suggestRecipients(typed, [])
    times.push(performance.now() - started)
  }
  reportRatio(`the suggestions for a key among ${CONTACTS} contacts`, median(times), NEXT_KEY_MS, 1)
  await database.close()
}

await benchWindow()
await benchLongFile()
await benchSuggestions()
