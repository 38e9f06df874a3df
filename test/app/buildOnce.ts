import { once } from 'node:events'
import { cpSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { privateFolder, startProcess } from '../servers/process.ts'

/** Names a build that somebody else has made for this run. */
export const BUILD_VARIABLE = 'TEST_APP_BUILD'

const root = join(import.meta.dirname, '../..')
let built: Promise<string> | null = null

/**
 * An app folder with a build of the sources as they stand now, apart from everybody's
 * "dist". It is made once for each run of the tests and goes with the process that made it.
 */
export function buildOnce(): Promise<string> {
  const given = process.env[BUILD_VARIABLE]
  built ??= given ? Promise.resolve(given) : build()
  return built
}

async function build(): Promise<string> {
  const folder = privateFolder()
  cpSync(join(root, 'package.json'), join(folder, 'package.json'))
  for (const name of ['node_modules', 'src', 'CHANGELOG.md'])
    symlinkSync(join(root, name), join(folder, name))
  const { child, output } = startProcess(process.execPath, [join(root, 'script/build.ts'), folder], {
    folder,
    asTester: true,
  })
  // Nothing else may keep this process waiting for it.
  child.ref()
  const [code] = await once(child, 'exit')
  if (code !== 0) throw new Error(`The app can't be built:\n${output()}`)
  return folder
}
