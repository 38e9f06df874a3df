import type { ImapFlow, SearchObject } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { uidValidityOf } from '#main/localCopy/folders/UidGenerationGuard.ts'
import { isRetryableError, type MigrationSession } from './MigrationSession.ts'

/** A folder that is being copied. It is only ever opened for reading. */
export class SourceFolder {
  /** 0 until it was opened, and for a server that names none. */
  uidValidity = 0
  readonly #session: MigrationSession
  readonly #path: string
  #openOn: ImapFlow | undefined
  #searchLosses = 0

  constructor(session: MigrationSession, path: string) {
    this.#session = session
    this.#path = path
  }

  /** A client that has the folder selected. Throws when the folder was renumbered since it was first opened. */
  async open(): Promise<ImapFlow> {
    for (;;) {
      const client = await this.#session.clientFor('source')
      if (client === this.#openOn && !isImapConnectionGone(client)) return client
      try {
        const uidValidity = uidValidityOf(
          (await client.mailboxOpen(this.#path, { readOnly: true })).uidValidity,
        )
        if (this.uidValidity && uidValidity && uidValidity !== this.uidValidity)
          throw new Error(t('imapMigration.errors.folderRebuilt', { folder: this.#path }))
        this.uidValidity ||= uidValidity
        this.#openOn = client
        return client
      } catch (error) {
        if (!isRetryableError(error)) throw error
        await this.#session.recoverConnection('source')
      }
    }
  }

  /** Ascending UIDs; null when the server refuses. Throws when the searches have lost too many connections. */
  async search(query: SearchObject): Promise<number[] | null> {
    for (;;) {
      const client = await this.open()
      if (client.mailbox && client.mailbox.exists === 0) return []
      try {
        const found = await client.search(query, { uid: true })
        if (Array.isArray(found)) return found.sort((a, b) => a - b)
        if (isImapConnectionGone(client)) throw imapConnectionGoneError()
        return null
      } catch (error) {
        if (!isRetryableError(error)) throw error
        this.#session.throwIfCancelled()
        if (this.#session.lossCounts('source') && ++this.#searchLosses > this.#session.config.maxRetries)
          throw error
        await this.#session.recoverConnection('source')
      }
    }
  }
}
