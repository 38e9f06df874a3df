import { guarded } from '#main/foundation/failures.ts'
import type { AutomationRule, RuleAction, RuleCondition } from '../shared/ruleTypes.ts'
import { conditionVerdict } from './conditionVerdict.ts'
import type { ConditionFacts, Verdict } from './contextTypes.ts'

export interface RuleResult {
  rule: AutomationRule
  matched: boolean
  undecided: boolean
}

/** It names its rule for the mail's history, and for the case that the rule changes while it waits. */
export interface ExecutableAction extends RuleAction {
  rule?: Pick<AutomationRule, 'id' | 'name' | 'matchMode' | 'conditions'>
}

/** An undecided verdict leaves the result open only where its answer could still change it. */
export function combineVerdicts(matchMode: string, verdicts: readonly Verdict[]): Verdict {
  const holding = verdicts.filter(Boolean).length
  const unlessOpen = (verdict: boolean) => (verdicts.includes(null) ? null : verdict)
  switch (matchMode) {
    case 'ALL':
      return !verdicts.includes(false) && unlessOpen(true)
    case 'ANY':
      return holding > 0 || unlessOpen(false)
    case 'NONE':
      return holding === 0 && unlessOpen(true)
    case 'EXACTLY_ONE':
      return holding <= 1 && unlessOpen(holding === 1)
    default:
      return false
  }
}

export function evaluateRule(rule: AutomationRule, facts: ConditionFacts): RuleResult {
  const verdicts: Verdict[] = []
  for (const condition of rule.conditions) {
    const verdict = verdictOrUndecided(condition, facts)
    verdicts.push(verdict)
    // The rest cannot change the result, and may be costly to read.
    if (rule.matchMode === 'ALL' && verdict === false) break
  }
  const verdict = combineVerdicts(rule.matchMode, verdicts)
  return { rule, matched: verdict === true, undecided: verdict === null }
}

/** Facts are read on demand, so a failure here may be a failed read. As false, it would fire a NONE rule. */
export function verdictOrUndecided(condition: RuleCondition | null, facts: ConditionFacts): Verdict {
  const decide = () => condition !== null && conditionVerdict(condition, facts)
  return guarded('[automation] a condition could not be decided:', decide, null)
}

/** Ends after a matched rule that stops later ones. An undecided rule never does. */
export function evaluateRules(rules: readonly AutomationRule[], facts: ConditionFacts): RuleResult[] {
  const results: RuleResult[] = []
  for (const rule of rules) {
    if (!rule.enabled) continue
    const result = evaluateRule(rule, facts)
    results.push(result)
    if (result.matched && rule.stopProcessing) break
  }
  return results
}

export const rulesUndecided = (results: readonly RuleResult[]) => results.some(result => result.undecided)

export function collectExecutableActions(results: readonly RuleResult[]): ExecutableAction[] {
  return results.filter(result => result.matched).flatMap(({ rule }) => executableRuleActions(rule))
}

export function executableRuleActions(rule: AutomationRule): ExecutableAction[] {
  return rule.actions.filter(action => action?.type).map(action => withRuleContext(action, rule))
}

/** Rules are shared between runs, so what an action needs of its rule goes onto a copy. */
function withRuleContext(action: RuleAction, rule: AutomationRule): ExecutableAction {
  const { type, value } = action
  const { id, name, matchMode, conditions } = rule
  const named = { ...action, rule: { id, name, matchMode, conditions } }
  if (type !== 'send_webhook' || !value) return named
  if (typeof value === 'string') return { ...named, value: { endpointId: value, ruleName: name } }
  return typeof value === 'object' ? { ...named, value: { ...value, ruleName: name } } : named
}
