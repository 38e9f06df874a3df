import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { readNote, writeNote } from '#main/database/notebook.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'

/**
 * Gmail locks an account for a day when some 2.5 GB were downloaded from it within one. The rest is left to the lists of a
 * large mailbox, to what the user opens, and to his other devices.
 */
const DAILY_BYTES = 1_000_000_000
const DAY_MS = 24 * 60 * 60_000

const noteOf = (accountId: number) => `fetched_texts:${accountId}`

function fetchedToday(accountId: number): { since: number; bytes: number } {
  const [since = 0, bytes = 0] = (readNote(noteOf(accountId)) ?? '').split(':').map(Number)
  return wallAgeMs(since) < DAY_MS ? { since, bytes } : { since: Date.now(), bytes: 0 }
}

/** How long the account's missing texts have to wait; 0 when they may be fetched. */
export function textsRestMs(accountId: number): number {
  if (!isGmailAccount(accountId)) return 0
  const { since, bytes } = fetchedToday(accountId)
  return bytes < DAILY_BYTES ? 0 : DAY_MS - wallAgeMs(since)
}

export function noteFetchedTexts(accountId: number, bytes: number): void {
  if (!isGmailAccount(accountId)) return
  const today = fetchedToday(accountId)
  writeNote(noteOf(accountId), `${today.since}:${today.bytes + bytes}`)
}
