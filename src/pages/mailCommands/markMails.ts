import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { t } from '#pages/i18n.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { columnsOf } from './target.ts'

// The main process announces these changes before it asks the server, so the views need not guess. False when some mails
// did not take the mark, of which the user hears.

export function setSeen(mails: readonly MailSummary[], isSeen: boolean): Promise<boolean> {
  return writeSeen(
    mails.filter(mail => mail.isSeen !== isSeen),
    isSeen,
  )
}

/** Also for mails whose rows do not show yet what was last asked for. */
export async function writeSeen(mails: readonly MailSummary[], isSeen: boolean): Promise<boolean> {
  const { pids, uids, accountIds, paths } = columnsOf(mails)
  if (pids.length === 0) return true
  return window.emailAPI.setMailsAsSeenOrUnseen(isSeen ? 'seen' : 'unseen', uids, accountIds, paths, pids)
}

/** Null takes the flag off. */
export function setFlag(mails: readonly MailSummary[], color: FlagColor | null): Promise<boolean> {
  return writeFlag(color ? mails : mails.filter(mail => mail.isFlagged), color)
}

/** Also for mails whose flag is still on its way to the server. */
export async function writeFlag(mails: readonly MailSummary[], color: FlagColor | null): Promise<boolean> {
  const { pids, uids, accountIds, paths } = columnsOf(mails)
  if (pids.length === 0) return true
  const change = color ? 'add' : 'remove'
  const isDone = await window.emailAPI.setFlagColorForMails(
    color ?? 'red',
    uids,
    pids,
    accountIds,
    paths,
    change,
  )
  if (!isDone) useToast().error(t('mailCommands.flagFailed'))
  return isDone
}
