import { cp, rm, utimes, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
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

const begun = new Date()
const dist = join(resolve(process.argv[2] ?? dirname(import.meta.dirname)), 'dist')
const fresh = `${dist}.new`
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
await writeFile(join(dist, 'built'), '')
await utimes(join(dist, 'built'), begun, begun)

function remove(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 5 })
}
