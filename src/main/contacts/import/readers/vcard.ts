/*
 * Turns vCards of several versions into contact rows, from a file as a stream or from a string at
 * once. Both ways feed physical lines to one card reader, which joins folded lines, parses each
 * whole line into a property and collects these until the card ends. The properties are then
 * sorted by preference and written into an empty row one after the other. That order matters, as
 * most columns keep the first value they get.
 */
import iconv from 'iconv-lite'
import { type ContactLink, parseContactLinksColumn } from '#main/foundation/contactLinks.ts'
import { splitVcardComponents, unescapeVcardText } from '../../export/vcardText.ts'
import { PHONE_FIELDS, PHONES_BY_PREFERENCE } from '../../shared/contactInput.ts'
import { isContactLinkKind } from '../../shared/linkKinds.ts'
import { importedContactLink, mergeContactLinks } from '../../shared/links.ts'
import type { SourceRow } from '../channels.ts'
import { emptyRow, type FileFacts, fillFirstEmpty, linesOf, pickContactGroup } from './contactFile.ts'

export const VCF_EMAIL_COLUMNS = ['email', 'email2', 'email3', 'email4', 'email5']
const VCF_COLUMNS = ['name', 'company', 'contact_group', ...VCF_EMAIL_COLUMNS, ...PHONE_FIELDS, 'links_json']
const PHONE_TYPES = [
  ['phone_mobile', ['CELL', 'MOBILE']],
  ['phone_business', ['WORK', 'MAIN']],
  ['phone_private', ['HOME']],
] as const
/** In vCard 2.1 such a value goes on in the next line, which is not indented. */
const endsInSoftBreak = (line: string) =>
  line.endsWith('=') && /ENCODING=QUOTED-PRINTABLE/i.test(line.slice(0, Math.max(0, line.indexOf(':'))))

export async function* readVcfCards(filePath: string, facts: FileFacts): AsyncGenerator<SourceRow> {
  facts.headers = [...VCF_COLUMNS]
  const take = createCardReader(facts)
  let hasCards = false
  for await (const line of linesOf(filePath)) {
    const card = take(line)
    if (!card) continue
    hasCards = true
    yield card
  }
  if (!hasCards) throw new Error('No VCARD entries found in file')
}

/**
 * The same reader without a file. Text that holds no card gives an empty list here and no error.
 */
export function parseVcfString(text: string): SourceRow[] {
  const take = createCardReader({ photosSkipped: 0 })
  return text
    .split(/\r?\n/)
    .map(take)
    .filter(card => card !== null)
}

/** Takes one physical line after the other, and returns the card that a line ends. */
function createCardReader(facts: Pick<FileFacts, 'photosSkipped'>) {
  // Null outside of a card, so that lines between END and the next BEGIN are dropped.
  let properties: Property[] | null = null
  // The logical line so far. It is parsed when a line arrives that does not continue it, thus one
  // step late.
  let held = ''
  let hasSoftBreak = false
  return (line: string): SourceRow | null => {
    const isEnd = /^END:VCARD/i.test(line)
    // END is never taken as a continuation, so a value with a dangling soft break cannot swallow
    // the end of its card.
    if (!isEnd && (hasSoftBreak || /^[ \t]/.test(line))) {
      const isLast = !hasSoftBreak || !line.endsWith('=')
      // A folded line loses its one leading blank, while a line after a soft break is kept from
      // its first character and loses only a closing "=". "Gr=C3=" followed by "=BC" becomes
      // "Gr=C3=BC".
      held += line.slice(hasSoftBreak ? 0 : 1, isLast ? undefined : -1)
      hasSoftBreak = !isLast
      return null
    }
    // What is handled here is the line before the current one. trim() also removes a byte order
    // mark in front of the first BEGIN.
    if (/^BEGIN:VCARD/i.test(held.trim())) properties = []
    else if (properties && /^PHOTO/i.test(held)) facts.photosSkipped++
    else properties?.push(parseProperty(held.trim()))
    hasSoftBreak = endsInSoftBreak(line)
    held = hasSoftBreak ? line.slice(0, -1) : line
    if (!isEnd) return null
    const card = properties && cardOf(properties)
    properties = null
    return card
  }
}

function cardOf(properties: Property[]): SourceRow {
  const card = emptyRow(VCF_COLUMNS)
  // The sort is stable: properties of equal rank stay in the order of the card.
  for (const property of properties.sort((a, b) => turnOf(a) - turnOf(b))) consumeProperty(card, property)
  // A card must have a name, so one without gives its address there.
  return card.name === card.email ? { ...card, name: '' } : card
}

/** The preferred address is the contact's main one, and a fax only takes the place that no telephone needs. */
function turnOf({ name, valuesOf }: Property): number {
  // Smaller comes first: PREF=2 gives 2, an address without preference 101, a fax 102 even if it
  // is preferred. The other properties get 0 and keep their order among themselves.
  if (name !== 'EMAIL' && name !== 'TEL') return 0
  if (valuesOf('TYPE').includes('FAX')) return 102
  return valuesOf('TYPE').includes('PREF') ? 1 : Number(valuesOf('PREF')[0]) || 101
}

const textOf = (raw: string) => unescapeVcardText(raw).replace(/\s+/g, ' ').trim()

/** The parts of N have one order for everybody; FN has that in which the name is said: "田中 太郎", "Dr. Ada Byron". */
const haveSameLetters = (...names: [string, string]) =>
  new Set(names.map(name => [...name.replaceAll(' ', '')].sort().join(''))).size === 1

type Property = ReturnType<typeof parseProperty>

function consumeProperty(card: SourceRow, { name, valuesOf, raw }: Property): void {
  const text = textOf(raw)
  if (!text) return
  // Splits the raw value and unescapes the parts afterwards, since in unescaped text a separator
  // that belongs to a value looks like a real one.
  const parts = (separator?: string) => splitVcardComponents(raw, separator).map(textOf)
  switch (name) {
    case 'FN':
      if (!card.name || haveSameLetters(card.name, text)) card.name = text
      break
    // Empty parts go first, so a lone given name still becomes the name. "Byron;Ada;;Dr." gives
    // "Ada Byron Dr.", which an FN of "Dr. Ada Byron" then replaces because the letters are the
    // same.
    case 'N': {
      const [family, given, ...others] = parts().filter(Boolean)
      card.name ||= [given, family, ...others].filter(Boolean).join(' ')
      break
    }
    case 'ORG':
      card.company ||= parts()[0]!
      break
    case 'CATEGORIES':
      card.contact_group ||= pickContactGroup(parts(','))
      break
    case 'EMAIL':
      fillFirstEmpty(card, VCF_EMAIL_COLUMNS, text)
      break
    case 'TEL': {
      // The order of PHONE_TYPES decides: a number that is both WORK and CELL goes to
      // phone_mobile. A typed number has that one column, so a second of the same type is dropped
      // even when other phone columns are free.
      const typed = PHONE_TYPES.find(([, types]) => types.some(type => valuesOf('TYPE').includes(type)))
      // vCard 4 may write a number as an address.
      fillFirstEmpty(card, typed ? [typed[0]] : PHONES_BY_PREFERENCE, text.replace(/^tel:/i, ''))
      break
    }
    case 'URL':
      addCardLink(card, importedContactLink(text))
      break
    case 'X-SOCIALPROFILE':
      addCardLink(card, importedContactLink(text, kindFromParam(valuesOf('TYPE'))))
      break
    case 'IMPP': {
      // Without a service that is known the handle means nothing, and the property is skipped. A
      // scheme as in "skype:ada" is cut off, but not one followed by "//".
      const kind = kindFromParam(valuesOf('X-SERVICE-TYPE'))
      if (kind) addCardLink(card, importedContactLink(text.replace(/^[a-z][a-z\d+.-]*:(?!\/\/)/i, ''), kind))
    }
  }
}

/** Name and parameters come in capitals; a parameter without a name is a type, as in vCard 2.1. */
function parseProperty(line: string) {
  // Splits at the first colon, so the value may hold more of them. A line without one gives an
  // empty value, which consumeProperty ignores.
  const [, head = '', value = ''] = /^([^:]*):(.*)$/s.exec(line) ?? []
  const [name = '', ...segments] = head.toUpperCase().replaceAll('"', '').split(';')
  // For "TEL;CELL;PREF=1" TYPE gives CELL and PREF gives 1. Repeated parameters are joined into
  // one list.
  const valuesOf = (parameter: string) =>
    segments
      .map(segment => (segment.includes('=') ? segment : `TYPE=${segment}`))
      .flatMap(segment =>
        segment.startsWith(`${parameter}=`) ? segment.slice(parameter.length + 1).split(',') : [],
      )
  const isQuotedPrintable = valuesOf('ENCODING')[0] === 'QUOTED-PRINTABLE'
  const raw = isQuotedPrintable ? decodeQuotedPrintable(value, valuesOf('CHARSET')[0]) : value
  // Drops a group prefix: "ITEM1.TEL" becomes "TEL".
  return { name: name.replace(/^[A-Z\d-]+\./, ''), valuesOf, raw }
}

function decodeQuotedPrintable(value: string, charset = 'utf-8'): string {
  // Each code becomes one character that stands for one byte, and the charset is applied to the
  // whole. "=C3=A9" must be decoded as a pair to give "é" in UTF-8.
  const bytes = value.replace(/=([\da-f]{2})/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
  return iconv.encodingExists(charset) ? iconv.decode(Buffer.from(bytes, 'latin1'), charset) : bytes
}

/**
 * The first value that names a service. The kinds "website" and "other" say nothing about one and
 * are passed over.
 */
function kindFromParam(values: string[]) {
  return values
    .map(value =>
      value
        .toLowerCase()
        .replace(/[\s-]/g, '')
        .replace(/^twitter$/, 'x'),
    )
    .filter(isContactLinkKind)
    .find(kind => kind !== 'website' && kind !== 'other')
}

function addCardLink(card: SourceRow, link: ContactLink | null): void {
  // The links gathered so far live in the row as JSON, so they are read back, merged and written
  // again for each new one.
  const links = mergeContactLinks(parseContactLinksColumn(card.links_json), [link])
  if (links.length > 0) card.links_json = JSON.stringify(links)
}
