import { fork } from 'node:child_process'
import { once } from 'node:events'
import { workerEntry } from '#platform/workerEntry.ts'
import type { IntegrityCheckTarget, IntegrityReport } from './integrityCheckProcess.ts'

/** Reads a database file from end to end, in a process of its own. Throws when that ends before it has an answer. */
export async function isDatabaseFileSound(path: string, key: string | null): Promise<boolean> {
  const report = await reportOn(path, key)
  if (!report) throw new Error('The check of the database was cut short.')
  return report.ok
}

/** False also where the check could not be made. */
export async function isDatabaseFileDamaged(path: string, key: string | null): Promise<boolean> {
  const report = await reportOn(path, key)
  return report?.ok === false && ('rows' in report || /malformed|disk I\/O error/.test(report.error))
}

async function reportOn(path: string, key: string | null): Promise<IntegrityReport | undefined> {
  const child = fork(workerEntry('./integrityCheckProcess.ts', import.meta.url), { execArgv: [] })
  let report: IntegrityReport | undefined
  child.on('message', (message: IntegrityReport) => {
    report = message
  })
  child.send({ path, key } satisfies IntegrityCheckTarget)
  await once(child, 'close')
  return report
}
