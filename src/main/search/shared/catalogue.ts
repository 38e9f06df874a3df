/*
 * Describes which conditions and actions a rule can have, and how each is labelled and its value
 * entered. Two tables, OPERATORS_OF_FIELD and ACTIONS, are the source: their keys give the types
 * of fields and actions, and the exported definition lists are built from them in the same order.
 * Labels are translation keys put together from those names, so a new entry needs matching
 * messages. The functions at the end look up a stored type or field by its name and answer with
 * undefined where it is unknown.
 */
import type { MessageKey } from '#main/i18n/mainI18n.ts'

// The vocabulary of rules and smart folders. Every list stands in the order of its menu.

type ValueComponent =
  | 'text'
  | 'textarea'
  | 'headers'
  | 'mailbox'
  | 'mailbox-multi'
  | 'account'
  | 'account-multi'
  | 'color'
  | 'boolean'
  | 'select'
  | 'size'
  | 'date'
  | 'duration'
  | 'tag'
  | 'tag-multi'
  | 'number'
  | 'integration_select'
  | 'none'

/**
 * Powers of 1024, not of 1000: 5 mb are 5,242,880 bytes.
 */
export const SIZE_UNIT_BYTES = { kb: 1024, mb: 1024 ** 2, gb: 1024 ** 3 } as const
export const DURATION_UNIT_MS = {
  minutes: 60_000,
  hours: 3_600_000,
  days: 86_400_000,
  weeks: 604_800_000,
} as const

/**
 * Settings for the input that a component shows; which of them matter depends on the component.
 */
interface ComponentProps {
  placeholder?: string
  placeholderKey?: MessageKey
  /** Shown after the translated placeholder. */
  placeholderExample?: string
  min?: number
  /**
   * Only the names of the two unit tables are allowed, so each unit offered has a factor to
   * convert it with.
   */
  units?: readonly (keyof typeof SIZE_UNIT_BYTES | keyof typeof DURATION_UNIT_MS)[]
  options?: readonly { value: string; label: MessageKey }[]
  integrationId?: string
}

export interface ValueDefinition {
  component: ValueComponent
  componentProps?: ComponentProps
}

/**
 * The input belongs to the operator and not to the field, since one field may need different ones:
 * a mailbox for "equals", several for "in".
 */
export interface OperatorDefinition extends ValueDefinition {
  operator: Operator
  label: MessageKey
}

interface ConditionDefinition {
  field: ConditionField
  label: MessageKey
  description: MessageKey
  operators: readonly OperatorDefinition[]
  /**
   * The operator that a new condition on this field starts with.
   */
  defaultOperator: Operator
}

/**
 * What an action does with its mail, by which everybody who runs rules goes. "move": takes it out of its folder. "mark":
 * changes it on the server, where it is. "note": changes it on this device only. "alert": tells the user.
 */
type ActionEffect = 'move' | 'copy' | 'mark' | 'note' | 'alert' | 'integration'

interface ActionDefinition extends ValueDefinition {
  effect: ActionEffect
  type: ActionType
  label: MessageKey
  description: MessageKey
}

/**
 * The keys are the operators as conditions name them, the values the last part of their
 * translation key. Operator is derived from the keys, so an operator can't be added without a
 * label.
 */
const OPERATOR_LABELS = {
  contains: 'contains',
  not_contains: 'doesNotContain',
  starts_with: 'startsWith',
  ends_with: 'endsWith',
  equals: 'equals',
  not_equals: 'doesNotEqual',
  matches: 'matchesRegex',
  in: 'isAnyOf',
  not_in: 'isNoneOf',
  greater_or_equal: 'atLeast',
  less_or_equal: 'atMost',
  greater_than: 'greaterThan',
  less_than: 'lessThan',
  before: 'before',
  after: 'after',
  within_last: 'withinLast',
} as const
type Operator = keyof typeof OPERATOR_LABELS

/**
 * The usual labels and those that fit only some fields, where "equals" reads better as "is" or
 * "has color". Such a label changes the wording alone; the operator stays the same.
 */
type OperatorLabel =
  | (typeof OPERATOR_LABELS)[Operator]
  | 'domainEndsWith'
  | 'is'
  | 'isNot'
  | 'hasColor'
  | 'doesNotHaveColor'
  | 'containsText'
  | 'containsTag'
  | 'containsAnyOf'
  | 'exactly'

/**
 * Builds one menu entry. Without a label of its own it takes the operator's usual one: "in"
 * becomes automationDefinitions.operators.isAnyOf.
 */
function op(
  operator: Operator,
  component: ValueComponent,
  componentProps?: ComponentProps,
  label: OperatorLabel = OPERATOR_LABELS[operator],
): OperatorDefinition {
  return {
    operator,
    label: `automationDefinitions.operators.${label}`,
    component,
    ...(componentProps && { componentProps }),
  }
}

/**
 * For operators with a plain text input, no hint and the usual label. Anything else needs op
 * itself.
 */
const text = (...operators: Operator[]) => operators.map(operator => op(operator, 'text'))
/**
 * Both entries share the same props, so the choices for "is" and "is not" can't drift apart.
 */
const isOrIsNot = (component: ValueComponent, props?: ComponentProps) => [
  op('equals', component, props, 'is'),
  op('not_equals', component, props, 'isNot'),
]
/**
 * The introducing words are translated, while the example itself stays as it is in every language.
 */
const example = (placeholderExample: string): ComponentProps => ({
  placeholderKey: 'automationDefinitions.placeholders.exampleValue',
  placeholderExample,
})

/**
 * Kept as constants because CryptoState is derived from them, and each value is also the last part
 * of a translation key.
 */
const STATUSES = [
  'encrypted',
  'signed_only',
  'signed_valid',
  'signed_invalid',
  'locked',
  'key_missing',
  'error',
] as const
export type CryptoState = (typeof STATUSES)[number]
const EXTENSIONS = [
  '7z',
  'avi',
  'csv',
  'doc',
  'docx',
  'eml',
  'gif',
  'html',
  'ics',
  'jpeg',
  'jpg',
  'json',
  'mov',
  'mp3',
  'mp4',
  'pdf',
  'png',
  'ppt',
  'pptx',
  'rar',
  'svg',
  'txt',
  'webp',
  'xls',
  'xlsx',
  'xml',
  'zip',
] as const

/**
 * The value serves as the name of its label too, so the parameter admits only statuses and
 * extensions, for which a key is expected.
 */
const choices = (values: readonly (CryptoState | (typeof EXTENSIONS)[number])[]): ComponentProps => ({
  options: values.map(value => ({ value, label: `automationDefinitions.options.${value}` })),
})

const DOMAIN = { placeholder: '@example.com' }
const SIZE: ComponentProps = { min: 0, units: ['kb', 'mb', 'gb'] }
const NAME = text('contains', 'not_contains', 'starts_with', 'ends_with', 'equals', 'not_equals')
/**
 * Put together in pieces because the order is that of the menu, and single entries carry a hint or
 * another label.
 */
const SENDER = [
  ...text('contains', 'not_contains'),
  op('equals', 'text', { placeholder: 'name@example.com' }),
  ...text('not_equals'),
  op('ends_with', 'text', DOMAIN, 'domainEndsWith'),
]
const RECIPIENT = [
  ...text('contains', 'not_contains', 'equals', 'not_equals'),
  op('ends_with', 'text', DOMAIN),
]

/**
 * The order of the fields and of their operators is what the menus show. The first operator is
 * also the default, so moving one to the top changes how new conditions start. Fields that share a
 * list, such as from_address and from, differ only in name and label.
 */
const OPERATORS_OF_FIELD = {
  subject: [...NAME, op('matches', 'text', example('^\\[Support\\]'))],
  from_address: SENDER,
  from: SENDER,
  sender_name: text('contains', 'not_contains', 'equals'),
  recipient: RECIPIENT,
  to: RECIPIENT,
  cc: RECIPIENT,
  bcc: RECIPIENT,
  reply_to: text('contains', 'equals'),
  body: [op('contains', 'textarea'), op('not_contains', 'textarea')],
  full_headers: [
    op('contains', 'headers', { placeholder: 'X-Spam-Flag: YES' }),
    op('not_contains', 'headers'),
    op('matches', 'headers'),
  ],
  mailbox: [...isOrIsNot('mailbox'), op('in', 'mailbox-multi'), op('not_in', 'mailbox-multi')],
  mail_account: [...isOrIsNot('account'), op('in', 'account-multi'), op('not_in', 'account-multi')],
  flag_color: [
    op('equals', 'color', undefined, 'hasColor'),
    op('not_equals', 'color', undefined, 'doesNotHaveColor'),
  ],
  has_attachments: isOrIsNot('boolean'),
  has_calendar_invite: isOrIsNot('boolean'),
  attachment_name: [...NAME, op('matches', 'text', example('.*\\.pdf$'))],
  attachment_type: [
    op('contains', 'text', { placeholder: 'image/' }),
    ...text('not_contains'),
    op('equals', 'text', { placeholder: 'application/pdf' }),
    ...text('not_equals'),
    op('starts_with', 'text', example('image/')),
  ],
  attachment_extension: [
    ...isOrIsNot('select', choices(EXTENSIONS)),
    op('in', 'text', example('pdf, docx, xlsx')),
    op('contains', 'text', example('doc'), 'containsText'),
  ],
  size: (['greater_or_equal', 'less_or_equal', 'greater_than', 'less_than'] as const).map(operator =>
    op(operator, 'size', SIZE),
  ),
  date_received: [
    op('before', 'date'),
    op('after', 'date'),
    op('within_last', 'duration', { units: ['minutes', 'hours', 'days', 'weeks'] }),
  ],
  pgp_status: isOrIsNot('select', choices(STATUSES)),
  smime_status: isOrIsNot('select', choices(STATUSES)),
  tag: [
    op('equals', 'tag', undefined, 'containsTag'),
    op('not_equals', 'tag', undefined, 'doesNotContain'),
    op('in', 'tag-multi', undefined, 'containsAnyOf'),
  ],
  thread_count: [
    op('greater_or_equal', 'number', { min: 1 }),
    op('less_or_equal', 'number', { min: 1 }),
    op('equals', 'number', { min: 0 }, 'exactly'),
  ],
  has_note: isOrIsNot('boolean'),
  is_snoozed: isOrIsNot('boolean'),
  note_text: [
    ...text('contains', 'not_contains', 'equals', 'starts_with', 'ends_with'),
    op('matches', 'text', example('TODO|FIXME')),
  ],
}
export type ConditionField = keyof typeof OPERATORS_OF_FIELD

/**
 * Object.keys is typed as plain strings, hence the cast; it keeps the order of the table. For
 * date_received the default is "after", although "before" stands first in its menu.
 */
export const CONDITION_DEFINITIONS: readonly ConditionDefinition[] = (
  Object.keys(OPERATORS_OF_FIELD) as ConditionField[]
).map(field => ({
  field,
  label: `automationDefinitions.fields.${field}.label`,
  description: `automationDefinitions.fields.${field}.description`,
  operators: OPERATORS_OF_FIELD[field],
  defaultOperator: field === 'date_received' ? 'after' : OPERATORS_OF_FIELD[field][0]!.operator,
}))

/**
 * The const assertions keep the literal types. As plain strings, effect and component would fail
 * the check on ACTIONS, and ActionWith could not sort actions by effect.
 */
const integration = (integrationId: string, placeholderKey: MessageKey) => ({
  effect: 'integration' as const,
  component: 'integration_select' as const,
  componentProps: { integrationId, placeholderKey },
})

/**
 * The check with satisfies demands a valid effect and component from each entry but keeps the
 * exact types, from which ActionType and ActionWith are derived. The effect decides more than a
 * description: canRepeat reads it to tell whether an action may run twice.
 */
const ACTIONS = {
  move_to_mailbox: { effect: 'move', component: 'mailbox' },
  copy_to_mailbox: { effect: 'copy', component: 'mailbox' },
  move_to_trash: { effect: 'move', component: 'none' },
  move_to_archive: { effect: 'move', component: 'none' },
  move_to_junk: { effect: 'move', component: 'none' },
  mark_as_read: { effect: 'mark', component: 'none' },
  mark_as_unread: { effect: 'mark', component: 'none' },
  set_flag_color: { effect: 'mark', component: 'color' },
  clear_flag_color: { effect: 'mark', component: 'none' },
  add_tag: { effect: 'mark', component: 'tag' },
  remove_tag: { effect: 'mark', component: 'tag' },
  set_note: {
    effect: 'note',
    component: 'textarea',
    componentProps: { placeholderKey: 'automationDefinitions.placeholders.internalNote' },
  },
  notify: {
    effect: 'alert',
    component: 'text',
    componentProps: { placeholderKey: 'automationDefinitions.placeholders.notificationText' },
  },
  run_sound: { effect: 'alert', component: 'none' },
  send_webhook: integration('webhooks', 'automationDefinitions.placeholders.selectWebhook'),
  add_to_calendar: integration('caldav', 'automationDefinitions.placeholders.selectCalendar'),
  run_script: integration('script_runner', 'automationDefinitions.placeholders.selectScript'),
  send_to_trello: integration('trello', 'automationDefinitions.placeholders.selectTrelloList'),
  send_to_todoist: integration('todoist', 'automationDefinitions.placeholders.selectTodoistProject'),
  send_to_asana: integration('asana', 'automationDefinitions.placeholders.selectAsanaProject'),
  send_to_jira: integration('jira', 'automationDefinitions.placeholders.selectJiraProject'),
  send_to_notion: integration('notion', 'automationDefinitions.placeholders.selectNotionDatabase'),
} satisfies Record<string, ValueDefinition & { effect: ActionEffect }>
type ActionType = keyof typeof ACTIONS
/** The actions of some effects, so that whoever carries them out can't leave one out. */
export type ActionWith<Effect extends ActionEffect> = {
  /**
   * Each action maps to its own name or to never, and never vanishes from the union. For "alert"
   * that leaves notify and run_sound.
   */
  [Type in ActionType]: (typeof ACTIONS)[Type]['effect'] extends Effect ? Type : never
}[ActionType]

/**
 * The spread brings in effect, component and, where there are any, the props; the rest follows
 * from the name.
 */
export const ACTION_DEFINITIONS: readonly ActionDefinition[] = (Object.keys(ACTIONS) as ActionType[]).map(
  type => ({
    type,
    label: `automationDefinitions.actions.${type}.label`,
    description: `automationDefinitions.actions.${type}.description`,
    ...ACTIONS[type],
  }),
)

/**
 * Takes any string, since the field may come from a stored condition. Callers must expect
 * undefined.
 */
export function conditionDefinitionOf(field: string): ConditionDefinition | undefined {
  return CONDITION_DEFINITIONS.find(definition => definition.field === field)
}

/**
 * The lookup behind the helpers below, which pass its undefined on or treat it as a plain no.
 */
export function actionDefinitionOf(type: string): ActionDefinition | undefined {
  return ACTION_DEFINITIONS.find(definition => definition.type === type)
}

/** The provider that carries the action out; none for the app's own actions. */
export const integrationOf = (type: string) => actionDefinitionOf(type)?.componentProps?.integrationId

/** None for a stored action that this version does not know. */
export const effectOf = (type: string) => actionDefinitionOf(type)?.effect

/** Whether nobody is harmed when it acts a second time: a copy or a webhook would be there twice. */
export const canRepeat = ({ type }: { type: string }) =>
  !['copy', 'integration'].includes(effectOf(type) ?? '')

/**
 * True where the user picks the folder, as for move_to_mailbox and copy_to_mailbox. Moving to
 * trash, archive or junk asks for no value and gives false, as does an unknown action.
 */
export const targetsFolder = ({ type }: { type: string }) => actionDefinitionOf(type)?.component === 'mailbox'
