import { singleLine } from '#main/foundation/addresses/outgoingAddresses.ts'
import { findHeaderBodySeparator } from '#main/mime/raw/MimeRaw.ts'

/** Addresses are header texts, ready for the wire. */
interface ResentFields {
  from: string
  to: string[]
  cc: string[]
  date: Date
  messageId: string
}

/** The fields by which RFC 5322 tells who sent a message on. */
export function buildResentHeaderBlock({ from, to, cc, date, messageId }: ResentFields): string {
  const folded = (list: string[]) => list.map(singleLine).filter(Boolean).join(',\r\n ')
  const fields = [
    ['Resent-From', singleLine(from)],
    ['Resent-To', folded(to)],
    ['Resent-Cc', folded(cc)],
    ['Resent-Date', date.toUTCString().replace('GMT', '+0000')],
    ['Resent-Message-ID', singleLine(messageId)],
  ]
  return fields.map(([name, value]) => (value ? `${name}: ${value}\r\n` : '')).join('')
}

/**
 * With their folded lines. Bcc, which the user's own copy of a sent mail has, would tell everybody who got a hidden copy.
 * For Delivered-To, a server may take the mail for one that goes in circles.
 */
const OWN_FIELDS = /^(?:(?:resent-)?bcc|delivered-to)[ \t]*:[^\n]*\n(?:[ \t][^\n]*\n)*/gim

/**
 * The message's own bytes stay as they are, but for `OWN_FIELDS`. Only a message with bare line feeds gets CRLF: a
 * receiver would end a header section that mixes both at the first bare one.
 */
export function prependResentHeaders(message: Buffer, block: string): Buffer {
  const firstLf = message.indexOf('\n')
  const isCrlf = firstLf < 0 || message[firstLf - 1] === 0x0d
  const bodyStart = findHeaderBodySeparator(message)?.bodyStart ?? message.length
  // Latin-1 maps every byte to one character and back.
  const header = Buffer.from(message.toString('latin1', 0, bodyStart).replace(OWN_FIELDS, ''), 'latin1')
  const whole = Buffer.concat([header, message.subarray(bodyStart)])
  const body = isCrlf ? whole : Buffer.from(whole.toString('latin1').replace(/\r?\n/g, '\r\n'), 'latin1')
  return Buffer.concat([Buffer.from(block), body])
}
