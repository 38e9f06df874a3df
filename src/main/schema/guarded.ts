import type { MigrationLog } from '#main/schema/migrationLog.ts'

/** Runs a step that must not keep the app from starting; what it left undone, the next start tries again. */
export function guarded(failure: string, step: () => void): void {
  try {
    step()
  } catch (error) {
    console.error(failure, error)
  }
}

/** The same for a repair that counts what it put right; a failed one counts 0. */
export function countRepaired(log: MigrationLog, failure: string, repair: () => number): number {
  try {
    return repair()
  } catch (error) {
    log.error?.(failure, error)
    return 0
  }
}
