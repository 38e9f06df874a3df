import { isDiskFullError } from '#main/database/sqliteTransactions.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'

/** For a user who has closed the notice. */
const TOLD_AGAIN_AFTER_MS = 60 * 60_000

let toldAt = 0

export function isDamagedError(error: unknown): boolean {
  return /database disk image is malformed/.test(errorMessage(error))
}

/**
 * A sync that fetches mails and cannot store them looks like one without news. Tells the user when that is for them to
 * mend. Errors of the worker lanes keep only their message.
 */
export function tellWhyUnstored(error: unknown): void {
  const isFull = isDiskFullError(error)
  if (!(isFull || isDamagedError(error)) || wallAgeMs(toldAt) < TOLD_AGAIN_AFTER_MS) return
  toldAt = Date.now()
  broadcast('show-toast', {
    type: 'error',
    title: t(isFull ? 'mainProcess.storage.fullTitle' : 'dialog.orphanedDb.recovery.damagedMessage'),
    message: t(isFull ? 'mainProcess.storage.full' : 'mainProcess.storage.damaged'),
    key: 'mail-not-stored',
    timeoutMs: 0,
  })
}
