import { isSignInPaused } from '#main/connections/AccountSignInGate.ts'
import { guarded } from '#main/foundation/failures.ts'
import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { type MailboxAddress, parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { listMailAccountIdsWithoutCredentials } from '#main/localCopy/accounts/MailAccountCredentialsDAO.ts'
import { findBySpecialUse } from '#main/localCopy/folders/MailboxDAO.ts'
import { readFolder } from '#main/search/conditions/buildRuleContext.ts'
import { collectExecutableActions, rulesUndecided } from '#main/search/conditions/RuleEvaluator.ts'
import { effectOf, targetsFolder } from '#main/search/shared/catalogue.ts'
import type { RuleAction } from '#main/search/shared/ruleTypes.ts'
import { automationSettings } from '../settings.ts'
import { waitsForSync } from './deferredQueue.ts'
import { leadsAway } from './mailOperations.ts'
import { type Judgement, judgeMail } from './ruleRun.ts'

/** The target is null when there is no such folder yet. */
export interface RuleMove {
  target: MailboxAddress | null
  marksRead: boolean
}

interface ArrivingMail {
  mailPid: number
  /** The header block; asked for only when a rule reads it. */
  readHeaders(): string | undefined
}

/** The stored role includes one that the user assigned; the listed one serves while the folder has no row. */
export function rulesRunInFolder(mailboxId: string, listedSpecialUse?: string | null): boolean {
  for (const role of [readFolder(mailboxId)?.special_use, listedSpecialUse].map(use =>
    normalizeImapflowValue(use ?? ''),
  )) {
    if (role === 'junk' || role === 'spam') return readSetting(automationSettings.runRulesInJunk) === true
    if (role === 'trash' || role === 'drafts' || role === 'sent') return false
  }
  return true
}

/**
 * Whether the mail has to wait as a whole: for the body that a rule needs, or for a sync that uses a server which an
 * action needs. No rule acts before, not even a decided one: they all run later and in order, so that one which stops
 * later rules still can.
 */
export function mustRulesWait(
  { context, results }: Judgement,
  { mayWaitForBody }: { mayWaitForBody: boolean },
): boolean {
  if (mayWaitForBody && rulesUndecided(results) && !context.bodyKnown) return true
  return waitsForSync(collectExecutableActions(results), context.mailAccountId)
}

/**
 * For the notifier: the folder into which the rules are about to move the mail, and whether they also mark it as read.
 * In doubt undefined, and the mail is announced as one that stays.
 */
export function checkAutomationWouldMoveMail({ mailPid, readHeaders }: ArrivingMail): RuleMove | undefined {
  const judgement = guarded('checkAutomationWouldMoveMail failed:', () => judgeMail(mailPid, readHeaders))
  if (!judgement || rulesUndecided(judgement.results)) return undefined
  const { mailAccountId, mailboxId, mailboxSpecialUse } = judgement.context
  const mail = { mailbox_id: mailboxId, special_use: mailboxSpecialUse ?? null }
  const actions = collectExecutableActions(judgement.results)
  // A later move may bring back what an earlier one has taken away.
  const lastMove = actions.findLast(action => effectOf(action.type) === 'move' && !isTargetSignedOut(action))
  if (!lastMove || !leadsAway(lastMove, mail)) return undefined
  const lastMark = actions.findLast(({ type }) => type === 'mark_as_read' || type === 'mark_as_unread')
  const role = lastMove.type.replace('move_to_', '')
  const target = targetsFolder(lastMove) ? lastMove.value : findBySpecialUse(mailAccountId, role)?.id
  return { target: parseMailboxId(target), marksRead: lastMark?.type === 'mark_as_read' }
}

/** A signed-out account takes no mail until the user signs in again, and what was meant for it stays in the inbox. */
function isTargetSignedOut(action: RuleAction): boolean {
  const target = targetsFolder(action) ? parseMailboxId(action.value) : null
  if (!target) return false
  const lacksSignIn = () => listMailAccountIdsWithoutCredentials().includes(target.accountId)
  return (
    isSignInPaused(target.accountId) ||
    guarded('The accounts that are signed out could not be read:', lacksSignIn, true)
  )
}
