/*
 * Sorts a parsed message into bounce, read receipt, automatic answer or newsletter, and returns
 * what is to be stored about it. The delivery report is worked out from headers, text and report
 * parts under the bounce settings. The newsletter check takes the bounce and receipt flags as
 * input and gives up on either, so these have to be known first. Errors in either check are logged
 * and end in a usable result.
 */
import addressparser from 'nodemailer/lib/addressparser'
import { AUTOMATIC_ANSWER } from '#main/localCopy/columns/answerKind.ts'
import { type HeaderRecord, headerRecordOf } from '#main/mime/content/headerValues.ts'
import type { HeaderLine } from '#main/mime/parser/parsedMessage.ts'
import { MAX_RECEIPT_HEADER_LENGTH, receiptAddressOfEntries } from '#main/sending/shared/MdnRequestPolicy.ts'
import { isAutomaticAnswer, parseBounceMessage, type ReportFacts, type ReportPart } from './BounceParser.ts'
import { getBounceSettings } from './BounceSettings.ts'
import { type NewsletterVerdict, parseNewsletterHeaders } from './NewsletterParser.ts'

/** What the detection reads of a parsed message. */
interface KindSource {
  headers?: readonly HeaderLine[] | null | undefined
  text?: string | null | undefined
  html?: string | null | undefined
  attachments?: readonly ReportPart[] | null | undefined
  /** Fetched on their own, when the body was assembled from parts. */
  reportParts?: readonly ReportPart[] | undefined
}

type Senders = ReportFacts['from'] | null | undefined

interface KindColumns {
  is_bounce: number
  bounce_type: string | null
  dsn_status: string | null
  dsn_code: string | null
  original_recipient: string | null
  bounce_reason: string | null
  bounce_checked: number
  is_read_receipt: number
  /**
   * Set only for a read receipt, and even then null if the receipt names no mail; otherwise the
   * key is absent.
   */
  original_message_id?: string | null
}

interface DeliveryReport {
  columns: KindColumns
  /** The one address to which the message asks for a read receipt. */
  receiptRequestedBy: string | null
  /** Only such a bounce may be cleaned up automatically. */
  structuralBounce: boolean
  /**
   * Stays null for a receipt that does not name its mail, although `is_read_receipt` is 1 then.
   */
  receiptFor: { originalMessageId: string; originalRecipient: string | null } | null
}

export interface NewsletterFinding {
  newsletter: NewsletterVerdict
  headers: HeaderRecord
}

/** Never throws: a malformed report must not keep a mail from being stored. */
export function detectDeliveryReport(
  parsed: KindSource,
  envelope: { from?: Senders; subject?: string | null | undefined } | null | undefined,
): DeliveryReport {
  // `report` holds this same object, so what is filled in below reaches the caller even if a later
  // step throws. `bounce_checked` is 1 from the start and therefore also after a failure.
  const columns: KindColumns = {
    is_bounce: 0,
    bounce_type: null,
    dsn_status: null,
    dsn_code: null,
    original_recipient: null,
    bounce_reason: null,
    bounce_checked: 1,
    is_read_receipt: 0,
  }
  const report: DeliveryReport = {
    columns,
    receiptRequestedBy: null,
    structuralBounce: false,
    receiptFor: null,
  }
  try {
    // Read before the verdict, so a failure in the bounce parser does not lose the request. It
    // does not depend on the bounce settings.
    report.receiptRequestedBy = receiptRequestOf(parsed)
    const { enabled, detectionMode } = getBounceSettings()
    const facts = {
      from: envelope?.from ?? [],
      subject: envelope?.subject,
      text: parsed.text,
      html: parsed.html,
      headers: parsed.headers ? headerRecordOf(parsed.headers) : null,
      attachments: [...(parsed.attachments ?? []), ...(parsed.reportParts ?? [])],
    }
    // Parsed even when bounce detection is off, because read receipts and other reports are
    // recorded regardless of that setting.
    const verdict = parseBounceMessage(facts, { strict: detectionMode === 'strict' })
    const { originalMessageId, originalRecipient } = verdict
    // With detection off, a bounce falls through to the last branch. It is neither a receipt nor
    // another report, so it leaves a mark only if its headers make it an automatic answer, for
    // example `Auto-Submitted: auto-replied`.
    if (verdict.isBounce && enabled) {
      columns.is_bounce = 1
      columns.bounce_type = verdict.bounceType
      columns.dsn_status = verdict.dsnStatus
      columns.dsn_code = verdict.dsnCode
      columns.original_recipient = originalRecipient
      columns.bounce_reason = verdict.bounceReason
      report.structuralBounce = verdict.structuralBounce
    } else if (verdict.isReadReceipt) {
      columns.is_read_receipt = 1
      columns.original_recipient = originalRecipient
      columns.original_message_id = originalMessageId
      if (originalMessageId) report.receiptFor = { originalMessageId, originalRecipient }
    } else if (verdict.isOtherReport || isAutomaticAnswer(facts.headers))
      columns.dsn_status = AUTOMATIC_ANSWER
  } catch (error) {
    console.error('Bounce parsing failed (non-critical):', error)
  }
  return report
}

/** Null unless the message names exactly one plain address, in exactly one header. */
function receiptRequestOf({ headers }: KindSource): string | null {
  // Headers with an empty value are dropped before counting. Two filled ones give null even if
  // they name the same address, as there would be no single request to answer.
  const [request, ...others] = (headers ?? []).filter(
    ({ key, value }) => value && key.toLowerCase() === 'disposition-notification-to',
  )
  return request && others.length === 0 ? receiptAddressInText(request.value) : null
}

/**
 * The length is checked first, so an overlong value never reaches the address parser.
 */
function receiptAddressInText(value: string): string | null {
  return value.length > MAX_RECEIPT_HEADER_LENGTH ? null : receiptAddressOfEntries(addressparser(value))
}

/** Null for any other mail. Never throws. */
export function detectNewsletter(
  parsed: KindSource,
  mail: {
    from?: Senders
    subject?: string | null | undefined
    isBounce?: boolean
    isReadReceipt?: boolean
  },
): NewsletterFinding | null {
  if (!parsed.headers || mail.isBounce || mail.isReadReceipt) return null
  try {
    const headers = headerRecordOf(parsed.headers)
    // Only the first sender counts; without one, the verdict rests on headers, subject and body.
    const senderEmail = mail.from?.[0]?.address
    const { text, html } = parsed
    const newsletter = parseNewsletterHeaders({ headers, senderEmail, subject: mail.subject, text, html })
    // A null verdict is passed on as it is. Otherwise the caller also gets the header record from
    // which it was read.
    return newsletter && { newsletter, headers }
  } catch (error) {
    console.error('Newsletter parsing failed (non-critical):', error)
    return null
  }
}
