import { createHash } from 'node:crypto'
import { guarded } from '#main/foundation/failures.ts'
import type { MailAccountCredentials } from '#main/foundation/records/MailAccountCredentials.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'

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

function notify<T extends unknown[]>(listeners: Set<(...args: T) => void>, ...args: T): void {
  for (const listener of [...listeners]) guarded('[sign-in-gate] listener failed:', () => listener(...args))
}

/** Remembers the refused logins to the account's incoming or outgoing server. */
class SignInGate {
  readonly #side: 'incoming' | 'outgoing'
  readonly #entries = new Map<number, PauseEntry>()
  readonly #listeners = new Set<(event: SignInGateEvent) => void>()

  constructor(side: 'incoming' | 'outgoing') {
    this.#side = side
  }

  /**
   * Tells whether credentials are still the refused ones. OAuth tokens are no part of it: every
   * refresh changes a token and would lift the pause about once an hour.
   */
  fingerprint(credentials: SignInCredentials): string {
    const side = this.#side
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

  /**
   * Whether the account may be dialled: null, or why not. Asking claims nothing, so a client that
   * is built but never connected costs no attempt. Changed credentials lift the pause here.
   */
  verdict(accountId: number, credentials: SignInCredentials): SignInPause | null {
    const entry = this.#entries.get(accountId)
    if (!entry) return null
    if (this.fingerprint(credentials) !== entry.fingerprint) {
      this.#lift(accountId)
      return null
    }
    return mayTry(entry) ? null : pauseOf(entry)
  }

  /** Claims the account's attempt: of several logins of a paused account only the first gets null. */
  beginAttempt(accountId: number): SignInPause | null {
    const entry = this.#entries.get(accountId)
    if (!entry) return null
    if (!mayTry(entry)) return pauseOf(entry)
    entry.allowOnce = false
    entry.nextAttemptAt = Date.now() + SIGN_IN_RETRY_MS
    return null
  }

  /** True when this starts a pause; only then is the user told. */
  noteRejected(
    accountId: number,
    credentials: SignInCredentials,
    cause: SignInPauseCause,
    detail?: string,
  ): boolean {
    const fingerprint = this.fingerprint(credentials)
    const last = this.#entries.get(accountId)
    const isNew = last?.fingerprint !== fingerprint
    this.#entries.set(accountId, {
      fingerprint,
      cause,
      detail: detail || (isNew ? undefined : last.detail),
      nextAttemptAt: Date.now() + SIGN_IN_RETRY_MS,
      // Without a token no attempt begins that would use up the retry.
      allowOnce: !isNew && last.allowOnce && cause !== 'reauth-required',
    })
    if (isNew) notify(this.#listeners, { type: 'rejected', accountId })
    if (isNew || last.cause !== cause) notify(pauseListeners)
    return isNew
  }

  noteSignedIn(accountId: number): void {
    if (this.#entries.has(accountId)) this.#lift(accountId)
  }

  /** Grants one attempt now to the accounts given, or to every paused one. */
  allowRetry(accountIds: Iterable<number> = this.pausedIds()): void {
    for (const accountId of accountIds) {
      const entry = this.#entries.get(accountId)
      if (!entry) continue
      entry.allowOnce = true
      notify(this.#listeners, { type: 'retry', accountId })
    }
  }

  /** Drops the pause without an event: whoever saves or deletes an account restarts what it needs. */
  forget(accountId: number): void {
    if (this.#entries.delete(accountId)) notify(pauseListeners)
  }

  isPaused(accountId: number): boolean {
    return this.#entries.has(accountId)
  }

  pausedIds(): number[] {
    return [...this.#entries.keys()]
  }

  /** The paused accounts that may not try now. */
  blockedIds(): number[] {
    return [...this.#entries].filter(([, entry]) => !mayTry(entry)).map(([accountId]) => accountId)
  }

  /** After the system clock was set back by `step` ms: due times were set on the old clock. */
  pullBack(step: number): void {
    const now = Date.now()
    for (const entry of this.#entries.values()) {
      if (entry.nextAttemptAt > now) entry.nextAttemptAt = Math.max(now, entry.nextAttemptAt - step)
    }
  }

  pause(accountId: number): SignInPause | null {
    const entry = this.#entries.get(accountId)
    return entry ? pauseOf(entry) : null
  }

  onChange(listener: (event: SignInGateEvent) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  #lift(accountId: number): void {
    this.#entries.delete(accountId)
    notify(this.#listeners, { type: 'lifted', accountId })
    notify(pauseListeners)
  }
}

function mayTry(entry: PauseEntry): boolean {
  return entry.allowOnce || Date.now() >= entry.nextAttemptAt
}

function pauseOf({ cause, detail }: PauseEntry): SignInPause {
  return { cause, detail }
}

/** Asked by every IMAP client that is built and connected. */
export const imapGate = new SignInGate('incoming')

/** Asked by sending: the outgoing server can have a login of its own. */
export const smtpSignInGate = new SignInGate('outgoing')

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

let isAnnouncing = false

/** Tells every window which accounts are paused. All changes made in one turn of the event loop arrive as one event. */
export function announceSignInPauses(): void {
  if (isAnnouncing) return
  isAnnouncing = true
  setImmediate(() => {
    isAnnouncing = false
    broadcast('mail-account:sign-in-pauses-changed', signInPauseCauses())
  })
}
