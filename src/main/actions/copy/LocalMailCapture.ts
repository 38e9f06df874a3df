import type { FetchMessageObject, FetchQueryObject, ImapFlow } from 'imapflow'
import { ensureUidsInView } from '#main/connections/FreshMailboxView.ts'
import { isMailboxSelected, selectedValidityIfPath } from '#main/connections/imapMailbox.ts'
import type { DeleteOutcome } from '#main/connections/imapStoreOps.ts'
import { codeOf, errorMessage, guarded } from '#main/foundation/failures.ts'
import { buildSequenceString } from '#main/foundation/mails/sequenceSets.ts'
import { bulkSkipReasonFromLeaseCause } from '#main/foundation/skipReasons.ts'
import { identityMatches } from '#main/identity/envelopeIdentity.ts'
import { isMailboxSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { FOLDER_LOCK_LIMIT, isSelectedReadOnly } from '#main/localCopy/folders/serverFolders.ts'
import type { RawMessage, StoredMessage } from '#main/localCopy/mails/LocalMailFiles.ts'
import { storeRawMessage } from '#main/localCopy/mails/LocalMailStore.ts'
import { partition, uidsOf } from '#main/localCopy/mails/mailPlaces.ts'
import { deleteLeftBehind } from '#main/localCopy/queue/leavingMails.ts'
import type { AccountSkipReason } from '../channels.ts'
import { withCaptureClient } from './captureConnection.ts'

// Nothing is ever fetched again for a mail in Local Folders, so it takes its whole message along. Each download is
// checked to be the mail that its row stands for: the caller deletes the server's copy on the strength of it.

interface CaptureRow {
  pid: number
  uid: number
  /** 0 when unknown. */
  uidValidity: number
  identity: string
  size: number | null
}

interface CaptureResult {
  captured: Map<number, StoredMessage>
  failed: Map<number, 'download' | 'disk'>
}

export interface CaptureSession {
  /** Nothing can be deleted in the folder. */
  isReadOnly: boolean
  /** Each mail fails alone. */
  capture(rows: readonly CaptureRow[]): Promise<CaptureResult>
  /** Throws when the server refuses, and when the uids may name other mails by now. */
  deleteCopied(uids: readonly number[]): Promise<DeleteOutcome>
}

/** Larger messages are streamed to the disk, one by one. */
const SMALL_MESSAGE_MAX = 8 * 1024 * 1024
const BATCH_MAX_UIDS = 25
const BATCH_MAX_BYTES = 16 * 1024 * 1024
const DOWNLOAD_PIECE_BYTES = 4 * 1024 * 1024

const DISK_ERROR_CODES = ['ENOSPC', 'EACCES', 'EPERM', 'EROFS', 'EDQUOT', 'EIO', 'EMFILE', 'ENFILE']

type SessionOutcome<T> = { ok: true; value: T } | { ok: false; reason: AccountSkipReason | 'download' }

/** Runs the body with the folder locked on the account's private connection. */
export function withSourceSession<T>(
  accountId: number,
  path: string,
  body: (session: CaptureSession) => Promise<T>,
): Promise<SessionOutcome<T>> {
  const run = async (client: ImapFlow): Promise<SessionOutcome<T>> => {
    const lock = await guarded('[LocalMailCapture] could not open the source folder:', () =>
      client.getMailboxLock(path, FOLDER_LOCK_LIMIT),
    )
    if (!lock) return { ok: false, reason: 'download' }
    try {
      return { ok: true, value: await body(await openSession(client, accountId, path)) }
    } finally {
      lock.release()
    }
  }
  return withCaptureClient(accountId, run, cause => ({
    ok: false as const,
    reason: bulkSkipReasonFromLeaseCause(cause),
  }))
}

async function openSession(client: ImapFlow, accountId: number, path: string): Promise<CaptureSession> {
  const uidValidity = selectedValidityIfPath(client, path)
  const isAddressable = (row: CaptureRow) =>
    Number.isInteger(row.uid) &&
    row.uid > 0 &&
    !isMailboxSwitchPending(accountId, path) &&
    (row.uidValidity === 0 || uidValidity === 0 || row.uidValidity === uidValidity)
  return {
    isReadOnly: await isSelectedReadOnly(client),

    async capture(rows) {
      const result: CaptureResult = {
        captured: new Map(),
        failed: new Map(rows.map(row => [row.pid, 'download'])),
      }
      const usable = rows.filter(isAddressable)
      await ensureUidsInView(client, uidsOf(usable))
      const [small, large] = partition(
        usable,
        ({ size }) => size !== null && size > 0 && size <= SMALL_MESSAGE_MAX,
      )
      for (const batch of batchesOf(small)) await captureBatch(client, batch, result)
      for (const row of large)
        await guarded(`[LocalMailCapture] downloading pid ${row.pid} failed:`, () =>
          captureLarge(client, row, result),
        )
      return result
    },

    async deleteCopied(uids) {
      if (!isMailboxSelected(client, path))
        throw new Error('The selected folder changed before the server delete')
      if (selectedValidityIfPath(client, path) !== uidValidity)
        throw new Error('The folder was reset on the server before the delete')
      return deleteLeftBehind(client, uids, { accountId, path })
    },
  }
}

function batchesOf(rows: readonly CaptureRow[]): CaptureRow[][] {
  const batches: CaptureRow[][] = []
  let bytes = 0
  for (const row of rows) {
    const batch = batches.at(-1)
    bytes += row.size ?? 0
    if (batch && batch.length < BATCH_MAX_UIDS && bytes <= BATCH_MAX_BYTES) {
      batch.push(row)
    } else {
      batches.push([row])
      bytes = row.size ?? 0
    }
  }
  return batches
}

async function captureBatch(client: ImapFlow, rows: CaptureRow[], result: CaptureResult): Promise<void> {
  const messages = new Map<number, FetchMessageObject>()
  await guarded(`[LocalMailCapture] fetching ${rows.length} message(s) failed:`, async () => {
    for await (const message of client.fetch(
      buildSequenceString(uidsOf(rows)),
      { envelope: true, source: true },
      { uid: true },
    )) {
      if (message.source?.length) messages.set(message.uid, message)
    }
  })
  for (const row of rows) {
    const message = messages.get(row.uid)
    if (message?.source && identityMatches(row.identity, message.envelope))
      await store(row, message.source, result)
  }
}

async function captureLarge(client: ImapFlow, row: CaptureRow, result: CaptureResult): Promise<void> {
  const message = await client.fetchOne(String(row.uid), { envelope: true }, { uid: true })
  if (!message || !identityMatches(row.identity, message.envelope)) return
  await store(row, piecesOf(client, row.uid), result)
}

/**
 * The whole message, or an error. Only an empty piece ends it: a server may give less than it is asked for, and the size
 * that it names may be an estimate.
 */
async function* piecesOf(client: ImapFlow, uid: number): AsyncGenerator<Buffer> {
  const fetch = (query: FetchQueryObject) => client.fetchOne(String(uid), query, { uid: true })
  let first: Buffer | undefined
  for (let start = 0; ; ) {
    const { source } = (await fetch({ source: { start, maxLength: DOWNLOAD_PIECE_BYTES } })) || {}
    if (source === undefined) throw new Error('The server left out a piece of the message')
    // Some servers give the whole message whatever piece they are asked for.
    if (!source.length || first?.equals(source)) break
    first ??= source
    start += source.length
    yield source
  }
  // Of a mail that is expunged half-way, the next piece is empty, too.
  if (!first || !(await fetch({ uid: true }))) throw new Error('The message is gone')
}

async function store({ pid }: CaptureRow, message: RawMessage, result: CaptureResult): Promise<void> {
  try {
    result.captured.set(pid, await storeRawMessage(message))
    result.failed.delete(pid)
  } catch (error) {
    const code = codeOf(error)
    console.error(`[LocalMailCapture] storing the message of pid ${pid} failed:`, code || errorMessage(error))
    if (DISK_ERROR_CODES.includes(code)) result.failed.set(pid, 'disk')
  }
}
