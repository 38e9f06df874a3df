/**
 * Waits for the work, but no longer than the limit; the result is then what `whenLate`
 * returns or throws. The work itself goes on, and a later rejection of it is ignored.
 */
export async function withTimeout<T, Late>(
  work: Promise<T>,
  limitMs: number,
  whenLate: () => Late,
): Promise<T | Late> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise(resolve => {
    timer = setTimeout(resolve, limitMs)
  })
  try {
    return await Promise.race([work, limit.then(whenLate)])
  } finally {
    clearTimeout(timer)
  }
}
