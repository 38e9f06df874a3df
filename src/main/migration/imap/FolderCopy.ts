import type { FetchMessageObject } from 'imapflow'
import { fetchMails } from '#main/connections/fetchMails.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { flagsHaveDeletedMark } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import type { AppendFloor } from '#main/queue/AppendLanding.ts'
import { DestinationFolder, type MailFailure, migratedKeyOf } from './DestinationFolder.ts'
import {
  type DeltaFolderState,
  type FolderRun,
  failedMailKey,
  isKnown,
  type Unconfirmed,
} from './deltaState.ts'
import { describeMigrationError } from './endpoints.ts'
import type { FailedMail, ImapMigrationFolderResult, MigrationFolderMapping } from './imapModel.ts'
import { isRetryableError, type MigrationSession } from './MigrationSession.ts'
import { SourceFolder } from './SourceFolder.ts'

const DEFAULT_BATCH_SIZE = 50
const FETCH_QUERY = { source: true, flags: true, internalDate: true, envelope: true, size: true, uid: true }

type MissReason = 'folderRebuilt' | 'notInSource'

/** Copies one folder in blocks of ascending UIDs, so that a broken connection costs nothing but a new one. */
export class FolderCopy {
  /** Filled as the copy goes, so that a folder that stops half way still tells what it did. */
  readonly result: ImapMigrationFolderResult
  readonly #session: MigrationSession
  readonly #mapping: MigrationFolderMapping
  readonly #before: DeltaFolderState
  readonly #source: SourceFolder
  readonly #destination: DestinationFolder
  readonly #unconfirmed: Unconfirmed
  /** By `failedMailKey`. */
  readonly #failed: Map<string, FailedMail>
  /** The mails that failed before and are tried again, by the UID that they have now. */
  readonly #again = new Map<number, FailedMail>()
  readonly #copiedBefore: Set<string>
  readonly #copiedMessageIds: string[] = []
  #uids: number[] = []
  /** Every UID before this place of the list is handled; a server may answer out of order. */
  #next = 0
  readonly #handledAhead = new Set<number>()
  #isThrough = false

  constructor(session: MigrationSession, mapping: MigrationFolderMapping, before: DeltaFolderState) {
    const { sourcePath, destinationPath } = mapping
    const { unconfirmedMessageIds = [], unconfirmedFloors = {}, failedMails = [] } = before
    this.result = { sourcePath, destinationPath, migrated: 0, skipped: 0, failed: 0 }
    this.#session = session
    this.#mapping = mapping
    this.#before = before
    this.#unconfirmed = new Map(unconfirmedMessageIds.map(key => [key, unconfirmedFloors[key] ?? null]))
    this.#failed = new Map(failedMails.map(mail => [failedMailKey(mail), mail]))
    this.#copiedBefore = new Set(session.config.deltaMode ? before.migratedMessageIds : [])
    this.#source = new SourceFolder(session, sourcePath)
    this.#destination = new DestinationFolder(session, destinationPath, this.#unconfirmed)
  }

  /** What the next run must know, however this one ended. */
  get done(): FolderRun {
    const { retryMails } = this.#mapping
    const isListed = this.#isThrough || this.#uids.length > 0
    return {
      uidValidity: this.#source.uidValidity,
      cursor: retryMails ? 0 : (this.#uids[this.#next - 1] ?? 0),
      copiedMessageIds: this.#copiedMessageIds,
      unconfirmed: this.#unconfirmed,
      failedMails: [...this.#failed.values()],
      // Until a run has seen the whole folder, some copies of a killed one may still be unknown.
      unrecordedFrom: this.#isThrough && !retryMails ? undefined : this.#before.unrecordedFrom,
      notReached: isListed && !retryMails ? this.#uids.length - this.#next : this.#before.notReached,
    }
  }

  /** `beforeFirstCopy` is told from where on the destination will hold copies that no saved state knows of. */
  async run(beforeFirstCopy: (unrecordedFrom: AppendFloor) => Promise<void>): Promise<void> {
    await this.#listMails()
    await this.#checkEarlierCopies()
    if (this.#uids.length > 0) {
      const floor = await this.#destination.ensure(this.#before.unrecordedFrom)
      await this.#adoptCopies()
      if (floor) await beforeFirstCopy(floor)
      await this.#copyBlocks()
    }
    this.#isThrough = true
  }

  /**
   * The user may have deleted or emptied the folder to copy it anew, or have renamed it or filed its mails elsewhere. In
   * doubt nothing is copied twice.
   */
  async #checkEarlierCopies(): Promise<void> {
    const { retryMails, sourcePath, destinationPath: folder } = this.#mapping
    if (retryMails || this.#copiedBefore.size === 0) return
    const state = await this.#destination.state()
    if (state === 'filled') return
    // Many an inbox is empty every evening, which is no failure.
    if (state === 'missing') this.result.folderError = true
    const key = state === 'missing' ? 'targetGone' : 'targetEmpty'
    const error = t(`imapMigration.errors.${key}`, { folder, option: t('serverMigration.deltaMode') })
    this.#session.pushError({ folder: sourcePath, error })
  }

  /** Another computer may have copied the folder, or this one before it got a backup, which holds no state. */
  async #adoptCopies(): Promise<void> {
    if (!this.#session.config.deltaMode || isKnown(this.#before) || this.#before.unrecordedFrom) return
    for (const key of await this.#destination.listKeys()) {
      this.#copiedBefore.add(key)
      this.#copiedMessageIds.push(key)
    }
  }

  async #copyBlocks(): Promise<void> {
    let loss = { at: -1, count: 0 }
    while (this.#next < this.#uids.length) {
      try {
        await this.#copyBlock()
      } catch (error) {
        if (!isRetryableError(error)) throw error
        this.#session.throwIfCancelled()
        if (this.#session.lossCounts('source'))
          loss = { at: this.#next, count: loss.at === this.#next ? loss.count + 1 : 1 }
        const uid = this.#uids[this.#next]
        // One mail that breaks the connection whenever it is read must not stop all behind it.
        if (uid && loss.at === this.#next && loss.count > this.#session.config.maxRetries) {
          this.#fail(
            { uid },
            { error: describeMigrationError(error), retryable: true, retried: loss.count - 1 },
          )
          this.#markHandled(uid)
        }
        const place = `${this.#next + 1} of ${this.#uids.length}`
        console.warn(
          `[ImapMigration] Connection lost reading ${maskName(this.#mapping.sourcePath)}; continuing at mail ${place}`,
        )
        await this.#session.recoverConnection('source')
      }
    }
  }

  async #listMails(): Promise<void> {
    const { retryMails, sourcePath, sourceMessageCount } = this.#mapping
    const { progress, config } = this.#session
    await this.#source.open()
    const goesOn =
      config.deltaMode && !retryMails && this.#before.lastUidValidity === this.#source.uidValidity
    const cursor = goesOn ? this.#before.lastMigratedUid : 0
    if (retryMails) await this.#locateRetryMails(retryMails)
    else this.#takeUpFailedMails()

    const listed = await this.#source.search(
      cursor > 0 && this.#again.size === 0 ? { uid: `${cursor + 1}:*` } : { all: true },
    )
    if (!listed) throw new Error(t('imapMigration.errors.listFailed', { folder: sourcePath }))
    const present = new Set(listed)
    for (const [uid, mail] of this.#again) if (!present.has(uid)) this.#miss(mail, 'notInSource')
    // A range up to "*" names the last mail also when that lies below it.
    this.#uids = listed.filter(uid => this.#again.has(uid) || (!retryMails && uid > cursor))

    const total = this.#uids.length + this.result.failed
    this.#session.emitProgress({
      currentFolderMigrated: this.result.failed,
      currentFolderTotal: total,
      overallTotal: Math.max(0, progress.overallTotal + total - sourceMessageCount),
    })
  }

  /** Those of an older UIDVALIDITY need no list: the whole folder is read again. */
  #takeUpFailedMails(): void {
    for (const [key, mail] of this.#failed) {
      if ((mail.uidValidity ?? 0) === this.#source.uidValidity) this.#again.set(mail.uid, mail)
      else this.#failed.delete(key)
    }
  }

  /** In a folder that was renumbered, the old UID names another mail. */
  async #locateRetryMails(mails: FailedMail[]): Promise<void> {
    for (const mail of mails) {
      const { uid, uidValidity, messageId } = mail
      const isInPlace = !uidValidity || uidValidity === this.#source.uidValidity
      const found = isInPlace
        ? [uid]
        : messageId && (await this.#source.search({ header: { 'message-id': messageId } }))
      const free = found ? found.find(candidate => !this.#again.has(candidate)) : undefined
      if (free) this.#again.set(free, mail)
      else this.#miss(mail, found ? 'notInSource' : 'folderRebuilt')
    }
  }

  async #copyBlock(): Promise<void> {
    const size = Math.max(1, this.#session.config.batchSize || DEFAULT_BATCH_SIZE)
    const block = this.#uids.slice(this.#next, this.#next + size).filter(uid => !this.#handledAhead.has(uid))
    const missing = await fetchMails(await this.#source.open(), block, FETCH_QUERY, async mail => {
      this.#session.throwIfCancelled()
      await this.#copyMail(mail)
      this.#markHandled(mail.uid)
    })
    this.#session.throwIfCancelled()
    for (const { uid, isGone, refusal } of missing) {
      if (isGone) this.#leaveOut(uid)
      else this.#failUnsent(uid, refusal)
      this.#markHandled(uid)
    }
  }

  /** It was removed since the search, and leaves every count. */
  #leaveOut(uid: number): void {
    const retried = this.#mapping.retryMails && this.#again.get(uid)
    if (retried) return this.#miss(retried, 'notInSource')
    const { progress } = this.#session
    progress.overallTotal = Math.max(0, progress.overallTotal - 1)
    progress.currentFolderTotal--
    progress.currentFolderMigrated--
  }

  #failUnsent(uid: number, refusal: unknown): void {
    const error = refusal ? describeMigrationError(refusal) : t('imapMigration.errors.noEmailData')
    this.#fail({ uid }, { error, retryable: true, retried: 0 })
  }

  async #copyMail(mail: FetchMessageObject): Promise<void> {
    const { uid, envelope: { messageId, subject } = {} } = mail
    const { progress } = this.#session
    const retried = this.#mapping.retryMails && this.#again.get(uid)
    if (retried?.messageId && retried.messageId !== messageId) return this.#miss(retried, 'folderRebuilt')

    // A mail that failed is known to be missing there, whatever other mail has arrived under its Message-ID.
    const isCopied = !this.#again.has(uid) && this.#copiedBefore.has(migratedKeyOf(mail))
    if (isCopied || flagsHaveDeletedMark(mail.flags)) {
      if (!isCopied) this.result.deletedSkipped = (this.result.deletedSkipped ?? 0) + 1
      this.result.skipped++
      progress.overallSkipped++
      return this.#forgetFailure(uid)
    }
    const outcome = await this.#destination.appendMail(mail)
    if (typeof outcome === 'object') return this.#fail({ uid, messageId, subject }, outcome)
    this.result.migrated++
    progress.overallMigrated++
    if (outcome === 'appended') progress.bytesTransferred += mail.source?.length ?? 0
    this.#copiedMessageIds.push(migratedKeyOf(mail))
    this.#forgetFailure(uid)
  }

  #markHandled(uid: number): void {
    this.#handledAhead.add(uid)
    while (this.#handledAhead.delete(this.#uids[this.#next]!)) this.#next++
    this.#session.progress.currentFolderMigrated++
    this.#session.emitProgressIfDue()
  }

  #forgetFailure(uid: number): void {
    const earlier = this.#again.get(uid)
    if (earlier) this.#failed.delete(failedMailKey(earlier))
    this.#failed.delete(failedMailKey({ uid, uidValidity: this.#source.uidValidity }))
  }

  #fail({ uid, messageId, subject }: FailedMail & { subject?: string }, failure: MailFailure): void {
    const mail = {
      uid,
      uidValidity: this.#source.uidValidity,
      messageId: messageId || this.#again.get(uid)?.messageId,
    }
    this.#forgetFailure(uid)
    this.#failed.set(failedMailKey(mail), mail)
    this.#countFailure({ ...mail, subject, ...failure })
  }

  /** A mail that failed before cannot be tried again. It stays on the list unless it is known to be gone. */
  #miss(mail: FailedMail, reason: MissReason): void {
    if (reason === 'notInSource') this.#failed.delete(failedMailKey(mail))
    this.#countFailure({
      ...mail,
      error: t(`imapMigration.errors.${reason}`, { folder: this.#mapping.sourcePath }),
    })
  }

  #countFailure(entry: Parameters<MigrationSession['pushError']>[0]): void {
    this.#session.pushError({ ...entry, folder: this.#mapping.sourcePath })
    this.result.failed++
    this.#session.progress.overallMigrated++
  }
}
