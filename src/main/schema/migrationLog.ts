import { guarded } from '#main/foundation/failures.ts'

const TAG = '[DB Migration]'

export const migrationLog = {
  info: (message: string) => console.info(`${TAG} ${message}`),
  warn: (message: string) => console.warn(`${TAG} ${message}`),
}

/** A step that fails is logged, and the start goes on: the next one tries it again. */
export function tryStep(failure: string, step: () => void): void {
  guarded(`${TAG} ${failure}:`, step)
}

/** The same for one that puts stored rows right. It returns how many, and `done` says so in the log. */
export function repairRows(failure: string, repair: () => number, done: (count: number) => string): void {
  tryStep(failure, () => {
    const count = repair()
    if (count > 0) migrationLog.info(done(count))
  })
}
