/*
 * Brings a profile's mail work up in a process of its own and then answers commands from a test.
 * The profile folder comes as the first argument; the database is opened on it, work left over
 * from an earlier run is loaded or repaired, and last of all the command table is handed to serve.
 * The commands share one database and the online flag, so what one changes the next one sees.
 * Several are the app's own functions, passed through as they are.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { mock } from 'node:test'
import { copyMessagesToMailboxOnce } from '#main/actions/copy/copyMail.ts'
import { activeMoves } from '#main/actions/move/activeMoves.ts'
import { removeMailAccountInSteps } from '#main/app/AccountRemoval.ts'
import { finishChangesOfLastRun } from '#main/app/begunChanges.ts'
import { settleArrivals } from '#main/arrivals/arrivalSteps.ts'
import { holdUnfinishedArrivals } from '#main/arrivals/waitingArrivals.ts'
import { loadDeferredActions } from '#main/automation/engine/deferredQueue.ts'
import { replaceAutomationRules } from '#main/automation/store/AutomationRuleDAO.ts'
import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { BackoffManager } from '#main/connections/BackoffManager.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { startImapPool } from '#main/connections/useImapflow.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { deleteMailboxFolder } from '#main/folders/operations/deleteFolder.ts'
import { renameMailboxFolder } from '#main/folders/operations/renameFolder.ts'
import { bodyStateOf } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { startImapLiveSyncForAccounts, stopAccountMonitor } from '#main/live/monitors/ImapLiveSync.ts'
import { createLocalMailbox } from '#main/localCopy/accounts/LocalFolders.ts'
import type { MailPlace } from '#main/localCopy/mails/mailPlaces.ts'
import { pidsOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import { discardAction, retryAction } from '#main/queue/endings/retryAndDiscard.ts'
import { processQueue, resetInterruptedActions } from '#main/queue/run/processQueue.ts'
import type { SyncAsk } from '#main/sync/cycle/syncOptions.ts'
import { createTag } from '#main/tags/catalogue/tagEditing.ts'
import { applyTagToMailItems } from '#main/tags/changes/applyTagChanges.ts'
import { resolveTagTargetsForPids } from '#main/tags/changes/tagTargets.ts'
import { applyTagsToMails } from '#main/tags/changes/userTagChanges.ts'
import { loadHeldBackTagChanges } from '#main/tags/keywords/HeldBackTagPersistence.ts'
import { scheduleSnoozes } from '#main/triage/snooze/scheduleSnooze.ts'
import { repairInterruptedSnoozes } from '#main/triage/snooze/snoozeRepair.ts'
import { describeMail } from '#test/describeMail.ts'
import { ask } from '#test/mailWorldActions.ts'
import { saveImapAccount, until } from '#test/syncedAccount.ts'
import { serve } from './commands.ts'
import { hurry } from './hurry.ts'
import { startOnProfile } from './startOnProfile.ts'

/** The app's mail work in a process of its own, which a test tells what to do and may kill at any moment. */

export interface ProcessRow extends MailPlace {
  subject: string
}

/** A test that puts this file into the profile wants the start to find no network. */
let isOnline = !existsSync(join(process.argv[2]!, 'offline'))
// The getter reads the variable anew at each access, which is how a later setOnline takes effect.
// It is in place before startOnProfile, so the whole start already sees the offline state.
mock.getter(networkMonitor, 'isOnline', () => isOnline)

startOnProfile(process.argv[2]!)
loadDeferredActions()
loadHeldBackTagChanges()
startImapPool()
resetInterruptedActions()
repairInterruptedSnoozes()
// Not awaited, so the start goes on and commands may already arrive while this work is still under
// way.
void finishChangesOfLastRun()
holdUnfinishedArrivals()

/** Makes the tag when there is none of that name. */
function tagNamed(name: string): number {
  // Tries to create first and looks the name up only when that is refused, so it counts on a
  // refusal meaning that the tag exists.
  const created = createTag(name, '#AABBCC')
  return created.success
    ? created.tag.id
    : db.prepare<[string], number>('SELECT id FROM tags WHERE name = ?').pluck().get(name)!
}

const commands = {
  ask,
  saveImapAccount,
  createLocalMailbox,
  copyMessagesToMailboxOnce,
  replaceAutomationRules,
  settleArrivals,
  processQueue,
  // With add false the tag is still made when missing, since its id is looked up either way.
  tagMail: (name: string, add: boolean, pid: number) =>
    applyTagToMailItems(tagNamed(name), add, resolveTagTargetsForPids([pid])),
  tagMails: (name: string, pids: number[]) => applyTagsToMails(tagNamed(name), pids, []),
  scheduleSnoozes,
  /** Of the rows that an SQL condition holds for. */
  count: (condition: string) =>
    db.prepare<[], number>(`SELECT count(*) FROM mails WHERE ${condition}`).pluck().get()!,
  /** Until then the sync leaves the rows of the last moves alone. */
  movesForgotten: () => until(() => activeMoves.size === 0),
  setOnline(online: boolean) {
    isOnline = online
  },
  // A given ask replaces the default whole and is not merged with it: an empty object does not ask
  // for a fresh list.
  sync(accountIds: number[], ask: SyncAsk = { forceFreshList: true }) {
    for (const id of accountIds) BackoffManager.clearBackoff(id)
    return syncWhenFree(accountIds, ask, { immediate: true })
  },
  goLive: startImapLiveSyncForAccounts,
  stopLive: stopAccountMonitor,
  hurry,
  rows(): ProcessRow[] {
    const subjects = db
      .prepare<[], { pid: number; subject: string }>('SELECT pid, subject FROM mails ORDER BY pid')
      .all()
    // Subjects are matched to places by position, so readPlaces has to answer with one place per
    // pid in the order asked.
    return readPlaces(pidsOf(subjects)).map((place, index) => ({
      ...place,
      subject: subjects[index]!.subject,
    }))
  },
  /** By folder, uid, subject, flags and text, as soon as the texts are there. */
  async mails(accountId: number): Promise<string[]> {
    const rows = db.prepare<
      [number],
      { path: string; uid: number; subject: string; flags: Set<string>; mail_body: string }
    >(`
      SELECT mailboxes.path, mails.uid, subject, mails.flags, mail_body FROM mails JOIN mailboxes ON mailboxes.id = mailbox_id
      WHERE mails.mail_account_id = ?`)
    // An account without mails passes at once, as every holds for an empty list. When the time
    // runs out the error is dropped, and the mails are returned with the texts they have by then.
    await until(
      () => rows.all(accountId).every(row => bodyStateOf(row.mail_body) !== 'pending'),
      20_000,
    ).catch(() => {})
    return rows
      .all(accountId)
      .map(({ path, uid, subject, flags, mail_body: text }) => describeMail(path, uid, subject, flags, text))
  },
  // Only this account's backoff is cleared, while processQueue is called without naming an
  // account.
  async drainQueue(accountId: number) {
    BackoffManager.clearBackoff(accountId)
    await processQueue()
  },
  accountIds: () => db.prepare<[], number>('SELECT id FROM mail_accounts').pluck().all(),
  removeMailAccountInSteps,
  renameMailboxFolder,
  deleteMailboxFolder,
  async retryFailed() {
    for (const { id } of readActions(db, `status = 'failed'`)) retryAction(id)
  },
  async discardFailed() {
    // The ids are all read before the first discard, so the query is finished when the rows begin
    // to change.
    for (const id of db
      .prepare<[], number>(`SELECT id FROM pending_actions WHERE status = 'failed'`)
      .pluck()
      .all())
      await discardAction(id)
  },
  // Rows carry every column of the table, though the type names just three.
  queue: () =>
    db
      .prepare<[], { mail_account_id: number; status: string; last_error: string | null }>(
        'SELECT * FROM pending_actions',
      )
      .all(),
}

export type ProcessCommands = typeof commands

serve(commands)
