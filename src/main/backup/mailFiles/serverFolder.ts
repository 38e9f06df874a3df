import { setTimeout as sleep } from 'node:timers/promises'
import type { FetchMessageObject, ImapFlow } from 'imapflow'
import { fetchMails } from '#main/connections/fetchMails.ts'
import { imapConnectionGoneError } from '#main/connections/imapErrors.ts'
import { isPermanentLeaseFailure } from '#main/connections/leaseErrors.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { withOwnClient } from '#main/connections/useImapflow.ts'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { mayBeClosed } from '#main/localCopy/accounts/MailAccountDAO.ts'

const BLOCK_SIZE = 50
const FETCH_QUERY = { source: true, envelope: true, flags: true, internalDate: true }
/** In a row, without a single mail in between. Each wait is twice as long as the one before. */
const MAX_LOSSES = 6
const LOSSES_OF_ONE_MAIL = 3
const FIRST_PAUSE_MS = 1_000

export class NoConnectionError extends Error {}
/** The server does not let the account in or has not answered for days, and may never do so again. */
export class ShutOutError extends NoConnectionError {}

/** Gets null for a mail that the server does not hand out. What it throws ends the reading. */
type TakeMessage = (message: FetchMessageObject | null, inFolder: number) => Promise<void>

/** Reads what the folder holds now, to the end, also over a line that breaks. */
export async function forEachServerMessage(
  accountId: number,
  path: string,
  take: TakeMessage,
): Promise<void> {
  const reading = new FolderReading(take)
  const whenRefused = ({ cause }: { cause: string }) => {
    const isShutOut = !reading.canGoOn && (isPermanentLeaseFailure(cause) || mayBeClosed(accountId))
    return Promise.reject(isShutOut ? new ShutOutError() : new NoConnectionError())
  }
  const readOn = (client: ImapFlow) => withMailboxLock(client, path, () => reading.goOn(client))
  for (let losses = 0; ; ) {
    const before = reading.left
    try {
      return await withOwnClient(accountId, readOn, whenRefused)
    } catch (error) {
      const isRefused = error instanceof NoConnectionError
      if (!reading.canGoOn || !(isRefused || isNetworkError(error))) throw error
      losses = reading.left < before ? 1 : losses + 1
      if (losses === MAX_LOSSES) throw error
      // One mail that breaks the connection whenever it is read must not stop all behind it.
      if (losses === LOSSES_OF_ONE_MAIL && !isRefused) await reading.passOverFirst()
      else await sleep(FIRST_PAUSE_MS * 2 ** (losses - 1))
    }
  }
}

class FolderReading {
  readonly #take: TakeMessage
  #uidValidity: bigint | undefined
  #inFolder = 0
  /** Ascending; unknown until the folder was listed. */
  #uids: Set<number> | undefined
  #isTaking = false

  constructor(take: TakeMessage) {
    this.#take = take
  }

  get left(): number {
    return this.#uids?.size ?? Infinity
  }

  /** False before the first mail is asked for, and once whoever takes them has failed. */
  get canGoOn(): boolean {
    return this.#uids !== undefined && !this.#isTaking
  }

  async passOverFirst(): Promise<void> {
    for (const uid of this.#uids!.values().take(1)) await this.#handOver(uid, null)
  }

  async goOn(client: ImapFlow): Promise<void> {
    const uids = await this.#list(client)
    while (uids.size > 0) {
      const block = uids.values().take(BLOCK_SIZE).toArray()
      const missing = await fetchMails(client, block, FETCH_QUERY, mail =>
        this.#handOver(mail.uid, mail.source ? mail : null),
      )
      for (const { uid, isGone } of missing) {
        if (isGone) uids.delete(uid)
        else await this.#handOver(uid, null)
      }
    }
  }

  async #list(client: ImapFlow): Promise<Set<number>> {
    if (!client.mailbox) throw imapConnectionGoneError()
    const { uidValidity, exists } = client.mailbox
    this.#uidValidity ??= uidValidity
    if (uidValidity !== this.#uidValidity) throw new Error('The folder was reset on the server meanwhile')
    if (this.#uids) return this.#uids
    const found = exists === 0 ? [] : await client.search({ all: true }, { uid: true })
    if (!found) throw new Error('The server does not list the folder')
    this.#inFolder = found.length
    this.#uids = new Set(found.sort((a, b) => a - b))
    return this.#uids
  }

  async #handOver(uid: number, message: FetchMessageObject | null): Promise<void> {
    this.#isTaking = true
    await this.#take(message, this.#inFolder)
    this.#isTaking = false
    this.#uids!.delete(uid)
  }
}
