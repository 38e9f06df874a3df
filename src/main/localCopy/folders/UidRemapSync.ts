import { onAccountSyncSettled, requestAccountSync, syncWhenFree } from '#main/connections/AccountSyncSoon.ts'
import { networkMonitor } from '#main/connections/NetworkMonitor.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { withTimeout } from '#main/foundation/withTimeout.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { isMailboxSwitchPending } from './MailboxSwitchPending.ts'
import { markUidRemapPending, pendingMailboxIds } from './UidRemapPending.ts'

const TOAST_MS = 10_000
const WAIT_FOR_UIDS_MS = 20_000

/** The folders whose renumbering the user has been told of, until their sync is over. */
const announced = new Set<string>()

/** For whoever finds that the server renumbered a folder: marks it, tells the user once and has it synced. */
export function requestUidRemapSync(accountId: number, path: string, { notify = true } = {}): void {
  if (!(accountId > 0) || !path) return
  const mailboxId = formatMailboxId(path, accountId)
  markUidRemapPending([mailboxId])
  if (notify && !announced.has(mailboxId) && !isMailboxSwitchPending(accountId, path)) {
    announce(accountId, mailboxId, path)
  }
  requestAccountSync(accountId)
}

function announce(accountId: number, mailboxId: string, path: string): void {
  announced.add(mailboxId)
  const stopListening = onAccountSyncSettled(settledId => {
    if (settledId !== accountId) return
    announced.delete(mailboxId)
    stopListening()
  })
  broadcast('show-toast', {
    type: 'warning',
    title: t('mainProcess.toast.folderRenumberedTitle'),
    message: t('mainProcess.toast.folderRenumbered', { folder: path.split(/[./]/).at(-1) || path }),
    timeoutMs: TOAST_MS,
  })
}

const ACCOUNTS_WITHOUT_UIDS = `
  SELECT DISTINCT mail_account_id AS id FROM mails
  WHERE pid IN (SELECT value FROM json_each(?)) AND +mailbox_id IN (SELECT value FROM json_each(?)) AND +uid = 0`

/**
 * While a renumbered folder is matched with the server, its rows have no UID. What is done to their mails then would reach
 * the rows alone, and the next sync undo it.
 */
export async function uidsAreMatched(pids: readonly number[]): Promise<void> {
  const folders = pendingMailboxIds()
  if (folders.length === 0 || !networkMonitor.isOnline) return
  const params = [JSON.stringify(pids), JSON.stringify(folders)]
  const accountIds = prepared<{ id: number }>(db, ACCOUNTS_WITHOUT_UIDS)
    .all(...params)
    .map(({ id }) => id)
  if (accountIds.length === 0) return
  await withTimeout(syncWhenFree(accountIds, {}, { immediate: true }), WAIT_FOR_UIDS_MS, () => {})
}
