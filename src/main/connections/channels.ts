import type { SignInPauseCause } from './AccountSignInGate.ts'

/** How much of an account's storage is used, in bytes. */
export interface QuotaStatus {
  usage: number
  limit: number
  /** False when the server reports no limit. */
  supported: boolean
}

export interface AccountQuotaStatus extends QuotaStatus {
  accountId: number
}

export interface ConnectionRequests {
  'quota:get-all-statuses': () => AccountQuotaStatus[]
  'quota:fetch-for-account': (accountId: number) => QuotaStatus | null
}

export interface ConnectionEvents {
  'quota:status': (status: AccountQuotaStatus) => void
  'mail-account:sign-in-pauses-changed': (pauses: { accountId: number; cause: SignInPauseCause }[]) => void
}
