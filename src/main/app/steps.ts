import { isLeaving } from '#main/runtime/exitState.ts'

/** One line of the start-up tables. */
export interface Step {
  run: () => unknown
  /**
   * What the log says when the step fails; the start then goes on. A step without
   * it ends the start when it throws.
   */
  ifItFails?: string
  level?: 'error' | 'warn'
  /** Started and left running; needs `ifItFails`. */
  inBackground?: boolean
}

/** Runs the steps one after another, in their order, until the app is told to quit. */
export async function runSteps(steps: readonly Step[]): Promise<void> {
  for (const step of steps) {
    if (isLeaving()) return
    if (step.inBackground) void runStep(step)
    else await runStep(step)
  }
}

async function runStep({ run, ifItFails, level = 'error' }: Step): Promise<void> {
  try {
    await run()
  } catch (error) {
    // What fails because the database was closed under it goes on at the next start.
    if (isLeaving()) return
    if (ifItFails === undefined) throw error
    console[level](ifItFails, error)
  }
}
