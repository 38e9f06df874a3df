import { domainToASCII } from 'node:url'
import { isGmailServerHost } from './GmailAccount.ts'

export const GMAIL_IMAP_HOST = 'imap.gmail.com'

/** The key by which two incoming servers are one; the empty text for anything that names none. */
export function canonicalIncomingHost(value: unknown): string {
  if (typeof value !== 'string') return ''
  const host = withoutTrailingDots(value.trim().toLowerCase())
  if (isGmailServerHost(host)) return GMAIL_IMAP_HOST
  const isInternational = /[^\0-\x7f]/.test(host) && !/[\s/?#@:\\[\]]/.test(host)
  return (isInternational && withoutTrailingDots(domainToASCII(host))) || host
}

function withoutTrailingDots(host: string): string {
  return host.replace(/\.+$/, '')
}
