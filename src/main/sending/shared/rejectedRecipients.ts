import type { Toast } from '#main/runtime/channels.ts'
import type { RejectedRecipient } from '../channels.ts'
import type { Translator } from './translator.ts'

const MAX_RESPONSE_LENGTH = 160
const MAX_LISTED = 3

interface RecipientReport {
  code?: unknown
  rejected?: unknown
  rejectedErrors?: unknown
}

/** From the SMTP client's answer to an accepted mail, or from its error for a refused envelope. */
export function rejectedRecipientsOf(source: unknown): RejectedRecipient[] {
  const { rejected, rejectedErrors } = (source ?? {}) as RecipientReport
  const entries: { recipient?: unknown; response?: unknown }[] = [
    ...(Array.isArray(rejectedErrors) ? rejectedErrors : []),
    ...(Array.isArray(rejected) ? rejected.map(recipient => ({ recipient })) : []),
  ]
  const byAddress = new Map<string, RejectedRecipient>()
  for (const entry of entries) {
    const address = String(entry?.recipient ?? '').trim()
    if (address && !byAddress.has(address.toLowerCase()))
      byAddress.set(address.toLowerCase(), { address, response: cleanResponse(entry.response) })
  }
  return [...byAddress.values()]
}

function cleanResponse(response: unknown): string {
  const text = String(response ?? '')
    .replace(/[\s\u0000-\u001f\u007f]+/g, ' ')
    .trim()
  return text.length > MAX_RESPONSE_LENGTH ? `${text.slice(0, MAX_RESPONSE_LENGTH - 1)}…` : text
}

/** False when the server may still take the mail for one of them later. */
export function areRefusedForGood(rejected: readonly RejectedRecipient[]): boolean {
  return rejected.every(({ response }) => response.startsWith('5'))
}

export function describeRejectedRecipients(rejected: readonly RejectedRecipient[], t: Translator): string {
  // "and 1 more" would take as much room as the entry itself.
  const shown = rejected.length > MAX_LISTED + 1 ? rejected.slice(0, MAX_LISTED) : rejected
  const list = shown
    .map(({ address, response }) => (response ? `${address} (${response})` : address))
    .join(', ')
  const count = rejected.length - shown.length
  return count > 0 ? `${list} ${t('compose.send_.partialMore', { count })}` : list
}

const REFUSED_MARKER = 'refused:'

/** The `last_error` of a mail in the outbox that everybody else has. */
export function refusedMarker(rejected: readonly RejectedRecipient[], t: Translator): string {
  return REFUSED_MARKER + describeRejectedRecipients(rejected, t)
}

/** Who was refused, and why; undefined for any other `last_error`. */
export function refusedInMarker(lastError: string | null): string | undefined {
  return lastError?.startsWith(REFUSED_MARKER) ? lastError.slice(REFUSED_MARKER.length) : undefined
}

/** Null unless the server refused every recipient. */
export function allRecipientsRejectedMessage(error: unknown, t: Translator): string | null {
  const rejected = rejectedRecipientsOf(error)
  if (rejected.length === 0 || (error as RecipientReport).code !== 'EENVELOPE') return null
  return t('compose.send_.allRejected', { list: describeRejectedRecipients(rejected, t) })
}

/** It stays until it is closed: nothing else tells the user who did not get the mail. */
export function partialDeliveryToast(
  outcome: { ok: boolean; rejectedRecipients?: RejectedRecipient[] },
  t: Translator,
): Toast | null {
  if (!outcome.ok || !outcome.rejectedRecipients?.length) return null
  return {
    type: 'warning',
    title: t('compose.send_.partialTitle', {}),
    message: t('compose.send_.partialMessage', {
      list: describeRejectedRecipients(outcome.rejectedRecipients, t),
    }),
    timeoutMs: 0,
  }
}
