import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startApp } from '#test/app.ts'
import { median, reportRatio } from '#test/bench.ts'
import { manyContactsCsv } from '#test/contacts.ts'
import { eventually } from '#test/pages/hands.ts'

const ROUNDS = 15
const USABLE_MS = 200

/** Times as the window has them, in the built app with its encrypted database. */
async function measure(count: number) {
  const app = await startApp({ built: true })
  try {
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

    async function timeOf(request: (round: number) => string): Promise<number> {
      const times: number[] = []
      for (let round = 0; round < ROUNDS; round++)
        times.push(await main.evaluate(`timeOf(() => ${request(round)})`))
      return median(times)
    }
    const page = await timeOf(
      round =>
        `contactAPI.listPaged({ offset: ${Math.floor(((count - 200) * round) / ROUNDS)}, limit: 200 })`,
    )
    // Another text each time, so that no earlier answer helps.
    const search = await timeOf(
      round =>
        `Promise.all(['count', 'listPaged'].map(ask => contactAPI[ask]({ q: 'p${100 + round}@ex', limit: 200 })))`,
    )
    return {
      importing,
      wait: waits.toSorted((a, b) => b - a)[Math.floor(waits.length / 100)] ?? 0,
      page,
      search,
    }
  } finally {
    await app.close()
  }
}

const [few, some, many] = [await measure(500), await measure(5_000), await measure(50_000)]
reportRatio('a page of the table, 50,000 contacts against 500', many.page, few.page, 3)
reportRatio('a search in the table, 50,000 contacts against 500', many.search, few.search, 3)
reportRatio('importing 50,000 contacts against 5,000', many.importing, some.importing, 12)
reportRatio(
  'a request during that import (99th percentile) against a noticeable wait',
  many.wait,
  USABLE_MS,
  1,
)
