import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ImapFlow } from 'imapflow'
import { incrementReadCount } from '#main/bodies/newsletters/NewsletterDAO.ts'
import { uidsMissed } from '#main/connections/FreshMailboxView.ts'
import { storeFlagsChunkedOrThrow } from '#main/connections/imapStoreOps.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { isNetworkError } from '#main/connections/networkErrors.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { chunkArray } from '#main/foundation/mails/sequenceSets.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { inFolder, remapIfRenumbered, withInteractiveClient } from '#main/localCopy/folders/serverFolders.ts'
import type { Folder, MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import {
  byFolder,
  partition,
  pidsOf,
  readPlaces,
  readPlacesInPortions,
  uidsOf,
} from '#main/localCopy/mails/mailPlaces.ts'
import { withdrawSupersededFlagActions } from '#main/localCopy/queue/overtaking.ts'
import { rollbackSeenByPids } from '#main/queue/SeenFlagRollback.ts'
import type { EndWork } from '#main/queue/WorkInProgress.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import type { UserFlagWrite } from './flagWrites.ts'
import {
  asUserFlagWrite,
  changesByAccount,
  claimedFlagChange,
  enqueueFlagChange,
  heldPids,
  missedPids,
} from './flagWrites.ts'
import { changeRowFlags } from './rowFlags.ts'

// The read state goes into the rows first and to the server afterwards. A folder that takes none of it has the rows
// taken back.

/** A folder that does not keep \Seen, or that was renumbered. */
export interface RefusedFolder {
  mails: MailPlace[]
  isRenumbered: boolean
}

interface Delivery {
  refused: RefusedFolder[]
  /** The server failed for another reason than the network; the change is queued. */
  hadFailure: boolean
}

type ReadStateAction = 'set_seen_bulk' | 'set_unseen_bulk' | 'mark_all_read'

interface WrittenRows {
  /** As they were before. */
  mails: MailPlace[]
  /** The mails whose opposite change the queue is sending right now. */
  inFlight: number[]
  /** The change is delivered, or in the queue. */
  settle: EndWork
}

const LABEL = 'writeReadState'
/** Each makes an action of the queue, and holds the windows for a moment. */
const DELIVERED_AT_ONCE = 500

/** True also when the change was queued; false when no mail was found or a folder did not take it. */
export function writeReadState(requested: readonly number[], seen: boolean): Promise<boolean> {
  return asUserFlagWrite('seen', requested, async write => {
    const actionType = seen ? 'set_seen_bulk' : 'set_unseen_bulk'
    const rows = await writeSeenRows(requested, seen, actionType)
    if (rows.mails.length === 0) return false
    const pids = pidsOf(rows.mails)
    const changed = new Set(pidsOf(rows.mails.filter(mail => mail.unseen === seen)))
    if (seen)
      await guarded(`${LABEL}: read newsletters were not counted:`, () =>
        inPortions([...changed], countNewsletterReads),
      )
    broadcast(
      'mail-seen-updated',
      pids.map(pid => ({ pid, is_seen: seen })),
    )
    const { refused, hadFailure } = await deliverReadState(write, actionType, pids, rows)
    const toTakeBack = refused.map(folder => ({
      ...folder,
      mails: folder.mails.filter(mail => changed.has(mail.pid)),
    }))
    await rollbackRefusedSeen(toTakeBack, seen)
    return refused.length === 0 && !hadFailure
  })
}

/** Rows, queue and counters. With an action type the server is owed the change until it is delivered. */
export async function writeSeenRows(
  pids: readonly number[],
  seen: boolean,
  actionType?: ReadStateAction,
): Promise<WrittenRows> {
  let mails: MailPlace[] = []
  const owed = async () => {
    mails = await readPlacesInPortions(pids)
    const synced = mails.filter(mail => mail.uid > 0)
    return actionType ? claimedFlagChange(actionType, synced) : []
  }
  const settle = await changeRowFlags(pids, seen ? { add: ['seen'] } : { remove: ['seen'] }, owed)
  const inFlight = changesByAccount(mails, { family: 'seen', add: seen }).flatMap(({ accountId, change }) => [
    ...withdrawSupersededFlagActions(accountId, change).inFlight,
  ])
  await refreshMailboxCounters(mails.map(mail => mail.mailboxId))
  return { mails, inFlight, settle }
}

function countNewsletterReads(pids: number[]): void {
  const newsletters = db.prepare<[string], { sender_email: string; mail_account_id: number }>(`
    SELECT sender_email, mail_account_id FROM mails
    WHERE pid IN (SELECT value FROM json_each(?)) AND +is_newsletter = 1 AND sender_email <> ''
  `)
  for (const row of newsletters.all(JSON.stringify(pids)))
    incrementReadCount(row.sender_email, row.mail_account_id)
}

/** Takes the state of the rows to the server, or to the queue where the server cannot be asked now. */
export async function deliverReadState(
  write: UserFlagWrite,
  actionType: ReadStateAction,
  pids: readonly number[],
  { inFlight, settle }: WrittenRows,
): Promise<Delivery> {
  const unseen = actionType === 'set_unseen_bulk'
  const missed = new Set<number>()
  /**
   * Read again: a move may have changed their folders and uids, and the user may have said the contrary of some since.
   * Where a row has gone, another device may have moved its mail: the queue looks for it.
   */
  const stillMeant = (pids: readonly number[]) => {
    const places = readPlaces(pids)
    for (const pid of new Set(pids).difference(new Set(pidsOf(places)))) missed.add(pid)
    return places.filter(mail => mail.uid > 0 && mail.unseen === unseen)
  }
  const enqueue = (mails: readonly MailPlace[]) => enqueueFlagChange(actionType, stillMeant(pidsOf(mails)))
  const free: MailPlace[] = []
  for (const [at, chunk] of chunkArray(pids, DELIVERED_AT_ONCE).entries()) {
    if (at > 0) await nextTurn()
    const synced = stillMeant(chunk)
    const held = heldPids(synced, inFlight, LABEL)
    const [queued, others] = partition(synced, mail => held.has(mail.pid) || !networkMonitor.isOnline)
    enqueueFlagChange(actionType, queued)
    free.push(...others)
  }

  const delivery: Delivery = { refused: [], hadFailure: false }
  const operation = unseen ? 'remove' : 'add'
  const storeIn = async (client: ImapFlow, folder: Folder, mails: MailPlace[]) => {
    try {
      const store = async () => {
        const outcome = await storeFlagsChunkedOrThrow(client, uidsOf(mails), ['\\Seen'], operation)
        return outcome === 'stored' ? uidsMissed(client, uidsOf(mails)) : null
      }
      const gone = await inFolder(client, folder.path, mails, store)
      if (gone) for (const { pid } of stillMeant(missedPids(write, mails, gone))) missed.add(pid)
      else delivery.refused.push({ mails, isRenumbered: false })
    } catch (error) {
      if (remapIfRenumbered(error, folder)) return void delivery.refused.push({ mails, isRenumbered: true })
      enqueue(mails)
      if (isNetworkError(error)) return
      console.error(`${LABEL}: IMAP update failed for`, maskName(folder.path), error)
      delivery.hadFailure = true
    }
  }
  // Each account by itself: a server that does not answer holds up nobody else's mails.
  const accounts = Map.groupBy(free, mail => mail.accountId)
  await Promise.all(
    Array.from(accounts, ([accountId, ofAccount]) => {
      const storeAll = async (client: ImapFlow) => {
        for (const { folder, mails } of byFolder(ofAccount)) await storeIn(client, folder, mails)
      }
      return withInteractiveClient(accountId, storeAll, () => enqueue(ofAccount))
    }),
  )
  await settle(missed)
  return delivery
}

/** Takes a write back, with one notice for all folders. The user has heard of a renumbered one already. */
export async function rollbackRefusedSeen(
  refused: readonly RefusedFolder[],
  markedRead: boolean,
): Promise<void> {
  const mails = refused.flatMap(folder => folder.mails)
  const restored = mails.length > 0 ? rollbackSeenByPids(db, pidsOf(mails), markedRead) : []
  if (restored.length > 0) {
    await refreshMailboxCounters(mails.map(mail => mail.mailboxId))
    broadcast(
      'mail-seen-updated',
      restored.map(pid => ({ pid, is_seen: !markedRead })),
    )
  }
  if (refused.every(folder => folder.isRenumbered)) return
  broadcast('show-toast', {
    type: 'error',
    title: t('mainProcess.toast.readOnlyMailboxTitle'),
    message: t('mainProcess.toast.readOnlyMailboxSeenFailed'),
  })
}
