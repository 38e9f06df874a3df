import type { FetchQueryObject, ImapFlow } from 'imapflow'
import { imapConnectionGoneError, isImapConnectionGone } from '#main/connections/imapErrors.ts'
import {
  isMailboxSelected,
  permittedKeywordSpelling,
  selectedValidityIfPath,
} from '#main/connections/imapMailbox.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isSqliteBusyError, withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { writeInPortions } from '#main/database/writeInPortions.ts'
import { flagColorForServerFlags, normalizeFlagColor } from '#main/foundation/flags/flagColors.ts'
import { flagsJsonEquivalent, normalizeFlagList } from '#main/foundation/flags/flagLists.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { updateMailByPidInDB } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { pidsWithPendingFlagActions } from '#main/localCopy/queue/PendingFlagActions.ts'
import { queuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import { pidsWrittenSince } from '#main/localCopy/queue/UserFlagWrites.ts'
import { dueRecheckCopies, type RemovalContext } from '#main/tags/keywords/ServerKeywordSync.ts'
import { markColumnsOf } from '#main/tags/marks/flagPatches.ts'
import { adoptServerTags } from '#main/tags/ServerTagAdoption.ts'
import { fetchMessagesInBatches, isCondstoreActive } from '../fetchInBatches.ts'
import { applyLabelsAsTags } from '../pipeline/gmailLabels.ts'
import { folderCarriesFlagColors } from '../pipeline/newerHere.ts'

// Brings the flags that other programs changed into the rows of the selected folder, without overwriting what
// the user changed here and the queue has yet to send. The caller holds the mailbox lock and no transaction.

const FLAGS_REFRESH_BATCH_SIZE = 500
const PENDING_PIDS_CACHE_MS = 30_000
const FLAG_ITEMS: FetchQueryObject = { uid: true, flags: true, labels: true }

const ROWS_OF_BLOCK = `
  SELECT m.pid, m.uid, m.flags, m.flag_color FROM json_each(?) AS wanted CROSS JOIN mails AS m
  WHERE m.mailbox_id = ? AND m.uid = wanted.value`

type FetchedFlags = Map<number, { flags?: Set<string>; labels?: Set<string> }>

interface FlagSyncParams {
  client: ImapFlow
  mailboxId: string
  isGmail?: boolean
  /** The rows whose flags a queued action owns. Those that the user is writing are known here. */
  pendingFlagPids: () => ReadonlySet<number>
  /** Told every mail that was left alone for that reason. */
  onDeferred?: (uid: number, pid: number) => void
}

interface FlagRow {
  pid: number
  uid: number
  flags: unknown
  flag_color: string | null
}

/** For one account's sync run. */
export function makePendingFlagPidsGetter(accountId: number): () => Set<number> {
  let cached: { readAt: number; changes: string; pids: Set<number> } | undefined
  return () => {
    // A flag that the user sets in the middle of the run must be protected from that moment on.
    const changes = JSON.stringify(
      prepared(db, 'SELECT count(*), max(id), total(revision) FROM pending_actions').get(),
    )
    if (cached?.changes !== changes || wallAgeMs(cached.readAt) > PENDING_PIDS_CACHE_MS) {
      cached = { readAt: Date.now(), changes, pids: pidsWithPendingFlagActions(db, accountId) }
    }
    return cached.pids
  }
}

/**
 * Returns how many rows got new flags or a new colour. Throws when the database stays busy; the caller then
 * keeps its MODSEQ.
 */
async function applyFetchedFlags(
  params: FlagSyncParams,
  fetched: FetchedFlags,
  askedAt: number,
): Promise<number> {
  const { client, mailboxId, isGmail = false } = params
  const path = parseMailboxId(mailboxId)?.path ?? ''
  const carriesColors = folderCarriesFlagColors(client, path)

  const applyBlock = db.transaction((uids: number[]) => {
    const newerHere = params.pendingFlagPids().union(pidsWrittenSince(askedAt))
    const moving = queuedMovePidsForSync(db)
    let changed = 0
    for (const row of prepared(db, ROWS_OF_BLOCK).all(JSON.stringify(uids), mailboxId) as FlagRow[]) {
      if (moving.has(row.pid)) continue
      if (newerHere.has(row.pid)) {
        params.onDeferred?.(row.uid, row.pid)
        continue
      }
      const { flags, labels } = fetched.get(row.uid)!
      if (flags && writeFlags(row, normalizeFlagList(flags), carriesColors)) changed++
      if (isGmail) applyLabelsAsTags(row.pid, labels)
      if (flags) adoptServerTags(row.pid, flags, keywordRemovalFor(client, isGmail, path, row.flags))
    }
    return changed
  })
  const counts = await writeInPortions([...fetched.keys()], uids => applyBlock(uids))
  return counts.reduce((sum, count) => sum + count, 0)
}

/** Lets a keyword that another program removed take its tag away; null where its absence proves nothing. */
function keywordRemovalFor(
  client: ImapFlow,
  isGmail: boolean,
  path: string,
  oldFlags: unknown,
): RemovalContext | null {
  if (isGmail || !isMailboxSelected(client, path)) return null
  return { oldFlags, allowsKeyword: keyword => permittedKeywordSpelling(client, keyword) !== undefined }
}

/** One bad row must not hold its folder's cursor for good, so only a busy database is thrown. */
function writeFlags(row: FlagRow, flags: string[], carriesColors: boolean): boolean {
  const update: MailRow = flagsJsonEquivalent(row.flags, flags)
    ? {}
    : { flags: JSON.stringify(flags), ...markColumnsOf(flags) }
  const color = flagColorForServerFlags(flags, row.flag_color, carriesColors)
  if (color !== normalizeFlagColor(row.flag_color)) update.flag_color = color
  try {
    return Object.keys(update).length > 0 && updateMailByPidInDB(row.pid, update)
  } catch (error) {
    if (isSqliteBusyError(error)) throw error
    console.error(`[sync] flags of pid ${row.pid} not written:`, error)
    return false
  }
}

/**
 * Applies and empties the map; `askedAt` is when the server was asked. Waiting for the lock keeps the main thread
 * free while the worker writes a batch.
 */
async function applyAndClear(
  params: FlagSyncParams,
  fetched: FetchedFlags,
  askedAt: number,
): Promise<number> {
  const block = new Map(fetched)
  fetched.clear()
  return block.size === 0 ? 0 : withTransactionLock(() => applyFetchedFlags(params, block, askedAt))
}

/** The flags of every message whose MODSEQ passed `changedSince`. When it throws, the caller keeps its MODSEQ. */
export async function applyCondstoreFlagChanges(
  params: FlagSyncParams & {
    changedSince: string | number | bigint
    afterChunk?: (changed: number) => unknown
  },
): Promise<{ fetched: number; changed: number; deferredUids: number[] }> {
  const { client, mailboxId } = params
  if (!isCondstoreActive(client))
    throw new Error(`CONDSTORE is not active, no CHANGEDSINCE fetch for ${mailboxId}`)
  const result = { fetched: 0, changed: 0, deferredUids: [] as number[] }
  const block: FetchedFlags = new Map()
  const applyBlock = async () => {
    const changed = await applyAndClear(
      { ...params, onDeferred: uid => result.deferredUids.push(uid) },
      block,
      askedAt,
    )
    result.changed += changed
    await params.afterChunk?.(changed)
  }

  const askedAt = performance.now()
  const modifiers = { uid: true, changedSince: BigInt(params.changedSince) }
  for await (const { uid, flags, labels } of client.fetch('1:*', FLAG_ITEMS, modifiers)) {
    if (!(uid > 0)) continue
    result.fetched++
    if (block.set(uid, { flags, labels }).size >= FLAGS_REFRESH_BATCH_SIZE) await applyBlock()
  }
  // A connection that ends in the middle of the answer ends the loop without an error.
  if (isImapConnectionGone(client)) throw imapConnectionGoneError()
  await applyBlock()
  return result
}

/** Throws when a chunk could not be fetched or written, after the others were applied. */
export async function refreshFlagsForUids(
  params: FlagSyncParams & { uids: Iterable<number> },
): Promise<{ fetched: number; changed: number }> {
  const result = { fetched: 0, changed: 0 }
  const block: FetchedFlags = new Map()
  let askedAt = performance.now()
  await fetchMessagesInBatches(
    params.client,
    params.uids,
    FLAG_ITEMS,
    ({ uid, flags, labels }) => block.set(uid, { flags, labels }),
    {
      batchSize: FLAGS_REFRESH_BATCH_SIZE,
      afterChunk: async () => {
        result.fetched += block.size
        result.changed += await applyAndClear(params, block, askedAt)
        askedAt = performance.now()
      },
      isGmail: params.isGmail,
      rethrowErrors: true,
    },
  )
  return result
}

export interface SelectedFolderParams extends FlagSyncParams {
  mailboxPath: string
  uidValidity: number
}

/** Flags that are written by uid must not land on the rows of another folder or generation. */
export function isSelectedGeneration({ client, mailboxPath, uidValidity }: SelectedFolderParams): boolean {
  return uidValidity > 0 && selectedValidityIfPath(client, mailboxPath) === uidValidity
}

/** Looks again at the mails whose tag change was held back; returns how many. On Gmail the All Mail poll does. */
export async function recheckHeldBackTagChanges(params: SelectedFolderParams): Promise<number> {
  if (params.isGmail || !isSelectedGeneration(params)) return 0
  const uids = dueRecheckCopies(params.mailboxId).map(copy => copy.uid)
  if (uids.length > 0) await refreshFlagsForUids({ ...params, uids })
  return uids.length
}
