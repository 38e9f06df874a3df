import type { BackoffState } from './BackoffManager.ts'

export interface SyncRequests {
  'backoff:get-state': (accountId: number) => BackoffState | null
  'backoff:get-all-states': () => Record<string, BackoffState>
  'backoff:clear': (accountId: number) => boolean
  'backoff:clear-all': () => boolean
  'backoff:is-in-backoff': (accountId: number) => boolean
  'backoff:get-remaining-ms': (accountId: number) => number
  'network:status': () => { isOnline: boolean; lastCheck: number }
  'network:check-now': () => { isOnline: boolean }
}

export interface SyncEvents {
  'network:status-changed': (status: { isOnline: boolean }) => void
}
