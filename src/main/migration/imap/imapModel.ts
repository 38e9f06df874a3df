// What the server migration and its wizard tell each other.

/** One side: an account of the app, or a server that the user typed in. */
export interface MigrationEndpoint {
  mode: 'existing' | 'manual'
  accountId?: number
  host?: string
  port?: number
  username?: string
  /** Lives in memory only, and never goes back to a page. */
  password?: string
  /** TLS from the first byte; on unless it is false. */
  secure?: boolean
  starttls?: boolean
}

interface ListedFolder {
  path: string
  specialUse: string
  messageCount: number
  delimiter: string
}

export interface ListedFolders {
  folders: ListedFolder[]
  /** Stands before every path but the inbox's, as "INBOX." does on some servers, and is no part of the user's tree. */
  prefix: string
}

export interface ServerRefusal {
  ok: false
  /** In the server's own words. */
  error: string
  /** The one that was typed in. */
  isOfPassword: boolean
}

export interface FailedMail {
  uid: number
  uidValidity?: number
  messageId?: string
}

export interface MigrationFolderMapping {
  sourcePath: string
  destinationPath: string
  enabled: boolean
  /** Stands for the folder in the total until the folder starts. */
  sourceMessageCount: number
  specialUse?: string
  /** Set for a retry, which copies only these. */
  retryMails?: FailedMail[]
}

export interface ImapMigrationConfig {
  source: MigrationEndpoint
  destination: MigrationEndpoint
  folderMappings: MigrationFolderMapping[]
  /** Leaves out what earlier runs have copied. */
  deltaMode: boolean
  batchSize?: number
  /** How many lost connections one mail, or the start of one folder, may cause. */
  maxRetries: number
}

export type Side = 'source' | 'dest'

/** Concerns a folder when `uid` is 0, and the whole migration when `folder` is empty too. */
export interface ImapMigrationErrorEntry extends FailedMail {
  folder: string
  subject?: string
  error: string
  retryable: boolean
  retried: number
}

export interface ImapMigrationProgress {
  sessionId: string
  phase: 'connecting' | 'migrating' | 'reconnecting' | 'complete' | 'cancelled' | 'interrupted' | 'error'
  currentFolder: string
  currentFolderIndex: number
  totalFolders: number
  /** Handled, whatever the outcome. */
  currentFolderMigrated: number
  currentFolderTotal: number
  /** Handled and not skipped: the failed ones count too. */
  overallMigrated: number
  overallTotal: number
  overallSkipped: number
  errors: ImapMigrationErrorEntry[]
  bytesTransferred: number
  startTime: number
  pausedMs: number
  estimatedRemainingMs?: number
  connectionWait?: { side: Side; server: string; offline: boolean; nextAttemptAt?: number }
}

export interface ImapMigrationFolderResult {
  sourcePath: string
  destinationPath: string
  migrated: number
  skipped: number
  failed: number
  deletedSkipped?: number
  folderError?: boolean
}

export interface ImapMigrationResult {
  sessionId: string
  success: boolean
  totalMigrated: number
  totalSkipped: number
  totalDeletedSkipped: number
  totalFailed: number
  totalFolders: number
  folderResults: ImapMigrationFolderResult[]
  errors: ImapMigrationErrorEntry[]
  durationMs: number
  /** Only when a side was given up. */
  interrupted?: { server: string; remaining: number }
  /** The failed mails of these folders that wait for a retry, also those of earlier runs. */
  pendingFailed: number
}

export interface RememberedMigration {
  /** Null unless it is running. */
  progress: ImapMigrationProgress | null
  /** Null as well when the app has ended before it. */
  result: ImapMigrationResult | null
  config: ImapMigrationConfig
}
