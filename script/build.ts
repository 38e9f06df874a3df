import { existsSync, statSync } from 'node:fs'
import { cp, rm, utimes, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import Database from 'better-sqlite3-multiple-ciphers'
import { build as buildPages } from 'vite'
import { writePageScripts } from '#platform/browser/pageScripts.ts'
import { bundle } from './bundle.ts'
import { writeLicenses } from './licenses.ts'
import { writeX11Icon } from './x11Icon.ts'

/**
 * Makes the app's bundle: pages, page scripts, the main process and its workers. It goes to
 * the folder "dist" of the app, or of the folder that the first argument names. What was built
 * there before stays until the new bundle is whole.
 */

const LONGEST_BUILD_MS = 300_000

const dist = join(resolve(process.argv[2] ?? dirname(import.meta.dirname)), 'dist')
const fresh = `${dist}.new`
const built = join(dist, 'built')
// Of two starts at once, the second waits for the first and takes what that one has built. The lock goes with its process.
const lock = new Database(`${dist}.lock`, { timeout: LONGEST_BUILD_MS })
lock.exec('BEGIN EXCLUSIVE')
if (existsSync(built) && statSync(built).ctimeMs > performance.timeOrigin) process.exit()

const begun = new Date()
process.chdir(dirname(import.meta.dirname))
await remove(fresh)
await Promise.all([
  buildPages({
    configFile: 'src/pages/vite.config.ts',
    logLevel: 'warn',
    build: { outDir: join(fresh, 'pages') },
  }),
  writePageScripts(fresh),
  writeX11Icon(fresh),
  bundle('src/main/app/main.ts', fresh),
])
await writeLicenses(fresh)
await remove(dist)
// Windows may refuse to rename a folder whose files are new.
await cp(fresh, dist, { recursive: true })
await remove(fresh)
// A source that has changed meanwhile is newer than this.
await writeFile(built, '')
await utimes(built, begun, begun)
lock.close()

function remove(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 5 })
}
