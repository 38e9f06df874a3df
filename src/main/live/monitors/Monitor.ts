import { setTimeout as sleep } from 'node:timers/promises'
import type { ImapFlow, MailboxObject } from 'imapflow'
import type { SignInPauseCause } from '#main/connections/AccountSignInGate.ts'
import { buildImapClientWithReason } from '#main/connections/imapClientBuilder.ts'
import { isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { closeWithGrace } from '#main/connections/imapOwnedClient.ts'
import { authCauseOf } from '#main/connections/leaseErrors.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { logConnectionFailure } from '#main/connections/networkErrors.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'

const IDLE_PAUSE_MS = 500
const IDLE_ERROR_WAIT_MS = 5_000
/** When the wait between two failing IDLEs would pass this, the connection is replaced. */
const IDLE_ERROR_WAIT_LIMIT_MS = 300_000
/** A connection that ends sooner counts as a failure for the wait before the next one. */
const LASTING_MS = 15_000
const LIVE_PROBE_MIN_TIMEOUT_MS = 6_000
const LIVE_PROBE_MAX_TIMEOUT_MS = 30_000

/** One connection of a monitor, with its folder selected. */
export interface Watch {
  client: ImapFlow
  accountId: number
  path: string
  /** Aborts when the connection is given up; timers that belong to it end with that. */
  signal: AbortSignal
}

/** What makes a monitor that of the INBOX, or of All Mail. */
export interface MonitorRole {
  /** Names it in the log. */
  label: string
  /** Null ends the monitor: there is nothing to watch. */
  findPath(): Promise<string | null>
  /** The connection stands: listens to it. */
  begin(watch: Watch, selected: MailboxObject): Promise<void>
  /** `error` is left out when no client could be built. */
  onFailure(error?: unknown): void
  /** Ends the monitor: nothing dials an account whose sign-in was refused. */
  onSignInRefused(cause: SignInPauseCause, error?: unknown): void
  /** After so many ends or failures since the last connection that lasted, from 0. */
  reconnectDelayMs(failures: number): number
}

/** Keeps a connection of its own idling on one folder, and makes a new one whenever it ends. */
export class Monitor {
  readonly #accountId: number
  readonly #role: MonitorRole
  readonly #stopped = new AbortController()
  #client: ImapFlow | null = null
  /** Settles once the latest connection stands or has failed. */
  #opening: Promise<unknown> = Promise.resolve()
  #isWatching = false
  #openMs = 0

  constructor(accountId: number, role: MonitorRole) {
    this.#accountId = accountId
    this.#role = role
    void this.#run()
  }

  /** Null unless it is connected and has its folder selected. */
  get client(): ImapFlow | null {
    return this.#isWatching && !isImapConnectionClosed(this.#client) ? this.#client : null
  }

  /** True when there turned out to be nothing to watch, and after `stop`. */
  get hasEnded(): boolean {
    return this.#stopped.signal.aborted
  }

  /** Whether the server answers, given twice the time that connecting took. */
  async probe(): Promise<boolean> {
    const { client } = this
    if (!client) return false
    const limitMs = Math.min(Math.max(2 * this.#openMs, LIVE_PROBE_MIN_TIMEOUT_MS), LIVE_PROBE_MAX_TIMEOUT_MS)
    const answered = client.noop().then(
      () => !isImapConnectionClosed(client),
      () => false,
    )
    return withTimeout(answered, limitMs, () => false)
  }

  /** Ends the connection for one that the server does not allow beside it. False when none stands. */
  async giveWay(): Promise<boolean> {
    // The server counts one that is still being made, such as that of an account just set up.
    await this.#opening
    const { client } = this
    if (client) await closeWithGrace(client)
    return client !== null
  }

  /** For good. Waits for the LOGOUT, up to two seconds; give a dead connection 0 ms. */
  async stop(graceMs?: number): Promise<void> {
    this.#stopped.abort()
    this.#isWatching = false
    if (this.#client) await closeWithGrace(this.#client, graceMs)
  }

  async #run(): Promise<void> {
    for (let failures = 0; !this.hasEnded; failures++) {
      const startedAt = performance.now()
      if (await this.#connectAndIdle()) {
        // Some lines drop each IDLE, and the server is not to see a sign-in every few seconds.
        if (performance.now() - startedAt > LASTING_MS) failures = 0
        // A line that breaks may be the first sign of a network that is gone.
        if (!this.hasEnded && networkMonitor.isOnline) void networkMonitor.lookCloser()
      }
      await pause(this.#role.reconnectDelayMs(failures), this.#stopped.signal)
    }
  }

  /** Returns when the connection is over; true when it had stood. */
  async #connectAndIdle(): Promise<boolean> {
    const closed = new AbortController()
    const signal = AbortSignal.any([closed.signal, this.#stopped.signal])
    try {
      const path = await this.#role.findPath()
      if (path === null) this.#stopped.abort()
      const client = path === null || this.hasEnded ? null : await this.#build()
      if (path === null || !client || this.hasEnded) return false
      this.#client = client
      client.on('error', error => signal.aborted || logConnectionFailure('IMAP live sync error:', error))
      client.on('close', () => closed.abort())

      const startedAt = performance.now()
      const opening = client.connect().then(() => client.mailboxOpen(path))
      this.#opening = opening.catch(() => {})
      const selected = await opening
      this.#openMs = performance.now() - startedAt
      if (signal.aborted) return false
      this.#isWatching = true
      await this.#role.begin({ client, accountId: this.#accountId, path, signal }, selected)
      await this.#idle(client, signal)
      return true
    } catch (error) {
      if (!this.hasEnded) this.#report(authCauseOf(error), error)
      return false
    } finally {
      closed.abort()
      this.#isWatching = false
      if (this.#client) void closeWithGrace(this.#client)
      this.#client = null
    }
  }

  async #build(): Promise<ImapFlow | null> {
    const built = await buildImapClientWithReason(this.#accountId)
    if (!built.client && !this.hasEnded) {
      this.#report(
        built.cause === 'auth-rejected' || built.cause === 'reauth-required' ? built.cause : undefined,
      )
    }
    return built.client
  }

  #report(signInCause: SignInPauseCause | undefined, error?: unknown): void {
    if (signInCause) this.#role.onSignInRefused(signInCause, error)
    else this.#role.onFailure(error)
  }

  /** An IDLE ends whenever another command needs the connection. */
  async #idle(client: ImapFlow, signal: AbortSignal): Promise<void> {
    let errorWaitMs = IDLE_ERROR_WAIT_MS
    while (!signal.aborted && !isImapConnectionClosed(client)) {
      const failure = await client.idle({ whenFree: true }).then(
        ended => (ended === false ? 'refused' : null),
        (error: unknown) => error,
      )
      if (signal.aborted) return
      if (!failure) {
        errorWaitMs = IDLE_ERROR_WAIT_MS
        await pause(IDLE_PAUSE_MS, signal)
        continue
      }
      console.warn(`[live] IDLE error (${this.#role.label}):`, failure)
      await pause(errorWaitMs, signal)
      errorWaitMs *= 2
      if (errorWaitMs > IDLE_ERROR_WAIT_LIMIT_MS)
        return console.warn('[live] IDLE backoff exceeded, triggering reconnect')
    }
  }
}

/** Ends early, and without an error, when the signal aborts. */
export async function pause(ms: number, signal: AbortSignal): Promise<void> {
  await sleep(ms, undefined, { signal }).catch(() => {})
}
