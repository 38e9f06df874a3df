import { join } from 'node:path'
import { privateFolder } from '../servers/process.ts'

/** Names a build of the pages that somebody else has made for this run. */
export const PAGES_VARIABLE = 'TEST_PAGES_BUILD'

/** Hundreds of windows load them, and errors still name their functions. */
const WITHOUT_BLANKS = { mangle: false, compress: false, codegen: { removeWhitespace: true } }

/** The folder with the pages and the gallery as they stand now. It goes with the process that made it. */
export async function buildTestPages(): Promise<string> {
  const given = process.env[PAGES_VARIABLE]
  if (given) return given
  const { build } = await import('vite')
  const outDir = join(privateFolder(), 'pages')
  await build({
    configFile: join(import.meta.dirname, '../../src/pages/vite.config.ts'),
    mode: 'test',
    logLevel: 'warn',
    build: { outDir, rolldownOptions: { output: { minify: WITHOUT_BLANKS } } },
  })
  return outDir
}
