/*
 * Turns the outcomes of automation actions into toasts, and a rule's own message also into a
 * desktop notification. Most failure reports first ask one shared throttle, with a key built from
 * what failed, and then go through a common function that titles the toast after the action and
 * broadcasts it. Failed hand-overs, finished folder runs and rule messages bypass the throttle, so
 * each call shows its toast.
 */
import type { ScopeMailRef } from '#main/actions/bulk/scopeRefs.ts'
import type { LocalTransferResult, MoveOutcome, UnavailableAccount } from '#main/actions/channels.ts'
import { localTransferMessages } from '#main/actions/shared/localFolderTransfer.ts'
import { isDoNotDisturbOn } from '#main/desktop/shared/doNotDisturb.ts'
import { visibleDisplayText } from '#main/foundation/addresses/displayTexts.ts'
import { truncateWithEllipsis } from '#main/foundation/cutText.ts'
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { createThrottle, MOVE_REFUSAL_MESSAGE_KEYS, type Translator } from '#main/queue/shared/moveRefusal.ts'
import type { Toast } from '#main/runtime/channels.ts'
import { showNotification } from '#main/runtime/SystemNotifications.ts'
import { broadcast, getMainWindow, sendTo } from '#main/runtime/windowEvents.ts'
import { actionDefinitionOf } from '#main/search/shared/catalogue.ts'
import { notificationTextWhileLocked } from '#main/security/AppLockMain.ts'
import type { BulkJobAnswer } from '#main/triage/channels.ts'
import { notifications } from '#platform/notifications.ts'
import { windows } from '#platform/windows.ts'
import { folderRunSentences } from '../shared/folderRunSentences.ts'

/** A rule fails in the same way on every mail that arrives; the user hears of it once in this time. */
const REPEAT_AFTER_MS = 30 * 60_000
const SHOWN_FOR_MS = 15_000
const MAX_SUBJECT = 80

/**
 * The cast changes the type alone; it lets keys through that are looked up at run time, such as an
 * action's label.
 */
const translate = t as Translator
const throttle = createThrottle(REPEAT_AFTER_MS)
/**
 * The parts become one key: 'move', 7 and 'x' give "move:7:x". All reports share the throttle, so
 * the leading part keeps different kinds of failure apart.
 */
const isDue = (...key: unknown[]) => throttle(key.join(':'))

function failureTitle(actionType: string): string {
  // A type that the catalogue does not know, or that has no label there, appears in the title
  // under its raw name.
  const label = actionDefinitionOf(actionType)?.label
  return t('mainProcess.automation.automationActionFailed', {
    action: label ? translate(label, {}) : actionType,
  })
}

function reportActionFailed(actionType: string, message: string, type: Toast['type'] = 'error'): void {
  broadcast('show-toast', { type, title: failureTitle(actionType), message, timeoutMs: SHOWN_FOR_MS })
}

/**
 * What a service or a script has not got is for the user to do, who may be away. It stays until it is closed, and would lie
 * over the settings of its rule.
 */
export function reportHandOverFailed(actionType: string, subject: string, error = ''): void {
  const page = getMainWindow()?.page
  // One window gets the toast if the main window has a page; otherwise it goes out to all.
  const tell = (toast: Toast) => (page ? sendTo(page, 'show-toast', toast) : broadcast('show-toast', toast))
  tell({
    type: 'error',
    title: failureTitle(actionType),
    message: t('mainProcess.automation.automationMailFailed', {
      subject:
        truncateWithEllipsis(visibleDisplayText(subject), MAX_SUBJECT) ||
        t('settings.integrations.common.mailUntitled'),
      error: error || t('mainProcess.automation.automationUnknownError'),
    }),
    timeoutMs: 0,
    key: `rule-failed:${actionType}`,
    isLine: true,
  })
}

export function reportMoveRefused({
  accountId,
  accountName,
  reason,
}: NonNullable<MoveOutcome['refusal']>): void {
  // The key holds the id and not the name, so renaming the account does not make the same refusal
  // news again.
  if (isDue('move', accountId, reason))
    reportActionFailed(
      'move_to_mailbox',
      translate(MOVE_REFUSAL_MESSAGE_KEYS[reason], { account: accountName }),
    )
}

/** The account may have no such folder. */
export function reportRoleMoveFailed(actionType: string, accountId: number): void {
  if (isDue(actionType, accountId)) reportActionFailed(actionType, t('mailCommands.moveFailedAdvice'))
}

export function reportCopyRefused(account: UnavailableAccount): void {
  // An unreachable account is passed over before the throttle is asked, so it uses up no turn.
  if (account.reason !== 'unreachable' && isDue('copy', account.accountId, account.reason))
    reportActionFailed('copy_to_mailbox', bulkSkipSentences([account], t).join(' '))
}

export function reportLocalTransferLeftOut(
  actionType: string,
  left: Pick<LocalTransferResult, 'keptPids' | 'skipped'>,
): void {
  // Sorted, so that the same causes in another order give the same key. The action type is not
  // part of it: two actions that fail for the same causes share one notice.
  const causes = left.skipped.map(({ reason, accountName = '' }) => `${reason}:${accountName}`).sort()
  if (left.keptPids.length > 0 && isDue('transfer', ...causes))
    reportActionFailed(actionType, localTransferMessages(left, translate).join(' '), 'warning')
}

/** Its address may be wrong, and then no waiting helps. */
export function reportServiceAway(actionType: string, error = ''): void {
  // The error is not in the key, so another error for the same action type within the time stays
  // unreported.
  if (isDue('away', actionType))
    reportActionFailed(actionType, t('outboxPanel.changes.triesAgain', { error }), 'warning')
}

export function reportActionGivenUp(actionType: string): void {
  if (isDue('given up', actionType))
    reportActionFailed(actionType, t('mainProcess.automation.automationActionNotSaved'))
}

/** For a run whose window was closed before its end. */
export function reportFolderRun(title: string, answer: BulkJobAnswer): void {
  // The error 'invalid' is shown with the text for 'failed'; every other error names its own text.
  const message =
    'error' in answer
      ? t(`rules.refused.${answer.error === 'invalid' ? 'failed' : answer.error}`)
      : folderRunSentences(answer, translate).join(' ')
  broadcast('show-toast', { type: 'error' in answer ? 'error' : 'info', title, message, timeoutMs: 0 })
}

/** Also on the desktop, while the user is elsewhere. */
export function showRuleNotification(text: unknown, mail: ScopeMailRef): void {
  const title = t('mainProcess.automation.automationRuleTitle')
  const neutral = t('mainProcess.automation.automationTriggered')
  // Text that is not a string, or is blank after trimming, gives way to the neutral sentence.
  const message = (typeof text === 'string' && text.trim()) || neutral
  broadcast('show-toast', { type: 'info', title, message })
  // The toast has gone out by now; these conditions hold back the desktop notification alone.
  if (windows.focused() || isDoNotDisturbOn() || !notifications.isSupported()) return
  const opens = {
    pid: mail.pid,
    accountId: mail.mail_account_id,
    messageId: mail.message_id,
    subject: null,
  }
  // The second text keeps the title but has the neutral sentence as its body, so that the rule's
  // own text need not appear while the app is locked.
  showNotification(
    'rule',
    opens,
    notificationTextWhileLocked({ title, body: message }, { title, body: neutral }),
  )
}
