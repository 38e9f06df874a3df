import { findTemplateVariables } from '#main/compose/shared/templateVariableSyntax.ts'
import type { AddressEntry } from '#main/foundation/addresses/addressHeaders.ts'
import { escapeAttribute } from '#main/foundation/escapeAttribute.ts'
import { formatLocaleDateTime } from '#main/foundation/format/localeFormats.ts'
import { percentDecoded } from '#main/foundation/percentDecoded.ts'

/** The variables that the app fills in; the user is asked for any other. */
export const KNOWN_VARIABLES = [
  'first_name',
  'last_name',
  'name',
  'email',
  'my_name',
  'my_email',
  'subject',
  'date',
  'time',
] as const

interface TemplateContext {
  recipient: AddressEntry | undefined
  sender: AddressEntry
  subject: string
  locale: string
}

/** What stands around the names of a person: "Dr.", "Dipl.-Ing." or "Frau", but no initials. */
const TITLE = /^(?:\p{L}{2}[\p{L}.-]*\.|dr|prof|mrs?|ms|miss|mx|herr|frau|mme|mlle)$/iu
const DEGREE =
  /^(?:ph\.?d|m\.?d|j\.?d|d\.?d\.?s|[mb]\.?sc|[mb]\.?a|mba|ll\.?[mb]|cpa|rn|esq|jr|sr|i{2,3}|iv)\.?$/i

/** Some programs write the name in quotes. */
const IN_QUOTES = /^(['"])(.+)\1$/

/** "Doe, Jane (Sales)" is Jane Doe, and so is "Dr. Jane Doe, PhD". An address in place of a name is none. */
function namesOf(shown: string): string[] {
  const name = shown
    .replace(/\([^)]*\)/g, ' ')
    .trim()
    .replace(IN_QUOTES, '$2')
  if (/[@＠﹫]/.test(name)) return ['']
  const [first = '', ...others] = name.split(',').map(part => part.trim().split(/\s+/))
  const isDegree = (part: string[]) => first.length > 1 && part.every(word => DEGREE.test(word))
  const words = [...others.filter(part => !isDegree(part)).reverse(), first].flat()
  const start = words.findIndex(word => word && !TITLE.test(word))
  return start < 0 ? [''] : words.slice(start).filter(Boolean)
}

/** A value that is not known is empty. */
export function knownValues({ recipient, sender, subject, locale }: TemplateContext): Map<string, string> {
  const name = namesOf(recipient?.name ?? '')
  const values: Record<(typeof KNOWN_VARIABLES)[number], string> = {
    first_name: name[0] ?? '',
    last_name: name.slice(1).at(-1) ?? '',
    name: name.join(' '),
    email: recipient?.address ?? '',
    my_name: sender.name,
    my_email: sender.address,
    subject,
    date: formatLocaleDateTime(new Date(), locale, { dateStyle: 'long' }),
    time: formatLocaleDateTime(new Date(), locale, { timeStyle: 'short' }),
  }
  return new Map(Object.entries(values))
}

/**
 * Where the address of a link holds a placeholder, the editor may have encoded the braces, or left out those at the end.
 * Of the latter only the text stays, which gets its link once it is filled in.
 */
export function withWholePlaceholders(html: string): string {
  return html
    .replace(/%7B%7B([^"<>]+?)%7D%7D/g, (_, key: string) => `{{${percentDecoded(key)}}}`)
    .replace(/<a\s[^>]*\{\{[^{}"]*"[^>]*>(.*?)<\/a>/gs, '$1')
}

/** A link to `{{link}}` was taken for one to a host of that name. */
const ADDRESS_AS_HOST = /(?<=href=")https:\/\/(https?:\/\/[^"]*?)\/?(?=")/g

/** Values are text. Formatting that begins or ends inside a placeholder is kept, so that every tag still has its partner. */
export function fillTemplate(html: string, values: ReadonlyMap<string, string>): string {
  const filled = findTemplateVariables(html).reduceRight((text, { key, placeholder, start, end }) => {
    const value = escapeAttribute(values.get(key) ?? '')
    const tags = placeholder.match(/<[^>]*>/g) ?? []
    return text.slice(0, start) + value + tags.join('') + text.slice(end)
  }, html)
  return filled.replace(ADDRESS_AS_HOST, '$1')
}
