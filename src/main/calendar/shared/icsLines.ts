import { comparableAddress } from '#main/foundation/addresses/comparableAddress.ts'

/** The content lines of iCalendar (RFC 5545) and the components that they form. */

const MAX_LINE_OCTETS = 75
/** Calendar, event, alarm: real texts need three. */
const MAX_DEPTH = 16
/** As many as of the recipients of a mail. */
const MAX_GUESTS_SHOWN = 3_000
const MAX_LINES_SHOWN = 5_000

export interface IcsProperty {
  /** In upper case, as are the names of the parameters. */
  name: string
  params: Record<string, string | undefined>
  /** As it is written, with its escapes. */
  value: string
  /** The whole line, unfolded. */
  raw: string
}

export interface IcsComponent {
  name: string
  properties: IcsProperty[]
  children: IcsComponent[]
}

/** Splits at the semicolons in front of the value, which begins behind the first colon; both count only outside quotes. */
function splitLine(line: string): { head: string[]; value: string } | null {
  const head: string[] = []
  let start = 0
  for (const { 0: token, index } of line.matchAll(/"[^"]*"?|[;:]/g)) {
    if (token[0] === '"') continue
    head.push(line.slice(start, index))
    start = index + 1
    if (token === ':') return { head, value: line.slice(start) }
  }
  return null
}

function parseContentLine(raw: string): IcsProperty | null {
  const parts = splitLine(raw)
  if (!parts) return null
  const [name = '', ...params] = parts.head
  // Such as a line of a description that its program has not folded; calendar servers refuse the whole text for it.
  if (!/^\s*[a-z\d-]+\s*$/i.test(name)) return null
  const pairs = params.map(param => {
    const [key = '', ...value] = param.split('=')
    return [
      key.trim().toUpperCase(),
      value
        .join('=')
        .trim()
        .replace(/^(["'])(.*)\1$/, '$2'),
    ]
  })
  return { name: name.trim().toUpperCase(), params: Object.fromEntries(pairs), value: parts.value, raw }
}

const contentLinesOf = (text: string) =>
  text
    .replace(/\r\n?/g, '\n')
    .replace(QUOTED_PRINTABLE, (_, head: string, value: string) => plainLine(head, value))
    .replace(/\n[ \t]/g, '')
    .split('\n')

/**
 * As phones and booking systems wrote calendars of version 1.0, where such a value goes on behind a "=" at the end of its
 * line. Others write it with the folds and escapes of today.
 */
const QUOTED_PRINTABLE =
  /^([a-z\d-]{1,60};(?:[^\n:]{0,200};)?ENCODING=QUOTED-PRINTABLE[^\n:]{0,200}):((?:[^\n]*(?:=\n|\n[ \t]))*[^\n]*)/gim

function plainLine(head: string, value: string): string {
  // Some programs only claim to encode: they leave "ö" as it is, or "?id=7", which would be "?id=3D7".
  const isPlain = /[^\0-\x7f]|\?[\w.-]{1,100}=(?!3D|\n)/i.test(value)
  const written = unescapeText(value.replace(isPlain ? /\n[ \t]/g : /=\n|\n[ \t]/g, ''))
  const text = isPlain ? written : decodeQuotedPrintable(written, /;CHARSET=([\w-]+)/i.exec(head)?.[1])
  return `${head.replace(/;(?:ENCODING|CHARSET)=[^;]*/gi, '')}:${escapeText(text)}`
}

function decodeQuotedPrintable(text: string, charset = 'utf-8'): string {
  const latin1 = text.replace(/=([\da-f]{2})/gi, (_, hex: string) =>
    String.fromCharCode(Number.parseInt(hex, 16)),
  )
  const bytes = Uint8Array.from(latin1, character => character.charCodeAt(0))
  try {
    return new TextDecoder(charset, { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder('latin1').decode(bytes)
  }
}

/** Null without a calendar. Lines that cannot be read are left out, and so is all outside the calendar. */
export const parseCalendar = (text: string): IcsComponent | null => parseLines(contentLinesOf(text))

/** An event and its times are read from one text, one behind the other. */
let lastShown: { text: string; calendar: IcsComponent | null } | undefined

/**
 * The same to show an event, for those who change nothing in it. A stranger can invite a hundred thousand people, or
 * send as many events, and the window waits: it gets the first guests and events.
 */
export function parseShownCalendar(text: string): IcsComponent | null {
  if (lastShown?.text === text) return lastShown.calendar
  let guests = 0
  const isShown = (line: string) => !/^ATTENDEE/i.test(line) || ++guests <= MAX_GUESTS_SHOWN
  const calendar = parseLines(contentLinesOf(text).filter(isShown).slice(0, MAX_LINES_SHOWN))
  lastShown = { text, calendar }
  return calendar
}

function parseLines(lines: string[]): IcsComponent | null {
  const calendar: IcsComponent = { name: 'VCALENDAR', properties: [], children: [] }
  const open: IcsComponent[] = []
  let isFound = false
  for (const line of lines) {
    const property = parseContentLine(line)
    if (!property) continue
    const parent = open.at(-1)
    if (property.name === 'BEGIN') {
      const child: IcsComponent = { name: property.value.trim().toUpperCase(), properties: [], children: [] }
      if (open.length === MAX_DEPTH) return null
      if (parent) {
        parent.children.push(child)
        open.push(child)
      } else if (child.name === calendar.name) {
        isFound = true
        open.push(calendar)
      }
    } else if (property.name === 'END') open.pop()
    else parent?.properties.push(property)
  }
  return isFound ? calendar : null
}

export const childrenNamed = (parent: IcsComponent, name: string): IcsComponent[] =>
  parent.children.filter(child => child.name === name)

/** The last one counts when there are several. */
export const propertyOf = (component: IcsComponent, name: string): IcsProperty | undefined =>
  component.properties.findLast(property => property.name === name)

/** The series or single event; where the text only changes occurrences, the first of those. */
export function mainEventOf(calendar: IcsComponent): IcsComponent | undefined {
  const events = childrenNamed(calendar, 'VEVENT')
  return events.find(event => !propertyOf(event, 'RECURRENCE-ID')) ?? events[0]
}

/** The value must be escaped already. */
export const icsProperty = (name: string, value: string): IcsProperty => ({
  name,
  params: {},
  value,
  raw: `${name}:${value}`,
})

/** In place of the parameter's earlier value. */
export function withParameter(property: IcsProperty, name: string, value: string): IcsProperty {
  const head = splitLine(property.raw)!.head.filter(part => !part.toUpperCase().startsWith(`${name}=`))
  return parseContentLine(`${head.join(';')};${name}=${value}:${property.value}`)!
}

/** The same line, with its parameters, for another property and value. */
export function rewritten({ raw, value: earlier }: IcsProperty, name: string, value: string): IcsProperty {
  const parameters = raw.slice(raw.search(/[;:]/), raw.length - earlier.length)
  return parseContentLine(`${name}${parameters}${value}`)!
}

/** Takes a property out of a component and of everything in it. */
export function removeProperty(component: IcsComponent, name: string): void {
  component.properties = component.properties.filter(property => property.name !== name)
  for (const child of component.children) removeProperty(child, name)
}

export function writeCalendar(calendar: IcsComponent): string {
  const linesOf = ({ name, properties, children }: IcsComponent): string[] => [
    `BEGIN:${name}`,
    ...properties.map(({ raw }) => raw),
    ...children.flatMap(linesOf),
    `END:${name}`,
  ]
  return writeLines(linesOf(calendar))
}

/** A line break inside a line becomes a blank, so that no value can start a property of its own. */
export function writeLines(lines: string[]): string {
  return lines.map(line => `${foldLine(line.replace(/[\r\n]+/g, ' '))}\r\n`).join('')
}

function foldLine(line: string): string {
  let folded = ''
  let octets = 0
  for (const character of line) {
    const code = character.codePointAt(0)!
    const size = code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4
    if (octets + size > MAX_LINE_OCTETS) {
      folded += '\r\n '
      octets = 1
    }
    folded += character
    octets += size
  }
  return folded
}

export function escapeText(value: string): string {
  return value.replace(/[\\,;]/g, '\\$&').replace(/\r\n?|\n/g, '\\n')
}

export function unescapeText(value: string | undefined): string {
  return (value ?? '').replace(/\\(.)/gs, (_, escaped: string) => (/n/i.test(escaped) ? '\n' : escaped))
}

/** With its quotes. */
export function escapeParamText(value: string): string {
  return `"${value.replace(/[",\r\n]/g, ' ').trim()}"`
}

/** Such as 20260302T090503Z. */
export function utcStamp(moment: number): string {
  return new Date(moment).toISOString().replace(/[-:]|\.\d+/g, '')
}

/** The form in which addresses are compared. */
export function mailtoAddress(value: string | null | undefined): string {
  return comparableAddress((value ?? '').trim().replace(/^mailto:/i, ''))
}

/** Whom an ORGANIZER or ATTENDEE line names. Some servers write a path of their own there, and the address beside it. */
export function addressIn({ value, params }: IcsProperty): string {
  return mailtoAddress(/^\s*mailto:/i.test(value) ? value : params.EMAIL || value)
}
