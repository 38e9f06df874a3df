/*
 * Compares how long the window waits for contact requests in three apps that hold 500, 5,000 and
 * 50,000 contacts. Each app is filled through the CSV import, which is timed as well while a small
 * request is repeated beside it. Then the smallest and the largest app take the same requests in
 * turn. Ratios are reported rather than plain times, so the speed of the machine weighs less.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startApp } from '#test/app.ts'
import { median, reportRatio } from '#test/bench.ts'
import { manyContactsCsv } from '#test/contacts.ts'
import { eventually } from '#test/pages/hands.ts'

const ROUNDS = 15
const USABLE_MS = 200

const apps: Awaited<ReturnType<typeof startApp>>[] = []

/** The built app with its encrypted database, once it has imported so many contacts. Times are as the window has them. */
async function appWith(count: number) {
  const app = await startApp()
  // Kept before the import starts, so that the `finally` below also closes an app whose import
  // failed.
  apps.push(app)
  const filePath = join(app.profile, 'book.csv')
  writeFileSync(filePath, manyContactsCsv(count))
  const main = await app.window()
  await eventually(
    () => main.evaluate('contactAPI.count().then(() => true)').catch(() => false),
    'the database',
  )
  await main.evaluate(
    `window.timeOf = async work => { const start = performance.now(); await work(); return performance.now() - start }`,
  )
  // `void` drops the promise, so this call returns while the import still runs. Its end shows only
  // in `window.imported`, which the next step waits for.
  await main.evaluate(`void (async () => {
    const filePath = ${JSON.stringify(filePath)}
    const { format, detectedMapping: mapping } = (await contactAPI.parseImportFile(filePath)).preview
    const waits = []
    const asking = setInterval(async () => waits.push(await timeOf(() => contactAPI.isEmailBlocked('a@b.org'))), 50)
    const importing = await timeOf(() => contactAPI.commitImport({ filePath, format, mapping }))
    clearInterval(asking)
    window.imported = { importing, waits }
  })()`)
  await main.until('window.imported', 240_000)
  const { importing, waits } = await main.evaluate<{ importing: number; waits: number[] }>('imported')
  // The waits are sorted from the longest down and the one at a hundredth of their number is
  // taken: of 250 waits that is index 2, the third longest. Without any wait it is 0.
  return {
    count,
    importing,
    wait: waits.toSorted((a, b) => b - a)[Math.floor(waits.length / 100)] ?? 0,
    timeOf: (request: string) => main.evaluate<number>(`timeOf(() => ${request})`),
  }
}

try {
  const [few, some, many] = [await appWith(500), await appWith(5_000), await appWith(50_000)]

  /** Both in turns: a request takes so little that a busy moment would cover all rounds of one side. */
  async function compare(name: string, request: (round: number, count: number) => string): Promise<void> {
    const times = { few: [] as number[], many: [] as number[] }
    for (let round = 0; round < ROUNDS; round++) {
      times.few.push(await few.timeOf(request(round, few.count)))
      times.many.push(await many.timeOf(request(round, many.count)))
    }
    reportRatio(`${name}, 50,000 contacts against 500`, median(times.many), median(times.few), 3)
  }

  // The offset moves on with each round, for 500 contacts from 0 to 280, so that a full page of
  // 200 is left even in the last one.
  await compare(
    'a page of the table',
    (round, count) =>
      `contactAPI.listPaged({ offset: ${Math.floor(((count - 200) * round) / ROUNDS)}, limit: 200 })`,
  )
  // Another text each time, so that no earlier answer helps.
  await compare(
    'a search in the table',
    round =>
      `Promise.all(['count', 'listPaged'].map(ask => contactAPI[ask]({ q: 'p${100 + round}@ex', limit: 200 })))`,
  )
  reportRatio('importing 50,000 contacts against 5,000', many.importing, some.importing, 12)
  reportRatio(
    'a request during that import (99th percentile) against a noticeable wait',
    many.wait,
    USABLE_MS,
    1,
  )
} finally {
  for (const app of apps) await app.close()
}
