import { glob, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'

/** Holds the imports to the directions that docs/architecture.md gives. Types may be taken from anywhere. */

const LOWER_FOLDERS = ['foundation', 'i18n', 'database', 'runtime', 'connections']
const ALIAS = /^#(main|platform|bridge|pages|locales)\//
const VALUE_IMPORT = /^(?:import|export) (?!type\b)[^'=]*?from '([#.][^']+)'|\bimport\('([#.][^']+)'\)/gm

const isIn = (path: string, ...folders: string[]) => folders.some(folder => path.startsWith(`src/${folder}/`))
const isLower = (path: string) => isIn(path, ...LOWER_FOLDERS.map(folder => `main/${folder}`))
/** Modules that need neither Node.js nor the database say so by their place or their name. */
const isForPages = (path: string) =>
  isIn(path, 'main/foundation', 'main/i18n') || /\/settings\.ts$|\/shared\//.test(path)

function refusal(from: string, to: string): string | undefined {
  if (isIn(to, 'main/app') && !isIn(from, 'main/app')) return 'nothing imports app'
  if (isIn(from, 'platform') && isIn(to, 'main', 'pages', 'bridge')) return 'the platform stands alone'
  if (isIn(from, 'main') && isIn(to, 'pages', 'bridge')) return 'the main process imports no page code'
  if (isLower(from) && isIn(to, 'main') && !isLower(to)) return 'a lower folder imports no feature'
  const runsInPage = isIn(from, 'pages') || (isForPages(from) && !isLower(from))
  if (runsInPage && isIn(to, 'main', 'platform') && !isForPages(to)) return 'pages cannot run this module'
}

for await (const file of glob('src/**/*.{ts,vue}')) {
  if (/\.(test|bench)\.ts$/.test(file)) continue
  for (const [, named, loaded] of (await readFile(file, 'utf8')).matchAll(VALUE_IMPORT)) {
    const module = named ?? loaded!
    const why = refusal(file, ALIAS.test(module) ? `src/${module.slice(1)}` : join(dirname(file), module))
    if (!why) continue
    console.log(`${file} imports ${module}: ${why}`)
    process.exitCode = 1
  }
}
