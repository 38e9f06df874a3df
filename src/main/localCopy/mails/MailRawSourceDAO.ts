import type { ImapFlow } from 'imapflow'
import { buildImapClientAsync } from '#main/connections/imapClientBuilder.ts'
import { isConnectionRefusedForNow, isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import { closeQuietly, closeWithGrace, logClientErrors } from '#main/connections/imapOwnedClient.ts'
import { logConnectionFailure } from '#main/connections/networkErrors.ts'
import { withImapClient } from '#main/connections/withImapClient.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { isLocalMailAccount } from '../accounts/MailAccountDAO.ts'
import type { UidRef } from '../folders/serverFolders.ts'
import { inFolder } from '../folders/serverFolders.ts'
import { startsOfQueuedMoves } from '../queue/PendingMoveActions.ts'
import { readRawForPid } from './LocalMailStore.ts'
import type { Folder } from './mailPlaces.ts'
import { pidsBehindQueuedMoves, readPlaces } from './mailPlaces.ts'
import { readUnfiledCopy } from './unfiledCopies.ts'

/** The error of a mail in Local Folders whose stored message is missing or does not read. */
const LOCAL_SOURCE_UNAVAILABLE = 'local-source-unavailable'

/** `uidValidity` is the folder's as the server reported it; 0 for none, and in Local Folders. */
export type RawSourceResult =
  { success: true; source: Buffer; uidValidity: number } | { success: false; error: string }

interface HeaderOptions {
  /** Covers the whole call, the logout too. */
  deadlineMs?: number
}

interface FetchOptions extends HeaderOptions {
  /** Keeps the connection for the caller's next mail of the account. The caller closes it. */
  kept?: { client: ImapFlow | null }
}

/** The whole message of any mail: the stored one in Local Folders, else fetched over a connection of its own. */
export function fetchRawSourceForPid(pid: number): Promise<RawSourceResult> {
  return readForPid(pid, 'source')
}

/** Reads one mail after the other of one account, over one connection that the first of them opens. */
export function openSourceReader() {
  const kept: { client: ImapFlow | null } = { client: null }
  return {
    read: (pid: number) => readForPid(pid, 'source', { kept }),
    close: async () => {
      if (kept.client) await closeWithGrace(kept.client)
    },
  }
}

/** The header block alone, for checks that must not download a large body. */
export function fetchRawHeadersForPid(pid: number, options: HeaderOptions = {}): Promise<RawSourceResult> {
  return readForPid(pid, 'headers', options)
}

export function fetchRawSourceBuffer(uid: number, accountId: number, path: string): Promise<RawSourceResult> {
  return fetchFromServer({ uid, uidValidity: 0, accountId, path }, 'source')
}

async function readForPid(
  pid: number,
  what: 'source' | 'headers',
  options?: FetchOptions,
): Promise<RawSourceResult> {
  const [mail] = readPlaces([pid])
  if (!mail) return { success: false, error: 'Mail not found' }
  if (!isLocalMailAccount(mail.accountId)) {
    const copy = mail.uid ? null : await readUnfiledCopy(pid)
    if (copy) return { success: true, source: what === 'source' ? copy : headerBlockOf(copy), uidValidity: 0 }
    if (pidsBehindQueuedMoves([pid], 'fetchRawSourceForPid').size === 0)
      return fetchFromServer(mail, what, options)
    // The row of a queued move carries the uid of its old folder, which names another mail in the new one.
    const start = guarded('[MailRawSourceDAO] queued moves not readable:', () =>
      startsOfQueuedMoves(db, [pid]).get(pid),
    )
    return start
      ? fetchFromServer({ ...start, path: start.mailboxPath }, what, options)
      : { success: false, error: `Could not fetch email ${what}` }
  }
  const message = await guarded(`[MailRawSourceDAO] stored message of pid ${pid} not readable:`, () =>
    readRawForPid(pid),
  )
  if (!message) return { success: false, error: LOCAL_SOURCE_UNAVAILABLE }
  return { success: true, source: what === 'source' ? message : headerBlockOf(message), uidValidity: 0 }
}

/** Up to and including the first empty line. */
function headerBlockOf(message: Buffer): Buffer {
  const ends = ['\r\n\r\n', '\n\n']
    .filter(gap => message.includes(gap))
    .map(gap => message.indexOf(gap) + gap.length)
  return Buffer.from(message.subarray(0, Math.min(message.length, ...ends)))
}

async function fetchFromServer(
  mail: Folder & UidRef,
  what: 'source' | 'headers',
  { deadlineMs, kept }: FetchOptions = {},
): Promise<RawSourceResult> {
  const { uid, accountId, path } = mail
  if (!uid || !accountId || !path) return { success: false, error: 'Missing required parameters' }
  const deadline = deadlineMs === undefined ? undefined : AbortSignal.timeout(deadlineMs)
  const open = kept?.client && !isImapConnectionClosed(kept.client) ? kept.client : null
  const client = open ?? (await buildImapClientAsync(accountId))
  if (!client) return { success: false, error: 'Could not connect to mail account' }
  if (!open) logClientErrors(client, 'MailRawSourceDAO')
  if (kept) kept.client = client
  deadline?.addEventListener('abort', () => closeQuietly(client))
  const read = async (connected: ImapFlow): Promise<RawSourceResult> => {
    const message = await inFolder(connected, path, [mail], () =>
      connected.fetchOne(String(uid), { [what]: true }, { uid: true }),
    )
    const source = message ? message[what] : undefined
    if (source) return { success: true, source, uidValidity: selectedValidityIfPath(connected, path) }
    return { success: false, error: deadline?.aborted ? 'timeout' : `Could not fetch email ${what}` }
  }
  let isConnected = Boolean(open)
  try {
    deadline?.throwIfAborted()
    if (!open) await client.connect()
    isConnected = true
    return await read(client)
  } catch (error) {
    if (deadline?.aborted) return { success: false, error: 'timeout' }
    const failure = (): RawSourceResult => ({ success: false, error: errorMessage(error) })
    // A server that allows no further connection has still the account's shared one.
    if (!isConnected && !deadline && isConnectionRefusedForNow(error)) {
      return await withImapClient(accountId, read, failure).catch(failure)
    }
    logConnectionFailure(`[MailRawSourceDAO] fetching the ${what} failed:`, error)
    return failure()
  } finally {
    if (!kept) await closeWithGrace(client)
  }
}
