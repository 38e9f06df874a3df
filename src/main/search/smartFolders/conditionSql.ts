/*
 * Turns a smart folder's conditions into a WHERE fragment on the mail `m`, plus the list of
 * conditions that SQL could not settle. Each condition goes to the translator of its field, which
 * binds its values through `bind` and returns SQL, a constant that matches nothing, or null to
 * pass the condition on to the evaluator. The match mode then decides how the fragments are
 * joined, and whether they may narrow the mails at all while other conditions are still open.
 */
import {
  addressListAddressContainsSql,
  addressListContainsSql,
  textContainsSql,
} from '#main/database/textMatching.ts'
import { normalizeFlagColorCondition } from '#main/foundation/flags/flagColors.ts'
import { parseLocalDayBounds } from '#main/foundation/format/calendarDays.ts'
import { hasAnyOfTagIdsSql, notMatchingTagIdsSql } from '#main/localCopy/columns/MailTagSql.ts'
import { IS_SNOOZED_DEFINITE_SQL } from '#main/localCopy/mails/SnoozeSql.ts'
import {
  durationConditionUnitMs,
  FILE_FIELDS,
  numberOf,
  sizeConditionUnitBytes,
} from '../conditions/conditionVerdict.ts'
import { type Bind, hasFileSql, inAnyForm } from '../query/criteriaSql.ts'
import type { SmartFolderCriteria } from '../saved/channels.ts'
import type { ConditionField } from '../shared/catalogue.ts'
import { isEvaluableOperatorForField, operatorsForField } from '../shared/conditionValidation.ts'
import { type RuleCondition, valueAsText } from '../shared/ruleTypes.ts'

/**
 * The rule evaluator says what a condition means. Wherever SQL can give the very same answer it does,
 * because judging every mail in JavaScript is slow; the rest is left to the evaluator.
 */

/** For a condition that holds for no mail. */
const NEVER = '0'
/**
 * Differs from NEVER: null leaves the answer open, while '0' is an answer and takes part in the
 * joining as a fragment.
 */
const POST_FILTER = null

/** A condition on the mail `m` that is true or false and never NULL, since "none of them" negates it. */
type Translator = (condition: RuleCondition, bind: Bind) => string | typeof POST_FILTER

interface Translation {
  /** With a post-filter it admits more mails than the folder holds. */
  where: string
  /** What the evaluator must still judge, under the folder's match mode. Empty when `where` is exact. */
  postFilterConditions: RuleCondition[]
}

/** With `forRule` the evaluator judges the files: to SQL, an encrypted mail that was not opened yet has none. */
export function translateConditionsToSQL(
  { matchMode, conditions }: SmartFolderCriteria,
  bind: Bind,
  forRule = false,
): Translation {
  // Without this, the ALL branch would join no fragments into '1', and a folder without conditions
  // would hold every mail.
  if (conditions.length === 0) return { where: NEVER, postFilterConditions: [] }
  // The answers stay aligned with the conditions by index, which the filter for the post-filter
  // conditions relies on.
  const answers = conditions.map(condition =>
    forRule && FILE_FIELDS.includes(condition.field)
      ? POST_FILTER
      : translateSingleCondition(condition, bind),
  )
  // The parentheses keep an OR or AND inside one fragment from binding with its neighbours.
  const fragments = answers.filter(answer => answer !== POST_FILTER).map(fragment => `(${fragment})`)
  const postFilterConditions = conditions.filter((_, at) => answers[at] === POST_FILTER)
  // In a disjunction, a mail that no fragment admits may still match.
  if (matchMode === 'EXACTLY_ONE' || (matchMode === 'ANY' && postFilterConditions.length > 0))
    return { where: '1', postFilterConditions: conditions }
  // Each fragment has to hold anyway, so they can narrow the mails before the evaluator sees the
  // rest. With no fragment, '1' lets all mails through to it.
  if (matchMode === 'ALL') return { where: fragments.join(' AND ') || '1', postFilterConditions }
  // No fragment is left here only under NONE, when every condition went to the evaluator: NOT (0)
  // then admits every mail. Under NONE, a mail that any fragment admits is already lost, so
  // narrowing is exact for those conditions.
  const any = `(${fragments.join(' OR ') || NEVER})`
  return { where: matchMode === 'NONE' ? `NOT ${any}` : any, postFilterConditions }
}

function translateSingleCondition(condition: RuleCondition, bind: Bind): ReturnType<Translator> {
  // A valid field without a translator, such as body, also ends up with the evaluator.
  if (isEvaluableOperatorForField(condition.field, condition.operator))
    return TRANSLATORS[condition.field as ConditionField]?.(condition, bind) ?? POST_FILTER
  warnOnceAboutInvalidCondition(condition)
  return NEVER
}

/**
 * Built while the module loads, so the factories called here must stay hoisted function
 * declarations; as constants further down they would throw. BLANKS may stand below because it is
 * read only when a condition is translated.
 */
const TRANSLATORS: Partial<Record<ConditionField, Translator>> = {
  subject: translateSubject,
  from: addressTranslator(['m.mail_from']),
  from_address: addressTranslator(['m.mail_from'], 'address'),
  to: addressTranslator(['m.mail_to']),
  cc: addressTranslator(['m.mail_cc']),
  bcc: addressTranslator(['m.mail_bcc']),
  recipient: addressTranslator(['m.mail_to', 'm.mail_cc', 'm.mail_bcc']),
  date_received: translateDateCondition,
  size: translateSizeCondition,
  has_attachments: condition => agreeing(condition, 'ifnull(m.amount_attachments, 0) > 0'),
  has_calendar_invite: condition =>
    agreeing(
      condition,
      hasFileSql(`lower(a.mime_type) = 'text/calendar' OR substr(lower(a.filename), -4) = '.ics'`),
    ),
  attachment_name: fileTranslator('a.filename'),
  attachment_type: fileTranslator('a.mime_type'),
  // For ".pdf" the dot is stripped and put back, and the end of the trimmed file name is compared
  // with ".pdf". An extension that is empty or has other characters, such as "tar.gz", goes to the
  // evaluator.
  attachment_extension({ operator, value }, bind) {
    const extension = valueAsText(value).replace(/^\./, '')
    if (!/^\w+$/.test(extension) || !operator.endsWith('equals')) return POST_FILTER
    const end = `zv_lower(${bind(`.${extension}`)})`
    const hasIt = hasFileSql(`substr(rtrim(zv_lower(a.filename), ${BLANKS}), -length(${end})) = ${end}`)
    return unless(operator === 'not_equals', hasIt)
  },
  is_snoozed: condition => agreeing(condition, IS_SNOOZED_DEFINITE_SQL),
  flag_color({ operator, value }, bind) {
    const color = normalizeFlagColorCondition(value)
    // Comes before the look at the operator, so a colour that cannot be normalized matches no mail
    // under not_equals either.
    if (color === null) return NEVER
    if (operator !== 'equals' && operator !== 'not_equals') return POST_FILTER
    return unless(operator === 'not_equals', `lower(ifnull(m.flag_color, '')) = ${bind(color)}`)
  },
  tag: idTranslator('number', (ids, isNegated) =>
    isNegated ? notMatchingTagIdsSql(ids) : hasAnyOfTagIdsSql(ids),
  ),
  mailbox: idTranslator('text', (ids, isNegated) => unless(isNegated, `m.mailbox_id IN (${ids})`)),
  mail_account: idTranslator('number', (ids, isNegated) =>
    unless(isNegated, `m.mail_account_id IN (${ids})`),
  ),
  // A stored mail has no header block.
  full_headers() {
    // Logged at each translation, unlike the warning about invalid conditions.
    console.warn(
      '[SmartFolder] full_headers kann für gespeicherte Mails nicht ausgewertet werden (keine Header-Spalte); die Bedingung trifft daher nichts.',
    )
    return NEVER
  },
}

function translateSubject({ operator, value }: RuleCondition, bind: Bind): ReturnType<Translator> {
  const text = valueAsText(value)
  // An empty text matches nothing under the positive operators; the negated ones go on to the
  // comparison.
  if (!text && !operator.startsWith('not_')) return NEVER
  if (operator === 'matches') return POST_FILTER
  const subject = `zv_lower(ifnull(m.subject, ''))`
  const test = inAnyForm(text, bind, reference => {
    const wanted = `zv_lower(${reference})`
    // instr counts from 1, so 1 means that the subject begins with the text.
    if (operator === 'starts_with') return `instr(${subject}, ${wanted}) = 1`
    // A negative start counts from the end: for "report" the last 6 characters of "weekly report"
    // are compared.
    if (operator === 'ends_with') return `substr(${subject}, -length(${wanted})) = ${wanted}`
    // The negated operators share these positive tests, and the negation is put around the
    // finished test below.
    return operator.endsWith('equals') ? `${subject} = ${wanted}` : `instr(${subject}, ${wanted}) > 0`
  })
  return unless(operator.startsWith('not_'), test)
}

/** All that `trimEnd` takes away. */
const BLANKS = `char(9, 10, 11, 12, 13, 32, 160, 5760, 8192, 8193, 8194, 8195, 8196, 8197, 8198, 8199, 8200, 8201, 8202,
  8232, 8233, 8239, 8287, 12288, 65279)`

function fileTranslator(column: string): Translator {
  return ({ operator, value }, bind) => {
    const text = valueAsText(value)
    if (!text) return NEVER
    if (!operator.endsWith('contains')) return POST_FILTER
    const contains = inAnyForm(text, bind, reference => textContainsSql(column, reference))
    // The negation surrounds the test for a file, not the comparison inside it: it asks that no
    // file contains the text, not that some file lacks it.
    return unless(operator === 'not_contains', hasFileSql(contains))
  }
}

function addressTranslator(columns: string[], comparison: 'both' | 'address' = 'both'): Translator {
  return ({ operator, value }, bind) => {
    const text = valueAsText(value)
    if (!operator.endsWith('contains')) return POST_FILTER
    // Only contains and not_contains get this far. An empty text is contained in nothing, and its
    // negation is left to the evaluator.
    if (!text) return operator === 'contains' ? NEVER : POST_FILTER
    const contains = comparison === 'both' ? addressListContainsSql : addressListAddressContainsSql
    const isInOne = (reference: string) => columns.map(column => contains(column, reference)).join(' OR ')
    // With several columns, as for recipient, contains needs one column to match, and not_contains
    // negates the whole OR, so none may.
    return unless(operator === 'not_contains', inAnyForm(text, bind, isInOne))
  }
}

function translateDateCondition(
  { operator, value, options }: RuleCondition,
  bind: Bind,
): ReturnType<Translator> {
  // A mail without a date counts as dated 0, the start of the epoch.
  const date = 'ifnull(m.date, 0)'
  if (operator === 'within_last') {
    const amount = numberOf(value)
    if (amount === null) return NEVER
    // The limit is fixed when the condition is translated, so SQL from an earlier call must not be
    // reused. With a unit of one day, 7 reaches back 604,800,000 ms. Zero and negative amounts go
    // to the evaluator.
    return amount > 0
      ? `${date} >= ${bind(Date.now() - amount * durationConditionUnitMs(options))}`
      : POST_FILTER
  }
  if (operator !== 'before' && operator !== 'after') return POST_FILTER
  const day = parseLocalDayBounds(value)
  return day ? `${date} ${operator === 'before' ? '<' : '>'} ${bind(day.start)}` : NEVER
}

const COMPARISONS: Record<string, string> = {
  greater_than: '>',
  greater_or_equal: '>=',
  less_than: '<',
  less_or_equal: '<=',
}

function translateSizeCondition({ operator, value, options }: RuleCondition, bind: Bind): string {
  const amount = numberOf(value)
  if (amount === null) return NEVER
  const size = 'ifnull(m.size, 0)'
  const bytes = (units: number) => bind(units * sizeConditionUnitBytes(options))
  if (COMPARISONS[operator]) return `${size} ${COMPARISONS[operator]} ${bytes(amount)}`
  // Equal is what rounds to the same whole number of units.
  const whole = Math.round(amount)
  // 2.4 rounds to 2 and so takes in sizes from 1.5 units up to, but not including, 2.5 units.
  // Negating needs the parentheses that `unless` adds, since the range is two comparisons.
  return unless(
    operator === 'not_equals',
    `${size} >= ${bytes(whole - 0.5)} AND ${size} < ${bytes(whole + 0.5)}`,
  )
}

/** "in" and "not_in" go with a list, the other two with one id; whatever is odd is left to the evaluator. */
function idTranslator(
  kind: 'number' | 'text',
  test: (ids: string, isNegated: boolean) => string,
): Translator {
  return ({ operator, value }, bind) => {
    // A list under equals, or a single id under in, does not fit and goes to the evaluator, as
    // does a missing value.
    if (value == null || Array.isArray(value) !== operator.endsWith('in')) return POST_FILTER
    const isNegated = operator.startsWith('not_')
    const members = [value].flat()
    // For numeric ids, [3, "x", 5] shrinks to 3 and 5, since NaN can equal no id.
    const ids = kind === 'text' ? members.map(String) : members.map(Number).filter(Number.isFinite)
    // An empty IN list is avoided: being in it holds for no mail, and not being in it is for the
    // evaluator to judge.
    if (ids.length === 0) return isNegated ? POST_FILTER : NEVER
    return test(ids.map(id => bind(id)).join(', '), isNegated)
  }
}

function agreeing({ operator, value }: RuleCondition, fact: string): string {
  // equals true and not_equals false both give the plain fact; equals false and not_equals true
  // give its negation.
  return unless((operator === 'equals') !== Boolean(value), fact)
}

function unless(isNegated: boolean, condition: string): string {
  return isNegated ? `NOT (${condition})` : condition
}

/**
 * Lives as long as the process. Conditions are translated again for each query, which would
 * otherwise repeat the same warning.
 */
const warnedInvalidConditions = new Set<string>()

function warnOnceAboutInvalidCondition({ field, operator }: RuleCondition): void {
  const key = `${field}/${operator}`
  if (warnedInvalidConditions.has(key)) return
  warnedInvalidConditions.add(key)
  const declared = operatorsForField(field).join(', ')
  const hint = declared ? `möglich wäre: ${declared}` : 'das Feld ist unbekannt'
  console.warn(
    `[SmartFolder] Operator ${operator} gibt es für das Feld ${field} nicht, die Bedingung trifft daher nichts (${hint}).`,
  )
}
