/*
 * Gets mail traffic going again after the network returns, the way to the servers changes or the
 * computer wakes. All three paths lead to the one shared catchUp, which is given the steps for
 * pending work, live connections, sync and window refresh. The network listener starts it
 * directly, the timed check first closes lost connections and retires the pool, and the wake path
 * hands its steps to the wake recovery.
 */
import { dropAllCaptureConnections } from '#main/actions/copy/captureConnection.ts'
import { resumeNewsletterRegeneration } from '#main/bodies/newsletters/regeneration.ts'
import { processCalDAVWriteQueue } from '#main/calendar/caldav/CalDAVWriteQueue.ts'
import { runDraftRetryPass } from '#main/compose/upload/draftRetry.ts'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { closeLostConnections } from '#main/connections/lostWays.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { retireOnDemandClientsAfterWake } from '#main/connections/onDemandConnection.ts'
import { retirePoolAfterWake } from '#main/connections/useImapflow.ts'
import { checkpointBeforeSleep } from '#main/database/upkeep/walCheckpoints.ts'
import { retryEncryptedMails } from '#main/decryption/cryptoFollowUp.ts'
import { guarded } from '#main/foundation/failures.ts'
import { recoverLiveSyncConnections } from '#main/live/monitors/ImapLiveSync.ts'
import { letQueueGoFirst } from '#main/queue/run/processQueue.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { runEvery, trackCron } from '#main/runtime/runEvery.ts'
import { installSystemWake, onSystemWake } from '#main/runtime/SystemWake.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { endDeadLines } from '#main/sending/deliverMessage.ts'
import { processOutbox } from '#main/sending/outbox/processOutbox.ts'
import { endWaitsOfCutOffs } from '#main/sending/outbox/putOff.ts'
import { processSentCopies } from '#main/sending/sentCopies/processSentCopies.ts'
import { reactivateFailedSentCopies } from '#main/sending/sentCopies/SentCopyDAO.ts'
import { createConnectivityCatchUp } from '#main/sync/recovery/ConnectivityCatchUp.ts'
import { createWakeRecovery } from '#main/sync/recovery/WakeRecovery.ts'
import { networkStatus } from '#main/sync/syncRequests.ts'
import { power } from '#platform/power.ts'

const CRYPTO_FOLLOW_UP_MS = 10_000
/** After a wake, the sync comes behind the live connections that are rebuilt. */
const WAIT_CONNECTED_MS = 10_000
const WAY_CHECK_MS = 2_000
const NEW_WAY_GRACE_MS = 15_000

const catchUp = createConnectivityCatchUp({
  replayPendingWork,
  recoverLiveSync: () => recoverLiveSyncConnections(),
  syncAll,
  refreshWindows: () => broadcast('refresh-all-mail-data-from-db'),
})

async function replayPendingWork(): Promise<void> {
  retryEncryptedMails(CRYPTO_FOLLOW_UP_MS)
  // What failed then says nothing of the servers.
  BackoffManager.clearAll()
  // Waits are lifted before the passes below start, so that those do not find their work still put
  // off.
  endWaitsOfCutOffs()
  endDeadLines()
  // None is waited for: a long mail on a slow line would keep back the news of every account.
  void guarded('Outbox processing on reconnect failed:', processOutbox)
  void processCalDAVWriteQueue({ networkRestored: true })
  // Comes before processSentCopies, so that the pass finds the failed copies ready to be tried
  // again.
  reactivateFailedSentCopies()
  void guarded('Sent copy processing on reconnect failed:', processSentCopies)
  void guarded('Draft uploads on reconnect failed:', runDraftRetryPass)
  guarded('Counting the newsletters again on reconnect failed:', resumeNewsletterRegeneration)
  // The only step awaited, so the returned promise tells when the queue has had its turn, not when
  // the outbox or the drafts are done.
  await guarded('Queue processing on reconnect failed:', letQueueGoFirst)
}

/** Each cycle refreshes the windows at its end. A later catch-up must not wait for the slowest account. */
function syncAll(): void {
  void syncWhenFree('all', {}, { immediate: true })
}

export function startNetworkMonitor(): void {
  networkMonitor.start()
  networkMonitor.onChange(isOnline => {
    // Windows hear of both directions, while the catch-up runs only when the network is back.
    broadcast('network:status-changed', networkStatus())
    if (isOnline && !isLeaving()) void catchUp()
  })
  trackCron(runEvery(WAY_CHECK_MS, 'look at the ways to the servers', catchUpOverNewWay))
}

/** As after a sleep: whoever has lost connections to a change of Wi-Fi or VPN gets new ones, and the news. */
async function catchUpOverNewWay(): Promise<void> {
  // Without a lost connection the round ends here. isLeaving is asked after the wait, since the
  // exit may have begun meanwhile.
  if (!(await closeLostConnections()) || isLeaving()) return
  // Has to precede the catch-up, or its work could pick up pooled connections from the old way.
  retirePoolAfterWake()
  // If the network is not back within 15 seconds, this round gives up; the listener in
  // startNetworkMonitor starts the catch-up once the monitor reports online.
  if (await networkMonitor.checkWithGrace(NEW_WAY_GRACE_MS)) void catchUp()
}

export function startWakeHandling(): void {
  installSystemWake(power)
  power.on('suspend', checkpointBeforeSleep)
  onSystemWake(
    createWakeRecovery({
      isLeaving,
      // Undefined data is left out, otherwise the console would print the word undefined behind
      // the message.
      log: (message, data) => console.info(`[wake] ${message}`, ...(data === undefined ? [] : [data])),
      retirePool: () => {
        retirePoolAfterWake()
        retireOnDemandClientsAfterWake()
        dropAllCaptureConnections()
      },
      waitForNetwork: graceMs => networkMonitor.checkWithGrace(graceMs),
      announceNetworkStatus: () => broadcast('network:status-changed', networkStatus()),
      recoverLiveSync: () => recoverLiveSyncConnections({ waitConnectedMs: WAIT_CONNECTED_MS }),
      // The wake recovery has its own live step above, with a wait of 10 seconds, so the catch-up
      // is told that this part is done.
      catchUp: () => catchUp({ liveSyncDone: true }),
    }),
  )
}
