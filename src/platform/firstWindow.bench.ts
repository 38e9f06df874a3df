import { rmSync, watch } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { startApp } from '#test/app.ts'
import { median, reportRatio } from '#test/bench.ts'
import { findBrowser } from './browser/findBrowser.ts'
import { launch } from './browser/launch.ts'

/** From the start of the app's process to its painted main window, against a blank window of the browser. */
const ROUNDS = 9

const program = findBrowser()!
// The app talks to its browser itself, without the test in between.
const app = await startApp({ env: { PENDRAVELL_BROWSER: program } })
const paints = () => app.log().split(/revealed via (?:first-paint|ready-to-show)/).length - 1
const profile = join(app.bus.folder, 'blank')

/** Asking the log again and again would take processor time from the app, and none from the blank window. */
function nextPaint(): Promise<void> {
  const before = paints()
  return new Promise(resolve => {
    const log = watch(join(app.profile, 'logs'), () => {
      if (paints() === before) return
      log.close()
      resolve()
    })
  })
}

async function timeOfApp(): Promise<number> {
  const painted = nextPaint()
  const started = performance.now()
  app.start()
  await painted
  const ms = performance.now() - started
  await app.kill()
  return ms
}

async function timeOfBlankWindow(): Promise<number> {
  const started = performance.now()
  const startPage = 'data:text/html,Blank'
  const { connection, process: browser, ended } = launch({ program, profile, switches: [], startPage })
  const painted = new Promise<number>(resolve => {
    connection.on('Page.lifecycleEvent', ({ name }) => {
      if (name === 'firstPaint') resolve(performance.now() - started)
    })
  })
  connection.on('Target.attachedToTarget', ({ sessionId }) => {
    connection.tell('Page.enable', {}, sessionId)
    connection.tell('Page.setLifecycleEventsEnabled', { enabled: true }, sessionId)
    connection.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
  })
  connection.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true })
  const ms = await painted
  browser.kill()
  await ended
  return ms
}

while (paints() === 0) await delay(20)
await app.kill()
await timeOfBlankWindow()
const times: [app: number[], blank: number[]] = [[], []]
for (let round = 0; round < ROUNDS; round++) {
  times[0].push(await timeOfApp())
  times[1].push(await timeOfBlankWindow())
}
reportRatio(
  'process start to painted main window, against a blank window',
  median(times[0]),
  median(times[1]),
  1.5,
)
rmSync(profile, { recursive: true, force: true })
await app.close()
