import { randomUUID } from 'node:crypto'
import { runBulkRefsJob } from '#main/actions/bulk/bulkJob.ts'
import { moveItemOf, readScopeRefsByPids, type ScopeMailRef } from '#main/actions/bulk/scopeRefs.ts'
import { changeRowFlags } from '#main/actions/flags/rowFlags.ts'
import { moveMessagesToMailboxWithOutcome } from '#main/actions/move/selectionMove.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import { refreshMailboxCounters } from '#main/localCopy/folders/mailboxCounters.ts'
import { readPlaces } from '#main/localCopy/mails/mailPlaces.ts'
import { finishBegunChanges } from '#main/queue/begunChanges.ts'
import { finishRowsOf, interruptedRowsFinished } from '#main/queue/run/processQueue.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { deleteTags, mergeTags } from '#main/tags/catalogue/tagDeletion.ts'
import { applyTagChanges } from '#main/tags/changes/applyTagChanges.ts'
import { readTagChanges } from '#main/tags/changes/tagTargets.ts'
import { ASKED_BY_USER } from '#main/tags/changes/userTagChanges.ts'
import { scheduleSnoozes } from '#main/triage/snooze/scheduleSnooze.ts'
import { unsnoozeMany } from '#main/triage/snooze/wakeUp.ts'

/** At the start, before the user can change the same mails again. */
export function finishChangesOfLastRun(): Promise<void> {
  return finishBegunChanges({
    async flags({ pids, ...change }) {
      await changeRowFlags(pids, change)
      await refreshMailboxCounters((await inPortions(pids, readPlaces)).flat().map(mail => mail.mailboxId))
      broadcast('refresh-all-mail-data-from-db')
    },
    rows: ({ actionIds }) => finishRowsOf(actionIds),
    tag: ({ tagId, ...changes }) => applyTagChanges(tagId, () => readTagChanges(changes), ASKED_BY_USER),
    deleteTags: ({ tagIds }) => deleteTags(tagIds),
    mergeTags: ({ sourceIds, targetId }) => mergeTags(sourceIds, targetId),
    async move({ mails, target }) {
      await interruptedRowsFinished()
      const items = (await mailsStillIn(mails)).map(moveItemOf)
      if (items.length > 0) await moveMessagesToMailboxWithOutcome(items, target.accountId, target.path)
    },
    async job({ mails, ...work }) {
      await online()
      await runBulkRefsJob({ jobId: randomUUID(), ...work, collect: () => mailsStillIn(mails) })
    },
    snooze: scheduleSnoozes,
    wake: ({ snoozeIds, markUnread }) => unsnoozeMany(snoozeIds, markUnread),
  })
}

async function mailsStillIn(folders: Record<string, number[]>): Promise<ScopeMailRef[]> {
  const found: ScopeMailRef[] = []
  for (const [mailboxId, pids] of Object.entries(folders))
    for (const refs of await inPortions(pids, portion => readScopeRefsByPids(db, portion)))
      for (const ref of refs.values()) if (ref.mailbox_id === mailboxId) found.push(ref)
  return found
}

function online(): Promise<void> {
  if (networkMonitor.isOnline) return Promise.resolve()
  return new Promise(resolve => {
    const stop = networkMonitor.onChange(isOnline => {
      if (!isOnline) return
      stop()
      resolve()
    })
  })
}
