import type { ImapFlow } from 'imapflow'
import { buildSequenceString, chunkArray } from '../mails/sequenceSets.ts'
import { flagBitKeywordsOf, MAIL_FLAG_BIT_KEYWORDS, normalizeFlagColor } from './flagColors.ts'

/** UIDs in one colour STORE. */
const FLAG_UID_CHUNK_SIZE = 1000

/** An IMAP client whose folder the caller selected and locked. */
export type FlagStoringClient = Pick<
  ImapFlow,
  'messageFlagsAdd' | 'messageFlagsRemove' | 'usable' | 'state' | 'mailbox'
>

type FlagColorOperation = 'add' | 'remove'

/** The server refused: trying again ends the same way. */
class FlagStoreRejectedError extends Error {
  override readonly name = 'FlagStoreRejectedError'
  readonly permanent = true

  constructor(operation: string, color: unknown) {
    super(`flag color STORE rejected by server (${operation} ${color ?? ''})`)
  }
}

/** The connection went away: its code makes callers queue the change and retry. */
class FlagStoreConnectionLostError extends Error {
  override readonly name = 'FlagStoreConnectionLostError'
  readonly code = 'NOCONNECTION'

  constructor() {
    super('flag color STORE aborted: connection lost')
  }
}

let isConnectionClosed = (client: FlagStoringClient) => !client.usable

/** The connections know more signs of a closed connection than the client's own flag. */
export function provideConnectionClosedTest(test: (client: FlagStoringClient) => boolean): void {
  isConnectionClosed = test
}

/** Where it is false, some servers answer OK and leave the flag as it is. */
export function mayChangeFlag({ mailbox }: Pick<ImapFlow, 'mailbox'>, flag: string): boolean {
  if (!mailbox) return true
  const { readOnly, permanentFlags } = mailbox
  // Not every server lists the keywords that its mails have.
  const isKeyword = !flag.startsWith('\\')
  return !readOnly && (isKeyword || !permanentFlags || permanentFlags.has('\\*') || permanentFlags.has(flag))
}

/**
 * Puts a colour on the server, or takes it off. True when the server took every
 * STORE; false when it refused one (what was stored before stays) or when the
 * colour is none. Errors of the client pass. The one place that writes colours.
 */
export async function applyFlagColorToImap(
  client: FlagStoringClient,
  range: string,
  operation: FlagColorOperation,
  color: unknown,
): Promise<boolean> {
  const uid = { uid: true } as const
  if (operation === 'remove') {
    if (!mayChangeFlag(client, '\\Flagged')) return false
    return client.messageFlagsRemove(range, ['\\Flagged', ...MAIL_FLAG_BIT_KEYWORDS], uid)
  }
  if (isNoColor(color)) return client.messageFlagsAdd(range, ['\\Flagged'], uid)

  const name = normalizeFlagColor(color)
  if (name === null) return false
  // Red is \Flagged without any bit: those of the former colour go first, or it would show for a moment.
  if (name === 'red') {
    if (!(await client.messageFlagsRemove(range, [...MAIL_FLAG_BIT_KEYWORDS], uid))) return false
    return client.messageFlagsAdd(range, ['\\Flagged'], uid)
  }
  const set = flagBitKeywordsOf(name)
  const cleared = MAIL_FLAG_BIT_KEYWORDS.filter(keyword => !set.includes(keyword))
  if (!(await client.messageFlagsAdd(range, ['\\Flagged', ...set], { uid: true, silent: true }))) return false
  return client.messageFlagsRemove(range, cleared, uid)
}

/** `applyFlagColorToImap` over any number of UIDs; throws at the first chunk the server did not take. */
export async function applyFlagColorChunkedOrThrow(
  client: FlagStoringClient,
  uids: readonly number[],
  operation: FlagColorOperation,
  color?: unknown,
): Promise<void> {
  for (const chunk of chunkArray(uids, FLAG_UID_CHUNK_SIZE)) {
    const range = buildSequenceString(chunk)
    if (range === '' || (await applyFlagColorToImap(client, range, operation, color))) continue
    if (isConnectionClosed(client)) throw new FlagStoreConnectionLostError()
    throw new FlagStoreRejectedError(operation, color)
  }
}

function isNoColor(color: unknown): boolean {
  return typeof color !== 'string' || ['', 'none'].includes(color.trim().toLowerCase())
}
