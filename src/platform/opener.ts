/*
 * Opens addresses and files with the user's programs, and previews files in Quick Look panels.
 * Both ways of opening meet in `open`, which resolves to a text instead of rejecting: `openPath`
 * passes it on, `openExternal` throws it. The scripted system is asked first, and `xdg-open` runs
 * only without one.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { resolve } from 'node:path'
import { scriptedSystem } from './systems/system.ts'
import type { Opener } from './types.ts'

/** Some programs stay in the foreground of the command that opens them. */
const OPENED_AFTER_MS = 2_000

const REASONS: Record<number, string> = {
  2: 'The file does not exist',
  3: 'No program for it was found',
  4: 'The program for it could not be started',
}

const panels = new Set<ChildProcess>()

export const opener: Opener = {
  async openExternal(url) {
    // A text that is no address makes `new URL` throw, which rejects the promise before anything
    // is started.
    const problem = await open(new URL(url).href)
    if (problem) throw new Error(problem)
  },
  openPath: path => open(resolve(path)),
  async quickLook(path) {
    const panel = spawn('/usr/bin/qlmanage', ['-p', resolve(path)], { stdio: 'ignore' })
    // Rejects if the command can't be started, so only running panels get into the set.
    await once(panel, 'spawn')
    panel.unref()
    panels.add(panel)
    panel.once('exit', () => panels.delete(panel))
  },
  closeQuickLook() {
    for (const panel of panels) panel.kill()
  },
}

/** Returns the empty text, or what went wrong. */
function open(target: string): Promise<string> {
  const system = scriptedSystem()
  if (system) {
    return system.open(target).then(
      () => '',
      error => (error as Error).message,
    )
  }
  return new Promise(done => {
    const child = spawn('xdg-open', [target], { detached: true, stdio: 'ignore' })
    const timer = setTimeout(done, OPENED_AFTER_MS, '')
    child.unref()
    child.once('error', error => finish(error.message))
    // Code 0 gives the empty text, 3 'No program for it was found', 1 'xdg-open failed with code
    // 1'.
    child.once('exit', code => finish(code ? (REASONS[code] ?? `xdg-open failed with code ${code}`) : ''))
    function finish(problem: string): void {
      clearTimeout(timer)
      done(problem)
    }
  })
}
