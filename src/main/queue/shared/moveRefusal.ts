import type { MoveRefusalReason, UnavailableAccount } from '#main/actions/channels.ts'
import type { LeaseFailureReason } from '#main/connections/leaseErrors.ts'
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import type { MessageKey, MessageParams } from '#main/i18n/mainI18n.ts'

/** Each takes {account}. */
export const MOVE_REFUSAL_MESSAGE_KEYS = {
  'target-sign-in': 'mailActions.toasts.moveRefusedSignIn',
  'target-reconnect': 'mailActions.toasts.moveRefusedReconnect',
  'target-bridge': 'mailActions.toasts.moveRefusedBridge',
  'target-missing': 'mailActions.toasts.moveRefusedMissingTarget',
  'source-local': 'mailActions.toasts.moveRefusedLocalSource',
  'no-archive': 'mailActions.toasts.moveRefusedNoArchive',
  'no-junk': 'mailActions.toasts.moveRefusedNoJunk',
} as const satisfies Record<MoveRefusalReason, MessageKey>

/** The translator of the main process or of a page. */
export type Translator = (key: MessageKey, params: MessageParams) => string

export function refusalFromLeaseCause(cause: LeaseFailureReason | undefined): MoveRefusalReason {
  if (cause === 'reauth-required') return 'target-reconnect'
  if (cause === 'bridge-host-not-loopback' || cause === 'bridge-cert-changed') return 'target-bridge'
  return cause === 'invalid-account-id' ? 'target-missing' : 'target-sign-in'
}

/** For the mails that a move could neither carry out nor queue. */
export function moveLeftOutSentences(
  count: number,
  skipped: readonly Pick<UnavailableAccount, 'reason' | 'accountName'>[] | undefined,
  t: Translator,
): string[] {
  if (!(count > 0)) return []
  const key = count === 1 ? 'mailActions.toasts.moveLeftOutOne' : 'mailActions.toasts.moveLeftOutMany'
  return [t(key, { count }), ...bulkSkipSentences(skipped ?? [], t)]
}

/** Takes {count}: the mails that are still in their folder, with another try queued. */
export function retryLaterKey(count: number) {
  return count === 1 ? 'mailActions.toasts.retryLaterOne' : 'mailActions.toasts.retryLaterMany'
}

/** For notices that a rule would raise once for each mail: true at most once in the interval for each key. */
export function createThrottle(intervalMs: number): (key: string) => boolean {
  const lastPassed = new Map<string, number>()
  return key => {
    const last = lastPassed.get(key)
    if (last !== undefined && wallAgeMs(last) < intervalMs) return false
    lastPassed.set(key, Date.now())
    return true
  }
}
