import { uidValidityOf } from './UidGenerationGuard.ts'

/**
 * Only mail that arrives while the app runs is announced, and each mail once, whichever path stores
 * it first. All of this is forgotten at exit.
 */

const MAX_ANNOUNCED = 5_000

/** The newest UID of each folder at the first contact. */
const baselines = new Map<string, { generation: number; uid: number }>()
const imported = new Map<string, { generation: number; uids: Set<number> }>()
const announced = new Set<string>()

function arrivalKey(accountId: number, path: string): string {
  return `${accountId}:${path.toUpperCase() === 'INBOX' ? 'INBOX' : path}`
}

/** The first contact wins, so that a reconnect does not pass over the mail of the outage. */
export function observeMailboxHead(
  accountId: number,
  path: string,
  uidValidity: unknown,
  newestUid: number,
): void {
  const generation = uidValidityOf(uidValidity)
  const key = arrivalKey(accountId, path)
  if (!generation || !(newestUid >= 0) || baselines.get(key)?.generation === generation) return
  baselines.set(key, { generation, uid: newestUid })
}

export function isNewArrival(accountId: number, path: string, uidValidity: unknown, uid: number): boolean {
  const generation = uidValidityOf(uidValidity)
  const key = arrivalKey(accountId, path)
  const baseline = baselines.get(key)
  if (baseline?.generation !== generation) return false
  const appended = imported.get(key)
  return uid > baseline.uid && !(appended?.generation === generation && appended.uids.has(uid))
}

/** A mail that an import appended is never announced. */
export function noteImportedUid(accountId: number, path: string, uidValidity: unknown, uid: number): void {
  const generation = uidValidityOf(uidValidity)
  if (!generation || !(uid > 0)) return
  const key = arrivalKey(accountId, path)
  if (imported.get(key)?.generation !== generation) imported.set(key, { generation, uids: new Set() })
  imported.get(key)!.uids.add(uid)
}

/** True for the first copy of a mail in the account; without a Message-ID its place names it. */
export function claimArrival(
  accountId: number,
  messageId: string | null | undefined,
  fallback: { path: string; uid: number },
): boolean {
  const id = messageId?.trim().toLowerCase()
  const key = id ? `${accountId}:${id}` : `${arrivalKey(accountId, fallback.path)}#${fallback.uid}`
  if (announced.has(key)) return false
  announced.add(key)
  if (announced.size > MAX_ANNOUNCED) announced.delete(announced.values().next().value!)
  return true
}
