import { addressInHeaderValue, hasInnerAt } from '#main/mime/text/LinearScan.ts'

// Reads the fields of delivery reports (RFC 3464) and read receipts (RFC 8098), also where they stand in prose.

const MAX_DIAGNOSTIC_CHARS = 500
/** An enhanced status code, but not three numbers out of an IP address. */
const DSN_CODE = /(?<!\d\.)\b[245]\.\d{1,3}\.\d{1,3}\b(?!\.\d)/

const FINAL_RECIPIENT = /Final-Recipient:\s*(?:rfc822;\s*)?(\S+)/i
const RECIPIENT_PATTERNS = [
  /Original-Recipient:\s*(?:rfc822;\s*)?(\S+)/i,
  FINAL_RECIPIENT,
  /X-Failed-Recipients:\s*([^\s,]+)/i,
  /was not delivered to:\s*([^\s<@]+@[^\s>]+)/i,
  /could not be delivered to:\s*([^\s<@]+@[^\s>]+)/i,
]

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

export function extractDsnFromBody(body: string) {
  const recipient = RECIPIENT_PATTERNS.map(pattern => pattern.exec(body)?.[1]).find(Boolean)
  const diagnostic = /Diagnostic-Code:\s*(?:smtp;\s*)?(.+)/i.exec(body)?.[1]
  return {
    dsnCode: DSN_CODE.exec(body)?.[0] ?? null,
    action: /Action:\s*(failed|delayed|delivered|relayed|expanded)/i.exec(body)?.[1]?.toLowerCase() ?? null,
    originalRecipient: extractEmail(recipient ?? recipientBehindLabel(body)),
    diagnosticCode: diagnostic?.trim().slice(0, MAX_DIAGNOSTIC_CHARS) || null,
  }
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
