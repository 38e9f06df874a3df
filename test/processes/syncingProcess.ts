import { syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { isBackgroundHydrationRunning } from '#main/connections/SyncState.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { startImapLiveSyncForAccounts } from '#main/live/monitors/ImapLiveSync.ts'
import { findAll } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { keepThreadRebuildMarks } from '#main/threads/build/buildSchedule.ts'
import { saveImapAccount, until } from '../syncedAccount.ts'
import { startOnProfile } from './startOnProfile.ts'

/**
 * The app's start and first sync as a process that can be killed. Takes a profile folder and the port
 * of alice@example.test's server; tells its parent when it begins, and in the end what it has stored.
 */

const [folder, port] = process.argv.slice(2) as [string, string]
startOnProfile(folder, { databaseEncryption: true })
if (findAll().length === 0)
  saveImapAccount({ port: Number(port), user: 'alice@example.test', password: 'secret' })

const tell = (message: unknown) => new Promise(resolve => process.send!(message, resolve))
const count = db.prepare<[], number>('SELECT count(*) FROM mails').pluck()
await tell({ stored: count.get() })
keepThreadRebuildMarks()
startImapLiveSyncForAccounts()
const synced = await syncWhenFree('all', {}, { immediate: true })
await until(() => !isBackgroundHydrationRunning(), 600_000)
const mails = db.prepare(`
  SELECT mailbox_id, uid, subject, instr(mail_body, 'The text of ' || subject) > 0, thread_id IS NOT NULL,
    (SELECT count(*) FROM attachments WHERE mail_pid = pid)
  FROM mails ORDER BY mailbox_id, uid`)
await tell({ synced, mails: mails.raw().all() })
process.exit()
