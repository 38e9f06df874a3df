/*
 * Takes one account through a single sync attempt on a leased connection: it replays deletions
 * left over from earlier, visits the folders, then deletes what has left the server and prunes
 * vanished folders. The steps share one Attempt object; deletions gather in its
 * `deferredDeletions` during the visits and are carried out afterwards. `shouldStop` is asked
 * between steps, so that a run can end early without counting as a failure. An error of the
 * account reaches the caller, while a folder that fails beside others that sync only makes the
 * outcome "partly".
 */
import type { ListResponse } from 'imapflow'
import { noteFolderComplete, wasCompleteLately } from '#main/arrivals/appearance.ts'
import { learnOwnServer } from '#main/authenticity/ownServers.ts'
import { connectionRevision } from '#main/connections/AccountConnectionRevision.ts'
import { requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import type { WatchedRun } from '#main/connections/AccountSyncWatchdog.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { isImapConnectionClosed } from '#main/connections/imapErrors.ts'
import { leaseFailureToError } from '#main/connections/leaseErrors.ts'
import { isGmailAccount } from '#main/connections/providerProfile.ts'
import { isAccountDeleted, isShuttingDown, setAccountBatchSyncFolder } from '#main/connections/SyncState.ts'
import { leaseImapClientResult, releaseImapClient } from '#main/connections/useImapflow.ts'
import { errorMessage, guarded } from '#main/foundation/failures.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { noteFoldersCompared } from '#main/identity/knownMails.ts'
import { makePendingFlagPidsGetter } from '#main/intake/flags/flagSync.ts'
import { processReactionCandidatesForAccount } from '#main/intake/pipeline/reactions.ts'
import { cycleProfiler } from '#main/intake/SyncProfiler.ts'
import { getStoredCredentialsForMailAccount } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { noteAccountSynced } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { isMailboxSwitchPending } from '#main/localCopy/folders/MailboxSwitchPending.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { clearPendingMailDeletions } from '#main/localCopy/queue/PendingMailDeletions.ts'
import { folderSyncedRecently, noteFolderSynced } from '../FolderSyncStamps.ts'
import { countRowsAhead, NOT_COUNTED, type VisitOutcome, visitFolder } from '../folder/folderVisit.ts'
import { lookElsewhere, noteLookedEverywhere } from '../lookElsewhere.ts'
import { keepMailsOfEmptiedAccount } from '../reconcile/emptiedAccount.ts'
import {
  type DeletionOrder,
  deleteMissingMessagesAsync,
  replayPendingMailDeletions,
} from '../reconcile/guardedDeletion.ts'
import { followMailsMovedElsewhere } from '../reconcile/movedElsewhere.ts'
import {
  findGoneFromAllMail,
  isRestoreUnderWay,
  noteRestoredFoldersCompared,
} from '../reconcile/restoredMails.ts'
import { dropCopiesOfReturnedMails } from '../reconcile/returnedMails.ts'
import type { Attempt } from './Attempt.ts'
import { isUnlistedByNow, listAccountFolders, pruneVanishedFolders } from './folderListing.ts'
import { SwallowedSyncFailureError } from './syncFailures.ts'

export interface AttemptOrder
  extends Pick<Attempt, 'mailAccount' | 'ask' | 'token' | 'emitProgress' | 'changedFolders'> {
  /**
   * Its `abandoned` flag can turn true in the middle of the run, so it is read anew at each check
   * and not copied.
   */
  watch: WatchedRun
}

/**
 * "partly": the account is healthy, but the server did not answer for some folder. "stopped": no failure of the
 * server's either.
 */
type AttemptOutcome = 'synced' | 'partly' | 'stopped'

/** One try at an account's folders. Rejects when the account itself could not be synced. */
export async function syncSingleAccountAttempt(order: AttemptOrder): Promise<AttemptOutcome> {
  const { mailAccount, watch, emitProgress } = order
  const accountId = mailAccount.id
  const begunAt = performance.now()
  // Comes before the lease, so leftover deletions are tried even when no connection can be had.
  await guarded('[sync] pending-deletion replay failed:', () => replayPendingMailDeletions(accountId))

  // Taken before the credentials are read: a change of settings in between then stops the run
  // instead of going unnoticed.
  const revision = connectionRevision(accountId)
  const hasNewSettings = () => connectionRevision(accountId) !== revision
  const shouldStop = () =>
    isShuttingDown() || isAccountDeleted(accountId) || watch.abandoned || hasNewSettings()
  // Stays undefined until the lease succeeds. Without it neither 'account-error' nor
  // 'account-complete' is sent, since 'account-start' was not either.
  let attempt: Attempt | undefined
  let isWhole = false
  try {
    mailAccount.credentials = getStoredCredentialsForMailAccount(accountId)
    const lease = await cycleProfiler.time(`account-${accountId}:lease-imap-client`, () =>
      leaseImapClientResult(accountId),
    )
    if (!lease.client) {
      console.warn(`sync: No IMAP client for account ${accountId}`)
      throw leaseFailureToError(accountId, lease.cause, lease.original)
    }
    attempt = {
      ...order,
      client: lease.client,
      isGmail: isGmailAccount(accountId),
      revision,
      shouldStop,
      pendingFlagPids: makePendingFlagPidsGetter(accountId),
      rowCounts: NOT_COUNTED,
      bodyCount: 0,
      deferredDeletions: [],
    }
    emitProgress({ stage: 'account-start' })
    // An empty folder list means the same as none: the whole account.
    const isOfAll = !order.ask.folders?.length
    if (isOfAll) noteFoldersCompared(accountId, true)
    const startedAt = performance.now()
    if (!shouldStop()) isWhole = await syncFolders(attempt)
    if (isOfAll && isWhole)
      guarded('[sync] following mails that another device moved failed:', () =>
        followMailsMovedElsewhere(accountId),
      )
    if (isOfAll)
      await guarded('[sync] removing copies of mails that are back failed:', () =>
        dropCopiesOfReturnedMails(accountId),
      )
    if (isOfAll) noteLookedEverywhere(accountId, performance.now() - startedAt)
    if (isOfAll) noteAccountSynced(accountId)
  } catch (error) {
    // Once the run is to stop, an error is taken as a result of that: it is logged, and the code
    // goes on to return 'stopped' instead of causing a retry.
    if (!shouldStop()) {
      if (attempt) emitProgress({ stage: 'account-error', error: 'sync failed' })
      throw error
    }
    console.info(`[syncSingleAccount] Account ${accountId}: the stopped run ended with:`, errorMessage(error))
  } finally {
    releaseImapClient(accountId, attempt?.client)
    const email = maskName(mailAccount.email_address)
    cycleProfiler.record(`account-${accountId}:total`, performance.now() - begunAt, { email })
  }

  // When the deadline has passed, the caller has already gone on without this run, and a late
  // 'account-complete' could contradict what it reported.
  if (attempt && !watch.abandoned) emitProgress({ stage: 'account-complete' })
  if (hasNewSettings() && !isAccountDeleted(accountId)) endForNewSettings(accountId)
  // Comes before the other outcomes, because the caller records a success in the back-off for
  // anything but 'stopped'.
  if (shouldStop()) return 'stopped'
  return isWhole ? 'synced' : 'partly'
}

function endForNewSettings(accountId: number): void {
  console.info(
    `[syncSingleAccount] Account ${accountId}: server settings changed, the run ends without a failure and syncs again`,
  )
  // The failures were counted under the old settings. If the back-off stayed, the sync requested
  // next could be skipped because of it.
  BackoffManager.clearBackoff(accountId)
  requestAccountSync(accountId)
}

/** True when every folder synced. */
async function syncFolders(attempt: Attempt, isSecondTry = false): Promise<boolean> {
  const { mailAccount, client, ask, shouldStop } = attempt
  const listing = await listAccountFolders(attempt)
  // The mails of a mailbox that the user has left are to go.
  const wasSwitched = listing.synced.some(({ path }) => isMailboxSwitchPending(mailAccount.id, path))
  await guarded('[sync] learning how the server marks its checks failed:', () =>
    learnOwnServer(mailAccount.id, client),
  )
  const { synced, refused, failed } = await visitFolders(attempt, listing.synced)
  // Many a server that is busy answers a moment later.
  const again = await visitFolders(attempt, failed)
  // `splice` empties the shared list, so that what the late visits find gone gathers there
  // separately and can be treated differently below.
  const gone = attempt.deferredDeletions.splice(0)
  const isOfAll = listing.isFresh && !ask.folders?.length
  // Needs a sync of all folders with a fresh list. The order names failed folders twice, since
  // they were visited again at the end.
  const visitedTooEarly = isOfAll ? visitedBefore(gone, [...listing.synced, ...failed]) : []
  const late = await visitFolders(attempt, visitedTooEarly)
  if (shouldStop()) return false

  // The next attempt carries out the deletions.
  if (isImapConnectionClosed(client)) throw new SwallowedSyncFailureError(mailAccount.id, 'connection-lost')
  // Runs before the deletions, while the rows of the gone mails are still there. A sync of a few
  // folders cannot tell whether the whole account was emptied.
  if (!ask.folders?.length && !wasSwitched)
    await keepMailsOfEmptiedAccount(attempt, [...gone, ...attempt.deferredDeletions], listing.all)
  // Folders that could not be read may hold a mail that seems gone. One of them is enough to set
  // `mayHaveMoved` below, even in a sync of all folders.
  const unread = [...again.failed, ...late.failed].map(({ path }) => formatMailboxId(path, mailAccount.id))
  const awaitsFolder = wasCompleteLately(unread)
  await runDeferredDeletions(attempt, gone, { mayHaveMoved: !isOfAll || unread.length > 0, awaitsFolder })
  // What only the late visits found gone may have moved once more.
  await runDeferredDeletions(attempt, attempt.deferredDeletions, { mayHaveMoved: true, awaitsFolder })
  if (isOfAll) await endRestore(attempt, [...synced, ...again.synced])
  await processReactionCandidatesForAccount(mailAccount.id, client)
  // Failures of the late round do not count here; they only make the deletions above more careful.
  const isWhole = again.failed.length === 0
  // With three folders that all fail, the account itself counts as failed and the error reaches
  // the caller. If one of them syncs, the outcome is "partly". A sync of chosen folders does not
  // throw here.
  if (!isWhole && synced.length + again.synced.length === 0 && !ask.folders?.length)
    throw new SwallowedSyncFailureError(mailAccount.id, 'failed-mailboxes')
  // A remembered list may name a folder that was deleted or renamed since.
  const unopened = isSecondTry ? [] : [...refused, ...again.refused]
  // The server is asked again only if the list was fresh; a remembered list is reason enough for a
  // second try.
  if (unopened.length > 0 && (!listing.isFresh || (await isUnlistedByNow(client, unopened)))) {
    // The copy starts with an empty deletion list, so that orders already carried out do not run
    // again. `isSecondTry` limits this to one repetition, and pruning is left to that second pass
    // with its fresh list.
    return syncFolders({ ...attempt, ask: { ...ask, forceFreshList: true }, deferredDeletions: [] }, true)
  }
  await pruneVanishedFolders(attempt, listing, again.failed)
  return isWhole
}

/**
 * The folders that had been visited when the last mail was found gone: another device may have moved it there since.
 * `order` is that of the visits.
 */
function visitedBefore(gone: readonly DeletionOrder[], order: readonly ListResponse[]): ListResponse[] {
  // For visits A, B, C, D and a mail gone from C, the index is 2, and A and B are visited again.
  // If nothing is gone, the index is -1; `Math.max` turns it into 0, as `slice(0, -1)` would
  // return nearly all folders.
  const last = order.findLastIndex(({ path }) => gone.some(({ mailboxPath }) => mailboxPath === path))
  return [...new Set(order.slice(0, Math.max(last, 0)))]
}

/** The folders by how their visit ended; without those that nobody asked for. */
async function visitFolders(
  attempt: Attempt,
  folders: readonly ListResponse[],
): Promise<Record<VisitOutcome, ListResponse[]>> {
  const { mailAccount, client, token, ask, shouldStop } = attempt
  const visited: Record<VisitOutcome, ListResponse[]> = { synced: [], refused: [], failed: [] }
  const isAsked = ({ path }: ListResponse) => !ask.folders?.length || ask.folders.includes(path)
  countRowsAhead(
    attempt,
    folders.filter(isAsked).map(({ path }) => formatMailboxId(path, mailAccount.id)),
  )
  for (const [index, folder] of folders.entries()) {
    // The folders left over end up in none of the three lists, not even among the failed. That is
    // why syncFolders checks for a stop and a closed connection itself after its visits.
    if (shouldStop() || isImapConnectionClosed(client)) break
    const mailboxId = formatMailboxId(folder.path, mailAccount.id)
    // The stamp matters only when folders were asked for by name; a sync of the whole account
    // visits each one. A failed folder gets no new stamp, so its failure does not make the second
    // round pass it over.
    if (!isAsked(folder) || (ask.folders?.length && folderSyncedRecently(mailboxId))) continue
    setAccountBatchSyncFolder(mailAccount.id, token, folder.path)
    const position = { mailboxIndex: index + 1, mailboxCount: folders.length }
    // A visit that throws counts as 'failed', so the loop goes on and the current folder is still
    // reset below.
    const outcome = await guarded(
      `[sync] Folder ${maskName(folder.path)} of account ${mailAccount.id} failed:`,
      () => visitFolder(attempt, mailboxId, position),
      'failed' as const,
    )
    setAccountBatchSyncFolder(mailAccount.id, token, null)
    if (outcome === 'synced') {
      noteFolderSynced(mailboxId)
      await noteFolderComplete(mailboxId)
    }
    visited[outcome].push(folder)
  }
  return visited
}

/**
 * Once a restored folder was compared, mails that leave the server do so for good. No pass tells what has left Gmail's
 * All Mail.
 */
async function endRestore(attempt: Attempt, compared: readonly ListResponse[]): Promise<void> {
  const accountId = attempt.mailAccount.id
  await guarded('[sync] comparing the restored folders failed:', async () => {
    if (!isRestoreUnderWay(accountId)) return
    // If this search fails, the noting below is skipped too, and the folders are not taken as
    // compared.
    const archived = attempt.isGmail ? await findGoneFromAllMail(accountId) : []
    await runDeferredDeletions(attempt, archived)
    const allMail = archived.map(({ mailboxPath }) => ({ path: mailboxPath }))
    noteRestoredFoldersCompared(accountId, [...compared, ...allMail])
  })
}

/** What fails here stays recorded, and the next attempt starts with it. */
async function runDeferredDeletions(
  { mailAccount, ask, changedFolders, shouldStop }: Attempt,
  orders: readonly DeletionOrder[],
  elsewhere: Pick<DeletionOrder, 'mayHaveMoved' | 'awaitsFolder'> = {},
): Promise<void> {
  for (const order of orders) {
    if (shouldStop()) return
    // Guarded one by one, so that a failing order does not hold up those after it.
    await guarded('[sync] deleting the mails that left the server failed:', async () => {
      const awaitsWholeSync = Boolean(ask.folders?.length)
      // `elsewhere` is spread after the order and so overrides the flags that the order brought
      // along.
      const result = await deleteMissingMessagesAsync({ ...order, ...elsewhere, awaitsWholeSync })
      const { deleted, keptDecrypted, keptUntilCompared } = result
      // Has to follow the deletion: cleared earlier, a failure would leave the next attempt
      // nothing to replay.
      clearPendingMailDeletions(order.targets.map(({ pid }) => pid))
      const waiting = keptDecrypted.length + keptUntilCompared.length
      // Mails that were kept count as well. With none deleted and one kept, the search elsewhere
      // still starts, but the counters are left alone.
      if (elsewhere.mayHaveMoved && deleted.length + waiting > 0) lookElsewhere(mailAccount.id)
      if (deleted.length === 0) return
      changedFolders.add(order.mailboxId)
      await refreshMailboxCounters([order.mailboxId])
    })
  }
}
