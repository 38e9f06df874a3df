import { fieldsOf, textOf } from '#main/connections/errorFields.ts'
import {
  isCredentialRejection,
  isPassingRefusal,
  isTemporaryLoginRefusal,
} from '#main/connections/imapErrors.ts'
import { ImapAuthRejectedError, ImapConnectUnavailableError } from '#main/connections/leaseErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { codeOf, errorMessage } from '#main/foundation/failures.ts'

/** What `isNetworkError` does not take for the network without a code. One more attempt costs little. */
const RETRYABLE_TEXT = /connection reset|connection closed|network/i
const DESCRIPTION_LENGTH = 100

/** An attempt that did not get through all its folders, for a reason that may pass. */
export class SwallowedSyncFailureError extends Error {
  override readonly name = 'SwallowedSyncFailureError'

  constructor(accountId: number, reason: 'connection-lost' | 'failed-mailboxes') {
    super(`sync failed for account ${accountId} (${reason})`)
  }
}

/** Only for these may the user be told to check the credentials. */
export function isAuthRejection(error: unknown): boolean {
  const isPaused = Boolean(fieldsOf(error).signInGateCause)
  return isPaused || isCredentialRejection(error) || error instanceof ImapAuthRejectedError
}

export function isSyncRetryableError(error: unknown): boolean {
  if (isAuthRejection(error)) return false
  if (error instanceof SwallowedSyncFailureError || isNetworkError(error)) return true
  if (isTemporaryLoginRefusal(error) || isPassingRefusal(error)) return true
  return RETRYABLE_TEXT.test(textOf(fieldsOf(error).message))
}

/** A lease has dialled several times already. */
export function syncAttemptWorthRepeating(error: unknown): boolean {
  return !(error instanceof ImapConnectUnavailableError)
}

export function getErrorDescription(error: unknown): string {
  const code = codeOf(error)
  const text = errorMessage(error).slice(0, DESCRIPTION_LENGTH)
  return code ? `${code}: ${text}` : text
}
