/*
 * Compares the time from launch to painted main window for a database of 200,000 mails with that
 * for an empty one, by the medians of nine starts each.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { TestApp } from '#test/app.ts'
import { median, reportRatio } from '#test/bench.ts'
import { startFilledApp } from '#test/filledApp.ts'
import { storeManyMails } from '#test/mail/manyMails.ts'

const MAILS = 200_000
const ROUNDS = 9

/** An app as users have it, closed, with that many mails in its encrypted database. */
async function prepareApp(mails: number): Promise<TestApp> {
  const app = await startFilledApp(() => storeManyMails(mails))
  await untilPainted(app, 1)
  await app.kill()
  return app
}

async function untilPainted(app: TestApp, times: number): Promise<void> {
  // Splitting gives one piece more than there are matches: with `times` 1, no paint gives one
  // piece and waits, one paint gives two and ends the loop.
  while (app.log().split(/revealed via (?:first-paint|ready-to-show)/).length <= times) await delay(2)
}

/**
 * How many paints each app's log already holds. The default is 1, for the start in `prepareApp`.
 */
const starts = new Map<TestApp, number>()

async function timeOfStart(app: TestApp): Promise<number> {
  const earlier = starts.get(app) ?? 1
  starts.set(app, earlier + 1)
  const startedAt = performance.now()
  app.start()
  await untilPainted(app, earlier + 1)
  const ms = performance.now() - startedAt
  await app.kill()
  return ms
}

const full = await prepareApp(MAILS)
const empty = await prepareApp(0)
const times: [full: number[], empty: number[]] = [[], []]
// The two apps take turns, so that a slowdown of the machine falls on both.
for (let round = 0; round < ROUNDS; round++) {
  times[0].push(await timeOfStart(full))
  times[1].push(await timeOfStart(empty))
}
reportRatio(
  `start to painted main window with ${MAILS} mails, against an empty database`,
  median(times[0]),
  median(times[1]),
  1.2,
)
await Promise.all([full.close(), empty.close()])
