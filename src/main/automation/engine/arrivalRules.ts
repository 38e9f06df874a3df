import { guarded } from '#main/foundation/failures.ts'
import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { readFolder } from '../evaluation/buildRuleContext.ts'
import { collectExecutableActions, rulesUndecided } from '../evaluation/RuleEvaluator.ts'
import { automationSettings } from '../settings.ts'
import { AUTOMATION_MOVE_ACTIONS } from '../shared/catalogue.ts'
import { holdRulesForBody } from './heldMails.ts'
import { actOn, judgeMail } from './ruleRun.ts'

interface ArrivingMail {
  mailPid: number
  /** The header block; asked for only when a rule reads it. */
  readHeaders(): string | undefined
}

/** The stored role includes one that the user assigned; the listed one serves while the folder has no row. */
export function rulesRunInFolder(mailboxId: string, listedSpecialUse?: string | null): boolean {
  const stored = guarded('[automation] folder role lookup failed:', () => readFolder(mailboxId)?.special_use)
  for (const role of [stored, listedSpecialUse].map(use => normalizeImapflowValue(use ?? ''))) {
    if (role === 'junk' || role === 'spam') return readSetting(automationSettings.runRulesInJunk) === true
    if (role === 'trash' || role === 'drafts' || role === 'sent') return false
  }
  return true
}

/**
 * When a rule needs the missing body, no rule acts now, not even a decided one: they all run later and in
 * order, so that one which stops later rules still can. Never rejects.
 */
export function applyAutomationRulesForMailInsertion({ mailPid, readHeaders }: ArrivingMail): Promise<void> {
  return guarded('applyAutomationRulesForMailInsertion failed:', async () => {
    const judgement = judgeMail(mailPid, readHeaders)
    if (!judgement) return
    const { context, results } = judgement
    if (
      rulesUndecided(results) &&
      !context.bodyKnown &&
      holdRulesForBody(mailPid, context.mailboxId, readHeaders())
    )
      console.log('[automation] mailPid', mailPid, 'waits for its body before the rules run')
    else await actOn(judgement)
  })
}

/** For the notifier, which keeps such a mail quiet. In doubt it is false, and the mail is announced. */
export function checkAutomationWouldMoveMail({ mailPid, readHeaders }: ArrivingMail): boolean {
  const results =
    guarded('checkAutomationWouldMoveMail failed:', () => judgeMail(mailPid, readHeaders))?.results ?? []
  return (
    !rulesUndecided(results) &&
    collectExecutableActions(results).some(({ type }) => AUTOMATION_MOVE_ACTIONS.has(type))
  )
}
