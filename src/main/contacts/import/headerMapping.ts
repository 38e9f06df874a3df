import { visibleAddress } from '#main/foundation/addresses/addressHeaders.ts'
import type { ContactLink } from '#main/foundation/contactLinks.ts'
import { PHONE_FIELDS, type PhoneField } from '../shared/contactInput.ts'
import { mainAddressOf, valuesOfCell } from '../shared/importedAddress.ts'
import { isContactLinkKind } from '../shared/linkKinds.ts'
import { contactLinksFromCell, importedContactLink, mergeContactLinks } from '../shared/links.ts'
import type { Mapping, SourceRow } from './channels.ts'
import { FORMAT_MAPS, FUZZY_RULES, GIVEN_NAME } from './knownColumns.ts'
import { pickContactGroup } from './readers/contactFile.ts'

const MIN_SCORE = 2
const CATEGORY_LIST_COLUMNS = ['categories', 'kategorien', 'group membership', 'labels']
const FULL_NAME_COLUMN = /^(name|cn|full.*name|display.*name|navn|namn|naam|nimi|név|nom|nume)$/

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
  return {
    mapping: Object.fromEntries(
      headers.map((header, at) => [header, best?.targets[at] ?? fuzzyMatch(keys[at]!, best?.targets ?? [])]),
    ),
    detectedFormat: best?.name ?? 'unknown',
  }
}

/** Beside the layout's own column for a number, a column such as "Straße privat" or "Private" holds none. */
function fuzzyMatch(key: string, layoutTargets: (string | undefined)[]): string {
  const target = FUZZY_RULES.find(([pattern]) => pattern.test(key))?.[1] ?? 'ignore'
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
  const [full] = cells
    .filter(({ column }) => FULL_NAME_COLUMN.test(normalizeHeaderKey(column)))
    .sort((a, b) => b.value.length - a.value.length)
  const wordsOf = ({ value }: NameCell) => value.split(/[\s,]+/)
  const known = full ? wordsOf(full) : []
  const isGiven = ({ column }: NameCell) => GIVEN_NAME.test(normalizeHeaderKey(column))
  return cells
    .filter(cell => cell === full || wordsOf(cell).some(word => !known.includes(word)))
    .sort((a, b) => Number(isGiven(b)) - Number(isGiven(a)))
    .map(({ value }) => value.replace(/\s+/g, ' '))
    .join(' ')
}
