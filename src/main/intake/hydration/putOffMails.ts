// "Try again later" may be over in a second, or be all that a server ever says about a broken mail. Bodies that could
// not be written here wait in the same way.

const LONGEST_WAIT_MS = 24 * 3_600_000

/** By folder, the uids whose bodies did not come for now, and since when. */
const waitingSince = new Map<string, Map<number, number>>()

/** The mails whose bodies may still come. Each sync has them asked for again. */
export function putOffUids(mailboxId: string): Set<number> {
  const now = performance.now()
  const waiting = [...(waitingSince.get(mailboxId) ?? [])].filter(
    ([, since]) => now - since < LONGEST_WAIT_MS,
  )
  return new Set(waiting.map(([uid]) => uid))
}

export function notePutOff(mailboxId: string, uids: readonly number[]): void {
  const folder = waitingSince.get(mailboxId) ?? new Map<number, number>()
  for (const uid of uids) if (!folder.has(uid)) folder.set(uid, performance.now())
  waitingSince.set(mailboxId, folder)
}

export function forgetPutOff(mailboxId: string, uids: readonly number[]): void {
  for (const uid of uids) waitingSince.get(mailboxId)?.delete(uid)
}
