import { type SignInPauseCause, smtpSignInGate } from '#main/connections/AccountSignInGate.ts'
import { db } from '#main/database/sqliteDatabase.ts'

/** The mark would replace what the server has said of refused recipients, which it says once. */
const UNMARKED = `status = 'pending' AND mail_account_id = @accountId AND last_error IS NOT @marker
  AND ifnull(last_error, '') NOT LIKE 'refused:%'`
const MARKED_WITHOUT_PAUSE = `status = 'pending' AND last_error LIKE 'smtp:%'
  AND mail_account_id NOT IN (SELECT value FROM json_each(@paused))`

/** As a row's `last_error` it tells the pages why the mail does not move. */
export function signInMarker(cause: SignInPauseCause): string {
  return `smtp:${cause}`
}

/** Marks the waiting mails of paused accounts and clears the mark where the pause is over. True when a row changed. */
export function syncSignInMarkers(): boolean {
  const marked = smtpSignInGate.blockedIds().map(accountId => {
    const marker = signInMarker(smtpSignInGate.pause(accountId)?.cause ?? 'auth-rejected')
    return setLastError(UNMARKED, { accountId, marker })
  })
  const cleared = setLastError(MARKED_WITHOUT_PAUSE, {
    paused: JSON.stringify(smtpSignInGate.pausedIds()),
    marker: null,
  })
  return cleared || marked.includes(true)
}

/** Reads first: this runs twice a minute, and even an update of nothing takes the write lock. */
function setLastError(condition: string, values: Record<string, unknown>): boolean {
  if (!db.prepare(`SELECT 1 FROM outbox WHERE ${condition} LIMIT 1`).get(values)) return false
  db.prepare(`UPDATE outbox SET last_error = @marker WHERE ${condition}`).run(values)
  return true
}
