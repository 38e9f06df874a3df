/** How the `last_error` of a queued action begins when it never ran and never will. */
const NON_RETRYABLE_ERROR_PREFIXES = ['dependency:', 'migration:', 'uidvalidity:']

/** Such an action can only be discarded, and it holds nothing up. */
export function isNonRetryableError(lastError: string | null | undefined): boolean {
  return NON_RETRYABLE_ERROR_PREFIXES.some(prefix => lastError?.startsWith(prefix))
}
