import { isFallbackMessageId, stripDupUidSuffix } from '#main/identity/storedId.ts'

/**
 * Mails without a Message-ID whose rows were deleted so that they are fetched again. When they come
 * back they are no new mail: no rule runs on them and nobody is notified.
 */

const MARK_TTL_MS = 24 * 60 * 60_000

const expiries = new Map<string, number>()

function keysOf(mailboxId: string, messageIds: readonly (string | null)[]): string[] {
  return messageIds
    .filter(id => isFallbackMessageId(id))
    .map(id => `${mailboxId}\n${stripDupUidSuffix(String(id).replace(/[<>]/g, '').trim())}`)
}

export function markRefetchedFallbackMails(mailboxId: string, messageIds: readonly (string | null)[]): void {
  const now = Date.now()
  for (const [key, expiry] of expiries) if (expiry <= now) expiries.delete(key)
  for (const key of keysOf(mailboxId, messageIds)) expiries.set(key, now + MARK_TTL_MS)
}

/** Ask with every id that the mail may have been stored under. */
export function isRefetchedFallbackMail(mailboxId: string, messageIds: string | readonly string[]): boolean {
  if (expiries.size === 0) return false
  return keysOf(mailboxId, [messageIds].flat()).some(key => (expiries.get(key) ?? 0) > Date.now())
}
