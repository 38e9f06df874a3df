import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findBrowser } from '#platform/browser/findBrowser.ts'

/**
 * Runs a script on a file:// page of the real browser, which keeps its profile in "Default" below the folder.
 * Each start turns the journal of the one before into a table.
 */
export function runInBrowser(folder: string, script: string): void {
  const program = findBrowser()
  if (!program) throw new Error('This test needs a Chromium-family browser')
  const page = join(folder, 'page.html')
  writeFileSync(page, `<meta charset="utf-8"><script>${script}</script>`)
  const switches = [
    '--headless=new',
    '--no-sandbox',
    '--disable-background-networking',
    '--password-store=basic',
  ]
  execFileSync(program, [...switches, `--user-data-dir=${folder}`, '--dump-dom', pathToFileURL(page).href], {
    stdio: 'ignore',
  })
}
