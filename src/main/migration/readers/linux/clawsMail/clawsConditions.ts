/*
 * Turns the words of one filter rule into parsed conditions and a match mode. readConditions
 * alternates between criteria and joiners, while readCriterion takes the words that belong to one
 * criterion. Both advance the same RuleWords, so the order of reads is part of the grammar. A
 * criterion is tried as a message state, then as a numeric comparison, then as a special case, and
 * finally as a text match. Words that do not fit throw UnreadableRule, so no half-read list of
 * conditions is returned.
 */
import type { ParsedCondition, ParsedRule } from '../../../importModel.ts'
import { namedCondition } from '../../ruleParts.ts'
import { lookUp } from '../../values.ts'
import { condition, headerField, kilobytes, stateCondition } from '../filterParts.ts'
import { type RuleWords, UnreadableRule } from './RuleWords.ts'

/**
 * The case variants are accepted but give the same condition as their plain forms. Both regexp
 * words share a prefix, which readCriterion tests.
 */
const MATCH_TYPES = ['matchcase', 'match', 'regexpcase', 'regexp']
const TEXT_CRITERIA = {
  subject: 'subject',
  from: 'from',
  to: 'to',
  cc: 'cc',
  to_or_cc: 'to or cc',
  tag: 'tag',
  headers_part: 'headers',
  body_part: 'body',
  message: 'entiremessage',
  newsgroups: 'Newsgroups',
  messageid: 'Message-ID',
  inreplyto: 'In-Reply-To',
  references: 'References',
  headers_cont: 'Header continuation',
}

/**
 * The order of the pair matters: readCriterion picks index 0 for the plain criterion and 1 for the
 * negated one. That is why unread is reversed: plain it must say "Message is not Read", negated
 * "Message is Read".
 */
const state = (word: string, subject = 'Message') => [`${subject} is ${word}`, `${subject} is not ${word}`]

/** Plain and negated. */
const STATE_CRITERIA = {
  unread: state('Read').reverse(),
  new: state('New'),
  marked: state('Flagged'),
  deleted: state('Deleted'),
  replied: state('Replied'),
  forwarded: state('Forwarded'),
  locked: state('Locked'),
  spam: state('Junk'),
  signed: state('Signed'),
  partial: state('Partial'),
  ignore_thread: state('Ignored', 'Thread'),
  watch_thread: state('Watched', 'Thread'),
  tagged: ['Message has a Tag', 'Message has no Tag'],
}

/**
 * Whole days use the day-based field, so 48 hours become 2 days, while 36 stay "Age in hours".
 * Zero also divides evenly by 24, hence the separate check that keeps it in hours.
 */
function ageInHours(hours: number, comparison: 'greater' | 'less'): ParsedCondition {
  return hours > 0 && hours % 24 === 0
    ? condition('age in days', `${comparison}_than`, hours / 24)
    : condition('Age in hours', `is ${comparison} than`, hours)
}

/**
 * The caller reads the one number that follows the criterion and passes it in. Greater and smaller
 * sizes are converted from bytes to kilobytes, but the exact size stays in bytes.
 */
const NUMBER_CRITERIA: Record<string, (number: number) => ParsedCondition> = {
  age_greater: days => condition('age in days', 'greater_than', days),
  age_lower: days => condition('age in days', 'less_than', days),
  age_greater_hours: hours => ageInHours(hours, 'greater'),
  age_lower_hours: hours => ageInHours(hours, 'less'),
  size_greater: bytes => condition('size', 'greater_than', kilobytes(bytes)),
  size_smaller: bytes => condition('size', 'less_than', kilobytes(bytes)),
  size_equal: bytes => condition('Size in bytes', 'is exactly', bytes),
  score_greater: score => condition('Score', 'is greater', score),
  score_lower: score => condition('Score', 'is lower', score),
  score_equal: score => condition('Score', 'is equal', score),
}

/** The first joiner decides the mode. */
export function readConditions(words: RuleWords): Pick<ParsedRule, 'conditions' | 'matchMode'> {
  const conditions = [readCriterion(words)]
  const joiner = words.accept('&', '|')
  // The first joiner is already taken, so the loop starts from it and reads a criterion before
  // asking for another. Without any joiner the mode is "all".
  for (let more = joiner; more; more = words.accept('&', '|')) conditions.push(readCriterion(words))
  return {
    conditions: conditions.filter(found => found !== undefined),
    matchMode: joiner === '|' ? 'any' : 'all',
  }
}

/** Undefined for the criterion that matches every mail. */
function readCriterion(words: RuleWords): ParsedCondition | undefined {
  const word = words.next('bare')
  const isNegated = word.startsWith('~')
  const criterion = isNegated ? word.slice(1) : word
  const either = (plain: string, negated: string) => (isNegated ? negated : plain)
  // Negated, such a comparison gets a name that the import reports instead of taking it for its opposite.
  const unlessNegated = (plain: ParsedCondition) =>
    isNegated ? { ...plain, field: `Not ${plain.field}` } : plain

  // A state has no operand, so this returns before another word is taken.
  const sentence = lookUp(STATE_CRITERIA, criterion)?.[Number(isNegated)]
  if (sentence) return stateCondition(sentence)
  const numberCondition = lookUp(NUMBER_CRITERIA, criterion)
  if (numberCondition) return unlessNegated(numberCondition(words.number('bare')))
  switch (criterion) {
    case 'all':
      // A negated "all" matches nothing. Returning undefined here would drop the condition and
      // widen the rule.
      return isNegated ? namedCondition('No message') : undefined
    case 'has_attachment':
      return condition('has_attachments', 'equals', !isNegated)
    case 'colorlabel':
      return condition('Colour label', either('is', 'is not'), words.number('bare'))
    case 'date_after':
    case 'date_before':
      return unlessNegated(condition('date', criterion.replace('date_', ''), words.next('quoted')))
    case 'test':
      return condition('Shell command', either('succeeds', 'fails'), words.next('quoted'))
    case 'found_in_addressbook': {
      // Array elements are evaluated left to right, which fixes the reading order. The third word
      // is not used but has to be consumed, or it would stand where the next joiner is expected.
      const [headers, keyword] = [words.next('quoted'), words.next(), words.next('quoted')]
      if (keyword !== 'in') throw new UnreadableRule()
      return condition('Address book', either('holds', 'does not hold'), headers)
    }
  }

  // A header criterion carries its field name as an extra quoted word before the match type, so
  // that word must be read first.
  const field = criterion === 'header' ? headerField(words.next('quoted')) : lookUp(TEXT_CRITERIA, criterion)
  const matchType = words.accept(...MATCH_TYPES)
  if (field === undefined || !matchType) throw new UnreadableRule()
  const value = words.next('quoted')
  if (matchType.startsWith('regexp')) return condition(field, either('matches', 'does not match'), value)
  // A tag is compared as a whole, other fields by substring.
  return condition(
    field,
    field === 'tag' ? either('equals', 'not_equals') : either('contains', 'not_contains'),
    value,
  )
}
