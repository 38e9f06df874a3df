import { classifyAppendRefusal } from './imapErrors.ts'

/** So many refusals with no landing between them mean a full mailbox. Those of large mails prove nothing. */
const REFUSALS_WHEN_FULL = 10
const MAX_TELLING_BYTES = 1024 * 1024

/** For whoever puts many mails into a mailbox: a full one would have them all downloaded only to refuse them. */
export class MailboxRoom {
  #refusals = 0

  get isFull(): boolean {
    return this.#refusals >= REFUSALS_WHEN_FULL
  }

  noteLanding(): void {
    this.#refusals = 0
  }

  noteRefusal(error: unknown, bytes: number): void {
    if (bytes <= MAX_TELLING_BYTES && classifyAppendRefusal(error) === 'over-quota') this.#refusals++
  }
}
