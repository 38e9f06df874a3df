/*
 * Builds the rules and actions that the editor starts from, blank or prefilled from a mail, and
 * finds the labels and problems of actions. A draft from a mail is a blank one whose name and
 * conditions are replaced.
 */
import { ACTION_DEFINITIONS, actionDefinitionOf } from '#main/search/shared/catalogue.ts'
import { type AddressPreset, senderDomainOf } from '#main/search/shared/rulePresets.ts'
import { type AutomationRule, type RuleAction, valueAsText } from '#main/search/shared/ruleTypes.ts'
import { labelText, newCondition } from '#pages/conditions/conditionDrafts.ts'
import { t } from '#pages/i18n.ts'

/** Without an id as long as it is not stored. */
export type RuleDraft = Pick<
  AutomationRule,
  'name' | 'matchMode' | 'stopProcessing' | 'conditions' | 'actions'
> & { id?: string }

/** What a menu knows of the mail or the address that a rule is made from. */
export interface RuleSource {
  preset: AddressPreset | 'subject'
  address: string
  subject?: string
  /**
   * Limits the rule to this account; without it the rule gets no account condition.
   */
  mailAccountId?: number
  /**
   * The mails that the rule runs on when it is applied to the selection.
   */
  mailPids?: number[]
  mailboxId?: string
}

export const newAction = (type: string = ACTION_DEFINITIONS[0]!.type): RuleAction => ({
  id: crypto.randomUUID(),
  type,
})

export function emptyDraft(): RuleDraft {
  return {
    name: '',
    matchMode: 'ALL',
    stopProcessing: false,
    conditions: [newCondition()],
    actions: [newAction()],
  }
}

export function draftFromMail({ preset, address, subject = '', mailAccountId }: RuleSource): RuleDraft {
  // The "@" keeps a rule for shop.example from also matching addresses at myshop.example.
  const { field, operator, value } = {
    sender: { field: 'from_address', operator: 'equals', value: address },
    domain: { field: 'from_address', operator: 'ends_with', value: `@${senderDomainOf(address)}` },
    recipient: { field: 'recipient', operator: 'equals', value: address },
    subject: { field: 'subject', operator: 'contains', value: subject },
  }[preset]
  // The spread comes first, so the preset's operator and value replace the defaults.
  const conditions = [{ ...newCondition(field), operator, value }]
  if (mailAccountId)
    conditions.push({ ...newCondition('mail_account'), operator: 'equals', value: String(mailAccountId) })
  return { ...emptyDraft(), name: t(`ruleFromMail.names.${preset}`, { value }), conditions }
}

/** A notification has a standard text, and an empty note removes the one that is there. */
export function actionProblem({ type, value }: RuleAction): string | undefined {
  // An unknown type counts as "none" and so needs no value.
  const needsValue = !['none', 'text', 'textarea'].includes(actionDefinitionOf(type)?.component ?? 'none')
  return needsValue && !valueAsText(value) ? t('conditions.problems.empty') : undefined
}

/**
 * An unknown type is shown by its raw name.
 */
export function actionLabel(type: string): string {
  const label = actionDefinitionOf(type)?.label
  return label ? labelText(label) : type
}
