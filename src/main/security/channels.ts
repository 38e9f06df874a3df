import type { Failure } from '#main/foundation/failures.ts'
import type { EulaState } from './EulaAcceptance.ts'
import type { SandboxNotice } from './SandboxState.ts'
import type { FirstRunAnswers } from './setup/firstRunAnswers.ts'

export type Outcome = { success: true } | Failure

export interface MasterPasswordStatus {
  success: true
  enabled: boolean
  locked: boolean
  hint?: string
  /** Time left of the pause after too many wrong entries; 0 when none runs. */
  retryAfterMs: number
  databaseEncrypted: boolean
}

/** "LOCKED_OUT": a pause runs, also when this very entry began it. */
type EntryRefusal = 'INCORRECT' | 'LOCKED_OUT'

/** Why the current password was not accepted for a change. */
export interface PasswordRefusal extends Failure {
  code?: EntryRefusal
  retryAfterMs?: number
}

export type MasterPasswordEntryResult =
  | { success: true; valid: true }
  | {
      /** False when the request itself failed. */
      success: boolean
      valid: false
      code?: EntryRefusal
      attemptsLeft?: number
      retryAfterMs?: number
      /** The entry could not be tested, and does not count as a try. */
      error?: string
    }

export interface AutoLockSettings {
  enabled: boolean
  /** Minutes without input; the lock uses 1 to 60. */
  timeout: number
}

export interface BiometricAvailability {
  success: true
  available: boolean
  type: 'touchid' | null
  reason?: string
}

export interface BiometricResult {
  success: boolean
  authenticated: boolean
  cancelled?: boolean
  error?: string
}

export type DatabaseKeyResult =
  | { success: true; authenticated: true; key: string }
  | (Failure & { authenticated?: false; cancelled?: boolean })

export type RecoveryPdfResult =
  { success: true; filePath: string } | { success: false; cancelled: true } | Failure

export interface SecurityRequests {
  /** From now on the asking page may show the pictures at these web addresses. */
  'remote-pictures:allow': (addresses: string[]) => void
  'security:master-password-status': () => MasterPasswordStatus | Failure
  'security:master-password-set': (request: { password: string; hint?: string }) => Outcome
  'security:master-password-change': (request: {
    currentPassword: string
    newPassword: string
    hint?: string
  }) => { success: true } | PasswordRefusal
  'security:master-password-remove': (request: {
    currentPassword: string
  }) => { success: true } | PasswordRefusal
  'security:master-password-verify': (password: string) => MasterPasswordEntryResult
  /** `locked` is false when there is no master password. */
  'security:lock': () => { success: true; locked: boolean }
  'security:auto-lock-get': () => ({ success: true } & AutoLockSettings) | Failure
  'security:auto-lock-set': (settings: AutoLockSettings) => Outcome

  'security:check-biometric-available': () => BiometricAvailability
  'security:prompt-biometric': (reason?: string) => BiometricResult

  'security:get-database-key': () => DatabaseKeyResult
  'security:generate-recovery-pdf': (key: string) => RecoveryPdfResult
  'security:get-new-key-notice': () => boolean
  'security:dismiss-new-key-notice': () => boolean

  'security:is-secure-storage-available': () => { available: boolean }
  'security:get-sandbox-state': () => SandboxNotice
  'security:dismiss-sandbox-notice': () => boolean

  'setup:check-needed': () => boolean
  'setup:check-account-setup-needed': () => boolean
  'setup:get-encryption-key-for-display': () => { success: true; key: string } | Failure
  'setup:complete': (answers: FirstRunAnswers) => Outcome

  'eula:get-state': () => EulaState
  'eula:accept': () => boolean
  'eula:decline': () => boolean
  'eula:open': () => boolean
}

export interface SecurityMessages {
  /** The user did something in a window. */
  'security:activity': () => void
}

export interface SecurityEvents {
  'security:lock-changed': (state: { locked: boolean }) => void
  'security:auto-lock-settings-changed': (settings: AutoLockSettings) => void
  'needs-first-run-setup': () => void
  'needs-account-setup': () => void
}
