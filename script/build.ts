import { glob, readFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { build as bundle, type Plugin } from 'esbuild'
import { build as buildPages } from 'vite'
import { writePageScripts } from '#platform/browser/pageScripts.ts'
import { writeLicenses } from './licenses.ts'
import { writeX11Icon } from './x11Icon.ts'

/**
 * Makes the app's bundle: pages, page scripts, the main process and its workers. It goes to
 * the folder "dist" of the app, or of the folder that the first argument names.
 */

const WORKER = /\bworkerEntry\('([^']+)'/g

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
  bundleMainProcess(),
])
await writeLicenses(dist)

async function bundleMainProcess(): Promise<void> {
  await bundle({
    // The bundler noted the working folder when it was imported.
    absWorkingDir: process.cwd(),
    entryPoints: ['src/main/app/main.ts', ...(await findWorkers())],
    entryNames: '[name]',
    outdir: dist,
    bundle: true,
    splitting: true,
    format: 'esm',
    platform: 'node',
    target: 'node24',
    packages: 'external',
    alias: { '#main': './src/main', '#platform': './src/platform', '#locales': './src/locales' },
    plugins: [httpWithoutFetch()],
    // Less to read at the start and to keep; the names stay, for the stack traces in the log.
    minifyWhitespace: true,
    lineLimit: 200,
    sourcemap: true,
    logLevel: 'warning',
  })
}

/** An import of "node:http" reads all its members, and those for WebSocket load the whole of `fetch`. */
function httpWithoutFetch(): Plugin {
  return {
    name: 'http-without-fetch',
    setup(build) {
      build.onResolve({ filter: /^node:http$/ }, ({ path }) => ({ path, namespace: 'built-in' }))
      build.onLoad({ filter: /./, namespace: 'built-in' }, ({ path }) => ({
        contents: `module.exports = process.getBuiltinModule('${path}')`,
      }))
    },
  }
}

/** Worker threads and child processes start from files of their own. */
async function findWorkers(): Promise<string[]> {
  const workers: string[] = []
  for await (const file of glob('src/main/**/*.ts')) {
    for (const [, module] of (await readFile(file, 'utf8')).matchAll(WORKER)) {
      workers.push(join(dirname(file), module!))
    }
  }
  return workers
}
