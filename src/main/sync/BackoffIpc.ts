/*
 * Lets request callers read and clear the sync backoff that BackoffManager holds; no state is kept
 * here.
 */
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import type { Handlers } from '#main/runtime/requests.ts'

export const backoffRequests = {
  'backoff:get-state': (_event, accountId) => BackoffManager.getState(accountId),
  'backoff:get-all-states': () => Object.fromEntries(BackoffManager.getAllStates()),
  'backoff:clear': (_event, accountId) => {
    BackoffManager.clearBackoff(accountId)
    // Says only that the call returned, not that the account had a backoff to clear.
    return true
  },
  'backoff:clear-all': () => {
    BackoffManager.clearAll()
    return true
  },
  'backoff:is-in-backoff': (_event, accountId) => BackoffManager.isInBackoff(accountId),
  'backoff:get-remaining-ms': (_event, accountId) => BackoffManager.getRemainingBackoffMs(accountId),
} satisfies Handlers
