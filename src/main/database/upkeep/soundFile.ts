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
  return (await reportOn(path, key, stop))?.ok === true
}

/** False also where the check could not be made. */
export async function isDatabaseFileDamaged(path: string, key: string | null): Promise<boolean> {
  const report = await reportOn(path, key)
  return report?.ok === false && ('rows' in report || report.error.includes('malformed'))
}

async function reportOn(
  path: string,
  key: string | null,
  stop?: AbortSignal,
): Promise<IntegrityReport | undefined> {
  const child = fork(workerEntry('./integrityCheckProcess.ts', import.meta.url), {
    execArgv: [],
    signal: stop,
  })
  let report: IntegrityReport | undefined
  child.on('message', (message: IntegrityReport) => {
    report = message
  })
  child.send({ path, key } satisfies IntegrityCheckTarget)
  await once(child, 'close')
  return report
}
