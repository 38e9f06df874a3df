/*
 * Translates one condition part of an Evolution filter into a parsed condition.
 * readEvolutionCondition tries the table of plain text fields, then the parts that need their own
 * handling, then NAMED_PARTS, and finally falls back to the part's own name. Comparisons and
 * values that have no exact equivalent are kept in their raw form, so a condition is not replaced
 * by one with another meaning. Dates have their own function, because their meaning depends on the
 * kind of date specification.
 */
import type { XmlElement } from '#main/foundation/xml.ts'
import type { ParsedCondition } from '../../../importModel.ts'
import { mappedOperator } from '../../../mapping/ruleVocabulary.ts'
import { localDay } from '../../ruleParts.ts'
import { lookUp } from '../../values.ts'
import { condition, headerField, stateCondition } from '../filterParts.ts'
import type { AccountsByUid } from './evolutionSources.ts'
import { evolutionLabelKeyword, type PartValues, statusWord, valuesOf, xmlChild } from './filterValues.ts'

/**
 * With type 1 the value is a moment in seconds since the epoch, with type 2 a number of seconds
 * before now.
 */
const DATESPEC_SPECIFIED = 1
const DATESPEC_AGO = 2
const SECONDS_PER_DAY = 86_400

/** Our field, the value that holds the comparison, and the one that holds the text. */
const TEXT_PARTS: Record<string, [string, string, string]> = {
  sender: ['from', 'sender-type', 'sender'],
  to: ['to', 'recipient-type', 'recipient'],
  cc: ['cc', 'recipient-type', 'recipient'],
  bcc: ['bcc', 'recipient-type', 'recipient'],
  senderto: ['all addresses', 'recipient-type', 'recipient'],
  subject: ['subject', 'subject-type', 'subject'],
  body: ['body', 'body-type', 'word'],
}

/** These have no counterpart here: the import reports them by these names. */
const NAMED_PARTS: Record<string, (values: PartValues) => ParsedCondition> = {
  junk: ({ option }) => condition('Junk test', option('retval-type')),
  mlist: ({ option, content }) => condition('Mailing list', option('mlist-type'), content('mlist')),
  'follow-up': ({ option }) => condition('Follow up', option('match-type')),
  'follow-up-due-by': ({ option }) => condition('Follow up due by', option('date-spec-type')),
  notes: ({ option }) => condition('Notes', option('match-type')),
  // The score is an attribute of the "versus" element itself, not text inside it, so it stays
  // undefined if that element is missing.
  score: ({ option, element }) =>
    condition('Score', option('score-type'), element('versus')?.attributes.score),
  pipe: ({ option, content }) => condition('Pipe to program', option('retval-type'), content('command')),
  location: ({ option }) => condition('Location', option('msglocation-type')),
  addressbook: ({ option }) => condition('Address book', option('compare-type'), option('book')),
  sexp: ({ content }) => condition('Expression', 'is', content('code')),
  'mail-free-form-exp': ({ content }) => condition('Free form expression', 'is', content('ffe')),
  // The comparison is folded into the sentence: "is not" with the flag Seen gives "Message is not
  // Read".
  status: ({ option }) =>
    stateCondition(`Message is ${option('match-type') === 'is' ? '' : 'not '}${statusWord(option('flag'))}`),
}

/** Undefined for the part that matches every mail. */
export function readEvolutionCondition(
  part: XmlElement,
  accounts: AccountsByUid,
): ParsedCondition | undefined {
  const name = part.attributes.name || 'Unknown condition'
  const values = valuesOf(part)
  const { option, content, element } = values
  // A comparison without a mapping is kept as written instead of being replaced by a guess.
  const operator = (value: string) => mappedOperator(option(value)) ?? option(value)
  const equality = (value: string) => (option(value) === 'is' ? 'equals' : 'not_equals')

  // "to", "cc", "bcc" and "senderto" share the same value names, so the part name alone decides
  // the field.
  const textPart = lookUp(TEXT_PARTS, name)
  if (textPart) return condition(textPart[0], operator(textPart[1]), content(textPart[2]))
  switch (name) {
    case 'all':
      return undefined
    case 'header':
      return condition(headerField(content('header-field')), operator('header-type'), content('word'))
    case 'sent-date':
    case 'recv-date':
      return dateCondition(values)
    case 'label':
      return condition('tag', equality('label-type'), evolutionLabelKeyword(option('versus')))
    case 'size':
      // Without an integer the value stays undefined, and the condition is then not carried over
      // by the rule mapping.
      return condition('size', operator('size-type'), element('versus')?.attributes.integer)
    case 'attachments': {
      const test = option('match-type')
      // "exist" and "not exist" become a boolean. Any other comparison is kept as text under the
      // name "Attachments".
      return /^(not )?exist$/.test(test)
        ? condition('has_attachments', 'equals', test === 'exist')
        : condition('Attachments', test)
    }
    case 'regex':
      return condition(option('match-type') === 'body' ? 'body' : 'headers', 'matches', content('expression'))
    case 'source':
      // Rules store the account's uid, which is replaced by its email address. A uid without an
      // account is kept as it is.
      return condition(
        'account',
        equality('srcmatch-type'),
        accounts.get(content('source'))?.email ?? content('source'),
      )
    default:
      return lookUp(NAMED_PARTS, name)?.(values) ?? condition(name, 'is')
  }
}

/**
 * Gives a calendar day or a whole number of days where the part allows it, and otherwise a "Date"
 * condition with the raw value.
 */
function dateCondition({ option, element }: PartValues): ParsedCondition {
  const comparison = option('date-spec-type')
  const { type, value = '' } = xmlChild(element('versus'), 'datespec')?.attributes ?? {}
  if (value && (comparison === 'before' || comparison === 'after')) {
    // The stored seconds are turned into the milliseconds that Date expects. Any type other than a
    // specified date gives false here and falls through to the age check.
    const day = Number(type) === DATESPEC_SPECIFIED && localDay(new Date(Number(value) * 1000))
    if (day) return condition('date', comparison, day)
    const days = Number(value) / SECONDS_PER_DAY
    // The age field takes whole days: 604800 seconds are 7 days, but 129600 are 1.5 and would
    // change meaning if rounded.
    if (Number(type) === DATESPEC_AGO && days > 0 && Number.isInteger(days)) {
      // The direction flips: mail received after the moment 7 days ago is less than 7 days old.
      return condition('age in days', comparison === 'after' ? 'less_than' : 'greater_than', days)
    }
  }
  return condition('Date', comparison || 'is', value)
}
