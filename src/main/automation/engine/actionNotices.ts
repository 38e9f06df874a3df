import type { LocalTransferResult, MoveOutcome, UnavailableAccount } from '#main/actions/channels.ts'
import { localTransferMessages } from '#main/actions/shared/localFolderTransfer.ts'
import { bulkSkipSentences } from '#main/foundation/skipReasons.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { createThrottle, MOVE_REFUSAL_MESSAGE_KEYS, type Translator } from '#main/queue/shared/moveRefusal.ts'
import type { Toast } from '#main/runtime/channels.ts'
import { broadcast } from '#main/runtime/MainProcessHelper.ts'
import { actionDefinitionOf } from '#main/search/shared/catalogue.ts'
import type { BulkJobAnswer } from '#main/triage/channels.ts'
import { folderRunSentences } from '../shared/folderRunSentences.ts'

/** A rule fails in the same way on every mail that arrives; the user hears of it once in this time. */
const REPEAT_AFTER_MS = 30 * 60_000
const SHOWN_FOR_MS = 15_000

const translate = t as Translator
let throttle: ((key: string) => boolean) | undefined

function isDue(...key: unknown[]): boolean {
  throttle ??= createThrottle(REPEAT_AFTER_MS)
  return throttle(key.join(':'))
}

export function reportActionFailed(actionType: string, message: string, type: Toast['type'] = 'error'): void {
  const label = actionDefinitionOf(actionType)?.label
  const title = t('mainProcess.automation.automationActionFailed', {
    action: label ? translate(label, {}) : actionType,
  })
  broadcast('show-toast', { type, title, message, timeoutMs: SHOWN_FOR_MS })
}

export function reportMoveRefused({
  accountId,
  accountName,
  reason,
}: NonNullable<MoveOutcome['refusal']>): void {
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
  if (account.reason !== 'unreachable' && isDue('copy', account.accountId, account.reason))
    reportActionFailed('copy_to_mailbox', bulkSkipSentences([account], t).join(' '))
}

export function reportLocalTransferLeftOut(
  actionType: string,
  left: Pick<LocalTransferResult, 'keptPids' | 'skipped'>,
): void {
  const causes = left.skipped.map(({ reason, accountName = '' }) => `${reason}:${accountName}`).sort()
  if (left.keptPids.length > 0 && isDue('transfer', ...causes))
    reportActionFailed(actionType, localTransferMessages(left, translate).join(' '), 'warning')
}

/** Its address may be wrong, and then no waiting helps. */
export function reportServiceAway(actionType: string, error = ''): void {
  if (isDue('away', actionType))
    reportActionFailed(actionType, t('outboxPanel.changes.triesAgain', { error }), 'warning')
}

export function reportActionGivenUp(actionType: string): void {
  if (isDue('given up', actionType))
    reportActionFailed(actionType, t('mainProcess.automation.automationActionNotSaved'))
}

/** For a run whose window was closed before its end. */
export function reportFolderRun(title: string, answer: BulkJobAnswer): void {
  const message =
    'error' in answer
      ? t(`rules.refused.${answer.error === 'invalid' ? 'failed' : answer.error}`)
      : folderRunSentences(answer, translate).join(' ')
  broadcast('show-toast', { type: 'error' in answer ? 'error' : 'info', title, message, timeoutMs: 0 })
}

export function showRuleNotification(text: unknown): void {
  const message = (typeof text === 'string' && text.trim()) || t('mainProcess.automation.automationTriggered')
  broadcast('show-toast', { type: 'info', title: t('mainProcess.automation.automationRuleTitle'), message })
}
