import { imapGate, type SignInCredentials } from './AccountSignInGate.ts'

/**
 * A number for each account that rises when its saved IMAP settings change. Every client carries
 * the revision it was built under, and what an outdated one reports must not be written.
 */

interface ConnectionSettingsChange {
  accountId: number
  revision: number
}

const revisions = new Map<number, number>()
const fingerprints = new Map<number, string>()
const stamps = new WeakMap<object, ConnectionSettingsChange>()
const listeners = new Set<(change: ConnectionSettingsChange) => void>()

/**
 * Notes the credentials as they are stored now; call it in the same turn as the write or read
 * them. Listeners hear of a change before this returns.
 */
export function noteConnectionCredentials(
  accountId: unknown,
  credentials: SignInCredentials,
): 'first' | 'unchanged' | 'changed' {
  const id = Number(accountId)
  if (!(id > 0)) return 'unchanged'
  const fingerprint = credentials ? imapGate.fingerprint(credentials) : ''
  const noted = fingerprints.get(id)
  if (fingerprint === noted) return 'unchanged'
  fingerprints.set(id, fingerprint)
  if (noted === undefined) return 'first'

  const change = { accountId: id, revision: connectionRevision(id) + 1 }
  revisions.set(id, change.revision)
  for (const listener of [...listeners]) {
    try {
      listener(change)
    } catch (error) {
      console.error('[connection-revision] listener failed:', error)
    }
  }
  return 'changed'
}

export function connectionRevision(accountId: number): number {
  return revisions.get(accountId) ?? 0
}

/** The revision for a client about to be built from credentials that were just read. */
export function revisionForBuild(accountId: number, credentials: SignInCredentials): number {
  noteConnectionCredentials(accountId, credentials)
  return connectionRevision(accountId)
}

export function stampClient(client: unknown, accountId: number, revision: number): void {
  if (typeof client === 'object' && client !== null) stamps.set(client, { accountId, revision })
}

/** False once the account's settings changed after the client was built. */
export function isClientCurrent(client: unknown): boolean {
  const stamp = stampOf(client)
  return !stamp || stamp.revision === connectionRevision(stamp.accountId)
}

export function accountOfClient(client: unknown): number | null {
  return stampOf(client)?.accountId ?? null
}

export function onConnectionSettingsChanged(
  listener: (change: ConnectionSettingsChange) => void,
): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function stampOf(client: unknown): ConnectionSettingsChange | undefined {
  return typeof client === 'object' && client !== null ? stamps.get(client) : undefined
}
