import { errorMessage } from '#main/foundation/failures.ts'

/** For requests that never reject: a failure is logged under the channel's name and becomes the answer. */
export async function answering<A>(
  channel: string,
  work: () => A | Promise<A>,
): Promise<A | { ok: false; error: string }> {
  try {
    return await work()
  } catch (error) {
    console.error(`${channel} failed`, error)
    return { ok: false, error: errorMessage(error) }
  }
}
