import { guarded } from '#main/foundation/failures.ts'
import { imapGate, type SignInCredentials } from './AccountSignInGate.ts'

/**
 * A number for each account that rises when its saved IMAP settings change. Every client carries
 * the revision it was built under, and what an outdated one reports must not be written.
 */

interface ConnectionSettingsChange {
  accountId: number
  revision: number
}

/** By account, as they were last noted. */
const savedSettings = new Map<number, { fingerprint: string; revision: number }>()
const stamps = new WeakMap<object, ConnectionSettingsChange>()
const listeners = new Set<(change: ConnectionSettingsChange) => void>()

/**
 * Notes the credentials as they are stored now; call it in the same turn as the write or read
 * them. Returns whether they have changed, of which listeners have heard by then.
 */
export function noteConnectionCredentials(accountId: number, credentials: SignInCredentials): boolean {
  const fingerprint = credentials ? imapGate.fingerprint(credentials) : ''
  const noted = savedSettings.get(accountId)
  if (noted?.fingerprint === fingerprint) return false
  const revision = noted ? noted.revision + 1 : 0
  savedSettings.set(accountId, { fingerprint, revision })
  if (!noted) return false

  for (const listener of [...listeners])
    guarded('[connection-revision] listener failed:', () => listener({ accountId, revision }))
  return true
}

export function connectionRevision(accountId: number): number {
  return savedSettings.get(accountId)?.revision ?? 0
}

/** The revision for a client about to be built from credentials that were just read. */
export function revisionForBuild(accountId: number, credentials: SignInCredentials): number {
  noteConnectionCredentials(accountId, credentials)
  return connectionRevision(accountId)
}

export function stampClient(client: object, accountId: number, revision: number): void {
  stamps.set(client, { accountId, revision })
}

/** False once the account's settings changed after the client was built. */
export function isClientCurrent(client: object): boolean {
  const stamp = stamps.get(client)
  return !stamp || stamp.revision === connectionRevision(stamp.accountId)
}

export function accountOfClient(client: object): number | null {
  return stamps.get(client)?.accountId ?? null
}

export function onConnectionSettingsChanged(
  listener: (change: ConnectionSettingsChange) => void,
): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
