import { buildRuleContext } from '#main/search/conditions/buildRuleContext.ts'
import {
  type ExecutableAction,
  evaluateRule,
  executableRuleActions,
} from '#main/search/conditions/RuleEvaluator.ts'
import type { AutomationRule } from '#main/search/shared/ruleTypes.ts'
import { getAutomationRulesSnapshot } from '../store/ruleCache.ts'
import { followMail, type RuleRun } from './actionExecutor.ts'

interface WaitingAction {
  action: ExecutableAction
  run: RuleRun
}

/**
 * An action that has waited, as its rule has it now; undefined once the rule is gone or does without it, or has got
 * conditions that the mail does not meet. As on arrival, undecided ones count as not met.
 */
export function currentAction({ action, run }: WaitingAction): ExecutableAction | 'switched off' | undefined {
  const { rule: noted } = action
  if (run.isAskedFor || !noted) return action
  const rule = getAutomationRulesSnapshot().find(({ id }) => id === noted.id)
  if (!rule?.enabled) return rule && 'switched off'
  // What the rule has done already may have changed what unchanged ones ask for.
  if (conditionsOf(rule) !== conditionsOf(noted)) {
    followMail(run)
    const context = buildRuleContext(run.mailPid, run)
    if (!context || !evaluateRule(rule, context).matched) return undefined
  }
  return executableRuleActions(rule).find(({ id }) => id === action.id)
}

const conditionsOf = ({ matchMode, conditions }: Pick<AutomationRule, 'matchMode' | 'conditions'>) =>
  JSON.stringify([matchMode, conditions])
