/*
 * Decides whether a bounce row is announced to the user and builds the words for it. The row and
 * the settings are checked first, then do not disturb and the account; the first refusal returns
 * false and nothing is shown. Only then is the text built, passed through the app lock and shown
 * silently.
 */
import { isDoNotDisturbOn } from '#main/desktop/shared/doNotDisturb.ts'
import { cleanDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { MAX_BODY_CHARS, showNotification } from '#main/runtime/SystemNotifications.ts'
import { type NotificationText, notificationTextWhileLocked } from '#main/security/AppLockMain.ts'
import { getBounceSettings } from './BounceSettings.ts'

interface BounceRow {
  is_bounce?: number | boolean | null
  bounce_type?: string | null
  dsn_status?: string | null
  original_recipient?: string | null
  bounce_reason?: string | null
  subject?: string | null
  message_id?: string | null
}

/** Announces a new bounce if the settings ask for it. After a true answer the caller shows no notification of its own. */
export function maybeNotifyBounce(
  row: BounceRow | null | undefined,
  mailAccountId: number,
  mailPid: number,
): boolean {
  if (row?.is_bounce !== 1) return false
  const { enabled, notifyEnabled, notifyScope } = getBounceSettings()
  // Only the word `soft` is held back by the scope `hard`; a bounce without a type is announced
  // like a hard one.
  if (!enabled || !notifyEnabled || (row.bounce_type === 'soft' && notifyScope === 'hard')) return false
  if (isDoNotDisturbOn()) return false
  const account = findAccount(mailAccountId)
  // Only a stored 0 mutes the account; a missing value does not.
  if (!account || account.notifications_enabled === 0) return false

  const content = bounceNotificationText(row)
  // The second text has the title alone, without the body that names recipient and reason.
  const text = notificationTextWhileLocked(content, { title: content.title })
  const { message_id: messageId = null, subject = null } = row
  showNotification(
    'bounce',
    { pid: mailPid, accountId: mailAccountId, messageId, subject },
    { ...text, silent: true },
  )
  return true
}

/**
 * Recipient and reason get a line each, and whichever is empty after cleaning is dropped; the
 * subject stands in only when both are. A soft bounce with status `failed`, such as code 4.2.2
 * with `Action: failed`, gets the hard title, since no further delivery attempt follows.
 */
function bounceNotificationText(bounce: BounceRow): NotificationText {
  const details = [bounce.original_recipient, bounce.bounce_reason].map(cleanDisplayText).filter(Boolean)
  return {
    title:
      bounce.bounce_type === 'soft' && bounce.dsn_status !== 'failed'
        ? t('notifications.bounce.softTitle')
        : t('notifications.bounce.hardTitle'),
    body: (details.join('\n') || cleanDisplayText(bounce.subject)).slice(0, MAX_BODY_CHARS),
  }
}
