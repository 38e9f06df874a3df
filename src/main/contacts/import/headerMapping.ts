import { visibleAddress } from '#main/foundation/addresses/addressHeaders.ts'
import type { ContactLink } from '#main/foundation/contactLinks.ts'
import { PHONE_FIELDS, type PhoneField } from '../shared/contactInput.ts'
import { mainAddressOf, valuesOfCell } from '../shared/importedAddress.ts'
import { isContactLinkKind } from '../shared/linkKinds.ts'
import { contactLinksFromCell, importedContactLink, mergeContactLinks } from '../shared/links.ts'
import type { Mapping, SourceRow } from './channels.ts'
import { FORMAT_MAPS, FUZZY_RULES, type NamePart, namePartsOf, personIn } from './knownColumns.ts'
import { pickContactGroup } from './readers/contactFile.ts'

const MIN_SCORE = 2
const CATEGORY_LIST_COLUMNS = ['categories', 'kategorien', 'group membership', 'labels']

/** A field that no cell filled is absent, so that an existing contact keeps its value. */
export interface CanonicalRow
  extends Partial<Record<'name' | 'company' | 'contact_group' | PhoneField, string>> {
  primaryEmail: string
  extraEmails: string[]
  links: ContactLink[]
  /** Numbers whose field was taken. */
  droppedPhones: number
}

interface NameCell {
  column: string
  value: string
}

const normalizeHeaderKey = (header: string) => header.trim().toLowerCase().replace(/\s+/g, ' ')

export function detectMapping(headers: string[]): { mapping: Mapping; detectedFormat: string } {
  const keys = headers.map(normalizeHeaderKey)
  const [best] = Object.entries(FORMAT_MAPS)
    .map(([name, columns]) => {
      const targets = keys.map(key => Object.keys(columns).find(target => columns[target]!.includes(key)))
      return { name, targets, score: targets.filter(Boolean).length }
    })
    .filter(({ score }) => score >= MIN_SCORE)
    .sort((a, b) => b.score - a.score)
  const targets = keys.map((key, at) => best?.targets[at] ?? fuzzyMatch(key, best?.targets ?? []))
  // Lists of tickets name the buyer beside each guest, and a contact has the name of one person.
  const names = keys.filter((_, at) => targets[at] === 'name')
  const people = names.map(personIn)
  const person = people.includes(undefined) ? undefined : people[0]
  // "Vorname" and "Teilnehmer Nachname" are the halves of one.
  const isOneName = names.flatMap(namePartsOf).sort().join() === 'given,surname'
  const isOther = (at: number) => !isOneName && targets[at] === 'name' && personIn(keys[at]!) !== person
  return {
    mapping: Object.fromEntries(headers.map((header, at) => [header, isOther(at) ? 'ignore' : targets[at]!])),
    detectedFormat: best?.name ?? 'unknown',
  }
}

/** Beside the layout's own column for a number, a column such as "Straße privat" or "Private" holds none. */
function fuzzyMatch(key: string, layoutTargets: (string | undefined)[]): string {
  const target =
    FUZZY_RULES.find(([pattern]) => pattern.test(key))?.[1] ??
    (namePartsOf(key).length > 0 ? 'name' : 'ignore')
  // "E-Mail privat".
  if (target.startsWith('phone_') && key.includes('mail')) return 'email'
  const isFalsePhone =
    target.startsWith('phone_') && layoutTargets.includes(target) && !/phone|tel|mobil|cell|handy/.test(key)
  return isFalsePhone ? 'ignore' : target
}

/** An address that is no address stays in its place, unless the row has a better one. None is in lower case. */
export function applyMapping(source: SourceRow, mapping: Mapping): CanonicalRow {
  const row: CanonicalRow = { primaryEmail: '', extraEmails: [], links: [], droppedPhones: 0 }
  const nameParts: NameCell[] = []
  for (const [column, target] of Object.entries(mapping)) {
    const phone = PHONE_FIELDS.find(field => field === target)
    const kind = /^link:(.*)/.exec(target)?.[1]
    const cell = Object.hasOwn(source, column) ? source[column]!.trim() : ''
    if (target === 'contact_group' && cell) row.contact_group ??= groupOf(column, cell)
    for (const value of valuesOfCell(cell)) {
      if (target === 'email' && !row.primaryEmail) row.primaryEmail = visibleAddress(value)
      else if (/^email[2-5]?$/.test(target)) row.extraEmails.push(visibleAddress(value))
      else if (target === 'name') nameParts.push({ column, value })
      else if (target === 'company') row.company ??= value
      else if (phone && row[phone]) row.droppedPhones++
      else if (phone) row[phone] = value
      else if (target === 'link') row.links = mergeContactLinks(row.links, contactLinksFromCell(value))
      else if (isContactLinkKind(kind))
        row.links = mergeContactLinks(row.links, [importedContactLink(value, kind)])
    }
  }
  if (nameParts.length > 0) row.name = joinNameParts(nameParts)
  const addresses = [row.primaryEmail, ...row.extraEmails].filter(Boolean)
  const primaryEmail = mainAddressOf(addresses)
  return { ...row, primaryEmail, extraEmails: addresses.filter(address => address !== primaryEmail) }
}

function groupOf(column: string, value: string): string | undefined {
  if (!CATEGORY_LIST_COLUMNS.includes(normalizeHeaderKey(column))) return value
  return pickContactGroup(value.split(/;|:::/)) || undefined
}

/**
 * Many layouts hold the full name beside its parts: what the full name says already is not added again. Lists of members
 * often begin with the surname, but greetings and the sender's line take the first word for the first name.
 */
function joinNameParts(cells: NameCell[]): string {
  const parts = cells.map(({ column, value }) => {
    const held = namePartsOf(normalizeHeaderKey(column))
    const part = new Set(held).size > 1 ? 'any' : held[0]
    return { part, value: part === 'any' ? inSpokenOrder(held, value) : value }
  })
  const has = (wanted: NamePart) => parts.some(({ part }) => part === wanted)
  const [full] = parts.filter(({ part }) => part === 'any').sort((a, b) => b.value.length - a.value.length)
  const wordsOf = (value: string) => value.split(/[\s,]+/)
  const known = full ? wordsOf(full.value) : []
  // A "Name" beside a "Surname" is the first one, and beside a "Vorname" the last.
  const inFront = has('surname') && !has('given') ? 'any' : 'given'
  const placeOf = ({ part }: (typeof parts)[number]) => (part === inFront ? 0 : part === 'infix' ? 1 : 2)
  return parts
    .filter(one => one === full || wordsOf(one.value).some(word => !known.includes(word)))
    .sort((a, b) => placeOf(a) - placeOf(b))
    .map(({ value }) => value.replace(/\s+/g, ' '))
    .join(' ')
}

/** "Huber Anna" in a column "Name, Vorname". Where more words than two come without a comma, nobody can tell them apart. */
function inSpokenOrder(held: NamePart[], value: string): string {
  const order: NamePart[] = ['given', 'infix', 'any', 'surname']
  const [first, second, ...more] = value.split(value.includes(',') ? /\s*,\s*/ : /\s+/)
  const isTurned = order.indexOf(held[0]!) > order.indexOf(held.at(-1)!)
  return isTurned && second && more.length === 0 ? `${second} ${first}` : value
}
