/*
 * Narrows the cause for which an account gave no connection to one of a few reasons, and turns
 * skipped accounts into translated sentences. The entries are grouped by reason, and the given `t`
 * words one sentence for each group.
 */
import type { AccountSkipReason } from '#main/actions/channels.ts'

const BULK_SKIP_MESSAGE_KEYS = {
  'sign-in': 'mailList.scopeSelection.skippedSignIn',
  reconnect: 'mailList.scopeSelection.skippedReconnect',
  bridge: 'mailList.scopeSelection.skippedBridge',
  missing: 'mailList.scopeSelection.skippedMissing',
  unreachable: 'mailList.scopeSelection.skippedUnreachable',
} as const

type SkipMessageKey = (typeof BULK_SKIP_MESSAGE_KEYS)[AccountSkipReason]

/** Why a batch leaves out an account that gave no connection. */
export function bulkSkipReasonFromLeaseCause(cause: string | null | undefined): AccountSkipReason {
  switch (cause) {
    case 'connect-failed':
      return 'unreachable'
    case 'reauth-required':
      return 'reconnect'
    case 'bridge-host-not-loopback':
    case 'bridge-cert-changed':
      return 'bridge'
    case 'invalid-account-id':
      return 'missing'
    // Null, undefined and a cause not named above end here, so there is a reason in every case.
    default:
      return 'sign-in'
  }
}

/** One whole sentence for each reason, so that they can stand side by side in any language. */
export function bulkSkipSentences(
  skipped: readonly { reason: AccountSkipReason; accountName?: string | null }[] | null | undefined,
  t: (key: SkipMessageKey, params: { account: string }) => string,
): string[] {
  // A Map keeps the order of insertion: the sentences follow the first appearance of each reason.
  return Array.from(
    Map.groupBy(skipped ?? [], skip => skip.reason),
    ([reason, skips]) => {
      // Repeated names count once, missing and empty ones not at all; with none left, `account` is
      // an empty text.
      const names = new Set(skips.map(skip => skip.accountName).filter(Boolean))
      const key = BULK_SKIP_MESSAGE_KEYS[reason] ?? BULK_SKIP_MESSAGE_KEYS['sign-in']
      return t(key, { account: [...names].join(', ') })
    },
  )
}
