import { buildRuleContext, readFolder } from '#main/search/conditions/buildRuleContext.ts'
import type { RuleEvaluationContext } from '#main/search/conditions/contextTypes.ts'
import {
  collectExecutableActions,
  evaluateRules,
  type RuleResult,
} from '#main/search/conditions/RuleEvaluator.ts'
import { effectOf } from '#main/search/shared/catalogue.ts'
import { type AutomationRule, valueAsList, valueAsText } from '#main/search/shared/ruleTypes.ts'
import { getAutomationRulesSnapshot, getExecutableRules } from '../store/ruleCache.ts'
import { noteOf } from './actionExecutor.ts'
import { runOrDeferActions } from './deferredQueue.ts'

export interface Judgement {
  context: RuleEvaluationContext
  /** Only of the rules that matched or stayed undecided, in their order. */
  results: RuleResult[]
}

function namesFolder({ conditions }: AutomationRule, mailboxId: string): boolean {
  return conditions.some(
    condition =>
      condition?.field === 'mailbox' &&
      ['equals', 'in'].includes(condition.operator) &&
      valueAsList(condition.value).map(valueAsText).includes(mailboxId),
  )
}

/** In another user's folder, what a rule does happens to everybody: there, only those that name the folder act by themselves. */
function mayActIn(mailboxId: string, rule: AutomationRule): boolean {
  return namesFolder(rule, mailboxId) || !readFolder(mailboxId)?.is_of_others
}

/** Changes nothing. Null when no rule is switched on, or the mail is gone. Without `chosen` rules, it is an arriving mail. */
export function judgeMail(
  mailPid: number,
  readHeaders: () => string | undefined,
  chosen?: readonly AutomationRule[],
): Judgement | null {
  const enabled = (chosen ?? getAutomationRulesSnapshot()).filter(rule => rule.enabled)
  if (enabled.length === 0) return null
  const readsHeaders = enabled.some(rule =>
    rule.conditions.some(condition => condition?.field === 'full_headers'),
  )
  const context = buildRuleContext(mailPid, { headers: readsHeaders ? readHeaders() : undefined })
  if (!context) return null

  const concerned = (among: AutomationRule[]) =>
    evaluateRules(among, context).filter(({ matched, undecided }) => matched || undecided)
  const results = concerned(enabled)
  // Most mails concern no rule, and are spared the look-up of the rules' folders.
  if (results.length === 0) return { context, results }
  const executable = new Set(getExecutableRules(enabled))
  const judged = enabled.filter(
    // While a rule is paused, later ones must not get the mails that it would keep from them.
    rule => (executable.has(rule) || rule.stopProcessing) && (chosen || mayActIn(context.mailboxId, rule)),
  )
  const found = judged.length === enabled.length ? results : concerned(judged)
  return { context, results: found.filter(({ rule, undecided }) => undecided || executable.has(rule)) }
}

/**
 * Undecided rules count as not matched. Resolves when every action has run or is queued, with whether none has failed. An
 * arriving mail that another device has snoozed stays so: moved away, it would not come back when the user wants it. One
 * that the user has filed there is moved on only by rules that name the folder.
 */
export async function actOn(
  { context, results }: Judgement,
  arrival?: { wasFiled: boolean },
): Promise<boolean> {
  const { mailPid, mailAccountId, mailboxId, headers } = context
  for (const { rule, matched } of results)
    console.log(
      `[automation] rule ${rule.id} on mailPid ${mailPid}:`,
      matched ? 'matched' : 'undecided, left alone',
    )
  const actions = results.flatMap(result => {
    const mayMove = !arrival?.wasFiled || namesFolder(result.rule, mailboxId)
    return collectExecutableActions([result]).filter(({ type }) => mayMove || effectOf(type) !== 'move')
  })
  if (actions.length === 0) return true
  const mustStay = arrival && context.isSnoozed
  const note = arrival ? null : noteOf(mailPid)
  const run = { mailPid, mailboxId, note, headers, mustStay, isAskedFor: !arrival }
  return runOrDeferActions(actions, run, mailAccountId)
}
