/*
 * Removes a mail account in one of two ways that share the same frame. Checks come first, then the
 * account is marked as deleted and its running work is stopped, then its rows go in a single
 * transaction, and finally caches, orphans and windows are brought up to date. The blocking way
 * deletes the mails inside that transaction; the stepwise way deletes them afterwards in chunks
 * and reports progress. If the removal fails before the transaction is through, the mark is taken
 * back and live sync resumes.
 */
import {
  accountKeySummary,
  keyTransferOption,
  transferKeysOnRemoval,
} from '#main/accounts/AccountKeyTransfer.ts'
import {
  forgetCredentialsOfRemovedAccount,
  signInOfAccountBeingRemoved,
} from '#main/accounts/AccountRemovalCredentials.ts'
import type { AccountRemovalOptions } from '#main/accounts/channels.ts'
import { forgetMailboxSwitch } from '#main/accounts/MailboxSwitch.ts'
import { dropCaptureConnection } from '#main/actions/copy/captureConnection.ts'
import { noteDraftDebtChanged } from '#main/compose/upload/owedDrafts.ts'
import { forgetSignInGate } from '#main/connections/AccountSignInGate.ts'
import { closeOnDemandImapClient } from '#main/connections/onDemandConnection.ts'
import { markAccountAsDeleted, unmarkAccountAsDeleted } from '#main/connections/SyncState.ts'
import { cleanupImapConnectionForAccount } from '#main/connections/useImapflow.ts'
import { deleteContactsExclusiveToAccount } from '#main/contacts/exclusiveContacts.ts'
import { updateAllContactEmailCounts } from '#main/contacts/mailCounts.ts'
import { commitDurably } from '#main/database/commitDurably.ts'
import { dbAsync } from '#main/database/dbWorkerPool.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { writeInBackground } from '#main/database/writeInPortions.ts'
import { announceRemovedMailboxReferences } from '#main/folders/operations/MailboxReferenceReport.ts'
import { forgetMailboxIdsInSettings } from '#main/folders/operations/MailboxSettingsRefs.ts'
import { guarded } from '#main/foundation/failures.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { settings } from '#main/foundation/settings.ts'
import { stopBackgroundHydrationForAccount } from '#main/intake/hydration/backgroundHydration.ts'
import { addAccountMonitor, stopAccountMonitor } from '#main/live/monitors/ImapLiveSync.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { findAllForMailAccount } from '#main/localCopy/folders/MailboxDAO.ts'
import { invalidateMailboxListCache } from '#main/localCopy/folders/MailboxListCache.ts'
import {
  deleteAccountSql,
  deleteFoldersSql,
  deleteMailsSql,
  deleteViewsOfAccountSql,
} from '#main/localCopy/mails/deletions.ts'
import {
  END_SNOOZES_OF_ACCOUNT_SQL,
  HAND_SNOOZES_TO_OTHER_ACCOUNTS_SQL,
} from '#main/localCopy/mails/snoozeRows.ts'
import { broadcastQueueStatus } from '#main/localCopy/queue/OfflineQueueDAO.ts'
import { deleteDeltaStatesForAccount } from '#main/migration/imap/deltaState.ts'
import { endMigrationOf } from '#main/migration/imap/imapMigrationRequests.ts'
import { unfinishedWorkOf } from '#main/owed/removals.ts'
import { settleQueuedMovesForAccountRemoval } from '#main/queue/endings/sweeps.ts'
import { leaveMetadataToOtherAccounts } from '#main/queue/IdentityMetadataCarry.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { cleanupOrphanedRecordsAsync } from '#main/search/lists/orphanCleanup.ts'
import { clearDecryptedContent } from '#main/security/DecryptedContentCache.ts'
import { broadcastOutboxStatus } from '#main/sending/outbox/OutboxDAO.ts'
import { broadcastSentSyncStatus } from '#main/sending/sentCopies/SentCopyDAO.ts'
import { clearPendingMassRemoval } from '#main/sync/PendingMassRemoval.ts'

/**
 * Removes an account with everything that the app holds for it. The account, its servers and its
 * folders always go in one transaction: an interrupted removal leaves all of it or none. Mails that
 * outlive their account that way are cleared away at the next start.
 */

type RemovalChannel = 'delete-mailaccount' | 'delete-mailaccount-batched'
type ReportProgress = (step: string, current: number, total: number) => void

/**
 * The number of ids between two progress reports.
 */
const DELETE_CHUNK_SIZE = 500
const BADGE_ACCOUNTS_KEY = 'appSettings.dock.badgeAccountIds'

/** Whatever could still write for the account is stopped first. */
const STOP_ACCOUNT_WORK: readonly { what: string; run: (accountId: number) => unknown }[] = [
  { what: 'forget decrypted content', run: () => clearDecryptedContent('account deleted') },
  { what: 'forget the folder list', run: accountId => invalidateMailboxListCache(accountId) },
  { what: 'stop fetching bodies', run: accountId => stopBackgroundHydrationForAccount(accountId) },
  { what: 'forget the held-back folder removals', run: clearPendingMassRemoval },
  { what: 'stop the live sync', run: accountId => stopAccountMonitor(accountId) },
  { what: 'forget the sign-in pauses', run: forgetSignInGate },
  { what: 'forget the mailbox switch', run: accountId => forgetMailboxSwitch(accountId) },
  { what: 'end a migration that uses it', run: endMigrationOf },
  { what: 'close the capture connection', run: accountId => dropCaptureConnection(accountId) },
  { what: 'close the interactive connection', run: accountId => closeOnDemandImapClient(accountId) },
  { what: 'close the connections', run: cleanupImapConnectionForAccount },
  { what: 'clean the badge settings', run: cleanupBadgeSettings },
  {
    what: 'clean the folder settings',
    // Reads the folder ids from the database, so it has to run while the mailboxes rows still
    // exist.
    run: accountId => forgetMailboxIdsInSettings(findAllForMailAccount(accountId).map(({ id }) => id)),
  },
  { what: 'settle the queued moves', run: accountId => settleQueuedMovesForAccountRemoval(accountId) },
]

/**
 * Also finds rows of other accounts that point at a mail of this one. It works only while the
 * mails are there, which holds because both ways of removing delete them after ACCOUNT_ROWS. The
 * OR has no parentheses: a further AND behind it would bind to the second half alone.
 */
const OF_ACCOUNT_OR_ITS_MAILS = `
  mail_account_id = @accountId OR mail_pid IN (SELECT pid FROM mails WHERE mail_account_id = @accountId)`

/** What is not named here hangs on the account's row, or on its mails, by a foreign key. */
const ACCOUNT_ROWS: readonly { step?: string; sql: string }[] = [
  { sql: `DELETE FROM follow_up_reminders WHERE ${OF_ACCOUNT_OR_ITS_MAILS}` },
  { sql: 'DELETE FROM hidden_tag_assignments WHERE mail_account_id = @accountId' },
  { sql: 'DELETE FROM gmail_label_folders WHERE mail_account_id = @accountId' },
  { sql: 'DELETE FROM replay_uid_overrides WHERE mail_account_id = @accountId' },
  { sql: 'DELETE FROM newsletters WHERE mail_account_id = @accountId' },
  { sql: deleteViewsOfAccountSql('@accountId') },
  { sql: "DELETE FROM tag_keyword_meta WHERE key = 'all_mail_poll_cursor:' || @accountId" },
  { sql: "DELETE FROM tag_keyword_meta WHERE key = 'fetched_texts:' || @accountId" },
  // Keys and certificates of other people, and what the user decided about them, serve the other accounts too.
  ...['pgp_keys', 'smime_certificates'].map(table => ({
    sql: `UPDATE ${table} SET mail_account_id = NULL WHERE mail_account_id = @accountId AND is_private = 0
      AND fingerprint NOT IN (SELECT fingerprint FROM ${table} WHERE is_private = 1)`,
  })),
  { sql: HAND_SNOOZES_TO_OTHER_ACCOUNTS_SQL },
  {
    step: 'Removing snoozed mails from Pendravell...',
    sql: END_SNOOZES_OF_ACCOUNT_SQL,
  },
  {
    step: 'Removing mailbox state from Pendravell...',
    sql: 'DELETE FROM mailbox_state WHERE mail_account_id = @accountId',
  },
  {
    step: 'Removing mailboxes from Pendravell...',
    sql: deleteFoldersSql('SELECT id FROM mailboxes WHERE mail_account_id = @accountId'),
  },
  {
    step: 'Removing credentials from Pendravell...',
    sql: 'DELETE FROM mail_account_credentials WHERE mail_account_id = @accountId',
  },
  {
    step: 'Removing account from Pendravell...',
    sql: deleteAccountSql('@accountId'),
  },
]

/**
 * When positiveInt finds no usable id, 0 takes its place, so the functions below are given a
 * number either way.
 */
export const accountRemovalRequests = {
  'delete-mailaccount': (_event, accountId, options) =>
    removeMailAccount(positiveInt(accountId) ?? 0, options),
  'delete-mailaccount-batched': (_event, accountId, options) =>
    removeMailAccountInSteps(positiveInt(accountId) ?? 0, options),
} satisfies Handlers

/** Blocks the app for as long as it takes. False when the account is still there, or never was. */
export function removeMailAccount(accountId: number, options?: AccountRemovalOptions): Promise<boolean> {
  // Hands over no separate step for the mails, since deleteMailAccountById deletes them in the
  // same transaction.
  return remove('delete-mailaccount', accountId, options, () => deleteMailAccountById(accountId, options))
}

/** Leaves the app usable and tells the windows how far it is. False when the account is still there. */
export function removeMailAccountInSteps(
  accountId: number,
  options?: AccountRemovalOptions,
): Promise<boolean> {
  // Signals failure by throwing, which `remove` catches, whereas deleteMailAccountById catches its
  // own errors and returns false. Both end in takeUpAgain.
  const deleteAccount = () => {
    commitDurably(() => deleteAccountRows(accountId, options, reportProgress))
    return true
  }
  // The last argument runs only after the account's transaction has succeeded, so an interruption
  // there leaves mails without an account, not half an account.
  return remove('delete-mailaccount-batched', accountId, options, deleteAccount, () =>
    deleteMailsInChunks(accountId),
  )
}

/**
 * The frame of both ways. `deleteAccount` has to be synchronous and is the turning point: a
 * failure up to there gives false and the account resumes its work, while a failure to delete the
 * mails afterwards no longer changes the answer. The two checks at the top come before anything is
 * stopped or deleted, so a removal that they turn down costs the account nothing.
 */
async function remove(
  channel: RemovalChannel,
  accountId: number,
  options: AccountRemovalOptions = {},
  deleteAccount: () => boolean,
  deleteMails?: () => Promise<void>,
): Promise<boolean> {
  let name: string | undefined
  let folders: string[] = []
  try {
    // Fetched now because the credentials row goes with the account, and
    // forgetCredentialsOfRemovedAccount needs the sign-in afterwards.
    const signIn = signInOfAccountBeingRemoved(accountId)
    const keyTaker = keyTransferOption(options)
    // The list of targets is asked again here, so an id that does not stand in it, such as 999, is
    // refused whatever the caller passed.
    if (keyTaker && !accountKeySummary(accountId).transferTargets.some(({ id }) => id === keyTaker))
      throw new Error('No account to take the keys')
    // Compares kind by kind what waits with what the user agreed to lose; a kind that was not
    // mentioned counts as 0. With two mails in the outbox and an agreement for one, the account
    // stays. Fewer than agreed is fine.
    const givenUp: Record<string, number> = { ...options.dropUnfinished }
    if (Object.entries(unfinishedWorkOf(accountId)).some(([kind, count]) => count > (givenUp[kind] ?? 0))) {
      console.warn(`${channel}: account ${accountId} stays, it has unfinished work`)
      return false
    }

    // Name and folder ids are needed for the report at the end, when their rows no longer exist.
    name = findAccount(accountId)?.name
    folders = findAllForMailAccount(accountId).map(({ id }) => id)
    // Must stay ahead of the first await. Up to here the function runs without a pause, so the
    // account takes no new work from the moment of the call, and nothing slips in after the count
    // of unfinished work.
    markAccountAsDeleted(accountId)
    // One after the other, each finished before the next begins. Every step has its own guard, so
    // one that fails does not keep the others from running.
    for (const { what, run } of STOP_ACCOUNT_WORK) {
      await guarded(`${channel}: failed to ${what}:`, () => run(accountId))
    }
    if (options.deleteExclusiveContacts)
      await guarded(`${channel}: contact cleanup failed:`, () => deleteExclusiveContacts(accountId))
    if (!deleteAccount()) return takeUpAgain(accountId)
    // Only once the rows are gone: an account that stays still needs its credentials.
    forgetCredentialsOfRemovedAccount(accountId, signIn, options)
  } catch (error) {
    console.error(`${channel} failed:`, error)
    return takeUpAgain(accountId)
  }
  // The account no longer exists from here on, so the rest is tidying up and the answer will be
  // true.
  if (deleteMails) await guarded(`${channel}: mails of the removed account are left:`, deleteMails)
  deleteDeltaStatesForAccount(accountId)
  await cleanupOrphanedRecordsAsync()
  // Counts are worked out again only now, with the mails and orphaned records already cleared
  // away.
  if (options.deleteExclusiveContacts) await updateAllContactEmailCounts()
  broadcast('refresh-all-mail-data-from-db')
  guarded(`${channel}: rules without their folder are not told:`, () =>
    announceRemovedMailboxReferences(accountId, folders, name),
  )
  // What waited went with the account, and the outbox hears of each kind by itself.
  broadcastQueueStatus()
  broadcastOutboxStatus()
  broadcastSentSyncStatus()
  noteDraftDebtChanged()
  // Deferred, so that code waiting for this promise can go on before the windows hear of the
  // reset.
  setImmediate(() => broadcast('imap-sync-reset'))
  return true
}

/** The user may keep an account whose removal has failed. */
function takeUpAgain(accountId: number): false {
  // Looks in the table instead of trusting the failure: an id that never had an account must not
  // get a monitor. The monitor is added only if unmarkAccountAsDeleted also says that it took the
  // mark back.
  const isThere = db.prepare('SELECT 1 FROM mail_accounts WHERE id = ?').get(accountId)
  if (isThere && unmarkAccountAsDeleted(accountId)) addAccountMonitor(accountId)
  return false
}

async function deleteExclusiveContacts(accountId: number): Promise<void> {
  const report = (done: number, total: number) =>
    reportProgress('Cleaning up exclusive contacts...', done, total)
  // Shows the step at 0 percent before the real total is known.
  report(0, 1)
  const count = await deleteContactsExclusiveToAccount(accountId, report)
  console.log(`[delete-mailaccount-batched] Deleted ${count} exclusive contacts`)
}

/**
 * Writes only when the list holds this account: [3, 5] without 3 becomes [5], while a missing or
 * foreign value is left as it is.
 */
function cleanupBadgeSettings(accountId: number): void {
  const accountIds = settings().get(BADGE_ACCOUNTS_KEY)
  if (!Array.isArray(accountIds) || !accountIds.includes(accountId)) return
  settings().set(
    BADGE_ACCOUNTS_KEY,
    accountIds.filter(id => id !== accountId),
  )
}

/** The account and all its mails in one transaction; false with everything left as it was. */
function deleteMailAccountById(accountId: number, options?: AccountRemovalOptions): boolean {
  // Without this check the deletes would match nothing and still count as a success.
  if (!db.prepare('SELECT 1 FROM mail_accounts WHERE id = ?').get(accountId)) {
    console.warn(`deleteMailAccountById: Account ${accountId} does not exist`)
    return false
  }
  try {
    commitDurably(() => {
      // The account's rows go first because some of their statements look up its mails. The mails
      // keep their mail_account_id when the account's row goes, so the statements after it still
      // find them.
      deleteAccountRows(accountId, options)
      // The order matters here as well: thread events are found through the mails and must go
      // before them.
      for (const sql of [
        'DELETE FROM thread_events WHERE mail_pid IN (SELECT pid FROM mails WHERE mail_account_id = ?)',
        deleteMailsSql('SELECT pid FROM mails WHERE mail_account_id = ?'),
        'DELETE FROM threads WHERE mail_account_id = ?',
      ]) {
        db.prepare(sql).run(accountId)
      }
    })
    return true
  } catch (error) {
    // An error leaves commitDurably only after nothing was kept, so the keys are back with the
    // account, too.
    console.error(`deleteMailAccountById failed for account ${accountId}:`, error)
    return false
  }
}

/** Hands over the keys, too: an account that stays after all needs its own. */
function deleteAccountRows(
  accountId: number,
  options?: AccountRemovalOptions,
  report?: ReportProgress,
): void {
  // Keys move before the account's row is deleted, since private ones that still belong to it
  // would go with it.
  const keyTaker = keyTransferOption(options)
  if (typeof keyTaker === 'number') transferKeysOnRemoval(accountId, keyTaker)
  leaveMetadataToOtherAccounts(db, accountId)
  // Runs the list in its written order, which puts snoozes that other accounts can take over ahead
  // of those that end, and the account's own row last. Steps with a label report 0 of 1 and 1 of
  // 1; in the blocking removal there is no `report`, so nothing is sent.
  for (const { step, sql } of ACCOUNT_ROWS) {
    if (step) report?.(step, 0, 1)
    db.prepare(sql).run({ accountId })
    if (step) report?.(step, 1, 1)
  }
}

/**
 * Clears what the committed transaction left behind. For each chunk the events go before their
 * mails; then come the events that name a thread of the account, and the threads last.
 */
async function deleteMailsInChunks(accountId: number): Promise<void> {
  // The ids are read once at the start; the account is gone, so no new mails join them.
  const mailPids = idsOf('SELECT pid FROM mails WHERE mail_account_id = ?', accountId)
  await deleteInChunks('Removing emails from Pendravell...', mailPids, [
    pids => `DELETE FROM thread_events WHERE mail_pid IN (${pids})`,
    deleteMailsSql,
  ])
  const threadIds = idsOf('SELECT thread_id FROM threads WHERE mail_account_id = ?', accountId)
  await deleteInChunks('Removing thread events from Pendravell...', threadIds, [
    ids => `DELETE FROM thread_events WHERE thread_id IN (${ids})`,
  ])
  const step = 'Removing threads from Pendravell...'
  reportProgress(step, 0, 1)
  // All thread ids go over in one call, so this step knows only a start and an end, unlike the
  // chunked ones.
  await deletePortions(threadIds, [ids => `DELETE FROM threads WHERE thread_id IN (${ids})`])
  reportProgress(step, 1, 1)
}

/**
 * pluck gives the bare values of the one selected column; they stay `unknown` because pids are
 * numbers and thread ids are text.
 */
function idsOf(sql: string, accountId: number): unknown[] {
  return db.prepare<[number]>(sql).pluck().all(accountId)
}

async function deleteInChunks(
  step: string,
  ids: unknown[],
  deletes: ((ids: string) => string)[],
): Promise<void> {
  // Reports the start even for an empty list, for which the loop does not run. With 1100 ids the
  // reports say 0, 500, 1000 and 1100; Math.min keeps the last one from saying 1500.
  reportProgress(step, 0, ids.length)
  for (let done = 0; done < ids.length; done += DELETE_CHUNK_SIZE) {
    await deletePortions(ids.slice(done, done + DELETE_CHUNK_SIZE), deletes)
    reportProgress(step, Math.min(done + DELETE_CHUNK_SIZE, ids.length), ids.length)
  }
}

async function deletePortions(ids: unknown[], deletes: ((ids: string) => string)[]): Promise<void> {
  // The ids travel as one JSON text in a single parameter, so the statement stays the same for any
  // number of them and no id is written into the SQL.
  const inList = 'SELECT value FROM json_each(?)'
  // One batch holds all the deletes for a portion, in the order of `deletes`, each with the same
  // ids.
  await writeInBackground(ids, portion =>
    dbAsync.batch(deletes.map(deleteSql => ({ sql: deleteSql(inList), params: [JSON.stringify(portion)] }))),
  )
}

function reportProgress(step: string, current: number, total: number): void {
  // An empty step counts as finished, which also avoids 0 divided by 0; 500 of 1100 gives 45.
  const percentage = total === 0 ? 100 : Math.round((current / total) * 100)
  broadcast('delete-account-progress', { step, current, total, percentage })
}
