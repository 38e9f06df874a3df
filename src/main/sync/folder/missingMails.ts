import type { FetchMessageObject, FetchQueryObject } from 'imapflow'
import { isImapConnectionGone } from '#main/connections/imapErrors.ts'
import { markAccountHasNewMails } from '#main/connections/SyncState.ts'
import { errorMessage } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { MAX_EMAIL_SIZE_INITIAL_SYNC } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { type FetchHandler, fetchMessagesInBatches } from '#main/intake/fetchInBatches.ts'
import { buildMetadataFetchOptions } from '#main/intake/fetchItems.ts'
import { type PrepareOptions, prepareMailWrite } from '#main/intake/pipeline/prepareMailWrite.ts'
import { cycleProfiler } from '#main/intake/SyncProfiler.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { refetchMissingUids, wasRefused } from '../reconcile/refetchMissing.ts'
import type { FolderPass } from './folderPass.ts'
import { fetchMessageContents } from './messageContent.ts'

/** The newest missing mails come first and with their text; a backlog gets its rows, and its bodies later. */
const FRESH_SYNC_FAST_LIMIT = 200
/** An older one among those gets its text at once only until the attempt has fetched this many. */
const INITIAL_BODY_SYNC_DAYS = 60
const INITIAL_BODY_SYNC_MIN_COUNT = 800

const BODY_FETCH_BATCH_SIZE = 50
const DEFAULT_METADATA_FETCH_BATCH_SIZE = 1_000
const GMAIL_METADATA_FETCH_BATCH_SIZE = 500
const PIPELINE_PARSE_CONCURRENCY = 8
const PROGRESS_EVERY_MAILS = 25
const METADATA: PrepareOptions = { mode: 'metadata' }
const DAY_MS = 24 * 60 * 60_000

/** The state of one call. */
interface Fetching {
  pass: FolderPass
  total: number
  /** The UIDs that the writer has not been given yet. */
  open: Set<number>
}

/** Fetches the mails, newest first, and waits until they are written. Those that did not come have no row then. */
export async function fetchMissingMails(pass: FolderPass, ascendingUids: readonly number[]): Promise<void> {
  const { attempt, client, mailbox, uidValidity, writer } = pass
  const { shouldStop } = attempt
  const folder = { client, mailboxId: mailbox.id, mailboxPath: mailbox.path, uidValidity, shouldStop }
  if (ascendingUids.length === 0) return
  const uids = ascendingUids.filter(uid => !wasRefused(folder, uid))
  const fetching: Fetching = { pass, total: ascendingUids.length, open: new Set(ascendingUids) }
  const timed = (step: string, work: () => Promise<void>) =>
    cycleProfiler.time(`account-${mailbox.mail_account_id}:${step}`, work)
  if (uids.length > 0) noteNewRows(pass)
  pass.emitProgress({ stage: 'mailbox-metadata-start', total: fetching.total })

  try {
    const newest = uids.slice(-Math.max(FRESH_SYNC_FAST_LIMIT, countArrivals(pass, uids)))
    for (const chunk of chunkArray(newest.toReversed(), FRESH_SYNC_FAST_LIMIT)) {
      await timed('fetch-priority-prefetch', () => fetchNewest(fetching, chunk))
    }
    await writer.flush()
    await timed('fetch-backlog', () =>
      fetchMetadata(fetching, uids.slice(0, -newest.length), message => write(fetching, message, METADATA)),
    )
    if (fetching.open.size > 0 && !isImapConnectionGone(client)) {
      pass.wasCutShort = !(await refetchMissingUids(folder, [...fetching.open], message => {
        noteNewRows(pass)
        return write(fetching, message, { mode: 'full' })
      }))
    }
  } catch (error) {
    console.error('[sync] fetching the missing mails failed for', maskName(mailbox.path), errorMessage(error))
  }

  await writer.flush()
  pass.emitProgress({
    stage: 'mailbox-metadata-complete',
    processed: fetching.total - fetching.open.size,
    total: fetching.total,
  })
  pass.emitProgress({ stage: 'mailbox-cleanup' })
  if (pass.changedRows) broadcast('refresh-all-mail-data-from-db')
}

/** Before any row is written, so that no crash leaves rows whose threads nobody builds. */
function noteNewRows(pass: FolderPass): void {
  pass.changedRows = true
  markAccountHasNewMails(pass.mailbox.mail_account_id)
}

/** What came since the last pass is no backlog, however much it is: no rule would ever run on it. */
function countArrivals({ state, needsRemap }: FolderPass, uids: number[]): number {
  const lastUid = needsRemap ? null : state?.last_uid
  return lastUid ? uids.filter(uid => uid > lastUid).length : 0
}

async function fetchNewest(fetching: Fetching, uids: number[]): Promise<void> {
  const { pass } = fetching
  const described: FetchMessageObject[] = []
  await fetchMetadata(fetching, uids, message => message.envelope && described.push(message))
  const withText: FetchMessageObject[] = []
  for (const message of described.sort((a, b) => b.uid - a.uid)) {
    if (takeBodyBudget(pass, message)) withText.push(message)
    else await write(fetching, message, METADATA)
  }

  let processed = 0
  await fetchMessageContents(
    withText,
    (group, items, handler) => fetchChunks(pass, group, items, BODY_FETCH_BATCH_SIZE, handler),
    async (message, options) => {
      await write(fetching, message, options)
      pass.emitProgress({ stage: 'mailbox-body-progress', processed: ++processed, total: withText.length })
    },
  )
}

function takeBodyBudget({ attempt }: FolderPass, { size = 0, internalDate }: FetchMessageObject): boolean {
  const isRecent = new Date(internalDate ?? 0).getTime() >= Date.now() - INITIAL_BODY_SYNC_DAYS * DAY_MS
  if (!isRecent && attempt.bodyCount >= INITIAL_BODY_SYNC_MIN_COUNT) return false
  // A large mail comes without its text and uses up nothing, but it is no backlog: rules run on it.
  if (size <= MAX_EMAIL_SIZE_INITIAL_SYNC) attempt.bodyCount++
  return true
}

function fetchMetadata({ pass }: Fetching, uids: number[], handler: FetchHandler): Promise<void> {
  const batchSize = pass.attempt.isGmail ? GMAIL_METADATA_FETCH_BATCH_SIZE : DEFAULT_METADATA_FETCH_BATCH_SIZE
  return fetchChunks(pass, uids, buildMetadataFetchOptions(), batchSize, handler)
}

/** Throws only when the attempt is told to stop. */
function fetchChunks(
  { client, attempt }: FolderPass,
  uids: number[],
  items: FetchQueryObject,
  batchSize: number,
  handler: FetchHandler,
): Promise<void> {
  const stopIfTold = () => {
    if (attempt.shouldStop()) throw new Error('the run stopped')
  }
  return fetchMessagesInBatches(client, uids, items, handler, {
    batchSize,
    afterChunk: stopIfTold,
    isGmail: attempt.isGmail,
    parallelBatchSize: PIPELINE_PARSE_CONCURRENCY,
  })
}

async function write(
  { pass, open, total }: Fetching,
  message: FetchMessageObject,
  options: PrepareOptions,
): Promise<void> {
  const { attempt, mailbox, uidValidity } = pass
  if (!open.has(message.uid) || attempt.shouldStop()) return
  const item = await prepareMailWrite(
    { message, mailAccount: attempt.mailAccount, mailbox, mailboxId: mailbox.id, uidValidity },
    options,
  )
  if (!item || !open.delete(message.uid)) return
  const processed = total - open.size
  await pass.writer.push(item)
  if (processed % PROGRESS_EVERY_MAILS === 0)
    pass.emitProgress({ stage: 'mailbox-metadata-progress', processed, total })
}
