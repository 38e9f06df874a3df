const isOn = ['1', 'true', 'yes', 'on'].includes(process.env.ZV_DEBUG_MOVE_TIMING?.toLowerCase() ?? '')

/** Logs the start and the duration of a step while `ZV_DEBUG_MOVE_TIMING` is set. */
export async function timed<T>(label: string, fields: object, step: () => Promise<T>): Promise<T> {
  if (!isOn) return step()
  console.info('[moveTiming]', `${label}.start`, fields)
  const began = performance.now()
  try {
    return await step()
  } finally {
    console.info('[moveTiming]', `${label}.total`, {
      ...fields,
      durationMs: Math.round(performance.now() - began),
    })
  }
}
