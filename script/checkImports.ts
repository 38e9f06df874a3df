import { glob, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { FOLDER_ORDER, IMPORTS_UPWARD } from './folderOrder.ts'

/**
 * Holds the imports to the directions that docs/architecture.md gives, and refuses rings. Types may be taken from
 * anywhere. The folders have an order, which `folderOrder.ts` gives with its exceptions. It also sees to it that the
 * deletions of mails, folders and accounts stand in one file, and the writes of snoozes in another.
 */

const LOWER_FOLDERS = ['foundation', 'i18n', 'database', 'runtime', 'connections', 'identity']
const ALIAS = /^#(main|platform|bridge|pages|locales)\//
const VALUE_IMPORT = /^(?:import|export) (?!type\b)[^'=]*?from '([#.][^']+)'|\bimport\('([#.][^']+)'\)/gm

const DELETION = /\bDELETE\s+FROM\s+(mails|mailboxes|mail_accounts)\b/i

const DELETER = 'src/main/localCopy/mails/deletions.ts'

const SNOOZE_WRITE = /\b(INSERT INTO|UPDATE( OR \w+)?|DELETE FROM) snoozed_mails\b/
const SNOOZE_WRITER = 'src/main/localCopy/mails/snoozeRows.ts'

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

/** The shortest ring of imports that leads from the file back to it; empty when there is none. */
function ringOf(file: string, importsOf: ReadonlyMap<string, readonly string[]>): string[] {
  const importedFrom = new Map<string, string>()
  const open = [file]
  for (const current of open) {
    for (const next of importsOf.get(current) ?? []) {
      if (importedFrom.has(next)) continue
      importedFrom.set(next, current)
      if (next !== file) open.push(next)
    }
  }
  const ring: string[] = []
  for (let at = importedFrom.get(file); at; at = at === file ? undefined : importedFrom.get(at))
    ring.unshift(at)
  return ring
}

/** `src/main/tags/x.ts` lies in `tags`, `src/pages/reading/x.ts` in `pages/reading`, `src/pages/x.ts` in none. */
const folderOf = (path: string) => /^src\/(?:main\/(\w+)|(pages\/\w+))\//.exec(path)?.slice(1).find(Boolean)
const folderImports = new Map<string, string>()

const importsOf = new Map<string, string[]>()
for await (const file of glob('src/**/*.{ts,vue}')) {
  if (/\.(test|bench)\.ts$/.test(file)) continue
  const imported: string[] = []
  importsOf.set(file, imported)
  const text = await readFile(file, 'utf8')
  const [, table] = (file !== DELETER && DELETION.exec(text)) || []
  if (table) {
    console.log(`${file} deletes from ${table}: use ${DELETER}, and ask what must stay`)
    process.exitCode = 1
  }
  if (file !== SNOOZE_WRITER && !isIn(file, 'main/schema') && SNOOZE_WRITE.test(text)) {
    console.log(`${file} writes snoozed_mails: use ${SNOOZE_WRITER}`)
    process.exitCode = 1
  }
  for (const [, named, loaded] of text.matchAll(VALUE_IMPORT)) {
    const module = named ?? loaded!
    const path = ALIAS.test(module) ? `src/${module.slice(1)}` : join(dirname(file), module)
    // What is loaded on demand may well lead back.
    if (named) imported.push(path)
    // Declarations that pages share import nothing, so they bind no folder to another.
    const [owner, other] = [folderOf(file), folderOf(path)]
    if (named && owner && other && owner !== other && !/\/settings\.ts$|\/shared\//.test(path))
      folderImports.set(`${owner} ${other}`, `${file} imports ${module}`)
    const why = refusal(file, path)
    if (!why) continue
    console.log(`${file} imports ${module}: ${why}`)
    process.exitCode = 1
  }
}

const rings = [...importsOf.keys()].map(file => ringOf(file, importsOf)).filter(ring => ring.length > 0)
if (rings.length > 0) {
  const shortest = rings.reduce((one, other) => (other.length < one.length ? other : one))
  console.log(`These import each other in a ring: ${[...shortest, shortest[0]].join(' → ')}`)
  process.exitCode = 1
}

const upward = new Set(
  IMPORTS_UPWARD.flatMap(([from, to]) => to.split(' ').map(folder => `${from} ${folder}`)),
)
for (const [pair, example] of folderImports) {
  const [from, to] = pair.split(' ').map(folder => FOLDER_ORDER.indexOf(folder)) as [number, number]
  if ((from > to && to >= 0) || upward.delete(pair)) continue
  console.log(`${example}, but ${pair.replace(' ', ' stands below ')} in script/folderOrder.ts`)
  process.exitCode = 1
}
for (const pair of upward) {
  console.log(`${pair.replace(' ', ' no longer imports ')}: take that out of script/folderOrder.ts`)
  process.exitCode = 1
}
