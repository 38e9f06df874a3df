import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { findAppFolder, isBundled } from './appFolder.ts'

/** What the shell runs in pages; the bridges go by the names that a window's preferences use. */
const ENTRIES = {
  shell: 'src/platform/page/shell.ts',
  pageWorld: 'src/platform/page/pageWorld.ts',
  app: 'src/bridge/app.ts',
  'key-prompt': 'src/bridge/keyPrompt.ts',
}

export type PageScripts = Record<keyof typeof ENTRIES, string>

/** Where the bundle of the app keeps them, below the app's folder. */
const BUILT_SCRIPTS = 'dist/page-scripts'

/** From the sources every run builds them anew; the bundle brings them along. */
export async function loadPageScripts(): Promise<PageScripts> {
  if (!isBundled) return bundlePageScripts()
  const folder = join(findAppFolder(), BUILT_SCRIPTS)
  return eachScript(name => readFile(join(folder, `${name}.js`), 'utf8'))
}

/** Part of making the app's bundle. */
export async function writePageScripts(): Promise<void> {
  await bundle({ write: true, minify: true })
}

async function bundlePageScripts(): Promise<PageScripts> {
  const { outputFiles = [] } = await bundle({ write: false })
  return eachScript(name => outputFiles.find(({ path }) => path.endsWith(`${name}.js`))?.text ?? '')
}

async function bundle(options: { write: boolean; minify?: boolean }) {
  const { build } = await import('esbuild')
  return build({
    ...options,
    absWorkingDir: findAppFolder(),
    entryPoints: Object.entries(ENTRIES).map(([out, source]) => ({ in: source, out })),
    outdir: BUILT_SCRIPTS,
    bundle: true,
    format: 'iife',
    target: 'chrome140',
    charset: 'utf8',
    logLevel: 'error',
  })
}

async function eachScript(read: (name: string) => string | Promise<string>): Promise<PageScripts> {
  const names = Object.keys(ENTRIES)
  const texts = await Promise.all(names.map(read))
  return Object.fromEntries(names.map((name, i) => [name, texts[i]])) as PageScripts
}
