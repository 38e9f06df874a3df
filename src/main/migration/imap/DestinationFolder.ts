import { hash } from 'node:crypto'
import type { FetchMessageObject, ImapFlow } from 'imapflow'
import {
  imapConnectionGoneError,
  isImapConnectionClosed,
  isImapConnectionGone,
  isMailboxAlreadyExistsError,
} from '#main/connections/imapErrors.ts'
import { runImapCommandChecked } from '#main/connections/imapStoreOps.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { traitsOf } from '#main/identity/compareMails.ts'
import { fingerprintOfEnvelope } from '#main/identity/envelopeFingerprint.ts'
import { noteAppendedMail } from '#main/identity/knownMails.ts'
import { flagsHaveDeletedMark, withoutDeletedFlag } from '#main/localCopy/queue/ForeignDeletedMarks.ts'
import {
  type AppendFloor,
  appendFloorOf,
  appendMayHaveLanded,
  type Landing,
  probeAppendLanding,
  raiseAppendFloor,
} from '#main/queue/AppendLanding.ts'
import { accountForServer } from '../importers/ImportedRuleFolderTargets.ts'
import type { Unconfirmed } from './deltaState.ts'
import { describeMigrationError } from './endpoints.ts'
import type { ImapMigrationErrorEntry } from './imapModel.ts'
import { isRetryableError, MigrationEnd, type MigrationSession } from './MigrationSession.ts'

export type MailFailure = Pick<ImapMigrationErrorEntry, 'error' | 'retryable' | 'retried'>

/** "present": an APPEND that broke off, or a run that was killed, had stored the mail. */
type Arrival = 'appended' | 'present'

/** The same for a mail in every run. Its Message-ID alone would also name others. */
function unconfirmedKeyOf({ envelope }: FetchMessageObject): string {
  return `fp:${hash('sha256', JSON.stringify(fingerprintOfEnvelope(envelope))).slice(0, 32)}`
}

/** Among thousands, mails without a Message-ID can share an envelope; with the size they are told apart. */
function copyKeyOf(mail: FetchMessageObject): string {
  return mail.envelope?.messageId ? unconfirmedKeyOf(mail) : `${unconfirmedKeyOf(mail)} ${mail.size}`
}

/** By this a later run knows a mail of the source again, also when the folder was renumbered. */
export function migratedKeyOf(mail: FetchMessageObject): string {
  return `${unconfirmedKeyOf(mail)} ${mail.size} ${traitsOf(mail).receivedAt}`
}

/** Takes the mails of one folder. A mail whose APPEND broke off is looked for before it is sent again. */
export class DestinationFolder {
  readonly #session: MigrationSession
  /** Once opened, as the server names it: with the prefix of its namespace. */
  #path: string
  readonly #unconfirmed: Unconfirmed
  #floor: AppendFloor | null = null
  /** What a killed run left here, by `copyKeyOf`. Each copy stands for one mail of the source. */
  #unrecorded = new Map<string, FetchMessageObject[]>()

  /** `unconfirmed` is changed in place. */
  constructor(session: MigrationSession, path: string, unconfirmed: Unconfirmed) {
    this.#session = session
    this.#path = path
    this.#unconfirmed = unconfirmed
  }

  /**
   * Creates the folder where it is missing, and takes stock of what a killed run has stored from `unrecordedFrom` on.
   * Returns the floor above which that run's copies and all coming ones lie; null when the server names none.
   */
  ensure(unrecordedFrom?: AppendFloor): Promise<AppendFloor | null> {
    return this.#whileOpen(async client => {
      this.#floor = appendFloorOf(client, this.#path)
      const earlier = unrecordedFrom?.uidValidity === this.#floor?.uidValidity ? unrecordedFrom : undefined
      if (earlier) await this.#takeStock(client, earlier)
      return earlier ?? this.#floor
    })
  }

  /** All that the folder holds and nobody has marked as deleted, by `migratedKeyOf`. */
  listKeys(): Promise<string[]> {
    return this.#whileOpen(async client => {
      if (client.mailbox && client.mailbox.exists === 0) return []
      const keys: string[] = []
      const query = { envelope: true, size: true, internalDate: true, flags: true }
      for await (const mail of client.fetch('1:*', query))
        if (mail.envelope && !flagsHaveDeletedMark(mail.flags)) keys.push(migratedKeyOf(mail))
      if (isImapConnectionGone(client)) throw imapConnectionGoneError()
      return keys
    })
  }

  async #whileOpen<Result>(work: (client: ImapFlow) => Promise<Result>): Promise<Result> {
    for (;;) {
      try {
        const client = await this.#session.clientFor('dest')
        await this.#openOrCreate(client)
        const result = await work(client)
        // The client sends only the flags that the selected folder takes, and a read-only one takes none.
        await runImapCommandChecked(client, 'close', undefined, () => client.mailboxClose())
        return result
      } catch (error) {
        if (!isRetryableError(error)) throw error
        await this.#session.recoverConnection('dest')
      }
    }
  }

  /** Missing or empty only when the server says so. */
  async state(): Promise<'missing' | 'empty' | 'filled'> {
    for (;;) {
      try {
        const status = await (await this.#session.clientFor('dest')).status(this.#path, { messages: true })
        return status && status.messages === 0 ? 'empty' : 'filled'
      } catch (error) {
        if (!isRetryableError(error)) return Object(error).code === 'NotFound' ? 'missing' : 'filled'
        await this.#session.recoverConnection('dest')
      }
    }
  }

  /** Throws nothing but a `MigrationEnd`. */
  async appendMail(mail: FetchMessageObject): Promise<Arrival | MailFailure> {
    if (this.#unrecorded.get(copyKeyOf(mail))?.pop()) return 'present'
    const { maxRetries } = this.#session.config
    for (let losses = 0; ; ) {
      try {
        const outcome = await this.#tryOnce(await this.#session.clientFor('dest'), mail)
        if (outcome === 'appended') this.#session.noteLanding()
        return outcome === 'unknown'
          ? { error: t('imapMigration.errors.notVerifiable'), retryable: true, retried: losses }
          : outcome
      } catch (error) {
        if (error instanceof MigrationEnd) throw error
        const retryable = isRetryableError(error)
        if (retryable) this.#session.throwIfCancelled()
        else this.#session.noteRefusal(error, mail.size)
        const counts = this.#session.lossCounts('dest')
        if (!retryable || (counts && losses >= maxRetries))
          return { error: describeMigrationError(error), retryable, retried: losses }
        if (counts) losses++
        console.warn(`[ImapMigration] Connection lost appending UID ${mail.uid} (${losses}/${maxRetries})`)
        await this.#session.recoverConnection('dest')
      }
    }
  }

  async #openOrCreate(client: ImapFlow): Promise<void> {
    const open = () => client.mailboxOpen(this.#path, { readOnly: true })
    const opened = await open().catch(async error => {
      if (isRetryableError(error)) throw error
      await client.mailboxCreate(this.#path).catch(refusal => {
        if (!isMailboxAlreadyExistsError(refusal)) throw refusal
      })
      if (isImapConnectionClosed(client)) throw imapConnectionGoneError()
      return open()
    })
    this.#path = opened.path
  }

  async #takeStock(client: ImapFlow, { uidNext }: AppendFloor): Promise<void> {
    if (client.mailbox && client.mailbox.exists === 0) return
    const query = { envelope: true, size: true, flags: true }
    const mails = await client.fetchAll(`${uidNext}:*`, query, { uid: true })
    if (isImapConnectionGone(client)) throw imapConnectionGoneError()
    // A range up to "*" names the last mail also when that lies below it.
    this.#unrecorded = Map.groupBy(
      mails.filter(({ uid, envelope, flags }) => envelope && uid >= uidNext && !flagsHaveDeletedMark(flags)),
      copyKeyOf,
    )
  }

  async #tryOnce(client: ImapFlow, mail: FetchMessageObject): Promise<Arrival | 'unknown'> {
    const key = unconfirmedKeyOf(mail)
    const confirm = ({ uid, uidValidity }: { uid?: number; uidValidity?: unknown }) => {
      this.#unconfirmed.delete(key)
      this.#floor = raiseAppendFloor(this.#floor, uid, uidValidity)
    }
    if (this.#unconfirmed.has(key)) {
      const landing = await this.#lookInDestination(client, mail, this.#unconfirmed.get(key))
      if (landing.state === 'unknown') return 'unknown'
      if (landing.state === 'landed') {
        confirm(landing)
        return 'present'
      }
    }
    const { source, flags, internalDate } = mail
    if (!source) throw new Error(t('imapMigration.errors.noEmailData'))
    this.#noteForAccount(mail, source)
    try {
      const append = () => client.append(this.#path, source, withoutDeletedFlag(flags), internalDate)
      confirm(await runImapCommandChecked(client, 'append', undefined, append))
      return 'appended'
    } catch (error) {
      if (isRetryableError(error) || appendMayHaveLanded(error)) this.#unconfirmed.set(key, this.#floor)
      throw error
    }
  }

  /** Where the destination is an account of this app, the mail is no news there. */
  #noteForAccount({ envelope, internalDate }: FetchMessageObject, source: Buffer): void {
    const { accountId, host = '', username = '' } = this.#session.config.destination
    const account = accountId ?? accountForServer(host, username)
    if (account)
      noteAppendedMail(account, {
        messageId: envelope?.messageId,
        size: source.length,
        receivedAt: internalDate,
      })
  }

  async #lookInDestination(
    client: ImapFlow,
    { envelope }: FetchMessageObject,
    floor?: AppendFloor | null,
  ): Promise<Landing> {
    try {
      await client.mailboxOpen(this.#path)
      return await probeAppendLanding(client, this.#path, {
        fingerprint: fingerprintOfEnvelope(envelope),
        floor,
      })
    } catch (error) {
      if (isImapConnectionClosed(client)) throw imapConnectionGoneError()
      if (isRetryableError(error)) throw error
      return { state: 'unknown' }
    }
  }
}
