/*
 * Maps request names to the functions that serve them, for syncing, thread rebuilds, network
 * status and backoff. Most handlers only pass their arguments on and return the result. The manual
 * sync also prepares sign-in before it queues, and the first sync of a new account runs in the
 * background.
 */
import { allowSignInRetry } from '#main/connections/AccountSignInGate.ts'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { guarded } from '#main/foundation/failures.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { requestFolderOpenSync } from './FolderOpenSync.ts'
import { syncNewAccount } from './NewAccountSync.ts'
import { getThreadRebuildStatus, startFullThreadRebuild } from './threadRebuild.ts'

/**
 * Copies just these four fields, so callers get a plain snapshot rather than the monitor itself.
 */
export const networkStatus = () => {
  const { isOnline, wantsSignIn, isServerDown, lastCheck } = networkMonitor
  return { isOnline, wantsSignIn, isServerDown, lastCheck }
}

export const syncRequests = {
  'sync-all-mails-from-imap': (_event, accountIds) => {
    // A missing or empty list means every account: [] becomes undefined and then 'all', while
    // ['3'] becomes [3].
    const named = Array.isArray(accountIds) && accountIds.length > 0 ? accountIds.map(Number) : undefined
    // Comes before the sync is requested, so that the retry is already allowed when the cycle
    // starts.
    allowSignInRetry(named)
    return syncWhenFree(named ?? 'all', { forceFreshList: true, userRequested: true }, { immediate: true })
  },
  'mail:folder-opened': (_event, opened) => requestFolderOpenSync(opened),
  'trigger-new-account-sync': (_event, accountName, accountId) => {
    // Not awaited: the true returned below says only that the sync was started, not that it
    // succeeded.
    void guarded('[new-account] first sync failed:', () => syncNewAccount(Number(accountId), accountName))
    return true
  },
  'threads:rebuild-all': () => startFullThreadRebuild(),
  'threads:rebuild-status': () => getThreadRebuildStatus(),
  'network:status': networkStatus,
  'network:check-now': async () => {
    await networkMonitor.lookCloser()
    // Read after the check has finished, so the answer reflects its result.
    return networkStatus()
  },
  'backoff:get-state': (_event, accountId) => BackoffManager.getState(accountId),
  'backoff:get-all-states': () => Object.fromEntries(BackoffManager.getAllStates()),
  'backoff:clear': (_event, accountId) => {
    BackoffManager.clearBackoff(accountId)
    return true
  },
  'backoff:clear-all': () => {
    BackoffManager.clearAll()
    return true
  },
  'backoff:is-in-backoff': (_event, accountId) => BackoffManager.isInBackoff(accountId),
  'backoff:get-remaining-ms': (_event, accountId) => BackoffManager.getRemainingBackoffMs(accountId),
} satisfies Handlers
