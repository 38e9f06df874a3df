/*
 * Declares one automation setting, a switch with false as its default.
 */
import { setting } from '#main/foundation/settings.ts'

export const automationSettings = { runRulesInJunk: setting('automation.runRulesInJunk', false) }
