import { guarded } from '#main/foundation/failures.ts'
import { deadlinePassed } from '#main/foundation/wallClock.ts'

/**
 * What decrypting mails yields, for a short while and in memory only: inner MIME
 * entities, session keys, and why a decryption failed a moment ago.
 */

const DECRYPTED_CONTENT_TTL_MS = 10 * 60_000
const REFUSAL_TTL_MS = 60_000
const SWEEP_INTERVAL_MS = 60_000
const MAX_TOTAL_BYTES = 64 * 1024 * 1024

type RefusalKind = 'needs-passphrase' | 'key-missing'

/** Least recently used first. */
const entities = new Map<number, { innerMime: Uint8Array; expiresAt: number }>()
const sessionKeys = new Map<number, readonly unknown[]>()
const refusals = new Map<number, { kind: RefusalKind; until: number }>()
const inFlight = new Map<number, Promise<unknown>>()
const clearListeners: ((reason: string) => void)[] = []
let keyChanges = 0
let totalBytes = 0
let sweepTimer: NodeJS.Timeout | null = null

export function getDecryptedEntity(pid: number): Uint8Array | null {
  const entry = entities.get(pid)
  if (!entry) return null
  const isExpired = deadlinePassed(entry.expiresAt, DECRYPTED_CONTENT_TTL_MS)
  dropEntity(pid)
  if (isExpired) return null
  keepEntity(pid, entry.innerMime)
  return entry.innerMime
}

export function putDecryptedEntity(pid: number, innerMime: Uint8Array | null): void {
  if (!innerMime?.length) return
  dropEntity(pid)
  if (innerMime.length > MAX_TOTAL_BYTES) return
  for (const oldest of entities.keys()) {
    if (totalBytes + innerMime.length <= MAX_TOTAL_BYTES) break
    dropEntity(oldest)
  }
  keepEntity(pid, innerMime)
  sweepTimer ??= setInterval(sweep, SWEEP_INTERVAL_MS).unref()
}

/** Whatever the decryption answered; null when the mail was not decrypted in this run. */
export function getSessionKeys<K>(pid: number): readonly K[] | null {
  return (sessionKeys.get(pid) as readonly K[] | undefined) ?? null
}

/** No keys leave the earlier ones in place. */
export function putSessionKeys(pid: number, keys: readonly unknown[] | undefined): void {
  if (keys?.length) sessionKeys.set(pid, keys)
}

/** One decryption of a mail at a time, shared by everybody who asks for it meanwhile. */
export function decryptOnce<T>(pid: number, work: () => Promise<T>): Promise<T> {
  const running = inFlight.get(pid) ?? work().finally(() => inFlight.delete(pid))
  inFlight.set(pid, running)
  return running as Promise<T>
}

/** Why the mail could not be decrypted a moment ago. */
export function recentRefusal(pid: number): RefusalKind | null {
  const refusal = refusals.get(pid)
  if (!refusal) return null
  if (!deadlinePassed(refusal.until, REFUSAL_TTL_MS)) return refusal.kind
  refusals.delete(pid)
  return null
}

export function noteRefusal(pid: number, kind: RefusalKind): void {
  refusals.set(pid, { kind, until: Date.now() + REFUSAL_TTL_MS })
}

/** A new key or passphrase may open what could not be opened before. */
export function forgetRefusals(): void {
  keyChanges++
  refusals.clear()
}

/** Grows with each key or passphrase that comes. */
export const countKeyChanges = (): number => keyChanges

export function forgetDecryptedMail(pid: number): void {
  dropEntity(pid)
  sessionKeys.delete(pid)
  refusals.delete(pid)
}

/** Running decryptions go on for whoever waits for them. */
export function clearDecryptedContent(reason: string): void {
  const heldAnything = entities.size > 0 || sessionKeys.size > 0
  entities.clear()
  totalBytes = 0
  sessionKeys.clear()
  refusals.clear()
  stopSweep()
  if (heldAnything) console.info(`[DecryptedContentCache] cleared (${reason})`)
  for (const listener of clearListeners)
    guarded('[DecryptedContentCache] clear listener failed:', () => listener(reason))
}

/** Told of every clearing, also when nothing was held: files made of decrypted content may still exist. */
export function onDecryptedContentCleared(listener: (reason: string) => void): void {
  clearListeners.push(listener)
}

function keepEntity(pid: number, innerMime: Uint8Array): void {
  entities.set(pid, { innerMime, expiresAt: Date.now() + DECRYPTED_CONTENT_TTL_MS })
  totalBytes += innerMime.length
}

function dropEntity(pid: number): void {
  totalBytes -= entities.get(pid)?.innerMime.length ?? 0
  entities.delete(pid)
}

function sweep(): void {
  for (const [pid, { expiresAt }] of entities) {
    if (deadlinePassed(expiresAt, DECRYPTED_CONTENT_TTL_MS)) dropEntity(pid)
  }
  if (entities.size === 0) stopSweep()
}

function stopSweep(): void {
  if (sweepTimer) clearInterval(sweepTimer)
  sweepTimer = null
}
