import type { MigrationLog } from './migrationLog.ts'

/** Runs a repair that counts what it put right. A failed one counts 0; the next start tries it again. */
export function countRepaired(log: MigrationLog, failure: string, repair: () => number): number {
  try {
    return repair()
  } catch (error) {
    log.error?.(failure, error)
    return 0
  }
}
