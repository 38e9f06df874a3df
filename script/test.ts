import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { BUILD_VARIABLE, buildOnce } from '#test/app/buildOnce.ts'
import { TAP_SWITCHES } from '#test/app/tapProtocol.ts'
import { buildTestPages, PAGES_VARIABLE } from '#test/pages/buildTestPages.ts'
import { startVirtualDisplay } from '#test/servers/display.ts'
import { startSessionBus } from '#test/servers/sessionBus.ts'
import { findFiles } from './findFiles.ts'
import { takeLargerPages } from './largerPages.ts'
import { pairsOfCores } from './pairsOfCores.ts'
import { runTestFiles } from './runTestFiles.ts'

const CHECKS: [name: string, program: string, ...args: string[]][] = [
  ['types', 'tsc', '-p', '.'],
  ['types of the pages', 'vue-tsc', '--noEmit', '-p', 'src/pages'],
  ['types of the page scripts', 'tsc', '--noEmit', '-p', 'src/platform/page'],
  ['directions of the imports', 'node', 'script/checkImports.ts'],
  ['style', 'biome', 'check', '--colors=off', '--max-diagnostics=30'],
]

const STARTS_BROWSER = /#test\/(app|shell|pages\/)|\bstartApp\w*\(/
const STARTS_PROCESSES = /#test\/(servers|processes)\/|[dD]ovecot|child_process/

/** A stand-in for a graphics card costs time. */
const WITHOUT_GRAPHICS_CARD = '--disable-gpu --disable-software-rasterizer'

/** More are no accident. */
const MOST_UNSTEADY_FILES = 6

const root = dirname(import.meta.dirname)
const paths = process.argv.slice(2).map(path => relative(root, path))
process.chdir(root)
process.env.PATH = `${dirname(process.execPath)}:${join(root, 'node_modules/.bin')}:${process.env.PATH}`

const files = await findFiles('.test.ts', paths)
const [browsers, servers, others] = intoQueues(files)
const checks = paths.length ? Promise.resolve<string[]>([]) : runChecks()
await buildForAll()
const havePassed = await runTests()
const failed = await checks
if (!havePassed) failed.push('tests')
if (failed.length) console.log(`\nFailed: ${failed.join(', ')}`)
process.exitCode = failed.length ? 1 : 0

async function runChecks(): Promise<string[]> {
  const results = await Promise.all(
    CHECKS.map(async ([name, program, ...args]) => {
      const started = Date.now()
      const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'] })
      let output = ''
      for (const stream of [child.stdout, child.stderr]) {
        stream.setEncoding('utf8').on('data', text => {
          output += text
        })
      }
      const [code] = await once(child, 'close')
      console.log(`${code === 0 ? '✔' : '✖'} ${name} (${((Date.now() - started) / 1000).toFixed(1)} s)`)
      if (code !== 0) console.log(output)
      return code === 0 ? [] : [name]
    }),
  )
  return results.flat()
}

/** A single file makes its own build if it needs any. */
async function buildForAll(): Promise<void> {
  if (browsers.length <= 1) return
  const [app, pages] = await Promise.all([buildOnce().catch(() => ''), buildTestPages().catch(() => '')])
  process.env[BUILD_VARIABLE] = app
  process.env[PAGES_VARIABLE] = pages
  // Hundreds of processes load the same modules.
  if (app) process.env.NODE_COMPILE_CACHE = join(app, 'compiled')
}

/** All at once, on a desktop of their own that leaves the user's alone. */
async function runTests(): Promise<boolean> {
  const bus = await startSessionBus()
  const display = await startVirtualDisplay()
  if (!paths.length) takeLargerPages()
  process.env[TAP_SWITCHES] = WITHOUT_GRAPHICS_CARD
  try {
    const failed = await runTestFiles(layLanes(), paths.length ? [] : pairsOfCores())
    return failed.length === 0 || (await passAlone(failed))
  } finally {
    await display.stop()
    await bus.stop()
  }
}

/**
 * One for each core. A file with a browser keeps more than one busy: with more than half of the lanes for those,
 * all take longer. Each lane goes on with what is left of the others, so that all end together.
 */
function layLanes(): string[][][] {
  const cores = availableParallelism()
  return [
    ...Array(Math.ceil(cores / 2)).fill([browsers, servers, others]),
    ...Array(Math.round(cores / 4)).fill([servers, others]),
    ...Array(Math.floor(cores / 4)).fill([others, servers]),
  ]
}

/**
 * Dozens of browsers and servers share the machine in a whole run, and now and then one of them
 * starves. A few failed files get a second run in which they have the machine for themselves.
 */
async function passAlone(files: string[]): Promise<boolean> {
  if (paths.length || files.length > MOST_UNSTEADY_FILES) return false
  console.log('\n════ Once more, one after the other')
  const failedAgain = await runTestFiles([[[...files]]])
  const unsteady = files.filter(file => !failedAgain.includes(file))
  if (unsteady.length) console.log(`Unsteady, failed only beside other tests: ${unsteady.join(', ')}`)
  return failedAgain.length === 0
}

/** In each queue the longest text first, which mostly takes longest. */
function intoQueues(files: string[]): [browsers: string[], servers: string[], others: string[]] {
  const queues: [string[], string[], string[]] = [[], [], []]
  const texts = files.map(file => ({ file, text: readFileSync(file, 'utf8') }))
  for (const { file, text } of texts.sort((a, b) => b.text.length - a.text.length)) {
    queues[STARTS_BROWSER.test(text) ? 0 : STARTS_PROCESSES.test(text) ? 1 : 2].push(file)
  }
  return queues
}
