import { join } from 'node:path'
import { mock } from 'node:test'
import { provideAccountsToConnections } from '#main/accounts/accountConnections.ts'
import { createLocalMailbox } from '#main/accounts/LocalFolders.ts'
import { copyMessagesToMailboxOnce } from '#main/actions/copy/copyMail.ts'
import type { MailPlace } from '#main/actions/mailPlaces.ts'
import { pidsOf, readPlaces } from '#main/actions/mailPlaces.ts'
import { activeMovePids } from '#main/actions/move/activeMoves.ts'
import { startImapPool } from '#main/connections/useImapflow.ts'
import { db, initDB, provideSchemaSetUp } from '#main/database/sqliteDatabase.ts'
import { endStartupDbWindow } from '#main/database/startupWindow.ts'
import { processQueue, resetInterruptedActions } from '#main/queue/run/processQueue.ts'
import { createFileStore } from '#main/runtime/settingsFile.ts'
import { setUpSchema } from '#main/schema/setUpSchema.ts'
import { provideSyncCycle, syncWhenFree } from '#main/sync/AccountSyncSoon.ts'
import { BackoffManager } from '#main/sync/BackoffManager.ts'
import { runSyncCycle } from '#main/sync/cycle/syncCycle.ts'
import { networkMonitor } from '#main/sync/NetworkMonitor.ts'
import { ask } from '#test/mailWorldActions.ts'
import { createTestProfile } from '#test/profile.ts'
import { saveImapAccount, until } from '#test/syncedAccount.ts'

/** The app's mail work in a process of its own, which a test tells what to do and may kill at any moment. */

export interface ProcessRow extends MailPlace {
  subject: string
}

const folder = process.argv[2]!
const { settings } = createTestProfile({ folder, settings: createFileStore(join(folder, 'config.json')) })
settings.set('appSettings', { hasCompletedFirstRun: true, security: { databaseEncryption: false } })
provideSchemaSetUp(setUpSchema)
initDB()
endStartupDbWindow()
provideAccountsToConnections()
provideSyncCycle(runSyncCycle)
startImapPool()
resetInterruptedActions()

let isOnline = true
mock.getter(networkMonitor, 'isOnline', () => isOnline)

const commands = {
  ask,
  saveImapAccount,
  createLocalMailbox,
  copyMessagesToMailboxOnce,
  processQueue,
  /** Until then the sync leaves the rows of the last moves alone. */
  movesForgotten: () => until(() => activeMovePids.size === 0),
  setOnline(online: boolean) {
    isOnline = online
  },
  sync(accountIds: number[]) {
    for (const id of accountIds) BackoffManager.clearBackoff(id)
    return syncWhenFree(accountIds, { forceFreshList: true }, { immediate: true })
  },
  rows(): ProcessRow[] {
    const subjects = db
      .prepare<[], { pid: number; subject: string }>('SELECT pid, subject FROM mails ORDER BY pid')
      .all()
    return readPlaces(pidsOf(subjects)).map((place, index) => ({
      ...place,
      subject: subjects[index]!.subject,
    }))
  },
  queue: () =>
    db.prepare<[], { status: string; last_error: string | null }>('SELECT * FROM pending_actions').all(),
}

export type ProcessCommands = typeof commands

process.on('disconnect', () => process.exit())
process.on('message', async ([name, args]: [keyof ProcessCommands, unknown[]]) => {
  process.send!({ answer: await (commands[name] as (...args: unknown[]) => unknown)(...args) })
})
