/*
 * Tests one condition of a rule against the facts of a mail and answers true, false or, when it
 * cannot tell, null. The field picks its test from a table; text tests run through textHolds to
 * anyHolds, while tests of ids, numbers and states compare first and let small helpers judge the
 * operator. A test reads just the facts it needs, so costly getters of other facts stay unread;
 * spreading the facts would run them all.
 */
import { normalizeFlagColorCondition } from '#main/foundation/flags/flagColors.ts'
import { foldCase } from '#main/foundation/foldCase.ts'
import { parseLocalDayBounds } from '#main/foundation/format/calendarDays.ts'
import type { MailAddress } from '#main/foundation/records/Mail.ts'
import { UNOPENED_CONTENT } from '#main/openpgp/shared/encryptedSource.ts'
import { notePlainText } from '#main/triage/shared/noteText.ts'
import { type ConditionField, DURATION_UNIT_MS, SIZE_UNIT_BYTES } from '../shared/catalogue.ts'
import { type RuleCondition, valueAsText } from '../shared/ruleTypes.ts'
import { hasUnsegmentedScript, unicodeForms } from '../shared/searchTerms.ts'
import type { ConditionFacts, Verdict } from './contextTypes.ts'
import { pgpStatesOf, smimeStatesOf } from './cryptoStates.ts'
import { timedRegexTest } from './timedRegex.ts'

type FieldTest = (condition: RuleCondition, facts: ConditionFacts) => Verdict

/** An unknown field or operator, or a value of the wrong form, gives false. */
export function conditionVerdict(condition: RuleCondition, facts: ConditionFacts): Verdict {
  const test = entryOf(FIELD_TESTS, condition.field)
  if (!test) return false
  // The files inside an encrypted mail are not listed before it has been opened.
  const isUnread = UNOPENED_CONTENT.includes(facts.cryptoContentStatus ?? '')
  // The field is checked before the attachments, because reading those may run a query. Files that
  // are already listed are tested as usual.
  if (isUnread && FILE_FIELDS.includes(condition.field) && facts.attachments.length === 0) return null
  return test(condition, facts)
}

/**
 * The unit is matched in any letter case; a missing or unknown one counts as kb.
 */
export function sizeConditionUnitBytes(options: RuleCondition['options']): number {
  return entryOf(SIZE_UNIT_BYTES, valueAsText(options?.unit).toLowerCase()) ?? SIZE_UNIT_BYTES.kb
}

export function durationConditionUnitMs(options: RuleCondition['options']): number {
  return entryOf(DURATION_UNIT_MS, valueAsText(options?.unit).toLowerCase()) ?? DURATION_UNIT_MS.days
}

/** Undecided for an encrypted mail that has not been opened yet. */
const FILE_TESTS = {
  has_attachments: (condition, { attachments }) => agrees(condition, attachments.length > 0),
  has_calendar_invite: (condition, { attachments }) =>
    agrees(
      condition,
      attachments.some(
        file => file.mimeType?.toLowerCase() === 'text/calendar' || /\.ics$/i.test(file.filename),
      ),
    ),
  attachment_name: (condition, { attachments }) =>
    filesHold(
      condition,
      attachments.map(file => file.filename),
    ),
  attachment_type: (condition, { attachments }) =>
    filesHold(
      condition,
      attachments.map(file => file.mimeType),
    ),
  attachment_extension: ({ operator, value }, { attachments }) => {
    const needle = valueAsText(value).toLowerCase()
    if (!needle) return false
    // Files without an extension drop out here, so not_equals holds for a mail that has only such
    // files.
    const extensions = attachments.flatMap(file => extensionOf(file.filename) || [])
    const bare = (extension: string) => extension.trim().replace(/^\./, '')
    if (operator !== 'in' && operator !== 'not_in') return anyHolds(operator, bare(needle), extensions)
    // The value ".PDF, docx" is lowercased, split and stripped to "pdf" and "docx". One hit among
    // the files satisfies in; not_in needs none, which a mail without files also meets.
    return isIn(
      operator,
      needle.split(',').some(piece => extensions.includes(bare(piece))),
    )
  },
} satisfies Partial<Record<ConditionField, FieldTest>>
/**
 * Taken from the table, so a test added there is also undecided for unopened mails without listed
 * files.
 */
export const FILE_FIELDS = Object.keys(FILE_TESTS)

/**
 * The type demands an entry for each field of the catalogue, so a new field without a test does
 * not compile.
 */
const FIELD_TESTS: Record<ConditionField, FieldTest> = {
  ...FILE_TESTS,
  subject: (condition, { subject }) => textHolds(condition, [subject]),
  from: (condition, { from }) => textHolds(condition, tokensOf(from)),
  from_address: (condition, { from }) =>
    textHolds(condition, from.map(entry => entry?.address ?? '').filter(Boolean)),
  sender_name: (condition, { from }) =>
    textHolds(
      condition,
      from.map(entry => valueAsText(entry?.name)),
    ),
  recipient: (condition, { to, cc, bcc }) => textHolds(condition, tokensOf([...to, ...cc, ...bcc])),
  to: (condition, { to }) => textHolds(condition, tokensOf(to)),
  cc: (condition, { cc }) => textHolds(condition, tokensOf(cc)),
  bcc: (condition, { bcc }) => textHolds(condition, tokensOf(bcc)),
  reply_to: (condition, { replyTo }) => textHolds(condition, tokensOf(replyTo)),
  // Text and links are separate values, so no match spans both, and neither is read while the body
  // is unknown.
  body: (condition, facts) =>
    facts.bodyKnown === false ? null : linesHold(condition, [facts.bodyText, facts.bodyLinks]),
  full_headers: (condition, { headers }) => (headers ? textHolds(condition, [headers]) : null),
  note_text: (condition, { note }) => textHolds(condition, [notePlainText(note)]),

  mailbox: ({ operator, value }, facts) => {
    const id = valueAsText(facts.mailboxId)
    // Checked before the operator, so a missing value or id does not make not_equals or not_in
    // hold.
    if (value == null || !id) return false
    if (Array.isArray(value) && (operator === 'in' || operator === 'not_in'))
      return isIn(operator, value.map(valueAsText).includes(id))
    return is(operator, valueAsText(value) === id)
  },
  mail_account: ({ operator, value }, { mailAccountId }) => {
    if (Array.isArray(value)) return isIn(operator, value.map(Number).includes(mailAccountId))
    // Ids may come as text: "3" matches account 3. A value that is no number gives false for
    // not_equals too.
    return Number.isFinite(Number(value)) && is(operator, Number(value) === mailAccountId)
  },
  flag_color: ({ operator, value }, { mail }) => {
    const wanted = normalizeFlagColorCondition(value)
    return wanted !== null && is(operator, wanted === normalizeFlagColorCondition(mail.flag_color))
  },
  tag: ({ operator, value }, { tags }) => {
    // Compared as text, so 7 and "7" are the same tag.
    const has = (id: unknown) => tags.some(tag => String(tag.id) === String(id))
    return Array.isArray(value)
      ? isIn(operator, value.some(has))
      : value !== undefined && is(operator, has(value))
  },

  size: ({ operator, value, options }, facts) => {
    const wanted = numberOf(value)
    if (wanted === null) return false
    const size = facts.size / sizeConditionUnitBytes(options)
    // Equality compares rounded units, order the exact ones: a size of 2.4 equals a wanted 2,
    // since both round to 2, and is also greater than it.
    return is(operator, Math.round(size) === Math.round(wanted)) || isOrdered(operator, size, wanted)
  },
  date_received: ({ operator, value, options }, { date }) => {
    if (operator === 'within_last') {
      const amount = numberOf(value)
      // This is elapsed time, so a date in the future gives a negative number and holds for any
      // amount from 0 up.
      return amount !== null && Date.now() - date <= amount * durationConditionUnitMs(options)
    }
    const day = parseLocalDayBounds(valueAsText(value))
    if (!day) return false
    return operator === 'before' ? date < day.start : operator === 'after' && date > day.start
  },
  thread_count: ({ operator, value }, facts) => {
    const wanted = numberOf(value)
    if (wanted === null) return false
    const count = numberOf(facts.threadMailCount)
    // Without a count the answer stays open; as false it could let a NONE rule match.
    return count === null ? null : is(operator, count === wanted) || isOrdered(operator, count, wanted)
  },

  pgp_status: (condition, facts) => hasState(condition, pgpStatesOf(facts)),
  smime_status: (condition, facts) => hasState(condition, smimeStatesOf(facts)),
  has_note: (condition, { note }) => agrees(condition, Boolean(note?.trim())),
  is_snoozed: (condition, { isSnoozed }) =>
    typeof isSnoozed === 'boolean' ? agrees(condition, isSnoozed) : null,
}

/** Stored names are outside input: "constructor" must find nothing. */
function entryOf<Value>(table: Readonly<Record<string, Value>>, name: string): Value | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined
}

/**
 * One comparison serves both operators: with isSame false, just not_equals holds. Any other
 * operator gives false, which lets size and thread_count try isOrdered next.
 */
const is = (operator: string, isSame: boolean) => operator === (isSame ? 'equals' : 'not_equals')
const isIn = (operator: string, isListed: boolean) => operator === (isListed ? 'in' : 'not_in')
const agrees = ({ operator, value }: RuleCondition, fact: boolean) => is(operator, fact === Boolean(value))

function hasState({ operator, value }: RuleCondition, states: Record<string, boolean>): boolean {
  const has = entryOf(states, valueAsText(value).toLowerCase())
  // An unknown state name gives false even for not_equals.
  return has !== undefined && is(operator, has)
}

function isOrdered(operator: string, actual: number, wanted: number): boolean {
  if (actual === wanted) return operator === 'greater_or_equal' || operator === 'less_or_equal'
  if (actual > wanted) return operator === 'greater_than' || operator === 'greater_or_equal'
  return operator === 'less_than' || operator === 'less_or_equal'
}

export function numberOf(value: unknown): number | null {
  const number = typeof value === 'string' ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : null
}

/**
 * Address and name become separate values, so a match cannot span them, and a negative operator
 * must hold for both. Empty parts are left out.
 */
function tokensOf(entries: readonly MailAddress[]): string[] {
  return entries.flatMap(entry => [entry?.address ?? '', entry?.name ?? '']).filter(Boolean)
}

function extensionOf(filename: string): string {
  const dot = filename.lastIndexOf('.')
  // "archive.tar.gz" gives "gz"; a name without a dot, or ending in one, gives an empty text.
  return dot < 0
    ? ''
    : filename
        .slice(dot + 1)
        .trimEnd()
        .toLowerCase()
}

function textHolds({ operator, value }: RuleCondition, haystack: readonly string[]): Verdict {
  const needle = valueAsText(value)
  // Any text contains the empty one, so a positive operator without a value would otherwise match
  // almost at random.
  if (!needle && operator !== 'not_equals' && operator !== 'not_contains') return false
  return anyHolds(operator, needle, haystack)
}

/** Where a sender's program broke the lines, the reader sees a blank; Japanese and its like are broken inside of words. */
function linesHold(condition: RuleCondition, haystack: readonly string[]): Verdict {
  const value = valueAsText(condition.value)
  const hasBlank = /\s/.test(value)
  if (condition.operator === 'matches' || !(hasBlank || hasUnsegmentedScript(value)))
    return textHolds(condition, haystack)
  // The value "due date" finds the two words on separate lines, since the break between them turns
  // into a blank. A value without blanks in an unsegmented script has the breaks removed instead,
  // so it finds a word that was split across lines.
  return textHolds(
    { ...condition, value: value.replace(/\s+/g, ' ') },
    haystack.map(text => text.replace(/\n+/g, hasBlank ? ' ' : '')),
  )
}

function filesHold(condition: RuleCondition, values: readonly (string | undefined)[]): Verdict {
  // Stricter than textHolds: an empty value gives false for the negative operators too.
  return valueAsText(condition.value) !== '' && textHolds(condition, values.map(valueAsText))
}

/** A negative operator must hold for every value, any other for one. */
function anyHolds(operator: string, needle: string, haystack: readonly string[]): Verdict {
  if (operator === 'matches') {
    const answer = timedRegexTest(needle, haystack)
    // A pattern that runs out of time says nothing about the text, so the answer stays open.
    return answer === 'timeout' ? null : answer
  }
  // The needle may have several Unicode forms, and a value that meets one of them counts. Both
  // sides are case-folded alike.
  const forms = unicodeForms(needle).map(form => foldCase(form))
  const some = (test: (value: string, wanted: string) => boolean) =>
    haystack.some(value => {
      const folded = foldCase(value)
      return forms.some(wanted => test(folded, wanted))
    })
  switch (operator) {
    case 'contains':
      return some((value, wanted) => value.includes(wanted))
    case 'starts_with':
      return some((value, wanted) => value.startsWith(wanted))
    case 'ends_with':
      return some((value, wanted) => value.endsWith(wanted))
    case 'equals':
      return some((value, wanted) => value === wanted)
    case 'not_contains':
      // Negates the whole search, so it holds for an empty list. The inner call cannot answer
      // null, which the negation would turn into true, since only matches does that.
      return !anyHolds('contains', needle, haystack)
    case 'not_equals':
      return !anyHolds('equals', needle, haystack)
    default:
      return false
  }
}
