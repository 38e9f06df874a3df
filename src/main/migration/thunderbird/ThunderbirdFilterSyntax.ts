/*
 * Turns the text of a filter file into filters, line by line. A line is cut into an attribute and
 * its unescaped value; a name opens a filter, and the pairs after it go to the filter opened last,
 * so line order matters and pairs before the first name are dropped. Condition values are split
 * into terms, and an action's value comes on a later line and replaces the stored action.
 */
import type { ParsedAction, ParsedCondition, ParsedRule } from '../importModel.ts'

/** The bits of a filter's type that make it run on arriving mail. */
const RUNS_ON_NEW_MAIL = 303
const LEGACY_LABEL_ACTION = 'thunderbird_label'
const JUNK_SCORE_ACTION = 'thunderbird_junk_score'

const ACTION_TYPES = new Map([
  ['Move to folder', 'move'],
  ['Copy to folder', 'copy'],
  ['Mark flagged', 'flag'],
  ['AddTag', 'add_tag'],
  ['Label', LEGACY_LABEL_ACTION],
  ['JunkScore', JUNK_SCORE_ACTION],
])

type Filter = Omit<ParsedRule, 'id' | 'sourceClient'>

/** The filters of a msgFilterRules.dat, in Thunderbird's own words. */
export function parseFilterRulesFile(content: string): Filter[] {
  const filters: Filter[] = []
  for (const line of content.split('\n')) {
    const pair = readFilterFileLine(line)
    const filter = filters.at(-1)
    if (pair?.attrib === 'name') {
      const name = pair.value || `Rule ${filters.length + 1}`
      filters.push({
        name,
        enabled: true,
        conditions: [],
        actions: [],
        matchMode: 'all',
        stopProcessing: false,
      })
    } else if (pair && filter) {
      applyPair(filter, pair.attrib, pair.value)
      // The terms that a cut line has lost count as one that cannot be read.
      if (pair.attrib === 'condition' && pair.isCut) filter.conditions.push(unreadableTerm('…'))
    }
  }
  return filters
}

function applyPair(filter: Filter, attrib: string, value: string): void {
  const action = filter.actions.at(-1)
  const word = value.trim()
  // A numeric type that shares no bit with 303 sets runsOnNewMail to false: 16 does, 17 does not.
  // A type that is no plain number changes nothing.
  if (attrib === 'enabled') filter.enabled = value === 'yes'
  else if (attrib === 'type' && /^\d+$/.test(word) && !(Number(word) & RUNS_ON_NEW_MAIL))
    filter.runsOnNewMail = false
  else if (attrib === 'condition') {
    // The mode is read before the first term is stored, and later condition lines add terms
    // without changing it.
    if (filter.conditions.length === 0) filter.matchMode = word.startsWith('OR') ? 'any' : 'all'
    for (const term of parseFilterCondition(value)) filter.conditions.push(term)
  } else if (attrib === 'action' && word === 'Stop execution') filter.stopProcessing = true
  else if (attrib === 'action') {
    const type = ACTION_TYPES.get(word) ?? word.toLowerCase().replaceAll(' ', '_')
    filter.actions.push({ type })
    // Thunderbird runs no further filter on a mail that one has moved or deleted.
    filter.stopProcessing ||= type === 'move' || type === 'delete'
  } else if (attrib === 'actionValue' && action) filter.actions.splice(-1, 1, withValue(action.type, value))
}

function withValue(type: string, value: string): ParsedAction {
  const number = Number(value)
  // Label with the value 3 becomes the tag $label3, and JunkScore 100 becomes junk, 0 not_junk. A
  // score of 50 keeps its placeholder type and loses its value.
  if (type === LEGACY_LABEL_ACTION && [1, 2, 3, 4, 5].includes(number))
    return { type: 'add_tag', value: `$label${number}` }
  if (type !== JUNK_SCORE_ACTION) return { type, value }
  if (number === 100) return { type: 'junk' }
  return { type: number === 0 ? 'not_junk' : type }
}

function readFilterFileLine(line: string): { attrib: string; value: string; isCut: boolean } | undefined {
  const equals = line.indexOf('=')
  const rest = line.slice(equals + 1).trimStart()
  if (equals < 1 || !rest.startsWith('"')) return undefined
  let value = ''
  let at = 1
  for (; at < rest.length && !'"\r'.includes(rest[at]!); at++) {
    // Two backslashes give one, and the character after them is taken as it stands. A quote there
    // neither ends the value nor loses its escape, which termEnd needs to tell it from a quote
    // around a term's value.
    if (rest.startsWith('\\"', at)) value += rest[++at]
    else if (rest.startsWith('\\\\', at)) {
      at += 2
      value += `\\${rest[at] ?? ''}`
    } else value += rest[at]
  }
  return { attrib: line.slice(0, equals).trim(), value, isCut: rest[at] !== '"' }
}

/**
 * A term that cannot be read stays, as a condition that nothing maps: without it a rule of "all" conditions would
 * come in enabled and match more than it did.
 */
function* parseFilterCondition(condition: string): Generator<ParsedCondition> {
  let start = condition.indexOf('(')
  while (start >= 0) {
    const end = termEnd(condition, start + 1)
    // Unescaped only after termEnd has run, since that relies on the escapes. A term without a
    // closing bracket counts as unreadable even if its parts would parse.
    const term = condition.slice(start + 1, end).replaceAll('\\"', '"')
    yield (end < condition.length && parseTerm(term)) || unreadableTerm(term)
    start = condition.indexOf('(', end)
  }
}

const unreadableTerm = (term: string): ParsedCondition => ({ field: `(${term})`, operator: '', value: '' })

function termEnd(condition: string, from: number): number {
  let isQuoted = false
  for (let at = from; at < condition.length; at++) {
    if (condition.startsWith('\\"', at)) at++
    else if (condition[at] === '"') isQuoted = !isQuoted
    else if (condition[at] === ')' && !isQuoted) return at
  }
  return condition.length
}

function parseTerm(term: string): ParsedCondition | undefined {
  // From the third part on, commas belong to the value: subject,contains,a,b gives the value
  // "a,b". With fewer than three parts the term is unreadable.
  const [first = '', second = '', ...rest] = term.split(',')
  const [field, operator] = [unquote(first.trim()), second.trim()]
  return rest.length > 0 && field && operator
    ? { field, operator, value: unquote(rest.join(',').trimStart()) }
    : undefined
}

const unquote = (text: string) => text.replace(/^"/, '').replace(/"$/, '')
