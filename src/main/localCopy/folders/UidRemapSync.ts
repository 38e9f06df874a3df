import { onAccountSyncSettled, requestAccountSync } from '#main/connections/AccountSyncSoon.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { isMailboxSwitchPending } from './MailboxSwitchPending.ts'
import { markUidRemapPending } from './UidRemapPending.ts'

const TOAST_MS = 10_000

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
