import { isDiskFullError, isDiskRefusal } from '#main/database/sqliteTransactions.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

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
  const reason = reasonOf(error)
  if (!reason || wallAgeMs(toldAt) < TOLD_AGAIN_AFTER_MS) return
  toldAt = Date.now()
  broadcast('show-toast', {
    type: 'error',
    ...reason,
    key: 'mail-not-stored',
    timeoutMs: 0,
  })
}

function reasonOf(error: unknown): { title: string; message: string } | null {
  if (isDiskFullError(error))
    return { title: t('mainProcess.storage.fullTitle'), message: t('mainProcess.storage.full') }
  if (isDiskRefusal(error))
    return { title: t('mainProcess.storage.refusedTitle'), message: t('dialog.startupError.readOnly') }
  if (isDamagedError(error))
    return {
      title: t('dialog.orphanedDb.recovery.damagedMessage'),
      message: t('mainProcess.storage.damaged'),
    }
  return null
}
