import { ALICE, startAppWithMail } from '#test/appWithMail.ts'
import { median, reportRatio } from '#test/bench.ts'
import { directoryContact } from '#test/pages/directoryContact.ts'
import { eventually } from '#test/pages/hands.ts'
import { openPages } from '#test/pages/openPages.ts'
import { accountRecord, calmAnswers } from '#test/pages/standIns.ts'

const ROUNDS = 9
const FRAME_MS = 1_000 / 60
const IS_READY = `document.querySelector('main:not([inert])') && document.activeElement !== document.body`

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
  const { app, main, shows, close } = await startAppWithMail({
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
      await timeToOpen(`windowAPI.openComposeMailWindow({ type: 'new' })`, 'compose-mail', IS_READY),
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

  await main.evaluate(`document.querySelector('.mail-list').focus()`)
  await main.press('ArrowDown')
  await main.sees('button', 'React with an emoji')
  await main.click('button', 'Reply')
  const reply = await app.window('compose-mail')
  await reply.until(`${IS_READY} && frames[0].document.querySelectorAll('tr').length > 900`)
  await reply.evaluate(timeKeysIn('frames[0]'))
  const keys = [...'the third flight is narrower than the drawing says'].map(key =>
    key === ' ' ? 'Space' : key,
  )
  reportRatio('a key above a 100 KB quote, against one frame', await timeKeys(reply, keys), FRAME_MS, 2)
  await close()
}

async function benchSuggestions(): Promise<void> {
  const pages = await openPages()
  const names = ['Anna', 'Bruno', 'Carla', 'Deniz', 'Elif', 'Frode', 'Giorgos', 'Hanna']

  async function timeWith(count: number): Promise<number> {
    const contacts = Array.from({ length: count }, (_, n) =>
      directoryContact(`${names[n % names.length]} Lind${n}`, `p${n}@example.org`, n % 40),
    )
    const page = await pages.open({
      route: 'compose-mail',
      answers: {
        ...calmAnswers([accountRecord(1, 'Studio', {})]),
        'contacts:recipient-directory': () => JSON.stringify(contacts),
        'conferencing:list': () => [],
      },
    })
    await page.push('init-compose-mail-data', { type: 'new' })
    await page.until(IS_READY)
    await page.type('a')
    await page.until(`document.querySelector('[role=option]')`)
    await page.evaluate(timeKeysIn('window'))
    const words = ['nna', 'xample', 'lind49', 'zz'].flatMap(word => [
      ...word,
      ...Array<string>(word.length + 1).fill('Backspace'),
    ])
    return timeKeys(page, words)
  }
  const few = await timeWith(500)
  reportRatio('a key to its suggestions, 50,000 contacts against 500', await timeWith(50_000), few, 3)
  await pages.close()
}

await benchWindow()
await benchSuggestions()
