import { discardPlainCopies, discardSealedPreviews } from '#main/attachments/PreviewFiles.ts'
import { openComposeWindows } from '#main/compose/windows/DraftWindowRegistry.ts'
import { guarded } from '#main/foundation/failures.ts'
import { beginTeardown, finishTeardown, getExitPhase, isLeaving } from '#main/runtime/exitState.ts'
import { saveWindowStateNow } from '#main/runtime/mainWindowState.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { isAppLocked } from '#main/security/AppLockMain.ts'
import { flushDelayedSendsForShutdown } from '#main/sending/outbox/delayedSends.ts'
import { announceWaitingAtQuit } from '#main/sending/outbox/outboxNotices.ts'
import { app } from '#platform/app.ts'
import type { AppWindow, Preventable } from '#platform/types.ts'
import { installUpdateOnQuit } from '../updates/autoUpdates.ts'
import { isSessionEnding } from './endOfSession.ts'
import { closeForExit, finishSendsForExit, relaunch, saveWindowsForExit } from './teardown.ts'
import { flushComposeWindowsForExit } from './windowSaves.ts'

const HARD_EXIT_MS = 30_000

/** Holds the first quit until the teardown is over; the process then exits by itself. */
export function handleBeforeQuit(event: Preventable): void {
  if (getExitPhase() === 'done') return
  event.preventDefault()
  // A page that the display has taken with it does not answer.
  const letters =
    isLeaving() || isSessionEnding() ? [] : openComposeWindows().filter(({ page }) => !page.isLoading())
  // Behind the lock nobody would see the question.
  if (letters.length === 0 || isAppLocked()) leave()
  else void keepUnsavedLetter(letters).then(isKept => isKept || leave())
}

/** On a full disk, a letter would be lost with its window. That one then asks as if it alone were closed, and the app stays. */
async function keepUnsavedLetter(letters: AppWindow[]): Promise<boolean> {
  const answers = await flushComposeWindowsForExit(letters, { mayStay: true })
  const unsaved = letters.find(window => answers.get(window) === false && !window.isDestroyed())
  if (!unsaved || isSessionEnding()) return false
  if (unsaved.isMinimized()) unsaved.restore()
  unsaved.show()
  unsaved.focus()
  unsaved.close()
  return true
}

function leave(): void {
  if (!beginTeardown()) return
  // First of all: from here on nobody else ends the app, so whatever fails must not keep it open.
  const hardExit = setTimeout(() => {
    console.error('[shutdown] cleanup exceeded 30s, forcing exit')
    app.exit()
  }, HARD_EXIT_MS)
  guarded('[shutdown] saving the place of the window failed:', saveWindowStateNow)
  discardSealedPreviews('quit')
  discardPlainCopies('quit')
  saveWindowsForExit()
    .then(flushOutbox)
    .then(() => guarded('[shutdown] telling of waiting mails failed:', announceWaitingAtQuit))
    .then(() => closeForExit('on before-quit'))
    .then(() => installUpdateOnQuit())
    .finally(() => {
      clearTimeout(hardExit)
      app.exit()
    })
}

/** A mail that can still be taken back leaves now. */
function flushOutbox(): Promise<void> {
  return finishSendsForExit(flushDelayedSendsForShutdown())
}

/**
 * Returns false when the app is on its way out already, so two callers never start two instances. What can still be
 * taken back waits for the next start, unless that has another database.
 */
export async function restartApp({ withNewDatabase = false } = {}): Promise<boolean> {
  if (!beginTeardown()) return false
  try {
    await saveWindowsForExit()
    await (withNewDatabase ? flushOutbox() : finishSendsForExit())
    await closeForExit('before restart')
  } catch (error) {
    console.error('app:restart teardown failed:', error)
  }
  finishTeardown()
  try {
    relaunch()
  } catch (error) {
    console.error('app:restart handler failed:', error)
    return false
  }
  setImmediate(() => app.exit(0))
  return true
}

export const restartRequests = {
  'app:restart': () => restartApp(),
} satisfies Handlers
