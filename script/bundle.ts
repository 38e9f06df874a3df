import { glob, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { build, type Plugin } from 'esbuild'

const WORKER = /\bworkerEntry\('([^']+)'/g

/** Puts a program of the main process into the folder, with the workers that it may start. Call it in the app's folder. */
export async function bundle(program: string, folder: string): Promise<void> {
  await build({
    // The bundler noted the working folder when it was imported.
    absWorkingDir: process.cwd(),
    entryPoints: [program, ...(await findWorkers())],
    entryNames: '[name]',
    outdir: folder,
    bundle: true,
    splitting: true,
    format: 'esm',
    platform: 'node',
    target: 'node24',
    packages: 'external',
    alias: {
      '#main': './src/main',
      '#platform': './src/platform',
      '#locales': './src/locales',
      '#test': './test',
    },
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
  for await (const file of glob('src/{main,platform}/**/*.ts')) {
    for (const [, module] of (await readFile(file, 'utf8')).matchAll(WORKER)) {
      workers.push(join(dirname(file), module!))
    }
  }
  return workers
}
