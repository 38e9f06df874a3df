import { restoreThreadRebuildMarks, setThreadRebuildMarkSink } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { onePassAtATime } from '#main/foundation/onePassAtATime.ts'
import { settings } from '#main/foundation/settings.ts'
import { isLeaving } from '#main/runtime/exitState.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { backfillReactionEventsForAccount } from '../reactionEvents.ts'
import { buildThreadsForAccount } from './accountBuild.ts'

const THREAD_REBUILD_PENDING_KEY = 'threadRebuildPendingAccounts'
const QUIET_MS = 2_000

/** The Local Folders accounts that mails have arrived in since their last build. */
const waiting = new Set<number>()
let quietTimer: NodeJS.Timeout | undefined

/** No sync cycle builds Local Folders: this does, once mails have stopped arriving there. Never throws. */
export function requestLocalThreadBuild(accountId: number): void {
  if (!Number.isInteger(accountId) || accountId <= 0) return
  waiting.add(accountId)
  clearTimeout(quietTimer)
  quietTimer = setTimeout(buildLocalThreads, QUIET_MS).unref()
}

const buildLocalThreads = onePassAtATime(async () => {
  const accountIds = [...waiting]
  waiting.clear()
  for (const accountId of accountIds) {
    if (isLeaving()) return
    await guarded(`[threads] thread build of Local Folders account ${accountId} failed:`, async () => {
      await buildThreadsForAccount(accountId)
      backfillReactionEventsForAccount(accountId)
      broadcast('refresh-all-mail-data-from-db')
    })
  }
})

/** Takes up the builds that were due at the last quit, and keeps the marks saved from now on. */
export function keepThreadRebuildMarks(): void {
  const saved = settings().get(THREAD_REBUILD_PENDING_KEY)
  const accounts = db
    .prepare<[], { id: number; isLocal: number }>(
      `SELECT id, account_type IS 'local' AS isLocal FROM mail_accounts`,
    )
    .all()
  const due = accounts.filter(({ id }) => Array.isArray(saved) && saved.map(Number).includes(id))
  restoreThreadRebuildMarks(due.map(({ id }) => id))
  for (const { id, isLocal } of due) if (isLocal) requestLocalThreadBuild(id)
  if (due.length > 0)
    console.info(`[ThreadBuilder] ${due.length} account(s) are due a thread build since the last quit`)

  // A mark is often set inside the transaction that stores a mail; the file is written after that.
  let write: NodeJS.Immediate | undefined
  setThreadRebuildMarkSink(accountIds => {
    clearImmediate(write)
    write = setImmediate(() =>
      guarded('[ThreadBuilder] Could not keep the accounts due a thread build:', () =>
        settings().set(THREAD_REBUILD_PENDING_KEY, accountIds),
      ),
    )
  })
}
