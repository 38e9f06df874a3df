import type {
  ImapMigrationConfig,
  ImapMigrationProgress,
  ImapMigrationResult,
  ListedFolders,
  MigrationEndpoint,
  MigrationFolderMapping,
  RememberedMigration,
  ServerRefusal,
} from './imap/imapModel.ts'
import type { ParsedServer, ProfileScanResult } from './importModel.ts'
import type { MigrationOptions, MigrationProgress, MigrationSessionResult } from './importResults.ts'
import type { ClientDetectionResult, ClientId, DetectedProfile } from './shared/clients.ts'

export type OfferedProfile = Omit<DetectedProfile, 'lastModified'> & { lastModified?: string }
export type OfferedClient = Omit<ClientDetectionResult, 'profiles'> & { profiles: OfferedProfile[] }

/** The programs that became readable with Full Disk Access. */
export interface FdaResume {
  clients: ClientId[]
}

export interface AccountTestRequest {
  id: string
  email: string
  password?: string
  /** Where it differs. */
  outgoingPassword?: string
  incoming: ParsedServer
  outgoing: ParsedServer
}

type ServerTestCode =
  | 'no-server'
  | 'timeout'
  | `certificate-${'untrusted' | 'hostname' | 'expired'}`
  | 'starttls-unavailable'
  | 'auth-failed'
  | 'host-not-found'
  | 'connection-refused'
  | 'security-mismatch'
  | 'failed'

export type ServerTestResult =
  { ok: true } | { ok: false; code: ServerTestCode; certificateNames?: string[]; detail?: string }

export interface AccountTestResult {
  id: string
  email: string
  success: boolean
  incoming: ServerTestResult
  outgoing: ServerTestResult
}

type Refusal = { ok: false; error: string }
export type MigrationStart = { ok: true; sessionId: string } | Refusal

export interface MigrationRequests {
  'migration:open-wizard': () => boolean
  'migration:detect-clients': () => OfferedClient[]
  'migration:list-profiles': (client: ClientId) => OfferedProfile[]
  /** This and the import fail for a profile that detection does not offer. */
  'migration:scan-profile': (client: ClientId, profilePath: string) => ProfileScanResult
  'migration:execute': (
    client: ClientId,
    profilePath: string,
    options: MigrationOptions,
  ) => MigrationSessionResult
  /** An import that the app has not lived to finish, or that still runs. */
  'migration:get-unfinished': () => { client: ClientId; isRunning: boolean } | null
  'migration:go-on': () => MigrationSessionResult
  'migration:cancel-mail-import': () => boolean
  'migration:test-connection': (accounts: AccountTestRequest[]) => AccountTestResult[]
  'migration:open-full-disk-access-settings': () => boolean
  /** As what macOS lists the app under Full Disk Access. */
  'migration:name-in-privacy-settings': () => string
  /** Handed out once. */
  'migration:get-pending-fda-resume': () => FdaResume | null

  'imap-migrate:list-accounts': () => { id: number; name: string; email: string; provider: string }[]
  'imap-migrate:validate-connection': (
    endpoint: MigrationEndpoint,
  ) => ({ ok: true } & ListedFolders) | ServerRefusal
  'imap-migrate:start': (config: ImapMigrationConfig) => MigrationStart
  'imap-migrate:retry-failed': (config: ImapMigrationConfig) => MigrationStart
  'imap-migrate:cancel': () => boolean
  'imap-migrate:session': () => RememberedMigration | null
  /** Forgets the last migration; false while it runs. */
  'imap-migrate:dismiss': () => boolean
  'imap-migrate:earlier-targets': (
    source: MigrationEndpoint,
    destination: MigrationEndpoint,
  ) => [sourcePath: string, destinationPath: string][]
  'imap-migrate:pending-failed': (
    source: MigrationEndpoint,
    destination: MigrationEndpoint,
    mappings: MigrationFolderMapping[],
  ) => number
}

export interface MigrationEvents {
  'open-migration-wizard': () => void
  'migration:progress': (progress: MigrationProgress) => void
  'migration:fda-resume-available': (hint: FdaResume) => void
  'imap-migrate:progress': (progress: ImapMigrationProgress) => void
  'imap-migrate:complete': (result: ImapMigrationResult) => void
}
