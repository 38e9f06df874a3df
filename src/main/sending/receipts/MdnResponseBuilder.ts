/*
 * Builds the raw bytes of a read receipt as a multipart/report of up to three parts: a sentence
 * for people, the machine-readable disposition, and identifying headers of the original mail. The
 * receipt's address is checked first, so a request without a usable one rejects before anything is
 * built. The cleaned sender, subject and Message-ID then feed both the outer headers and the
 * parts.
 */
import { randomBytes } from 'node:crypto'
import { singleLine } from '#main/foundation/addresses/outgoingAddresses.ts'
import { toWireMessageId } from '#main/mime/content/headerValues.ts'
import type { ReceiptMode } from '../channels.ts'
import { plainReceiptAddress } from '../shared/MdnRequestPolicy.ts'

interface MdnResponse {
  /** The Message-ID of the mail that asked for the receipt. */
  originalMessageId: string
  originalSubject: string
  /** When it came, in epoch milliseconds. */
  originalDate: number
  mdnTo: string
  /** The address that reports. */
  recipientEmail: string
  mode: ReceiptMode
  messageId: string
  reportingUaProduct: string
}

/** A read receipt after RFC 8098. Its report parts must be 7-bit, so a field that is not ASCII is left out of them. */
export async function buildMdnResponse(receipt: MdnResponse): Promise<Buffer> {
  const to = plainReceiptAddress(receipt.mdnTo)
  if (!to) throw new Error('A read receipt goes to one address')
  const from = singleLine(receipt.recipientEmail)
  const subject = singleLine(receipt.originalSubject)
  const original = toWireMessageId(receipt.originalMessageId)

  // Loaded on the first receipt, and only once the address has passed.
  const { default: MimeNode } = await import('nodemailer/lib/mime-node')
  const root = new MimeNode('multipart/report; report-type=disposition-notification', {
    newline: 'windows',
    baseBoundary: `mdn-${randomBytes(12).toString('hex')}`,
  })
  root.setHeader({
    From: from,
    To: to,
    Subject: `Read: ${subject}`,
    'Message-ID': receipt.messageId,
    ...(original && { 'In-Reply-To': original, References: original }),
    'Auto-Submitted': 'auto-replied',
    Date: new Date().toUTCString(),
  })
  root
    .createChild('text/plain; charset=utf-8')
    .setContent(
      `The email sent on ${new Date(receipt.originalDate).toUTCString()} to ${from} with subject "${subject}" has been displayed. ` +
        'This is no guarantee that the content has been read or understood.',
    )

  const addReport = (type: string, fields: Record<string, string | null>) => {
    // Printable ASCII only, from space to tilde, which also drops a value with a line break that
    // would start another field. The subject "Grüße" is left out here, but still stands in the
    // outer header and the UTF-8 text.
    const lines = Object.entries(fields).filter(([, value]) => value && /^[ -~]+$/.test(value))
    // Happens for the last part when the subject doesn't qualify and the original has no
    // Message-ID; the disposition part has its fixed Disposition field at least.
    if (lines.length === 0) return
    const content = lines.map(([name, value]) => `${name}: ${value}\r\n`).join('')
    root.createChild(type).setHeader('Content-Transfer-Encoding', '7bit').setContent(content)
  }
  addReport('message/disposition-notification', {
    'Reporting-UA': receipt.reportingUaProduct,
    'Original-Recipient': `rfc822;${from}`,
    'Final-Recipient': `rfc822;${from}`,
    'Original-Message-ID': original,
    Disposition: `manual-action/MDN-sent-${receipt.mode === 'automatic' ? 'automatically' : 'manually'}; displayed`,
  })
  addReport('text/rfc822-headers; charset=utf-8', { Subject: subject, 'Message-ID': original })
  return root.build()
}
