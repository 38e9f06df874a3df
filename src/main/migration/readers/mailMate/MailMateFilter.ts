// A filter line as the flat list of conditions that a rule has here. Nothing is dropped: what has no
// counterpart becomes a condition in MailMate's words, which the rule mapper reports.
import { APPLE_MAIL_FLAG_INDEX, MAIL_FLAG_BIT_KEYWORDS } from '#main/foundation/flags/flagColors.ts'
import type { ParsedCondition, ParsedRule } from '../../importModel.ts'
import { localDay, namedCondition } from '../ruleParts.ts'
import { lookUp } from '../values.ts'
import { type Comparison, type FilterGroup, type FilterNode, parseMailMateFilter } from './filterSyntax.ts'

/** From a tag's name or keyword to its keyword. */
export type TagKeyword = (written: string) => string

const FLAGS_HEADER = '#flags.flag'
const FLAGGED = '\\flagged'
/** Not one of MailMate's: it stands for the four comparisons that spell a flag's colour. */
const COLOUR_HEADER = '#flag-colour'

/**
 * Looked up by the part of the header before the first dot, so `from.address` is found under
 * `from`.
 */
const ADDRESS_FIELDS = {
  from: 'from',
  to: 'to',
  cc: 'cc',
  bcc: 'bcc',
  'reply-to': 'reply_to',
  '#recipient': 'recipient',
  '#any-address': 'all addresses',
}
/**
 * Looked up by the whole header, unlike the address fields: `from.name` is an entry of its own.
 */
const TEXT_FIELDS = {
  subject: 'subject',
  'from.name': 'sender_name',
  '#unquoted': 'body',
  '#filename': 'attachment_name',
}
/**
 * Keys are lower case because the flag is lowered before the lookup; a capital letter here would
 * never match.
 */
const FLAG_NAMES = {
  '\\seen': 'Read',
  [FLAGGED]: 'Flagged',
  '\\answered': 'Replied',
  '\\draft': 'Draft',
  '\\deleted': 'Deleted',
  $forwarded: 'Forwarded',
  $redirected: 'Redirected',
  $muted: 'Muted',
  $junk: 'Junk',
  $notjunk: 'Not junk',
  $mdnsent: 'MDNSent',
}
/**
 * Ages are worked out in hours and then divided into days. A unit that is not listed counts as 0
 * and leaves the condition unsupported.
 */
const HOURS_IN = { hour: 1, day: 24, week: 7 * 24 }

export function isColourBit(keyword: string): boolean {
  return MAIL_FLAG_BIT_KEYWORDS.some(bit => bit.toLowerCase() === keyword.toLowerCase())
}

/**
 * Parses the line, simplifies the tree and turns its top level into conditions. A line that cannot
 * be parsed becomes one condition holding its full text; an empty line gives no conditions.
 */
export function readMailMateFilter(
  line: string,
  tagKeyword: TagKeyword,
): Pick<ParsedRule, 'conditions' | 'matchMode'> {
  const parsed = parseMailMateFilter(line)
  if (!parsed) return { conditions: line ? [namedCondition(line)] : [], matchMode: 'all' }
  const root = simplify(parsed)
  // A lone comparison is treated as a group of one, for which either mode would mean the same.
  const { items, mode } = root.kind === 'group' ? root : { items: [root], mode: 'all' as const }
  // A group still nested here has the other mode, which a flat list cannot express, so its source
  // text is kept.
  const conditions = items.map(item =>
    item.kind === 'group' ? namedCondition(item.source) : readMailMateCondition(item, tagKeyword),
  )
  return { conditions, matchMode: mode }
}

/**
 * Works from the inside out: `(a or b) or ((c))` first turns `((c))` into `c` and then lifts all
 * three into one list. Children must be simplified first, since a group that shrinks to its only
 * item may then fit its parent's mode.
 */
function simplify(node: FilterNode): FilterNode {
  if (node.kind === 'leaf') return node
  const flattened = node.items
    .map(simplify)
    .flatMap(item => (item.kind === 'group' && item.mode === node.mode ? item.items : item))
  // Folding follows flattening, so that colour tests spread over brackets of the same mode are
  // seen together.
  const items = foldColour({ ...node, items: flattened })
  // A group left with one item is replaced by it. That is how a colour test joined by `or` can sit
  // as a plain condition inside an `and` group.
  return items.length === 1 ? items[0]! : { ...node, items }
}

/** "Has this colour" is the flag and a test of each colour bit, joined by "and"; its opposite is joined by "or". */
function foldColour({ items, mode }: FilterGroup): FilterNode[] {
  // Negating "flagged and bit 0 and not bit 1" gives "not flagged or not bit 0 or bit 1", so in an
  // `any` group each test is read the other way round.
  const negated = mode === 'any'
  const testsOf = (flag: string) =>
    items.filter(
      (item): item is Comparison =>
        item.kind === 'leaf' &&
        item.header === FLAGS_HEADER &&
        item.operator === '=' &&
        item.value?.kind === 'text' &&
        item.value.text.toLowerCase() === flag.toLowerCase(),
    )
  const flagged = testsOf(FLAGGED).find(test => test.negated === negated)
  // Takes one test per bit, in keyword order. If a bit is missing, the positions shift and the
  // index is wrong, but the length check below then discards it.
  const bits = MAIL_FLAG_BIT_KEYWORDS.flatMap(keyword => testsOf(keyword).slice(0, 1))
  // Each bit that the colour needs set adds its power of two: set, clear, set gives 1 + 0 + 4 = 5.
  const index = bits.reduce((sum, test, bit) => sum + (test.negated === negated ? 2 ** bit : 0), 0)
  const colour = APPLE_MAIL_FLAG_INDEX[index]
  if (!flagged || bits.length < MAIL_FLAG_BIT_KEYWORDS.length || !colour) return items
  // The copy keeps `negated` from the flag's test, so the opposite form becomes `not_equals`.
  const folded: Comparison = { ...flagged, header: COLOUR_HEADER, value: { kind: 'text', text: colour } }
  // The colour takes the place of the flag's test and the bits used go. Items are compared by
  // identity, so a repeated test of the same bit remains.
  return items.filter(item => !bits.some(bit => bit === item)).map(item => (item === flagged ? folded : item))
}

/**
 * Tries each kind in turn and ends with the untranslated form, so a comparison cannot get lost.
 * Dates leave early because both date headers report under the same name.
 */
function readMailMateCondition(leaf: Comparison, tagKeyword: TagKeyword): ParsedCondition {
  const { header } = leaf
  if (header === '#date' || header === '#date-received')
    return dateCondition(leaf) ?? unsupported(leaf, 'Date')
  return (
    addressCondition(leaf) ??
    contentCondition(leaf) ??
    markCondition(leaf, tagKeyword) ??
    unsupported(leaf, header)
  )
}

function unsupported(leaf: Comparison, field: string): ParsedCondition {
  return { field, operator: (leaf.negated ? '!' : '') + leaf.operator, value: valueText(leaf) }
}

/**
 * The unit is put in the plural whatever the count, so one day reads `1 days ago`.
 */
function valueText({ value }: Comparison): string {
  return value?.kind === 'ago' ? `${value.count} ${value.unit}s ago` : (value?.text ?? '')
}

/**
 * Undefined for other operators and for a value that is no plain text, such as a reference or an
 * age. Callers take that as "no counterpart".
 */
function textOperator({ operator, negated, value }: Comparison): string | undefined {
  const positive = lookUp({ '=': 'equals', '~': 'contains' }, operator)
  if (!positive || value?.kind !== 'text') return undefined
  return negated ? `not_${positive}` : positive
}

function addressCondition(leaf: Comparison): ParsedCondition | undefined {
  // Splits at the first dot: `cc.domain` gives `cc` and `domain`, while `cc` gives an empty part.
  const [, base = '', part] = /^([^.]*)\.?(.*)$/.exec(leaf.header) ?? []
  const field = lookUp(ADDRESS_FIELDS, base)
  if (!field) return undefined
  const operator = textOperator(leaf)
  const value = valueText(leaf)
  // Must be tested apart from the cases below, as `textOperator` gives nothing for a reference.
  if (leaf.value?.kind === 'reference') return { field, operator: leaf.negated ? 'not_in' : 'in', value }
  if (operator && (part === '' || part === 'address')) return { field, operator, value }
  // The `@` keeps `a.test` from also matching an address at `ba.test`. Only the positive form is
  // translated; a negated one falls through.
  if (operator === 'equals' && part === 'domain' && value)
    return { field, operator: 'ends_with', value: `@${value}` }
  return undefined
}

function contentCondition(leaf: Comparison): ParsedCondition | undefined {
  const field = lookUp(TEXT_FIELDS, leaf.header)
  const operator = textOperator(leaf)
  const value = valueText(leaf)
  if (field && operator) return { field, operator, value }
  if (leaf.header === '#filename' && leaf.operator === 'exists') {
    return { field: 'has_attachments', operator: 'equals', value: String(!leaf.negated) }
  }
  if (leaf.header === '#filename.extension' && operator === 'equals' && value) {
    // Both `pdf` and `.pdf` become `.pdf`, because a leading dot is removed before one is added.
    return { field: 'attachment_name', operator: 'ends_with', value: `.${value.replace(/^\./, '')}` }
  }
  return undefined
}

function markCondition(leaf: Comparison, tagKeyword: TagKeyword): ParsedCondition | undefined {
  const operator = leaf.operator === '=' && textOperator(leaf)
  const value = valueText(leaf)
  if (!operator) return undefined
  if (leaf.header === COLOUR_HEADER) return { field: 'flag', operator, value }
  if (leaf.header === '##tags.tag') return { field: 'tag', operator, value: tagKeyword(value) }
  // A colour bit that was not folded is no tag and must not turn into one, so it is left to the
  // unsupported form.
  if (leaf.header !== FLAGS_HEADER || isColourBit(value)) return undefined
  // A known flag becomes a named condition; an unknown one is taken for a tag's keyword.
  const flagName = lookUp(FLAG_NAMES, value.toLowerCase())
  return flagName
    ? namedCondition(`Message is ${leaf.negated ? 'not ' : ''}${flagName}`)
    : { field: 'tag', operator, value }
}

/**
 * Only plain `<` and `>` have a counterpart. A later moment means a smaller age, so `> 2 weeks
 * ago` becomes less than 14 days.
 */
function dateCondition({ operator, negated, value }: Comparison): ParsedCondition | undefined {
  if (negated || (operator !== '<' && operator !== '>')) return undefined
  const isNewer = operator === '>'
  if (value?.kind === 'ago') {
    // Only whole days, and not 0, can be expressed: 48 hours give 2, but 36 hours give 1.5 and are
    // refused.
    const days = (value.count * (lookUp(HOURS_IN, value.unit) ?? 0)) / 24
    if (!Number.isSafeInteger(days) || days === 0) return undefined
    return { field: 'age in days', operator: isNewer ? 'less_than' : 'greater_than', value: String(days) }
  }
  const day = value?.kind === 'text' && dayOf(value.text.trim())
  return day ? { field: 'date', operator: isNewer ? 'after' : 'before', value: day } : undefined
}

/** A day as it is written, or the local day of a moment. */
function dayOf(written: string): string | undefined {
  // A bare day is returned untouched, since passing it through a `Date` could shift it by the time
  // zone.
  if (/^\d{4}-\d\d-\d\d$/.test(written)) return written
  // The parts are put together again in ISO form, such as `2024-03-01T20:00:00-05:00`, and a text
  // without an offset does not match.
  const parts = /^(\d{4}-\d\d-\d\d)[ T](\d\d:\d\d:\d\d) ?([+-]\d\d):?(\d\d)$/.exec(written)
  return parts ? localDay(new Date(`${parts[1]}T${parts[2]}${parts[3]}:${parts[4]}`)) : undefined
}
