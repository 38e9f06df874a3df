import type { Failure } from './channels.ts'

/** A page gets the failure as an answer; its request never fails. */
export async function answerOrFailure<A>(logText: string, work: () => A | Promise<A>): Promise<A | Failure> {
  try {
    return await work()
  } catch (error) {
    console.error(`${logText}:`, error)
    return { success: false, error: (error as Error).message || 'Unknown error' }
  }
}
