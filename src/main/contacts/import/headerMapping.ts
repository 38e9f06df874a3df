import type { ContactLink } from '#main/foundation/contactLinks.ts'
import { PHONE_FIELDS, type PhoneField } from '../shared/contactInput.ts'
import { isContactLinkKind } from '../shared/linkKinds.ts'
import { contactLinksFromCell, importedContactLink, mergeContactLinks } from '../shared/links.ts'
import type { Mapping, SourceRow } from './channels.ts'
import { FORMAT_MAPS, FUZZY_RULES } from './knownColumns.ts'
import { pickContactGroup } from './readers/contactFile.ts'

const MIN_SCORE = 2
const CATEGORY_LIST_COLUMNS = ['categories', 'kategorien', 'group membership']

/** A field that no cell filled is absent, so that an existing contact keeps its value. */
export interface CanonicalRow
  extends Partial<Record<'name' | 'company' | 'contact_group' | PhoneField, string>> {
  primaryEmail: string
  extraEmails: string[]
  links: ContactLink[]
  /** Numbers whose field was taken. */
  droppedPhones: number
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
  const fuzzyMatch = (key: string) => FUZZY_RULES.find(([pattern]) => pattern.test(key))?.[1] ?? 'ignore'
  return {
    mapping: Object.fromEntries(
      headers.map((header, at) => [header, best?.targets[at] ?? fuzzyMatch(keys[at]!)]),
    ),
    detectedFormat: best?.name ?? 'unknown',
  }
}

/** Addresses come as the file has them: neither checked nor in lower case. */
export function applyMapping(source: SourceRow, mapping: Mapping): CanonicalRow {
  const row: CanonicalRow = { primaryEmail: '', extraEmails: [], links: [], droppedPhones: 0 }
  const nameParts: string[] = []
  for (const [column, target] of Object.entries(mapping)) {
    const value = Object.hasOwn(source, column) ? source[column]!.trim() : ''
    if (!value) continue
    const phone = PHONE_FIELDS.find(field => field === target)
    const kind = /^link:(.*)/.exec(target)?.[1]
    if (target === 'email' && !row.primaryEmail) row.primaryEmail = value
    else if (/^email[2-5]?$/.test(target)) row.extraEmails.push(value)
    else if (target === 'name') nameParts.push(value)
    else if (target === 'company') row.company ??= value
    else if (target === 'contact_group') row.contact_group ??= groupOf(column, value)
    else if (phone && row[phone]) row.droppedPhones++
    else if (phone) row[phone] = value
    else if (target === 'link') row.links = mergeContactLinks(row.links, contactLinksFromCell(value))
    else if (isContactLinkKind(kind))
      row.links = mergeContactLinks(row.links, [importedContactLink(value, kind)])
  }
  if (nameParts.length > 0) row.name = joinNameParts(nameParts)
  return row
}

function groupOf(column: string, value: string): string | undefined {
  if (!CATEGORY_LIST_COLUMNS.includes(normalizeHeaderKey(column))) return value
  return pickContactGroup(value.split(/;|:::/)) || undefined
}

/** Many layouts hold the full name beside its parts: what a full name says already is not added again. */
function joinNameParts(cells: string[]): string {
  const parts = cells.map(cell => cell.replace(/\s+/g, ' '))
  const wordsOf = (part: string) => part.split(/[ ,]+/)
  const full = parts.reduce((longest, part) =>
    wordsOf(part).length > wordsOf(longest).length ? part : longest,
  )
  const known = wordsOf(full)
  if (known.length === 1) return parts.join(' ')
  return parts
    .filter((part, at) => at === parts.indexOf(full) || wordsOf(part).some(word => !known.includes(word)))
    .join(' ')
}
