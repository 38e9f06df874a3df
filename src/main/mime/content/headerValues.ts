import { getFullMessageId, getSanitizedMessageId } from '#main/foundation/mails/messageIds.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { stripDupUidSuffix } from '#main/identity/storedId.ts'
import type { HeaderLine } from '../parser/parsedMessage.ts'
import { headerOf } from '../raw/boundedHeader.ts'
import { hasInnerAt } from '../text/LinearScan.ts'

/** The most ids that an outgoing References header carries. */
const MAX_REFERENCES = 20
/** Each that a mail names is looked up when it arrives. */
const MAX_STORED_REFERENCES = 500

type HeaderList = readonly HeaderLine[] | null | undefined

/** Header values by lower-case name. */
export type HeaderRecord = Record<string, string | undefined>

type MailPriority = 'high' | 'normal' | 'low'

/** Reads up to the first empty line, so a whole message may be passed. */
export function parseHeadersBuffer(bytes: Buffer | null | undefined): HeaderLine[] {
  const headers: HeaderLine[] = []
  let open: HeaderLine | null = null
  for (const line of bytes ? headerOf(bytes).toString('utf8').split(/\r?\n/) : []) {
    if (/^[ \t]/.test(line)) {
      if (open) open.value += open.value ? ` ${line.trim()}` : line.trim()
      continue
    }
    const colon = line.indexOf(':')
    open = colon > 0 ? { key: line.slice(0, colon).trim(), value: line.slice(colon + 1).trim() } : null
    if (open) headers.push(open)
  }
  return headers
}

/** The last line of a name wins; empty values are left out. */
export function headerRecordOf(headers: readonly HeaderLine[]): HeaderRecord {
  const record: HeaderRecord = Object.create(null)
  for (const { key, value } of headers) {
    if (key && value) record[key.toLowerCase()] = value
  }
  return record
}

function firstHeader(headers: HeaderList, name: string): string {
  return headers?.find(({ key }) => key.toLowerCase() === name)?.value.trim() ?? ''
}

/** What `mails.mail_references` stores: a JSON list of ids without angle brackets. */
export function buildMailReferencesValue(
  parsed: { references?: string | readonly string[] | null; headers?: HeaderList } | null | undefined,
  headers?: HeaderList,
): string {
  const listed = parsed?.references
    ? [parsed.references].flat()
    : firstHeader(headers ?? parsed?.headers, 'references')
        .split(/\s+/)
        .filter(Boolean)
  // Some programs put nothing between them, or a comma.
  const ids = listed.flatMap(id => id.match(/<[^<>]+>/g) ?? id)
  // The first id names the thread and the last ones place the mail in it.
  if (ids.length > MAX_STORED_REFERENCES) ids.splice(1, ids.length - MAX_STORED_REFERENCES)
  return getSanitizedMessageId(JSON.stringify(ids))
}

/** The id that a mail answers. Older programs write a sentence around it, which may name a sender too. */
export function answeredIdIn(inReplyTo: string | null | undefined): string | null {
  const ids = inReplyTo?.match(/<[^<>\s]+>/g) ?? []
  return getSanitizedMessageId(ids.findLast(id => hasInnerAt(id.slice(1, -1))) ?? inReplyTo) || null
}

/** A stored id as a header may carry it, or null: made-up and malformed ids must not go out. */
export function toWireMessageId(messageId: unknown): string | null {
  const printable = String(messageId ?? '').replace(/[\u0000-\u001f\u007f]/g, '')
  const id = stripDupUidSuffix(getSanitizedMessageId(printable).trim())
  return id.includes('@') && !/\s/.test(id) ? getFullMessageId(id) : null
}

/** In-Reply-To and References of a reply. The caller leaves out the header of a missing value. */
export function buildThreadingHeaders(
  inReplyTo: string | null | undefined,
  original?: { mail_references?: unknown } | null,
): { inReplyToFull?: string; referencesHeader?: string } {
  if (!inReplyTo) return {}
  const inReplyToFull = toWireMessageId(inReplyTo)
  const chain = parseRowJsonArray(original?.mail_references).map(toWireMessageId)
  const dropped = chain.filter(id => id === null).length
  if (dropped > 0)
    console.warn(`[Threading] Dropped ${dropped} unusable reference(s) from the References header`)

  const ids = [...new Set([...chain, inReplyToFull].filter(id => id !== null))]
  // The first id names the thread and the last ones place the reply in it.
  if (ids.length > MAX_REFERENCES) ids.splice(1, ids.length - MAX_REFERENCES)
  return {
    ...(inReplyToFull && { inReplyToFull }),
    ...(ids.length > 0 && { referencesHeader: ids.join(' ') }),
  }
}

/** Null without headers. */
export function extractEmailPriority(
  parsed: { headers?: HeaderList } | null | undefined,
): MailPriority | null {
  if (!parsed?.headers) return null
  const header = (name: string) => firstHeader(parsed.headers, name).toLowerCase()

  const numbered = header('x-priority')
  if (Number.parseInt(numbered, 10) === 3) return 'normal'
  if (/[12]/.test(numbered)) return 'high'
  if (/[45]/.test(numbered)) return 'low'

  for (const word of [header('importance'), header('x-msmail-priority')]) {
    if (word === 'high' || word === 'normal' || word === 'low') return word
  }
  const priority = header('priority')
  if (priority === 'urgent' || priority === 'high') return 'high'
  return priority === 'non-urgent' || priority === 'low' ? 'low' : 'normal'
}

interface Addressed {
  address?: string | null | undefined
  name?: string | null | undefined
}

/** The empty group "undisclosed-recipients:;" comes as a name alone, or as an address without a domain. */
export function stripUndisclosedRecipients<A extends Addressed>(list: readonly A[] | null | undefined): A[] {
  return (list ?? []).filter(
    ({ address, name }) => !/^undisclosed[-_ ]?recipients@?$/i.test((address || name)?.trim() ?? ''),
  )
}

export function extractEmailAddresses(list: readonly Addressed[] | null | undefined): string[] {
  return (list ?? []).map(({ address }) => address?.trim().toLowerCase() ?? '').filter(Boolean)
}
