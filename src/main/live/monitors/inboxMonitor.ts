/*
 * Supplies the role with which a Monitor watches an account's INBOX, and turns what happens to the
 * connection into statuses. Whenever a connection stands, the listeners are attached first, and
 * then the newest uid is compared with the last one known, to pick up mail that arrived in
 * between. Failures either show as an error or, if the account's shared connection can stand in,
 * lead to a sync over that.
 */
import { noteFolderHead } from '#main/arrivals/appearance.ts'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { describeImapRefusal, isConnectionLimitReached } from '#main/connections/imapErrors.ts'
import { logConnectionFailure } from '#main/connections/networkErrors.ts'
import { certificateNamesOf, certificateProblemOf } from '#main/connections/trust/TlsVerificationError.ts'
import { hasPooledClient } from '#main/connections/useImapflow.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { forgetFolderSynced } from '#main/sync/FolderSyncStamps.ts'
import { resolveNewestUid } from '#main/sync/folder/NewestUid.ts'
import { listenForChanges } from '../events/changeEvents.ts'
import { ensureState } from '../events/folderGeneration.ts'
import { LIVE_RANGE_MAX_UIDS, listenForNewMail } from '../events/newMail.ts'
import { updateConnectionStatus } from './connectionStatus.ts'
import { Monitor, type MonitorRole } from './Monitor.ts'

const RECONNECT_MS = 5_000
const RECONNECT_LIMIT_MS = 60_000

export function startInboxMonitor(
  accountId: number,
  onSignInRefused: MonitorRole['onSignInRefused'],
): Monitor {
  // Shared by all connections of this monitor, so it tells a reconnect from the first connect.
  let hasStoodBefore = false
  const lookAtInbox = () => {
    forgetFolderSynced(formatMailboxId('INBOX', accountId))
    requestAccountSync(accountId, { folders: ['INBOX'] })
  }
  return new Monitor(accountId, {
    label: 'INBOX',
    findPath: async () => 'INBOX',
    // Gives 5, 10, 20 and 40 seconds for 0 to 3 failures; from 4 on, 80 seconds and more are cut
    // to 60.
    reconnectDelayMs: failures => Math.min(RECONNECT_MS * 2 ** failures, RECONNECT_LIMIT_MS),
    onSignInRefused,

    async begin(watch, selected) {
      const { client, path } = watch
      updateConnectionStatus({ accountId, status: 'connected' })
      // Both listeners must be attached before the wait for the newest uid, or changes reported
      // during that wait would go unheard.
      const noteNewMail = listenForNewMail(watch)
      listenForChanges(watch)
      const { newestUid, source } = await resolveNewestUid(client, selected, { mailboxPath: path })
      // Without a reliable newest uid no folder head or state is recorded; the listeners stay on
      // and the connection goes on to idle.
      if (source === 'error') return
      const uidValidity = uidValidityOf(selected.uidValidity)
      noteFolderHead(formatMailboxId(path, accountId), uidValidity, newestUid)
      const lastUid = ensureState(watch, uidValidity, newestUid)
      // No known last uid counts as no gap. With a last uid of 100 and a newest of 103 the gap is
      // 3, which is handled like newly reported mail as long as it is within the limit.
      const gap = lastUid === null ? 0 : newestUid - lastUid
      if (gap > 0 && gap <= LIVE_RANGE_MAX_UIDS) noteNewMail()
      // Nobody reports what was deleted or flagged while the line was down. The first connect is followed by a sync anyway.
      if (hasStoodBefore) lookAtInbox()
      hasStoodBefore = true
    },

    onFailure(error) {
      // The server allows no connection beside the one that the account's work shares. News come over that, as often as
      // this one is tried.
      if (isConnectionLimitReached(error) && hasPooledClient(accountId)) {
        updateConnectionStatus({ accountId, status: 'connected' })
        return lookAtInbox()
      }
      if (error === undefined) console.error('[live] Failed to create IMAP client for account', accountId)
      else logConnectionFailure('Live sync connect/open failed:', error)
      // Once this status is stored, the next connected one makes updateConnectionStatus request a
      // catch-up for the account.
      updateConnectionStatus({
        accountId,
        status: 'error',
        error:
          error === undefined ? 'Failed to create IMAP client' : errorMessage(error, 'Connection failed'),
        refusal: describeImapRefusal(error) || undefined,
        certificateProblem: certificateProblemOf(error),
        certificateNames: certificateNamesOf(error),
      })
    },
  })
}
