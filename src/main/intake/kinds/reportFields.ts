import { addressInHeaderValue, hasInnerAt } from '#main/mime/text/LinearScan.ts'

// Reads the fields of delivery reports (RFC 3464) and read receipts (RFC 8098), also where they stand in prose.

const MAX_DIAGNOSTIC_CHARS = 500
/** An enhanced status code, but not three numbers out of an IP address, nor most versions of a program. */
const DSN_CODE = /(?<!\d\.)\b[245]\.\d\.\d{1,3}\b(?!\.\d)/g

const FINAL_RECIPIENT = /Final-Recipient:\s*(?:rfc822;\s*)?(\S+)/i
const RECIPIENT_PATTERNS = [
  /Original-Recipient:\s*(?:rfc822;\s*)?(\S+)/i,
  FINAL_RECIPIENT,
  /X-Failed-Recipients:\s*([^\s,]+)/i,
  /was not delivered to:\s*([^\s<@]+@[^\s>]+)/i,
  /could not be delivered to:\s*([^\s<@]+@[^\s>]+)/i,
]
/** At the start of a line, before the reason. */
const RECIPIENT_IN_PROSE = /^<([^\s<>@]+@[^\s<>]+)>:/m
/** What became of the mail, the gravest first. */
const ACTIONS = ['failed', 'delayed', 'delivered', 'relayed', 'expanded']

/** By class and subject of the status code. Stored as they stand. */
const REASONS: Record<string, string> = {
  '5.1': 'Invalid recipient address',
  '5.2': 'Mailbox issue (full, disabled, or not accepting mail)',
  '5.3': 'Mail system issue',
  '5.4': 'Network or routing issue',
  '5.5': 'Protocol error',
  '5.6': 'Message content issue',
  '5.7': 'Security or policy rejection',
  '4.1': 'Temporary address issue',
  '4.2': 'Temporary mailbox issue (may be full)',
  '4.3': 'Temporary system issue',
  '4.4': 'Temporary network issue',
  '4.5': 'Temporary protocol issue',
  '4.7': 'Temporary security issue',
}

export function getBounceReasonFromCode(code: string | null): string | null {
  return REASONS[code?.split('.', 2).join('.') ?? ''] ?? null
}

/** Of several recipients, the one who fared worst. */
export function extractDsnFromBody(body: string) {
  const blocks = body.replace(/\r\n?|[\u2028\u2029]/g, '\n').split(/\n\s*\n/)
  const groups = blocks.flatMap(text => {
    const action = /^[ \t]*Action:\s*([a-z]+)/im.exec(text)?.[1]?.toLowerCase() ?? ''
    return ACTIONS.includes(action) ? [{ text, action }] : []
  })
  const action = ACTIONS.find(name => groups.some(group => group.action === name)) ?? null
  const worst = groups.find(group => group.action === action)?.text ?? ''
  const first = (read: (text: string) => string | null | undefined) => read(worst) || read(body) || null
  const diagnostic = first(text => /Diagnostic-Code:\s*(?:smtp;\s*)?(.+)/i.exec(text)?.[1])
  return {
    dsnCode: first(statusCodeIn),
    action,
    originalRecipient: extractEmail(first(recipientIn)),
    diagnosticCode: diagnostic?.trim().slice(0, MAX_DIAGNOSTIC_CHARS) || null,
  }
}

/** A log of the delivery also holds the codes of the steps that went well. */
function statusCodeIn(text: string): string | undefined {
  const status = /^[ \t]*Status:\s*([245]\.\d{1,3}\.\d{1,3})/im.exec(text)?.[1]
  const codes = Array.from(text.matchAll(DSN_CODE), ([code]) => code)
  return status ?? codes.find(code => !code.startsWith('2')) ?? codes[0]
}

function recipientIn(text: string): string | undefined {
  const labelled = RECIPIENT_PATTERNS.map(pattern => pattern.exec(text)?.[1]).find(Boolean)
  return labelled ?? recipientBehindLabel(text) ?? RECIPIENT_IN_PROSE.exec(text)?.[1]
}

/** What the reader's program did with the mail. */
export function extractDisposition(body: string): string | null {
  return /^[ \t]*Disposition:[^;]{0,200};\s*([a-z]+)/im.exec(body)?.[1]?.toLowerCase() ?? null
}

export function extractMdnFromBody(body: string) {
  return {
    originalRecipient: extractEmail(FINAL_RECIPIENT.exec(body)?.[1]),
    originalMessageId: /Original-Message-ID:\s*<?([^>\s]+)/i.exec(body)?.[1] ?? null,
  }
}

function recipientBehindLabel(body: string): string | undefined {
  return body
    .matchAll(/Recipient:\s*<?([^\s<>]+)/gi)
    .map(match => match[1]!)
    .find(word => hasInnerAt(word))
}

export function extractEmail(value: string | null | undefined): string | null {
  return (value && addressInHeaderValue(value)?.trim().toLowerCase()) || null
}
