import type { Translator } from './translator.ts'

const MARKER = 'waits:'

/** Why a mail that goes by itself has not left yet. */
export type WaitReason = 'offline' | 'server' | 'cutOff' | 'unconfirmed' | 'stranger'

/** The `last_error` of a mail in the outbox that nobody has refused. */
export const waitMarker = (reason: WaitReason): string => MARKER + reason

/** Undefined for any other `last_error`. */
export function describeWait(lastError: string | null, t: Translator): string | undefined {
  return lastError?.startsWith(MARKER)
    ? t(`outboxPanel.waits.${lastError.slice(MARKER.length) as WaitReason}`, {})
    : undefined
}
