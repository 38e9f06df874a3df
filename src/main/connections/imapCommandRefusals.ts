import type { ImapFlow, Logger } from 'imapflow'
import { fieldsOf, textOf } from './errorFields.ts'
import { isPassingRefusal } from './imapErrors.ts'

/** What the server last refused on a connection. `seq` orders the refusals of all connections. */
export interface Refusal {
  code?: string
  text?: string
  seq: number
}

const MAX_TEXT_LENGTH = 300
const MESSAGES_GONE_TEXT = 'Some of the requested messages no longer exist'

const lastRefusals = new WeakMap<object, Refusal>()
let sequence = 0

/**
 * The logger of every IMAP client. The client answers a refused command with nothing and tells
 * the server's reason to its log alone; this one prints nothing and keeps that reason. `bind`
 * names the client before it connects.
 */
export function refusalRecordingLogger(): { logger: Logger; bind(client: ImapFlow): void } {
  let client: ImapFlow | null = null
  const record = (entry: unknown) => {
    const { serverResponseCode, responseText, response } = fieldsOf(fieldsOf(entry).err)
    const code = textOf(serverResponseCode)
    const text = (textOf(responseText) || textOf(response)).slice(0, MAX_TEXT_LENGTH)
    if (!client || !(code || text)) return
    lastRefusals.set(client, { ...(code && { code }), ...(text && { text }), seq: ++sequence })
  }
  const ignore = () => {}
  // Were all levels enabled, the client would spell out every line of the server for this logger.
  const isLevelEnabled = (level: string) => level === 'warn' || level === 'error'
  const logger = { debug: ignore, info: ignore, warn: record, error: record, fatal: ignore, isLevelEnabled }
  return {
    logger,
    bind: bound => {
      client = bound
    },
  }
}

/** Taken right before a command, so that an earlier refusal is never read as this command's. */
export function refusalMark(): number {
  return sequence
}

export function refusalSince(client: ImapFlow | null | undefined, mark: number): Refusal | undefined {
  const refusal = client && lastRefusals.get(client)
  return refusal && refusal.seq > mark ? refusal : undefined
}

/** The server refused for now and may take the same command a little later. */
export function isTransientRefusal(refusal: Refusal | undefined): boolean {
  const { code: serverResponseCode, text: responseText } = refusal ?? {}
  return isPassingRefusal({ serverResponseCode, responseText }) || isMessagesGoneRefusal(refusal)
}

/**
 * Somebody else expunged some of the messages meanwhile. The client reports this refusal as a
 * success, which it is for a FETCH; any other command answered so may have done nothing.
 */
export function isMessagesGoneRefusal(refusal: Refusal | undefined): boolean {
  return refusal?.text?.includes(MESSAGES_GONE_TEXT) ?? false
}

export function describeRefusal(refusal: Refusal | undefined): string {
  if (!refusal) return 'no reason given'
  return [refusal.code && `[${refusal.code}]`, refusal.text].filter(Boolean).join(' ')
}
