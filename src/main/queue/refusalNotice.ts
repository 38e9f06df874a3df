import { classifyAppendRefusal, describeImapRefusal } from '#main/connections/imapErrors.ts'
import { ImapCommandRejectedError } from '#main/connections/imapStoreErrors.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { accountNameOf } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { createThrottle } from './shared/moveRefusal.ts'

const READ_ONLY_REFUSAL = /\[(NOPERM|READ-ONLY)\]|read.?only|permission denied/i
const NOTICE_INTERVAL_MS = 10_000

const isNoticeDue = createThrottle(NOTICE_INTERVAL_MS)

/** Mails cannot be taken out of the folder: a move would leave them in two places. */
export function readOnlyFolderError(): ImapCommandRejectedError {
  return new ImapCommandRejectedError('delete', 'read-only folder')
}

/** The rights of the folder forbid the change: another try ends the same way. */
export function isForbidden(error: unknown): boolean {
  const keepsMails = error instanceof ImapCommandRejectedError && error.operation === 'delete'
  return keepsMails || READ_ONLY_REFUSAL.test(describeImapRefusal(error))
}

/** The answer of a move only says which mails stayed. Where the user can do something about it, this says what. */
export function explainRefusal(accountId: number, error: unknown): void {
  const reason =
    classifyAppendRefusal(error) === 'over-quota' ? 'mailboxFull' : isForbidden(error) && 'readOnlyFolder'
  if (!reason || !isNoticeDue(`${accountId} ${reason}`)) return
  broadcast('show-toast', {
    type: 'error',
    title: t(`mailActions.refused.${reason}Title`),
    message: t(`mailActions.refused.${reason}`, { account: accountNameOf(accountId) }),
  })
}
