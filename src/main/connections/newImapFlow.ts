import { createRequire } from 'node:module'
import type { ImapFlow, ImapFlowOptions } from 'imapflow'
import { canonicalizeCrlf } from '#main/foundation/lineEnds.ts'
import {
  type MailAccountCredentials,
  starttlsFromRow,
} from '#main/foundation/records/MailAccountCredentials.ts'
import { piecesOf } from '#main/runtime/longBytes.ts'
import { boundResponses } from './boundedResponses.ts'
import { placeLongLiterals } from './longLiterals.ts'
import { leavePathsToUs } from './namespaces.ts'
import { readRawHeaders } from './rawHeaders.ts'
import { mailTlsOptions } from './trust/MailTlsOptions.ts'

/** The largest mail that any usual server takes, with room to spare. */
const MAX_LITERAL_BYTES = 256 * 2 ** 20
const LIMITS = {
  maxLiteralSize: MAX_LITERAL_BYTES,
  maxResponseSize: MAX_LITERAL_BYTES + 32 * 2 ** 20,
  maxLineLength: 32 * 2 ** 20,
}
/** Above that, the folder is compared with the server instead of taking its word for each mail. */
const MAX_VANISHED = 1_000

/** Exchange so refuses every command of a session that it has lost, and leaves the line open. */
const SESSION_LOST_TEXT = /authenticated but not connected/i

interface Answer {
  command?: string
  attributes?: { value?: unknown }[]
}
interface Internals {
  untaggedVanished(response: Answer, mailbox?: unknown): Promise<void>
  settleRequest(request: unknown, response: Answer, hasTrailingData: boolean): Promise<void>
}

const load = createRequire(import.meta.url)

/** Loads the library with the first client: at the start of the app it would hold up the first window. */
export function newImapFlow(options: ImapFlowOptions): ImapFlow {
  const library: typeof import('imapflow') = load('imapflow')
  const client = new library.ImapFlow({ ...LIMITS, ...options })
  const append = client.append.bind(client)
  // Mail from files often has bare line feeds, and strict servers refuse it.
  client.append = async (path, content, ...rest) =>
    append(path, typeof content === 'string' ? content : await withCrlf(content), ...rest)
  leavePathsToUs(client)
  boundVanished(client)
  endLostSession(client)
  readRawHeaders(client)
  boundResponses(client)
  placeLongLiterals(client)
  return client
}

/** Where a connection goes, and how it signs in. */
export function loginOptions(credentials: Partial<MailAccountCredentials>) {
  const { incoming_username: user = '', oauth_access_token: accessToken } = credentials
  const secure = Boolean(credentials.incoming_secure)
  return {
    host: credentials.incoming_server ?? '',
    port: Number(credentials.incoming_port),
    secure,
    // Either demanded or off: an upgrade that is merely tried can be stripped from the server's offer.
    doSTARTTLS: !secure && starttlsFromRow(credentials, 'incoming'),
    auth: accessToken ? { user, accessToken } : { user, pass: credentials.incoming_password ?? '' },
    tls: mailTlsOptions(credentials, 'incoming'),
  }
}

/** Such input comes back without a copy. */
async function withCrlf(content: Uint8Array): Promise<Buffer> {
  const pieces: Buffer[] = []
  let isChanged = false
  for await (const piece of piecesOf(content, { inLines: true })) {
    const canonical = canonicalizeCrlf(piece)
    isChanged ||= canonical.length !== piece.length
    pieces.push(canonical)
  }
  return isChanged
    ? Buffer.concat(pieces)
    : Buffer.from(content.buffer, content.byteOffset, content.byteLength)
}

/** A server can claim with one short line that four billion mails are gone, and the library tells of each. */
function boundVanished(client: ImapFlow): void {
  const internals = client as unknown as Internals
  const tellOfEach = internals.untaggedVanished.bind(client)
  internals.untaggedVanished = async (response, mailbox) => {
    const uids = String(response.attributes?.at(-1)?.value ?? '')
    if (countOf(uids) <= MAX_VANISHED) return tellOfEach(response, mailbox)
    client.emit('expunge', { path: '', seq: 0, vanished: false })
  }
}

/** Taken for a farewell, the refusal has the work done over the next connection. */
function endLostSession(client: ImapFlow): void {
  const internals = client as unknown as Internals
  const settle = internals.settleRequest.bind(client)
  internals.settleRequest = (request, response, hasTrailingData) => {
    const isLost = client.usable && SESSION_LOST_TEXT.test(String(response.attributes?.at(-1)?.value))
    return settle(request, isLost ? { ...response, command: 'BYE' } : response, hasTrailingData)
  }
}

function countOf(uids: string): number {
  const ranges = uids.split(',').map(range => range.split(':').map(Number))
  return ranges.reduce((sum, [from = 0, to = from]) => sum + (Math.abs(to - from) + 1 || Infinity), 0)
}
