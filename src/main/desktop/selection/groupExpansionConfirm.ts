/*
 * Asks a window whether a group action may go on, and holds the promise until the answer comes
 * back as a separate request. The two are matched by requestId through pending. The answer, the
 * timeout and the closing of the page all end in the same settle, which removes the entry, so a
 * late or second answer is reported as not handled.
 */
import type { Handlers } from '#main/runtime/requests.ts'
import { sendTo } from '#main/runtime/windowEvents.ts'
import type { Page } from '#platform/types.ts'

const CONFIRM_TIMEOUT_MS = 600_000

const pending = new Map<number, (isWanted: boolean) => void>()
let lastRequestId = 0

export const groupExpansionRequests = {
  'group-selection:confirm-expansion': (_event, isWanted, requestId) => {
    const settle = pending.get(Number(requestId))
    settle?.(isWanted === true)
    // settle has already removed the entry by now, so this relies on the reference taken before.
    return { handled: settle !== undefined }
  },
} satisfies Handlers

/** Asks whether an action may take a sender's mails that the list has not loaded. No answer is a no. */
export async function requestGroupExpansionConfirm(
  question: { count: number; sender?: string },
  page: Page,
): Promise<boolean> {
  if (page.isDestroyed()) return false
  const requestId = ++lastRequestId
  return new Promise(resolve => {
    const settle = (isWanted: boolean) => {
      pending.delete(requestId)
      clearTimeout(timer)
      stopWatching()
      resolve(isWanted)
    }
    // Ten minutes without an answer settle as false, and the waiting timer does not keep the
    // process alive.
    const timer = setTimeout(settle, CONFIRM_TIMEOUT_MS, false).unref()
    const stopWatching = page.once('destroyed', () => settle(false))
    // The entry must exist before the question is sent, or a quick answer would find nothing to
    // settle.
    pending.set(requestId, settle)
    sendTo(page, 'group-selection:confirm-expansion-request', { requestId, ...question })
  })
}
