import { setTimeout as sleep } from 'node:timers/promises'
import type { ImapFlow, MailboxLockObject } from 'imapflow'
import { ensureUidsInView } from '#main/connections/FreshMailboxView.ts'
import {
  describeImapError,
  isImapConnectionClosed,
  isMissingMailboxError,
  isPassingRefusal,
  isTransientFetchFailure,
} from '#main/connections/imapErrors.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { TOO_LARGE_BODY_BYTES } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import type { MailAccount } from '#main/foundation/records/MailAccount.ts'
import { fullTurn } from '#main/foundation/timeBasedYielder.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { SyncProgress, SyncStage } from '#main/sync/channels.ts'
import { hydrationProfiler } from '../SyncProfiler.ts'
import { flushBodyUpdateQueue, hasDiskRefusedSince, triggerBodyUpdateFlush } from './bodyUpdateQueue.ts'
import { HydrationWorkList } from './HydrationWorkList.ts'
import { BACKGROUND_HYDRATION_BATCH_SIZE, hydrateBatchSelective } from './hydrationBatch.ts'
import { type FolderEntry, folderNameOf, type HydrationPass, shouldContinue } from './hydrationState.ts'
import {
  type HydrationFolder,
  hydrationSkips,
  isRenumbered,
  markBodiesUnfetchable,
  noteUnmatchedHydration,
  unmatchedHydrationUids,
} from './hydrationTargets.ts'
import { getNextHydrationBatchFromDB, readWaitingMails } from './placeholderQueries.ts'
import { forgetPutOff, notePutOff, putOffUids } from './putOffMails.ts'
import { noteFetchedTexts } from './textBudget.ts'

// The work of a hydration pass in one folder, on one connection.

const MAX_BATCH_RETRIES = 3
const MAX_BATCHES_PER_MAILBOX = 10_000
const MAX_DB_FALLBACK_ROUNDS = 20
/** Rounds in a row that find the same uids again before those are given up. */
const MAX_DB_FALLBACK_STUCK_ROUNDS = 2
const DB_FALLBACK_READ_SIZE = 400
/** Larger mails wait until every folder is done, so that they never hold up the small ones. */
const LARGE_EMAIL_SEPARATION_THRESHOLD = 5 * 1024 * 1024
const BATCHES_PER_REFRESH = 20
/** After each batch the connection, the write worker and the windows get a tenth of its time. */
const PAUSE = { share: 0.1, minMs: 100, maxMs: 2_000 }

export interface HydrationConnection {
  client: ImapFlow | null
  /** Replaces a closed `client`; by null when no other can be had. */
  reacquire(): Promise<void>
  /** An error after which the connection must not be used again. */
  isFatal?(error: unknown): boolean
}

export interface PassAccount {
  mailAccount: MailAccount
  isGmail: boolean
  /** The large mails that were set aside, by folder. They stay queued meanwhile. */
  largeUids: Map<FolderEntry, Set<number>>
}

type FolderOutcome = 'completed' | 'client-lost' | 'fatal'

export class FolderRun {
  readonly #pass: HydrationPass
  readonly #account: PassAccount
  readonly #entry: FolderEntry
  readonly #connection: HydrationConnection
  readonly #folder: HydrationFolder
  readonly #startedAt = performance.now()
  #lock: MailboxLockObject | null = null
  #batches = 0
  #processed = 0
  #total = 0

  constructor(
    pass: HydrationPass,
    account: PassAccount,
    entry: FolderEntry,
    connection: HydrationConnection,
  ) {
    this.#pass = pass
    this.#account = account
    this.#entry = entry
    this.#connection = connection
    const { mailboxId, mailboxPath } = entry
    this.#folder = { accountId: pass.accountId, mailboxId, mailboxPath, uidValidity: 0 }
  }

  /** Everything but the large mails, newest first. What is not done stays queued for the next pass. */
  fetchSmallMails(): Promise<FolderOutcome> {
    return this.#inFolder(async () => {
      const workList = new HydrationWorkList(
        await this.#sortQueue(),
        BACKGROUND_HYDRATION_BATCH_SIZE,
        MAX_BATCH_RETRIES,
      )
      this.#total = workList.size
      this.#report('mailbox-start', { totalMessages: workList.size })
      await this.#workOff(workList)
      if (this.#largeUids.size === 0) this.#report('mailbox-hydration-complete')
    })
  }

  /** One at a time. A mail that fails keeps its placeholder, and is asked for again after a sync unless it was refused. */
  fetchLargeMails(): Promise<FolderOutcome> {
    return this.#inFolder(async () => {
      for (const uid of this.#largeUids) {
        if (!(await this.#isReady())) return
        await this.#hydrate([uid], new Set()).catch(error => {
          console.error(`[Background Hydration] Error processing large email uid=${uid}:`, error)
          if (isPassingRefusal(error) || isTransientFetchFailure(this.#connection.client, error))
            notePutOff(this.#folder.mailboxId, [uid])
        })
        // It may have taken minutes, which no quit is to cost again.
        await flushBodyUpdateQueue()
        this.#settle([uid])
        if (this.#pass.largePhase) this.#pass.largePhase.processed++
        if (++this.#batches % BATCHES_PER_REFRESH === 0) await this.#showBodies()
      }
      if (this.#entry.pendingUids.size === 0) this.#report('mailbox-hydration-complete')
    })
  }

  get #largeUids(): Set<number> {
    return this.#account.largeUids.get(this.#entry) ?? new Set()
  }

  async #inFolder(work: () => Promise<void>): Promise<FolderOutcome> {
    const { mailboxId, mailboxPath, pendingUids } = this.#entry
    const { queue, accountId } = this.#pass
    const startedAt = performance.now()
    try {
      if (await this.#isReady()) await work()
    } catch (error) {
      console.error(`background hydration failed for ${maskName(mailboxPath)}`, error)
      if (this.#connection.isFatal?.(error)) return 'fatal'
      // Trying every ten seconds would not bring the folder back.
      if (isMissingMailboxError(error)) pendingUids.clear()
    } finally {
      this.#releaseFolder()
      if (this.#batches > 0) {
        await this.#showBodies()
        // A body may show that its mail is a reaction, which counts nowhere.
        await refreshMailboxCounters([mailboxId])
      }
      if (pendingUids.size === 0 && queue.get(mailboxId) === this.#entry) queue.delete(mailboxId)
      const tag = `account${accountId}:mailbox:${maskName(mailboxPath).replace(/[^a-z0-9*]/gi, '_')}`
      hydrationProfiler.record(tag, performance.now() - startedAt, { processed: this.#processed })
    }
    return this.#isConnected() ? 'completed' : 'client-lost'
  }

  /** The lock is held for one fetch at a time: the user's moves share this connection, and must not wait out a pause. */
  #releaseFolder(): void {
    this.#lock?.release()
    this.#lock = null
  }

  #isConnected(): boolean {
    return this.#connection.client !== null && !isImapConnectionClosed(this.#connection.client)
  }

  /** Whether the next batch may be fetched; connects again and opens the folder where needed. */
  async #isReady(): Promise<boolean> {
    if (!shouldContinue(this.#pass)) return false
    if (hasDiskRefusedSince(this.#startedAt)) {
      notePutOff(this.#entry.mailboxId, [...this.#entry.pendingUids])
      this.#entry.pendingUids.clear()
      return false
    }
    this.#releaseFolder()
    if (!this.#isConnected()) await this.#connection.reacquire()
    const { client } = this.#connection
    if (!client || !shouldContinue(this.#pass)) return false

    const { mailboxPath } = this.#folder
    this.#lock = await client.getMailboxLock(mailboxPath)
    // A mail that this connection has not heard of yet would count as lost, and its body be given up.
    await ensureUidsInView(client, [this.#entry.pendingUids.values().reduce((a, b) => Math.max(a, b), 0)])
    this.#folder.uidValidity = selectedValidityIfPath(client, mailboxPath)
    if (
      !isRenumbered(
        this.#folder,
        this.#entry.pendingUids.values().take(BACKGROUND_HYDRATION_BATCH_SIZE).toArray(),
      )
    )
      return true
    // The queued uids name other mails now. The sync renumbers the rows and queues them again.
    this.#entry.pendingUids.clear()
    return false
  }

  /** Drops what no longer waits and sets the large mails aside; returns the others, newest first. */
  async #sortQueue(): Promise<number[]> {
    const { pendingUids } = this.#entry
    const queued = [...pendingUids].sort((a, b) => b - a)
    const found = await readWaitingMails(this.#folder.mailboxId, LARGE_EMAIL_SEPARATION_THRESHOLD)
    const waiting = new Set(found?.uids ?? queued)
    // After a first sync, building the set and walking the queue each take a good part of a turn.
    await fullTurn()
    const isLarge = new Set(found?.large)
    const unmatched = unmatchedHydrationUids(this.#folder)
    const large = this.#largeUids
    const small: number[] = []
    for (const uid of queued) {
      if (unmatched.has(uid) || !waiting.has(uid)) pendingUids.delete(uid)
      else if (isLarge.has(uid)) large.add(uid)
      else small.push(uid)
    }
    if (large.size > 0) this.#account.largeUids.set(this.#entry, large)
    return small
  }

  /** When the list is done, the database is asked for waiting rows that the queue did not know. */
  async #workOff(workList: HydrationWorkList): Promise<void> {
    let previous = ''
    let stuckRounds = 0
    for (let round = 0; round < MAX_DB_FALLBACK_ROUNDS; round++) {
      while (workList.size > 0) {
        if (this.#batches >= MAX_BATCHES_PER_MAILBOX || !(await this.#isReady())) return
        await this.#runBatch(workList)
      }
      if (this.#entry.pendingUids.size > this.#largeUids.size || !shouldContinue(this.#pass)) return

      const found = await guarded(
        '[Background Hydration] DB fallback query failed:',
        () => this.#findForgotten(),
        [],
      )
      if (found.length === 0) return
      stuckRounds = found.join() === previous ? stuckRounds + 1 : 0
      previous = found.join()
      if (stuckRounds >= MAX_DB_FALLBACK_STUCK_ROUNDS) return this.#giveUp(found)
      for (const uid of found) this.#entry.pendingUids.add(uid)
      workList.replaceWith(await this.#sortQueue())
    }
  }

  async #findForgotten(): Promise<number[]> {
    await flushBodyUpdateQueue()
    const { accountId, mailboxId } = this.#folder
    const known = this.#largeUids.union(unmatchedHydrationUids(this.#folder)).union(putOffUids(mailboxId))
    const uids = await getNextHydrationBatchFromDB(
      accountId,
      mailboxId,
      DB_FALLBACK_READ_SIZE + known.size,
      TOO_LARGE_BODY_BYTES,
    )
    const skipped = hydrationSkips(this.#folder, uids)
    return uids.filter(uid => !known.has(uid) && !skipped.has(uid))
  }

  async #giveUp(uids: number[]): Promise<void> {
    const path = maskName(this.#folder.mailboxPath)
    console.warn(
      `[Background Hydration] DB fallback stuck: ${uids.length} UIDs in ${path}, marking as unfetchable`,
    )
    await markBodiesUnfetchable(this.#folder, uids)
    forgetPutOff(this.#folder.mailboxId, uids)
    this.#pass.counts.unfetchable += uids.length
  }

  async #runBatch(workList: HydrationWorkList): Promise<void> {
    const batch = workList.next()
    const applied = new Set<number>()
    const startedAt = performance.now()
    this.#batches++
    try {
      await this.#hydrate(batch, applied)
    } catch (error) {
      hydrationProfiler.record('hydrate:batch-error', performance.now() - startedAt)
      this.#settle(applied)
      if (this.#connection.isFatal?.(error)) throw error
      return this.#retryOrGiveUp(workList, batch, applied, error)
    }
    this.#settle(batch)
    this.#reportProgress()
    if (this.#batches % BATCHES_PER_REFRESH === 0) await this.#showBodies()
    const duration = performance.now() - startedAt
    hydrationProfiler.record('hydrate:batch', duration, { size: batch.length })
    await sleep(Math.max(PAUSE.minMs, Math.min(PAUSE.maxMs, duration * PAUSE.share)))
  }

  #retryOrGiveUp(workList: HydrationWorkList, batch: number[], applied: Set<number>, error: unknown): void {
    const kind = isTransientFetchFailure(this.#connection.client, error) ? 'transient' : 'refused'
    const { retry, givenUp, split } = workList.failed(batch, applied, kind)
    console.warn(
      `[Background Hydration] Batch failed in ${maskName(this.#folder.mailboxPath)} (${describeImapError(error)}): ` +
        `${givenUp.length} given up, ${retry.length} retried, ${split.length} fetched alone from now on`,
    )
    if (givenUp.length === 0) return
    if (isPassingRefusal(error)) notePutOff(this.#folder.mailboxId, givenUp)
    this.#settle(givenUp)
    this.#report('hydration-skipped', { skippedCount: givenUp.length })
    this.#reportProgress()
  }

  async #hydrate(batch: number[], appliedUids: Set<number>): Promise<void> {
    const { counts } = this.#pass
    const { mailAccount, isGmail } = this.#account
    const folder = this.#folder
    const client = this.#connection.client!
    const { received } = client.stats()
    const result = await hydrateBatchSelective({
      client,
      batch,
      mailAccount,
      folder,
      appliedUids,
      isGmail,
    }).finally(() => noteFetchedTexts(folder.accountId, client.stats().received - received))
    this.#releaseFolder()
    counts.appliedSelective += result.appliedSelective
    counts.appliedSource += result.appliedSource
    counts.skipped += result.skipped
    counts.unfetchable += result.unfetchableUids.length
    counts.unmatched += result.unmatchedUids.length
    noteUnmatchedHydration(folder, result.unmatchedUids)
    forgetPutOff(folder.mailboxId, batch)
    await triggerBodyUpdateFlush()
    await markBodiesUnfetchable(folder, result.unfetchableUids)
  }

  #settle(uids: Iterable<number>): void {
    for (const uid of uids) {
      if (this.#entry.pendingUids.delete(uid)) this.#processed++
    }
  }

  async #showBodies(): Promise<void> {
    await flushBodyUpdateQueue()
    broadcast('refresh-all-mail-data-from-db')
  }

  #reportProgress(): void {
    this.#report('mailbox-hydration-progress', {
      processed: this.#processed,
      total: Math.max(this.#total, this.#processed),
    })
  }

  #report(stage: SyncStage, details: Partial<SyncProgress> = {}): void {
    const { mailboxPath } = this.#folder
    reportHydration(this.#account.mailAccount, {
      stage,
      mailboxPath,
      mailboxName: folderNameOf(mailboxPath),
      ...details,
    })
  }
}

/** Pages keep these events out of their sync indicator. */
export function reportHydration({ id, name, email_address }: MailAccount, progress: SyncProgress): void {
  broadcast('imap-sync-progress', {
    accountId: id,
    accountName: name,
    accountEmail: email_address,
    isBackgroundHydration: true,
    ...progress,
  })
}
