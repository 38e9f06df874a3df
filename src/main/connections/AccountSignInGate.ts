import { createHash } from 'node:crypto'
import { guarded } from '#main/foundation/failures.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'

/**
 * Remembers that a server refused an account's credentials, so that nothing dials that account
 * again until they change, the user asks, or half an hour has passed. In memory only: a restart
 * is a fresh attempt for every account.
 */

/** How long a paused account waits for its next automatic attempt. */
const SIGN_IN_RETRY_MS = 30 * 60_000

/** The server refused the login, or the OAuth grant was revoked and the user must sign in again. */
export type SignInPauseCause = 'auth-rejected' | 'reauth-required'

export interface SignInPause {
  cause: SignInPauseCause
  /** The server's own wording, for logs and the live sync's status. */
  detail?: string
}

/** "lifted": the login went through or the credentials changed. "retry": one attempt granted by hand. */
interface SignInGateEvent {
  type: 'rejected' | 'lifted' | 'retry'
  accountId: number
}

/** The credentials as a gate compares them; an account without any counts as an empty record. */
export type SignInCredentials = Partial<MailAccountCredentials> | null | undefined

interface PauseEntry extends SignInPause {
  fingerprint: string
  nextAttemptAt: number
  allowOnce: boolean
}

const pauseListeners = new Set<() => void>()

/** Called whenever a pause starts, ends or changes its cause, for either kind of login. */
export function onSignInPausesChanged(listener: () => void): () => void {
  pauseListeners.add(listener)
  return () => pauseListeners.delete(listener)
}

function notifyPausesChanged(): void {
  for (const listener of [...pauseListeners])
    guarded('[sign-in-gate] pause change listener failed:', listener)
}

class SignInGate {
  readonly fingerprint: (credentials: SignInCredentials) => string
  readonly #label: string
  readonly #entries = new Map<number, PauseEntry>()
  readonly #listeners = new Set<(event: SignInGateEvent) => void>()

  constructor(fingerprint: (credentials: SignInCredentials) => string, label: string) {
    this.fingerprint = fingerprint
    this.#label = label
  }

  /**
   * Whether the account may be dialled: null, or why not. Asking claims nothing, so a client that
   * is built but never connected costs no attempt. Changed credentials lift the pause here.
   */
  verdict(accountId: number, credentials: SignInCredentials, now = Date.now()): SignInPause | null {
    const entry = this.#entries.get(Number(accountId))
    if (!entry) return null
    if (this.fingerprint(credentials) !== entry.fingerprint) {
      this.#lift(accountId)
      return null
    }
    return mayTry(entry, now) ? null : pauseOf(entry)
  }

  /** Claims the account's attempt: of several logins of a paused account only the first gets null. */
  beginAttempt(accountId: number, now = Date.now()): SignInPause | null {
    const entry = this.#entries.get(Number(accountId))
    if (!entry) return null
    if (!mayTry(entry, now)) return pauseOf(entry)
    entry.allowOnce = false
    entry.nextAttemptAt = now + SIGN_IN_RETRY_MS
    return null
  }

  /** True when this starts a pause; only then is the user told. */
  noteRejected(
    accountId: number,
    fingerprint: string,
    cause: SignInPauseCause,
    detail?: string,
    now = Date.now(),
  ): boolean {
    const entry = this.#entries.get(Number(accountId))
    const nextAttemptAt = now + SIGN_IN_RETRY_MS
    if (entry?.fingerprint === fingerprint) {
      const causeChanged = entry.cause !== cause
      entry.cause = cause
      if (detail) entry.detail = detail
      entry.nextAttemptAt = Math.max(entry.nextAttemptAt, nextAttemptAt)
      // Without a token no attempt begins that would use up the retry.
      if (cause === 'reauth-required') entry.allowOnce = false
      if (causeChanged) notifyPausesChanged()
      return false
    }
    this.#entries.set(Number(accountId), { fingerprint, cause, detail, nextAttemptAt, allowOnce: false })
    this.#emit({ type: 'rejected', accountId })
    notifyPausesChanged()
    return true
  }

  noteSignedIn(accountId: number): void {
    if (this.#entries.has(Number(accountId))) this.#lift(accountId)
  }

  /** Grants one attempt now to the accounts given, or to every paused one. */
  allowRetry(accountIds: Iterable<number> = this.pausedIds()): void {
    for (const accountId of accountIds) {
      const entry = this.#entries.get(Number(accountId))
      if (!entry) continue
      entry.allowOnce = true
      this.#emit({ type: 'retry', accountId })
    }
  }

  /** Drops the pause without an event: whoever saves or deletes an account restarts what it needs. */
  forget(accountId: number): void {
    if (this.#entries.delete(Number(accountId))) notifyPausesChanged()
  }

  isPaused(accountId: number): boolean {
    return this.#entries.has(Number(accountId))
  }

  pausedIds(): number[] {
    return [...this.#entries.keys()]
  }

  /** The paused accounts that may not try now. */
  blockedIds(now = Date.now()): number[] {
    return [...this.#entries].filter(([, entry]) => !mayTry(entry, now)).map(([accountId]) => accountId)
  }

  pausedUntil(accountId: number): number | null {
    return this.#entries.get(Number(accountId))?.nextAttemptAt ?? null
  }

  /** After the system clock was set back by `step` ms: due times were set on the old clock. */
  pullBack(step: number, now = Date.now()): void {
    for (const entry of this.#entries.values()) {
      if (entry.nextAttemptAt > now) entry.nextAttemptAt = Math.max(now, entry.nextAttemptAt - step)
    }
  }

  pause(accountId: number): SignInPause | null {
    const entry = this.#entries.get(Number(accountId))
    return entry ? pauseOf(entry) : null
  }

  onChange(listener: (event: SignInGateEvent) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  #lift(accountId: number): void {
    this.#entries.delete(Number(accountId))
    this.#emit({ type: 'lifted', accountId })
    notifyPausesChanged()
  }

  #emit(event: SignInGateEvent): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener(event)
      } catch (error) {
        console.error(`[sign-in-gate:${this.#label}] listener failed:`, error)
      }
    }
  }
}

export function createSignInGate(
  fingerprint: (credentials: SignInCredentials) => string,
  label: string,
): SignInGate {
  return new SignInGate(fingerprint, label)
}

function mayTry(entry: PauseEntry, now: number): boolean {
  return entry.allowOnce || now >= entry.nextAttemptAt
}

function pauseOf({ cause, detail }: PauseEntry): SignInPause {
  return { cause, detail }
}

/**
 * Tells whether credentials are still the refused ones. OAuth tokens are no part of it: every
 * refresh changes a token and would lift the pause about once an hour.
 */
function fingerprintOf(credentials: SignInCredentials, side: 'incoming' | 'outgoing'): string {
  const parts = [
    String(credentials?.provider ?? '').toLowerCase(),
    String(credentials?.[`${side}_server`] ?? '')
      .trim()
      .toLowerCase(),
    String(credentials?.[`${side}_port`] ?? ''),
    String(Boolean(credentials?.[`${side}_secure`])),
    String(Boolean(credentials?.[`${side}_starttls`])),
    String(credentials?.[`${side}_username`] ?? ''),
    String(credentials?.[`${side}_password`] ?? ''),
  ]
  return createHash('sha256').update(JSON.stringify(parts)).digest('hex')
}

export function signInFingerprint(credentials: SignInCredentials): string {
  return fingerprintOf(credentials, 'incoming')
}

/** Asked by every IMAP client that is built and connected. */
export const imapGate = createSignInGate(signInFingerprint, 'imap')

/** Asked by sending: the outgoing server can have a login of its own. */
export const smtpSignInGate = createSignInGate(credentials => fingerprintOf(credentials, 'outgoing'), 'smtp')

export function signInVerdict(accountId: number, credentials: SignInCredentials): SignInPause | null {
  return imapGate.verdict(accountId, credentials)
}

export function beginSignInAttempt(accountId: number): SignInPause | null {
  return imapGate.beginAttempt(accountId)
}

export function noteSignInRejected(
  accountId: number,
  fingerprint: string,
  cause: SignInPauseCause,
  detail?: string,
): boolean {
  return imapGate.noteRejected(accountId, fingerprint, cause, detail)
}

/** The end of an IMAP pause lets sending try again: a provider mostly opens both at once. */
export function noteSignedIn(accountId: number): void {
  if (!imapGate.isPaused(accountId)) return
  imapGate.noteSignedIn(accountId)
  smtpSignInGate.allowRetry([accountId])
}

export function allowSignInRetry(accountIds?: Iterable<number>): void {
  imapGate.allowRetry(accountIds)
}

export function isSignInPaused(accountId: number): boolean {
  return imapGate.isPaused(accountId)
}

export function signInPause(accountId: number): SignInPause | null {
  return imapGate.pause(accountId)
}

export function onSignInGateChange(listener: (event: SignInGateEvent) => void): () => void {
  return imapGate.onChange(listener)
}

/** Credentials were saved, or the account is being removed. */
export function forgetSignInGate(accountId: number): void {
  imapGate.forget(accountId)
  smtpSignInGate.forget(accountId)
}

export function pullSignInRetriesBack(step: number): void {
  imapGate.pullBack(step)
  smtpSignInGate.pullBack(step)
}

/** Why the account is paused: its IMAP pause before its SMTP pause. */
export function signInPauseCause(accountId: number): SignInPauseCause | null {
  return (imapGate.pause(accountId) ?? smtpSignInGate.pause(accountId))?.cause ?? null
}

export function signInPauseCauses(): { accountId: number; cause: SignInPauseCause }[] {
  const accountIds = new Set([...imapGate.pausedIds(), ...smtpSignInGate.pausedIds()])
  return [...accountIds]
    .sort((a, b) => a - b)
    .map(accountId => ({ accountId, cause: signInPauseCause(accountId)! }))
}
