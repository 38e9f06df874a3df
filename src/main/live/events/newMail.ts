import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { isBatchSyncingFolder, isEmailSyncActive } from '#main/connections/SyncState.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import { advanceMailboxStateAfterPass, readMailboxState } from '#main/localCopy/folders/MailboxState.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { resolveNewestUid } from '#main/sync/folder/NewestUid.ts'
import { folderKey, withLiveMailboxLock } from '../LiveMailboxLock.ts'
import { pause, type Watch } from '../monitors/Monitor.ts'
import { ensureState, mayTrustUids } from './folderGeneration.ts'
import { insertNewRange } from './rangeInsert.ts'

/** The quiet time after the last report of new mail. */
const EXISTS_DEBOUNCE_MS = 500
/** While the batch sync is in the folder the fetch waits, but not forever. */
const SYNC_ACTIVE_RETRY_MS = 5_000
const MAX_SYNC_DEFERRALS = 24
/** Between the tries of one range. */
const SYNC_RETRY_DELAYS = [1_500, 2_500, 4_000, 6_000]

/** More than this is fetched by the batch sync, unless that is busy. */
export const LIVE_RANGE_MAX_UIDS = 50

/** Fetches new mail whenever the server reports some; the function returned stands for such a report. */
export function listenForNewMail(watch: Watch): () => void {
  let timer: NodeJS.Timeout | undefined
  let deferrals = 0
  const fetchUnlessSyncing = () => {
    if (isBatchSyncingFolder(watch.accountId, watch.path) && deferrals++ < MAX_SYNC_DEFERRALS) {
      timer = setTimeout(fetchUnlessSyncing, SYNC_ACTIVE_RETRY_MS)
      return
    }
    deferrals = 0
    void handleExists(watch)
  }
  const noteNewMail = () => {
    clearTimeout(timer)
    if (!watch.signal.aborted) timer = setTimeout(fetchUnlessSyncing, EXISTS_DEBOUNCE_MS)
  }
  watch.client.on('exists', noteNewMail)
  watch.signal.addEventListener('abort', () => clearTimeout(timer))
  return noteNewMail
}

/** Stores what the selected folder has above the last UID that was seen, or has a sync do it. False when it can't tell what is new. */
export function handleExists(watch: Watch): Promise<boolean> {
  const key = folderKey(watch.accountId, watch.path)
  return guarded(
    '[live] handleExists error:',
    () => withLiveMailboxLock(key, () => handleExistsLocked(watch)),
    false,
  )
}

async function handleExistsLocked(watch: Watch): Promise<boolean> {
  const { client, accountId, path, signal } = watch
  const mailboxId = formatMailboxId(path, accountId)
  if (signal.aborted || !client.mailbox) return false
  const uidValidity = uidValidityOf(client.mailbox.uidValidity)
  const { newestUid, source } = await resolveNewestUid(client, client.mailbox, {
    verify: true,
    mailboxPath: path,
  })
  if (source === 'error' || signal.aborted) return false
  const lastUid = ensureState(watch, uidValidity, newestUid)
  if (lastUid === null || newestUid <= lastUid) return true
  const isLong = newestUid - lastUid > LIVE_RANGE_MAX_UIDS && !isEmailSyncActive(accountId)
  if (isLong || !findFolder(mailboxId) || !mayTrustUids(watch)) {
    requestAccountSync(accountId, { settleMs: 0 })
    return true
  }

  for (const retryMs of [...SYNC_RETRY_DELAYS, null]) {
    // The batch sync may have got there meanwhile.
    const firstUid = (readMailboxState(mailboxId)?.last_uid ?? lastUid) + 1
    if (firstUid > newestUid) return true
    if (await insertNewRange(watch, firstUid, newestUid, uidValidity)) {
      advanceMailboxStateAfterPass(client, { mailboxId, accountId, path, lastUid: newestUid, uidValidity })
      return true
    }
    if (retryMs !== null && !isImapConnectionGone(client)) await pause(retryMs, signal)
    if (isImapConnectionGone(client) || !mayTrustUids(watch)) {
      console.warn('[live] handleExists: connection gone, the range is left to the next sync')
      return false
    }
  }
  console.error('[live] handleExists: sync incomplete after 5 retries', { path: maskName(path), newestUid })
  requestAccountSync(accountId)
  return true
}
