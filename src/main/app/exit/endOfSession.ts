import {
  discardPlainCopies,
  discardSealedForwardExports,
  discardSealedPreviews,
} from '#main/attachments/PreviewFiles.ts'
import { requestSessionEndSnapshots, saveSessionEndDrafts } from '#main/compose/windows/SessionEndDrafts.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { takeBackRunningTries } from '#main/decryption/begunDecryptions.ts'
import { forgetStarts } from '#main/queue/begunChanges.ts'
import { saveHeldBackTagChanges } from '#main/tags/keywords/HeldBackTagPersistence.ts'
import { app } from '#platform/app.ts'
import { power } from '#platform/power.ts'
import { leaveUpdateForLater } from '../updates/autoUpdates.ts'

let hasBegun = false

/** Nobody can be asked any more. */
export const isSessionEnding = (): boolean => hasBegun

/** The system ends its programs by a signal or tells them before; both end the app as a quit does. Windows does neither. */
export function followEndOfSession(): void {
  const leave = () => {
    hasBegun = true
    leaveUpdateForLater()
    app.quit()
  }
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, leave)
  power.on('shutdown', leave)
  app.on('query-session-end', requestSessionEndSnapshots)
  app.once('session-end', endOfWindowsSession)
}

/** The process ends as soon as this returns: nothing can be waited for, and the database stays open. */
function endOfWindowsSession(): void {
  saveSessionEndDrafts()
  if (db?.open) {
    saveHeldBackTagChanges()
    forgetStarts()
    takeBackRunningTries()
  }
  discardSealedPreviews('session-end')
  discardSealedForwardExports('session-end')
  discardPlainCopies('session-end', { withForward: true })
}
