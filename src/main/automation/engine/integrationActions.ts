/*
 * Hands one rule action to the integration registry, along with the context that
 * contextWithMailText makes of the caller's rule context.
 */
import { executeAction } from '#main/integrations/IntegrationRegistry.ts'
import type { IntegrationActionOptions, IntegrationActionResult } from '#main/integrations/provider.ts'
import { contextWithMailText } from '#main/search/conditions/buildRuleContext.ts'
import type { RuleEvaluationContext } from '#main/search/conditions/contextTypes.ts'
import { integrationOf } from '#main/search/shared/catalogue.ts'
import type { RuleAction } from '#main/search/shared/ruleTypes.ts'

/** Shows nothing to the user; every failure of a provider comes as a result. */
export async function executeIntegrationAction(
  { type, value }: RuleAction,
  context: RuleEvaluationContext,
  options?: IntegrationActionOptions,
): Promise<IntegrationActionResult> {
  // A type for which the catalogue names no integration goes to the registry under its own name
  // instead.
  return executeAction(integrationOf(type) ?? type, type, value, await contextWithMailText(context), options)
}
