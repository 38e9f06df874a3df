import { randomUUID } from 'node:crypto'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import type { MessageListener } from '#main/runtime/requests.ts'
import type { AppWindow } from '#platform/types.ts'

/**
 * Before the app ends, each window that holds unsaved work is asked to save it.
 * What it saves is the page's business.
 */

/** On a busy computer a mail with photos takes some seconds. */
const COMPOSE_SAVE_MS = 8_000

const pending = new Map<string, { pageId: number; answered: (isSaved: boolean) => void }>()

/** An answer counts only from the page that was asked, and only while its batch waits. */
export const takeSaveAnswer: MessageListener<'compose:save-for-quit:done'> = (event, answer) => {
  const request = pending.get(answer?.requestId)
  if (request?.pageId === event.page.id) request.answered(answer.saved)
}

/**
 * Asks the windows to save, and returns those that answered within the limit, with whether all of theirs is saved.
 * `mayStay`: the app may go on, so a window does nothing else yet.
 */
export async function flushComposeWindowsForExit(
  windows: readonly AppWindow[],
  { timeoutMs = COMPOSE_SAVE_MS, mayStay = false } = {},
): Promise<Map<AppWindow, boolean>> {
  const answers = new Map<AppWindow, boolean>()
  const askable = windows.filter(window => !window.isDestroyed() && !window.page.isDestroyed())
  if (askable.length === 0) return answers
  const requestIds: string[] = []
  const saves = askable.map(window => {
    const requestId = randomUUID()
    requestIds.push(requestId)
    return new Promise<void>(resolve => {
      const answered = (isSaved: boolean) => {
        pending.delete(requestId)
        answers.set(window, isSaved)
        resolve()
      }
      pending.set(requestId, { pageId: window.page.id, answered })
      window.once('closed', resolve)
      try {
        window.page.send('compose:save-for-quit', { requestId, mayStay })
      } catch {
        pending.delete(requestId)
        resolve()
      }
    })
  })
  await withTimeout(Promise.all(saves), timeoutMs, () => {})
  for (const requestId of requestIds) pending.delete(requestId)
  if (answers.size < askable.length) {
    console.warn(
      `[shutdown] ${askable.length - answers.size} of ${askable.length} window(s) did not save within ${timeoutMs}ms`,
    )
  }
  return answers
}
