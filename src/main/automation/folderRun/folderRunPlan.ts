import { type ExecutableAction, executableRuleActions } from '#main/search/conditions/RuleEvaluator.ts'
import { actionDefinitionOf, effectOf } from '#main/search/shared/catalogue.ts'
import { type AutomationRule, type RuleAction, valueAsText } from '#main/search/shared/ruleTypes.ts'

/** Nobody wants an alert a thousand times. */
const isLeftOut = (type: string) => effectOf(type) === 'alert'

export interface FolderRunPlan {
  steps: ExecutableAction[]
  /** Action types, each once. */
  integrations: string[]
  skipped: string[]
  touchesServer: boolean
  relocates: boolean
  moveTargetAccountIds: number[]
  /** Those of the moves first, then those of the copies. */
  targetAccountIds: number[]
  /** The rule calls an integration or makes a copy. */
  perMailWork: boolean
}

export function planFolderRun(rule: AutomationRule): FolderRunPlan {
  const actions = executableRuleActions(rule)
  const steps = actions.filter(isStep)
  const types = [...new Set(steps.map(({ type }) => type))]
  const integrations = types.filter(type => effectOf(type) === 'integration')
  const [relocates, copies, marks] = (['move', 'copy', 'mark'] as const).map(effect =>
    types.some(type => effectOf(type) === effect),
  ) as [boolean, boolean, boolean]
  const targetsOf = (type: string) =>
    steps.flatMap(step => (step.type === type ? (accountIdOfMailboxId(step.value) ?? []) : []))
  return {
    steps,
    integrations,
    skipped: [...new Set(actions.map(({ type }) => type))].filter(isLeftOut),
    touchesServer: relocates || copies || marks,
    relocates,
    moveTargetAccountIds: [...new Set(targetsOf('move_to_mailbox'))],
    targetAccountIds: [...new Set([...targetsOf('move_to_mailbox'), ...targetsOf('copy_to_mailbox')])],
    perMailWork: copies || integrations.length > 0,
  }
}

/** Null for a bare account id too, which names no folder that a move could be checked against. */
function accountIdOfMailboxId(value: unknown): number | null {
  const digits = /^(\d+)-/.exec(String(value))?.[1]
  return digits ? Number(digits) : null
}

/** Without the folder or tag that it names, an action has nothing to do. */
function isStep({ type, value }: RuleAction): boolean {
  if (type === 'move_to_mailbox') return accountIdOfMailboxId(value) !== null
  const needsValue = ['mailbox', 'tag'].includes(actionDefinitionOf(type)?.component ?? '')
  return !isLeftOut(type) && (!needsValue || valueAsText(value) !== '')
}
