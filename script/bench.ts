import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { dirname, relative } from 'node:path'
import { startVirtualDisplay } from '#test/servers/display.ts'
import { startSessionBus } from '#test/servers/sessionBus.ts'
import { findFiles } from './findFiles.ts'

/** One after the other, so that no benchmark disturbs the next. */
const root = dirname(import.meta.dirname)
const paths = process.argv.slice(2).map(path => relative(root, path))
process.chdir(root)

const bus = await startSessionBus()
const display = await startVirtualDisplay()
try {
  for (const file of await findFiles('.bench.ts', paths)) {
    console.log(`\n${file}`)
    // Its young generation is bounded as the app's is, see `script/start`.
    const command = ['--max-semi-space-size=16', file]
    const [code] = await once(spawn(process.execPath, command, { stdio: 'inherit' }), 'close')
    if (code !== 0) process.exitCode = 1
  }
} finally {
  await display.stop()
  await bus.stop()
}
