import { readFileSync } from 'node:fs'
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

/** Where the bundle of the app keeps them. */
const BUILT_SCRIPTS = 'page-scripts'

/** From the sources every run builds them again; the bundle brings them along and has them at once. */
export function loadPageScripts(): PageScripts | Promise<PageScripts> {
  if (!isBundled) return bundlePageScripts()
  const folder = join(findAppFolder(), 'dist', BUILT_SCRIPTS)
  return eachScript(name => readFileSync(join(folder, `${name}.js`), 'utf8'))
}

/** Part of making the app's bundle. */
export async function writePageScripts(dist: string): Promise<void> {
  await bundle({ write: true, minify: true, outdir: join(dist, BUILT_SCRIPTS) })
}

async function bundlePageScripts(): Promise<PageScripts> {
  const { outputFiles = [] } = await bundle({ write: false, outdir: BUILT_SCRIPTS })
  return eachScript(name => outputFiles.find(({ path }) => path.endsWith(`${name}.js`))?.text ?? '')
}

async function bundle(options: { write: boolean; outdir: string; minify?: boolean }) {
  const { build } = await import('esbuild')
  return build({
    ...options,
    absWorkingDir: findAppFolder(),
    entryPoints: Object.entries(ENTRIES).map(([out, source]) => ({ in: source, out })),
    bundle: true,
    format: 'iife',
    target: 'chrome140',
    charset: 'utf8',
    logLevel: 'error',
  })
}

function eachScript(read: (name: string) => string): PageScripts {
  return Object.fromEntries(Object.keys(ENTRIES).map(name => [name, read(name)])) as PageScripts
}
