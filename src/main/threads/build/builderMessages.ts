import type { BuildJob, BuildPlan } from './buildPlan.ts'

/** The fields of the counters that a build shares with its watchdog. */
export const PROGRESS_ROUNDS = 0
export const PROGRESS_STEP = 1
export const PROGRESS_DONE = 2

export interface BuildRequest {
  job: BuildJob
  progress: Int32Array
}

export type BuildReply = { result: BuildPlan } | { error: string }

/** From this size on a build leaves tens of megabytes behind, which the worker then gives back. */
export const LARGE_BUILD_MAILS = 20_000
