import { type ExecutableAction, executableRuleActions } from '#main/search/conditions/RuleEvaluator.ts'
import { AUTOMATION_MOVE_ACTIONS, integrationOf, SERVER_MARK_ACTIONS } from '#main/search/shared/catalogue.ts'
import { type AutomationRule, type RuleAction, valueAsText } from '#main/search/shared/ruleTypes.ts'

/** Nobody wants these a thousand times. */
const FOLDER_RUN_SKIPPED_TYPES = ['notify', 'run_sound']
const TYPES_NEEDING_VALUE = ['copy_to_mailbox', 'add_tag', 'remove_tag']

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
  const integrations = types.filter(integrationOf)
  const relocates = types.some(type => AUTOMATION_MOVE_ACTIONS.has(type))
  const copies = types.includes('copy_to_mailbox')
  const targetsOf = (type: string) =>
    steps.flatMap(step => (step.type === type ? (accountIdOfMailboxId(step.value) ?? []) : []))
  return {
    steps,
    integrations,
    skipped: [...new Set(actions.map(({ type }) => type))].filter(type =>
      FOLDER_RUN_SKIPPED_TYPES.includes(type),
    ),
    touchesServer: relocates || copies || types.some(type => SERVER_MARK_ACTIONS.has(type)),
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

function isStep({ type, value }: RuleAction): boolean {
  if (type === 'move_to_mailbox') return accountIdOfMailboxId(value) !== null
  return TYPES_NEEDING_VALUE.includes(type)
    ? valueAsText(value) !== ''
    : !FOLDER_RUN_SKIPPED_TYPES.includes(type)
}
