/*
 * Measures how much more memory the app needs than a blank browser window. It fills a mailbox,
 * starts the app once to get the one-time work done, then starts it again, opens the first mail
 * and lets it settle before reading. The steps share one app and must run in this order.
 */
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { findBrowser } from '#platform/browser/findBrowser.ts'
import { launch } from '#platform/browser/launch.ts'
import { reportRatio } from '#test/bench.ts'
import { startFilledApp } from '#test/filledApp.ts'
import { storeWholeMailbox } from '#test/mail/wholeMailbox.ts'
import { eventually } from '#test/pages/hands.ts'
import { familyOf, readOfProcess } from '#test/processTree.ts'

const MAILS = 50_000
const MOST_MEGABYTES = 250
/** What a start does once with new mails, such as forming their conversations. */
const FIRST_START_MS = 30_000
/** The work that follows a start is done by then. */
const SETTLE_MS = 90_000

/** What the process and its children use. Shared pages count once. */
const megabytesOf = (pid: number) =>
  familyOf(pid)
    .map(one => Number(/^Pss:\s+(\d+)/m.exec(readOfProcess(one, 'smaps_rollup'))?.[1] ?? 0) / 1024)
    .reduce((sum, own) => sum + own)

const app = await startFilledApp(() =>
  storeWholeMailbox({ mails: MAILS, folders: 30, tags: 10, rules: 10, contacts: 2_000 }),
)
await (await app.window()).until(`document.querySelector('.mail-list [role=option]')`)
await delay(FIRST_START_MS)
await app.kill()

app.start()
const main = await app.window()
await eventually(async () => (await main.names('option')).length > 0, 'the list shows')
await main.click('option', (await main.names('option'))[0]!)
await delay(SETTLE_MS)
/**
 * Read before the kill, since the figures come from the running processes.
 */
const ofApp = megabytesOf(app.pid())
await app.kill()

const blank = launch({
  program: findBrowser()!,
  profile: join(app.bus.folder, 'blank'),
  switches: [],
  startPage: 'data:text/html,Blank',
})
await delay(10_000)
const ofBlank = megabytesOf(blank.process.pid!)
blank.process.kill()
await blank.ended

// With 430 MB for the app and 200 MB for the blank browser, 230 MB would be held against the bound
// of 250.
reportRatio(
  `memory with one window on ${MAILS} mails beyond that of a blank window, against its bound`,
  ofApp - ofBlank,
  MOST_MEGABYTES,
  1,
  megabytes => `${megabytes.toFixed(0)} MB`,
)
// Comes last because the blank browser keeps its profile in this app's folder.
await app.close()
