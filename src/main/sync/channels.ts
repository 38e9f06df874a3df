import type { BackoffState } from '#main/connections/BackoffManager.ts'
import type { BridgeTrustProblem } from '#main/connections/leaseErrors.ts'
import type { CertificateProblem } from '#main/connections/trust/TlsVerificationError.ts'
import type { ProfilerReport } from '#main/intake/SyncProfiler.ts'

export type SyncStage =
  | 'account-start'
  | 'account-complete'
  | 'account-error'
  | 'account-backoff'
  | 'account-retry'
  | 'account-failed'
  | 'mailbox-metadata-start'
  | 'mailbox-metadata-progress'
  | 'mailbox-body-progress'
  | 'mailbox-metadata-complete'
  | 'mailbox-cleanup'
  | 'building-threads'
  | 'sync-finalizing'
  | 'mailbox-start'
  | 'mailbox-hydration-progress'
  | 'hydration-skipped'
  | 'mailbox-hydration-complete'
  | 'on-demand-fetch-start'
  | 'on-demand-fetch-complete'

/** How far the batch sync, the fetching of missing bodies or the fetch of one body has come. */
export interface SyncProgress {
  stage: SyncStage
  accountId?: number
  accountName?: string
  accountEmail?: string
  mailboxPath?: string
  mailboxName?: string
  /** From 1 to `mailboxCount`. */
  mailboxIndex?: number
  mailboxCount?: number
  processed?: number
  total?: number
  totalMessages?: number
  skippedCount?: number
  accountCount?: number
  isFlagSync?: boolean
  isBackgroundHydration?: boolean
  isOnDemand?: boolean
  phase?: string
  /** Only opened folders are synced: lists refresh, but no indicator shows. */
  quiet?: boolean
  error?: string
  /** 0 for a failure that the user has to do something about. */
  nextRetryMs?: number
  remainingMs?: number
  consecutiveFailures?: number
  attempt?: number
  maxAttempts?: number
  retryDelayMs?: number
  /** The account's server does not answer, while others do. */
  isSilent?: boolean
  /** The user has asked for this sync. */
  isAwaited?: boolean
  isAuthFailure?: boolean
  credentialsMissing?: boolean
  reauthRequired?: boolean
  bridgeTrustProblem?: BridgeTrustProblem
  certificateProblem?: CertificateProblem
  /** For which servers it is, if not for the account's. */
  certificateNames?: string[]
}

/** Frames the sync cycle of an account, or with `isBackgroundHydration` the fetching of its missing bodies. */
export interface SyncFrame {
  accountId: number
  quiet?: boolean
  isBackgroundHydration?: boolean
}

/** One folder, or the folder of a role in every account. */
type OpenedFolder = { mailboxId: string } | { role: string }

export interface ThreadRebuildStatus {
  isRunning: boolean
  phase: 'references' | 'threads'
  processedAccounts: number
  totalAccounts: number
  referencesProcessed: number
  referencesTotal: number
  errors: string[]
}

export type ThreadRebuildStart = { started: true } | { started: false; reason: 'already-running' | 'error' }

export interface NetworkStatus {
  isOnline: boolean
  /** Something else answers in place of the mail servers: the network may want a sign-in first. */
  wantsSignIn?: boolean
  /** The network works, and only the mail servers do not answer. */
  isServerDown?: boolean
}

export interface SyncRequests {
  'backoff:get-state': (accountId: number) => BackoffState | null
  'backoff:get-all-states': () => Record<string, BackoffState>
  'backoff:clear': (accountId: number) => boolean
  'backoff:clear-all': () => boolean
  'backoff:is-in-backoff': (accountId: number) => boolean
  'backoff:get-remaining-ms': (accountId: number) => number
  'network:status': () => NetworkStatus & { lastCheck: number }
  'network:check-now': () => NetworkStatus
  /** Without accounts all of them; true when every one synced. */
  'sync-all-mails-from-imap': (accountIds?: number[]) => boolean
  /** The number of folders that are synced for it. */
  'mail:folder-opened': (opened: OpenedFolder) => number
  /** Answers at once; a notification tells of the end. */
  'trigger-new-account-sync': (accountName: string, accountId: number) => boolean
  'threads:rebuild-all': () => ThreadRebuildStart
  'threads:rebuild-status': () => ThreadRebuildStatus
}

export interface SyncEvents {
  'network:status-changed': (status: NetworkStatus) => void
  'imap-sync-start': (frame: SyncFrame) => void
  'imap-sync-progress': (progress: SyncProgress) => void
  'imap-sync-done': (frame: SyncFrame) => void
  'mail:folders-synced': (changed: { mailboxIds: string[] }) => void
  'thread-rebuild-progress': (status: ThreadRebuildStatus) => void
  'sync-profiler-report': (report: ProfilerReport) => void
}
