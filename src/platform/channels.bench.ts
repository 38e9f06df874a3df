import { median, reportRatio } from '#test/bench.ts'
import { startShell } from '#test/shell.ts'
import { windowBrowser } from './browser/browsers.ts'
import { channels } from './channels.ts'

/** A page's request with a small answer, against an empty call through the same pipe. */
const ROUNDS = 500

const shell = await startShell()
shell.page('main', '<title>Main</title>')
channels.handle('network:status', () => ({ online: true }))
const window = await shell.open('main')
const target = windowBrowser.targets.find(({ page }) => page === window.page)!

// Both in turns, so that a busy moment weighs on both alike.
const requests: number[] = []
const calls: number[] = []
for (let round = 0; round < ROUNDS; round++) {
  requests.push(
    await shell.hands(window).evaluate<number>(`(async () => {
      const started = performance.now()
      await channelAPI.invoke('network:status')
      return performance.now() - started
    })()`),
  )
  const started = performance.now()
  await target.call('Runtime.evaluate', { expression: '0' })
  calls.push(performance.now() - started)
}
reportRatio('a request from a page and its answer, against an empty call', median(requests), median(calls), 3)
await shell.close()
process.exit()
