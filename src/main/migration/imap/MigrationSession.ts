/*
 * Keeps what one copy between two IMAP servers needs while it runs: a client for each side, a
 * cancel flag, the measure of the destination's room, and the progress sent to the windows. Work
 * asks `clientFor` for a side's client; a closed one goes through `recoverConnection`, which dials
 * until it has a new one or a `MigrationEnd` stops everything. Errors outside that class are left
 * to the caller, who can retry or fail one mail. `cancel` and `followNetwork` act from outside:
 * they close the clients under the work in flight and wake a redial that is pausing.
 */
import type { ImapFlow } from 'imapflow'
import { isCredentialRejection, isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { closeQuietly, closeWithGrace } from '#main/connections/imapOwnedClient.ts'
import { MailboxRoom } from '#main/connections/MailboxRoom.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { connectMigrationClient, describeMigrationEndpoint, describeMigrationError } from './endpoints.ts'
import type {
  ImapMigrationConfig,
  ImapMigrationErrorEntry,
  ImapMigrationProgress,
  Side,
} from './imapModel.ts'

const MAX_ERRORS = 1_000
const PROGRESS_THROTTLE_MS = 500
const RECOVERY_MAX_ATTEMPTS = 10
/**
 * Indexed by the failures so far; past the fourth entry the 60 s maximum applies. Ten attempts
 * have nine pauses between them: 5 + 10 + 20 + 40 + 5 × 60 = 375 s in all.
 */
const RECOVERY_DELAYS_MS = [5_000, 10_000, 20_000, 40_000]
const RECOVERY_MAX_DELAY_MS = 60_000
/**
 * An offline wait also ends by itself after this time, so the network's state is read again even
 * if no event wakes it.
 */
const OFFLINE_RECHECK_MS = 60_000

/** Ends the whole migration, where any other error ends one folder or fails one mail. */
export class MigrationEnd extends Error {}

/** Dialling again would change nothing, and count toward the server's lockout. */
class MigrationSignInRejected extends MigrationEnd {
  override name = 'MigrationSignInRejected'
}

class MigrationCancelled extends MigrationEnd {
  override name = 'MigrationCancelled'
}

export class MigrationConnectionLost extends MigrationEnd {
  override name = 'MigrationConnectionLost'
  readonly server: string

  constructor(server: string, cause: unknown) {
    super(`${server}: ${describeMigrationError(cause)}`)
    this.server = server
  }
}

/** A lost connection, after which the step can be tried again. */
export const isRetryableError = (error: unknown) => !(error instanceof MigrationEnd) && isNetworkError(error)

/** One running migration: its two connections, their recovery, and its progress. */
export class MigrationSession {
  readonly config: ImapMigrationConfig
  readonly progress: ImapMigrationProgress
  readonly #room = new MailboxRoom()
  readonly #clients = new Map<Side, ImapFlow>()
  readonly #droppedOffline = new WeakSet<ImapFlow>()
  #cancelled = false
  #wake: (() => void) | undefined
  #lastProgressEmit = 0

  constructor(config: ImapMigrationConfig) {
    // Disabled mappings are dropped before anything is counted, so `totalFolders` and
    // `overallTotal` cover just the folders of this run.
    const mappings = config.folderMappings.filter(({ enabled }) => enabled)
    this.config = { ...config, folderMappings: mappings }
    this.progress = {
      sessionId: `migration-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`,
      phase: 'connecting',
      currentFolder: '',
      currentFolderIndex: 0,
      totalFolders: mappings.length,
      currentFolderMigrated: 0,
      currentFolderTotal: 0,
      overallMigrated: 0,
      overallTotal: mappings.reduce((sum, mapping) => sum + mapping.sourceMessageCount, 0),
      overallSkipped: 0,
      errors: [],
      bytesTransferred: 0,
      startTime: Date.now(),
      pausedMs: 0,
    }
  }

  get cancelled(): boolean {
    return this.#cancelled
  }

  get remaining(): number {
    const { overallTotal, overallMigrated, overallSkipped } = this.progress
    // The total is the sum of counts given in the config, so a run can handle more mails than
    // that; the clamp keeps the rest from going negative.
    return Math.max(0, overallTotal - overallMigrated - overallSkipped)
  }

  /** The step in flight ends at its next check, or on its closed connection. */
  cancel(): void {
    // The flag is set before the clients close, so that work failing on its closed connection
    // already finds it and ends as cancelled instead of redialling.
    this.#cancelled = true
    void this.closeClients()
    this.#wake?.()
  }

  throwIfCancelled(): void {
    if (this.#cancelled) throw new MigrationCancelled('Migration cancelled')
  }

  /** Offline, the work in flight fails at once and waits in recovery, instead of running into a time-out. */
  followNetwork(isOnline: boolean): void {
    if (isOnline) return this.#wake?.()
    for (const client of this.#clients.values()) {
      // The mark stays with this client, not with its side: a replacement starts unmarked.
      // `lossCounts` can therefore still tell the cause when it is asked after the network has
      // returned.
      this.#droppedOffline.add(client)
      closeQuietly(client)
    }
  }

  /** Going offline is no fault of the mail in hand, also when the loss shows only after the network is back. */
  lossCounts(side: Side): boolean {
    // A side that has no client yet gives `has(undefined)`, which is false, so while online its
    // loss counts.
    return networkMonitor.isOnline && !this.#droppedOffline.has(this.#clients.get(side)!)
  }

  noteLanding(): void {
    this.#room.noteLanding()
  }

  /** Ends the migration when the destination is full. */
  noteRefusal(error: unknown, bytes = 0): void {
    this.#room.noteRefusal(error, bytes)
    // A refusal that leaves the room not full returns here, and the caller deals with that one
    // mail.
    if (!this.#room.isFull) return
    const account = describeMigrationEndpoint(this.config.destination)
    throw new MigrationEnd(t('mailActions.refused.mailboxFull', { account }))
  }

  async closeClients(): Promise<void> {
    await Promise.all([...this.#clients.values()].map(client => closeWithGrace(client)))
  }

  emitProgress(changes: Partial<ImapMigrationProgress> = {}): void {
    const progress = Object.assign(this.progress, changes)
    const handled = progress.overallMigrated + progress.overallSkipped
    if (progress.phase === 'migrating' && handled > 0) {
      // Time spent reconnecting is taken out, or an outage would inflate the estimate. With 25
      // mails handled in 50 s and 75 remaining, it is 50,000 / 25 × 75 = 150,000 ms.
      const elapsed = Date.now() - progress.startTime - progress.pausedMs
      progress.estimatedRemainingMs = Math.max(0, Math.round((elapsed / handled) * this.remaining))
    }
    this.#lastProgressEmit = Date.now()
    broadcast('imap-migrate:progress', { ...progress })
  }

  emitProgressIfDue(): void {
    if (wallAgeMs(this.#lastProgressEmit) >= PROGRESS_THROTTLE_MS) this.emitProgress()
  }

  pushError(entry: Partial<ImapMigrationErrorEntry> & { error: string }): void {
    const { errors } = this.progress
    // What ended the migration is told even when the list is full.
    if (errors.length < MAX_ERRORS || !entry.folder)
      errors.push({ folder: '', uid: 0, retryable: false, retried: 0, ...entry })
  }

  /** One dial, without recovery. */
  async connect(side: Side): Promise<ImapFlow> {
    this.throwIfCancelled()
    const client = await connectMigrationClient(this.#endpointOf(side)).catch(error => {
      if (!isCredentialRejection(error)) throw error
      throw new MigrationSignInRejected(
        `${describeMigrationEndpoint(this.#endpointOf(side))}: ${describeMigrationError(error)}`,
      )
    })
    // A cancel during the dial found no client here to close. The new one is stored before the
    // second check throws, so that `closeClients` can still reach it.
    this.#clients.set(side, client)
    this.throwIfCancelled()
    return client
  }

  async clientFor(side: Side): Promise<ImapFlow> {
    this.throwIfCancelled()
    const client = this.#clients.get(side)
    return client && !isImapConnectionClosed(client) ? client : this.recoverConnection(side)
  }

  /** Replaces the side's connection; throws nothing but a `MigrationEnd`. Offline it waits as long as it takes. */
  async recoverConnection(side: Side): Promise<ImapFlow> {
    this.throwIfCancelled()
    const broken = this.#clients.get(side)
    if (broken) closeQuietly(broken)
    const since = performance.now()
    try {
      return await this.#redial(side)
    } finally {
      // Added before the emit, which reads it for the estimate. The `finally` runs on failure too,
      // so the phase goes back to `migrating` even when a `MigrationEnd` is on its way up.
      this.progress.pausedMs += Math.round(performance.now() - since)
      this.emitProgress({ phase: 'migrating', connectionWait: undefined })
    }
  }

  async #redial(side: Side): Promise<ImapFlow> {
    const server = describeMigrationEndpoint(this.#endpointOf(side))
    const showWait = (offline: boolean, nextAttemptAt?: number) =>
      this.emitProgress({ phase: 'reconnecting', connectionWait: { side, server, offline, nextAttemptAt } })
    // `failures` grows by dials that failed while the network was up; rounds spent offline leave
    // it alone.
    for (let failures = 0; ; ) {
      this.throwIfCancelled()
      const isOffline = !networkMonitor.isOnline
      // When the monitor reports `isServerDown`, the loop waits just the same, but the wait is not
      // shown as being offline.
      showWait(isOffline && !networkMonitor.isServerDown)
      if (isOffline) {
        await this.#waitFor(OFFLINE_RECHECK_MS)
        continue
      }
      try {
        const client = await this.connect(side)
        console.info(`[ImapMigration] Reconnected ${side} client after ${failures + 1} attempt(s)`)
        return client
      } catch (error) {
        if (error instanceof MigrationEnd) throw error
        this.throwIfCancelled()
        // A check that itself fails counts as online, so the attempt is counted. On false the loop
        // starts over and the failed dial costs nothing.
        if (!(await networkMonitor.checkNow().catch(() => true))) continue
        // The old value picks the pause and the new one is logged: the first failure waits 5 s and
        // reads as attempt 1. The tenth throws below without pausing.
        const pause = RECOVERY_DELAYS_MS[failures++] ?? RECOVERY_MAX_DELAY_MS
        console.warn(
          `[ImapMigration] Reconnect ${side} attempt ${failures}/${RECOVERY_MAX_ATTEMPTS} failed:`,
          describeMigrationError(error),
        )
        if (failures >= RECOVERY_MAX_ATTEMPTS) throw new MigrationConnectionLost(server, error)
        showWait(false, Date.now() + pause)
        await this.#waitFor(pause)
      }
    }
  }

  #endpointOf(side: Side) {
    return side === 'source' ? this.config.source : this.config.destination
  }

  /** A cancel or the network's return ends it early. */
  async #waitFor(ms: number): Promise<void> {
    this.throwIfCancelled()
    const { promise, resolve } = Promise.withResolvers<void>()
    const timer = setTimeout(resolve, ms)
    // Nothing is awaited between the check above and this line, so no cancel can slip in between
    // unseen. The callback stays set after the wait; resolving a settled promise again does
    // nothing.
    this.#wake = resolve
    await promise
    clearTimeout(timer)
  }
}
