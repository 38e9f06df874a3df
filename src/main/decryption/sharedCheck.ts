import { errorMessage } from '#main/foundation/failures.ts'
import type { VerifyAnswer } from './channels.ts'

export type RunningChecks = Map<number, Promise<VerifyAnswer>>

/** Lets callers who ask for the same mail at the same time share one check of its signature. Never rejects. */
export function sharedCheck(
  running: RunningChecks,
  pid: number,
  check: () => Promise<VerifyAnswer>,
): Promise<VerifyAnswer> {
  const shared =
    running.get(pid) ??
    check()
      .catch((error): VerifyAnswer => {
        console.error(`[signature] checking pid=${pid} failed:`, error)
        return { ok: false, error: errorMessage(error) }
      })
      .finally(() => running.delete(pid))
  running.set(pid, shared)
  return shared
}
