import { dirname, join, resolve } from 'node:path'
import { build as buildPages } from 'vite'
import { writePageScripts } from '#platform/browser/pageScripts.ts'
import { bundle } from './bundle.ts'
import { writeLicenses } from './licenses.ts'
import { writeX11Icon } from './x11Icon.ts'

/**
 * Makes the app's bundle: pages, page scripts, the main process and its workers. It goes to
 * the folder "dist" of the app, or of the folder that the first argument names.
 */

const dist = join(resolve(process.argv[2] ?? dirname(import.meta.dirname)), 'dist')
process.chdir(dirname(import.meta.dirname))
await Promise.all([
  buildPages({
    configFile: 'src/pages/vite.config.ts',
    logLevel: 'warn',
    build: { outDir: join(dist, 'pages') },
  }),
  writePageScripts(dist),
  writeX11Icon(dist),
  bundle('src/main/app/main.ts', dist),
])
await writeLicenses(dist)
