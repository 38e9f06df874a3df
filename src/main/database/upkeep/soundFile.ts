import { fork } from 'node:child_process'
import { once } from 'node:events'
import { workerEntry } from '#platform/workerEntry.ts'
import type { IntegrityCheckTarget, IntegrityReport } from './integrityCheckProcess.ts'

/** Reads a database file from end to end, in a process of its own. Rejects when it is stopped. */
export async function isDatabaseFileSound(
  path: string,
  key: string | null,
  stop?: AbortSignal,
): Promise<boolean> {
  const child = fork(workerEntry('./integrityCheckProcess.ts', import.meta.url), {
    execArgv: [],
    signal: stop,
  })
  let isSound = false
  child.on('message', (report: IntegrityReport) => {
    isSound = report.ok
  })
  child.send({ path, key } satisfies IntegrityCheckTarget)
  await once(child, 'close')
  return isSound
}
