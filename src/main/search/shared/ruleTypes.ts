export const MATCH_MODES = ['ALL', 'ANY', 'NONE', 'EXACTLY_ONE'] as const
export type MatchMode = (typeof MATCH_MODES)[number]

/** Stored as it was written, so `field` and `operator` may be names that the catalogue does not know. */
export interface RuleCondition {
  id?: string
  field: string
  operator: string
  /** In the form of the field's editor component. */
  value?: unknown
  secondaryValue?: unknown
  options?: { unit?: string }
}

export interface RuleAction {
  id: string
  type: string
  value?: unknown
}

export interface AutomationRule {
  id: string
  name: string
  description: string
  enabled: boolean
  matchMode: MatchMode
  /** No later rule runs on a mail that this one matched. */
  stopProcessing: boolean
  conditions: RuleCondition[]
  actions: RuleAction[]
  /** Also the rule's place in the order of evaluation. */
  createdAt: number
  updatedAt: number
}

/** A value that may be one thing or a list of them. */
export const valueAsList = (value: unknown): unknown[] => (value == null ? [] : [value].flat())

export const valueAsText = (value: unknown): string => String(value ?? '').trim()

/** The most mails that a rule is run on at the user's request, outside a run over a folder. */
export const RUN_RULE_ON_MAILS_MAX = 100
