/*
 * Carries through at the start what the last run began and did not end. finishBegunChanges gets
 * one handler for each kind of change, and each handler repeats the noted change with the same
 * actions that the running app uses. Moves, jobs and snoozes first leave out the mails that are no
 * longer in the folder they were noted in, so that what is done already or was changed since is
 * not done again. Some of the work waits for a network, so the returned promise can stay open for
 * as long as the app is offline.
 */
import { randomUUID } from 'node:crypto'
import { runBulkRefsJob, whenMailsAreFree } from '#main/actions/bulk/bulkJob.ts'
import { moveItemOf, readScopeRefsByPids, type ScopeMailRef } from '#main/actions/bulk/scopeRefs.ts'
import { writeReadState } from '#main/actions/flags/readState.ts'
import { changeRowFlags } from '#main/actions/flags/rowFlags.ts'
import { moveMessagesToMailbox } from '#main/actions/move/selectionMove.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { moveMailsOfRenamedFolders } from '#main/folders/operations/renamedMails.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { isLocalMailAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { pidsOf, readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { finishBegunChanges } from '#main/queue/begunChanges.ts'
import { interruptedRowsFinished } from '#main/queue/run/processQueue.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { deleteTags, mergeTags } from '#main/tags/catalogue/tagDeletion.ts'
import { applyTagChanges } from '#main/tags/changes/applyTagChanges.ts'
import { readTagChanges } from '#main/tags/changes/tagTargets.ts'
import { ASKED_BY_USER } from '#main/tags/changes/userTagChanges.ts'
import type { BulkJobAnswer } from '#main/triage/channels.ts'
import { scheduleSnoozes } from '#main/triage/snooze/scheduleSnooze.ts'
import { unsnoozeMany } from '#main/triage/snooze/wakeUp.ts'

/** At the start, before the user can change the same mails again. */
export async function finishChangesOfLastRun(): Promise<void> {
  // Begun first and awaited only at the end, so it runs beside the noted changes and the caller
  // still waits for both.
  const folders = moveMailsOfRenamedFolders()
  await finishBegunChanges({
    async flags({ pids, ...change }) {
      await changeRowFlags(pids, change)
      // The counters are refreshed for the folders that the mails are in now, which are read after
      // the flags have changed.
      await refreshMailboxCounters((await inPortions(pids, readPlaces)).flat().map(mail => mail.mailboxId))
      broadcast('refresh-all-mail-data-from-db')
    },
    tag: ({ tagId, ...changes }) => applyTagChanges(tagId, () => readTagChanges(changes), ASKED_BY_USER),
    deleteTags: ({ tagIds }) => deleteTags(tagIds),
    mergeTags: ({ sourceIds, targetId }) => mergeTags(sourceIds, targetId),
    async move({ mails, target }) {
      // Only a move from a server folder into a local one waits here; other moves go ahead without
      // a network.
      if (isLocalMailAccount(target.accountId) && Object.keys(mails).some(isOnServer)) await online()
      const items = (await mailsStillIn(mails)).map(moveItemOf)
      if (items.length > 0) await moveMessagesToMailbox(items, target.accountId, target.path)
    },
    async job({ mails, ...work }) {
      // At once: the user may say otherwise of some before there is a network.
      if (work.action === 'seen' || work.action === 'unseen')
        return writeReadState(pidsOf(await mailsStillIn(mails)), work.action === 'seen')
      // collect is called anew in each round. If 4 of 10 mails were moved before the network went,
      // the next round finds only the 6 that are still in their folder.
      const job = { jobId: randomUUID(), ...work, collect: () => mailsStillIn(mails) }
      let answer: BulkJobAnswer | null
      // Goes round again only if the network was the reason: the error 'offline', or a job stopped
      // halfway by it. No answer, another error or a finished job ends the loop.
      do {
        await online()
        answer = await whenMailsAreFree(job.jobId, () => runBulkRefsJob(job))
      } while (answer && ('error' in answer ? answer.error === 'offline' : answer.stoppedOffline))
    },
    async snooze({ mails, ...details }) {
      // The user may have woken some of the others by now.
      const mailPids = (await mailsStillIn(mails)).map(mail => mail.pid)
      await scheduleSnoozes({ mailPids, ...details })
    },
    wake: ({ snoozeIds, markUnread }) => unsnoozeMany(snoozeIds, markUnread),
  })
  await folders
}

/** Only the server has the whole messages of such a folder, which its mails take along into Local Folders. */
function isOnServer(mailboxId: string): boolean {
  return !isLocalMailAccount(parseMailboxId(mailboxId)?.accountId ?? 0)
}

/**
 * Takes mails by folder id and returns those that are still there; one that was moved since or no
 * longer has a row is left out.
 */
async function mailsStillIn(folders: Record<string, number[]>): Promise<ScopeMailRef[]> {
  // Has to come before the reading: queue rows that the last run left unfinished may still change
  // where a mail is.
  await interruptedRowsFinished()
  const found: ScopeMailRef[] = []
  for (const [mailboxId, pids] of Object.entries(folders))
    for (const refs of await inPortions(pids, portion => readScopeRefsByPids(db, portion)))
      for (const ref of refs.values()) if (ref.mailbox_id === mailboxId) found.push(ref)
  return found
}

/**
 * Resolves at once if the check finds a network, otherwise at the first change to online. It has
 * no time limit.
 */
async function online(): Promise<void> {
  // Before its first check the monitor takes every network for a good one.
  await networkMonitor.checkNow()
  if (networkMonitor.isOnline) return
  await new Promise<void>(resolve => {
    const stop = networkMonitor.onChange(isOnline => {
      // A report of being offline is passed over and the listener stays; the first online one
      // removes it.
      if (!isOnline) return
      stop()
      resolve()
    })
  })
}
