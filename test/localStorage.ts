import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { globSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findBrowser } from '#platform/browser/findBrowser.ts'

const MOST_STARTS = 5

/**
 * Runs a script on a file:// page of the real browser, which keeps its profile in "Default" below the folder.
 * Each start turns the journal of the one before into a table. The browser does not wait for its storage process, which
 * on a busy machine ends with nothing written: the script then runs again.
 */
export function runInBrowser(folder: string, script: string): void {
  const program = findBrowser()
  if (!program) throw new Error('This test needs a Chromium-family browser')
  const page = join(folder, 'page.html')
  const mark = randomUUID()
  const last = `localStorage.mark = "${mark}"`
  writeFileSync(page, `<meta charset="utf-8"><script>${script}</script><script>${last}</script>`)
  const switches = [
    '--headless=new',
    '--no-sandbox',
    '--disable-background-networking',
    '--password-store=basic',
  ]
  const isStored = () =>
    globSync(join(folder, 'Default/Local Storage/leveldb/*.log')).some(file =>
      readFileSync(file).includes(mark),
    )
  for (let starts = 0; !isStored(); starts++) {
    if (starts === MOST_STARTS) throw new Error('The browser does not store what the page writes')
    const words = [...switches, `--user-data-dir=${folder}`, '--dump-dom', pathToFileURL(page).href]
    // Read to its end, which comes once the last of the browser's processes has closed it.
    execFileSync(program, words, { stdio: ['ignore', 'pipe', 'ignore'] })
  }
}
