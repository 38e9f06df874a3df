import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { isEmailSyncActive } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { listMailAccountIdsWithoutCredentials } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { isRestoreUnderWay } from '#main/sync/reconcile/restoredMails.ts'

/** Found so late, a reminder fell due while the app was closed or the computer asleep. */
const LATE_MS = 3 * 60_000
/** How long it waits for a server that is out of reach. */
const PATIENCE_MS = 5 * 60_000

const ACCOUNTS_WITH_DUE = `
  SELECT mail_account_id AS accountId, min(remind_at) AS dueSince
  FROM follow_up_reminders WHERE status = 'pending' AND remind_at <= ? GROUP BY mail_account_id`

const ACCOUNTS_ON_SERVERS = `SELECT id FROM mail_accounts WHERE account_type IS NOT 'local'`

/** By account: the last look for what came while nobody was there. */
const looks = new Map<number, { beganAt: number; isDone: boolean }>()

/**
 * The accounts whose servers may hold answers that nobody has read yet, to mails whose reminders are due. Has them
 * synced, and calls `whenRead` after each. One that was restored waits until the user signs in to it, too.
 */
export function accountsToReadFirst(whenRead: () => void): number[] {
  const due = db.prepare<[number], { accountId: number; dueSince: number }>(ACCOUNTS_WITH_DUE).all(Date.now())
  if (due.length === 0) return []
  const signedOut = new Set(listMailAccountIdsWithoutCredentials())
  const isOut = (accountId: number) => signedOut.has(accountId) || isSignInPaused(accountId)
  const onServers = db.prepare<[], number>(ACCOUNTS_ON_SERVERS).pluck().all()
  const mustWait = ({ accountId, dueSince }: (typeof due)[0]) => {
    if (isOut(accountId)) return isRestoreUnderWay(accountId)
    // Answers to a mail in Local Folders come to the other accounts, and each of them has to look.
    const toRead = onServers.includes(accountId) ? [accountId] : onServers.filter(id => !isOut(id))
    return toRead.filter(id => mustLook(id, dueSince, whenRead)).length > 0
  }
  return due.filter(mustWait).map(({ accountId }) => accountId)
}

/** Begins the look, too. */
function mustLook(accountId: number, dueSince: number, whenRead: () => void): boolean {
  if (wallAgeMs(dueSince) < LATE_MS) return false
  const earlier = looks.get(accountId)
  const look = earlier && earlier.beganAt > dueSince ? earlier : { beganAt: Date.now(), isDone: false }
  looks.set(accountId, look)
  if (look.isDone || (wallAgeMs(look.beganAt) > PATIENCE_MS && !isInFirstSyncOfRestore(accountId)))
    return false
  void syncWhenFree([accountId]).then(isSynced => {
    look.isDone ||= isSynced
    if (isSynced) whenRead()
  })
  return true
}

/** That may take hours, and brings what has come since the backup. */
const isInFirstSyncOfRestore = (accountId: number) =>
  isEmailSyncActive(accountId) && isRestoreUnderWay(accountId)
