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

/** Runs the steps one after another, in their order. */
export async function runSteps(steps: readonly Step[]): Promise<void> {
  for (const step of steps) {
    if (step.inBackground) void runStep(step)
    else await runStep(step)
  }
}

async function runStep({ run, ifItFails, level = 'error' }: Step): Promise<void> {
  try {
    await run()
  } catch (error) {
    if (ifItFails === undefined) throw error
    console[level](ifItFails, error)
  }
}
