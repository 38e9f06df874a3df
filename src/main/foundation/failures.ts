/** The text of whatever was thrown. */
export function errorMessage(error: unknown, whenEmpty = 'Unknown error'): string {
  const hasFields = typeof error === 'object' && error !== null
  return String((hasFields ? (error as Partial<Error>).message : error) ?? '') || whenEmpty
}

/** The error's code, such as "ENOENT" or "SQLITE_BUSY"; empty without one. */
export function codeOf(error: unknown): string {
  return String(Object(error).code ?? '')
}

/**
 * Runs work whose failure must not stop the caller: the error is logged behind `logText`
 * and the result is `fallback`. Asynchronous work gives a promise that never rejects.
 */
export function guarded<T, F = undefined>(
  logText: string,
  work: () => Promise<T>,
  fallback?: F,
): Promise<T | F>
export function guarded<T, F = undefined>(logText: string, work: () => T, fallback?: F): T | F
export function guarded(logText: string, work: () => unknown, fallback?: unknown): unknown {
  const fail = (error: unknown) => {
    console.error(logText, error)
    return fallback
  }
  try {
    const result = work()
    return result instanceof Promise ? result.catch(fail) : result
  } catch (error) {
    return fail(error)
  }
}

export interface Failure {
  success: false
  error: string
}

/** Like `guarded`, for a page that gets the error's text as its answer. */
export async function answerOrFailure<A>(logText: string, work: () => A | Promise<A>): Promise<A | Failure> {
  try {
    return await work()
  } catch (error) {
    console.error(logText, error)
    return { success: false, error: errorMessage(error) }
  }
}
