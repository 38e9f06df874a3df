import { extractEmailAddresses, type HeaderRecord } from '#main/mime/content/headerValues.ts'
import { isReportType } from '#main/mime/parts/partRoles.ts'
import { replaceUpToLastGt } from '#main/mime/text/LinearScan.ts'
import {
  isBounceSubject,
  isDeliverySenderAddress,
  isMailerDaemonAddress,
  isReadReceiptFromSubject,
  isUnreadSubject,
} from './bounceSignals.ts'
import {
  extractDisposition,
  extractDsnFromBody,
  extractEmail,
  extractMdnFromBody,
  getBounceReasonFromCode,
} from './reportFields.ts'

const HARD_KEYWORDS =
  /user unknown|mailbox not found|does not exist|no such user|invalid recipient|address rejected|undeliverable|permanent/i
const SOFT_KEYWORDS =
  /mailbox full|quota exceeded|temporarily|try again|busy|deferred|delayed|not yet been delivered/i

/** A report to a list tells of hundreds of recipients; a stranger can write megabytes of them. */
const MAX_REPORT_LENGTH = 128 * 1024

export interface ReportPart {
  contentType?: string | null | undefined
  content?: string | Uint8Array | null | undefined
}

export interface ReportFacts {
  from: readonly { address?: string | null | undefined }[]
  subject?: string | null | undefined
  text?: string | null | undefined
  html?: string | null | undefined
  headers: HeaderRecord | null
  attachments: readonly ReportPart[]
}

interface BounceVerdict {
  isBounce: boolean
  structuralBounce: boolean
  isReadReceipt: boolean
  bounceType: 'hard' | 'soft' | null
  dsnStatus: string | null
  dsnCode: string | null
  originalRecipient: string | null
  bounceReason: string | null
  /** The Message-ID of the mail that a read receipt is about. */
  originalMessageId: string | null
  /** It tells that a mail has arrived, or was not read. */
  isOtherReport: boolean
}

const ORDINARY_MAIL: BounceVerdict = {
  isBounce: false,
  structuralBounce: false,
  isReadReceipt: false,
  bounceType: null,
  dsnStatus: null,
  dsnCode: null,
  originalRecipient: null,
  bounceReason: null,
  originalMessageId: null,
  isOtherReport: false,
}

/** Whether a message is a bounce or a read receipt, and what it reports. `strict` trusts only the structure of a bounce. */
export function parseBounceMessage(mail: ReportFacts, { strict = false } = {}): BounceVerdict {
  const contentType = mail.headers?.['content-type'] ?? ''
  const failedRecipients = mail.headers?.['x-failed-recipients'] ?? ''
  const structuralBounce = isStructuralBounce(mail.headers)

  if (
    isReportOf('disposition-notification', contentType) ||
    (!structuralBounce && isReadReceiptFromSubject(mail.subject) && isFromProgram(mail))
  ) {
    const text = reportText(mail)
    // Of a mail that was deleted unread, for one.
    if (!tellsOfReading(text, mail.subject)) return { ...ORDINARY_MAIL, isOtherReport: true }
    return { ...ORDINARY_MAIL, isReadReceipt: true, ...extractMdnFromBody(text) }
  }
  if (!structuralBounce && (strict || !looksLikeBounce(mail))) return { ...ORDINARY_MAIL }

  const text = reportText(mail)
  const { dsnCode, action, originalRecipient, diagnosticCode } = extractDsnFromBody(text)
  // Somebody asked to be told when the mail arrives.
  const isSuccess = action
    ? !['failed', 'delayed'].includes(action)
    : dsnCode?.startsWith('2') && !failedRecipients && !isBounceSubject(mail.subject)
  if (isSuccess) return { ...ORDINARY_MAIL, isOtherReport: true }
  const bounceType = bounceTypeOf(dsnCode, `${mail.subject ?? ''} ${text}`)
  const failure = bounceType === 'hard' ? 'failed' : 'delayed'
  return {
    ...ORDINARY_MAIL,
    isBounce: true,
    structuralBounce,
    bounceType,
    dsnStatus: action ?? failure,
    dsnCode,
    originalRecipient: originalRecipient ?? extractEmail(failedRecipients.replaceAll(',', ' ')),
    bounceReason: diagnosticCode ?? getBounceReasonFromCode(dsnCode),
  }
}

/** Told by its report type or failed-recipients header, not guessed from sender and subject. */
export function isStructuralBounce(headers: HeaderRecord | null): boolean {
  return isReportOf('delivery-status', headers?.['content-type'] ?? '') || !!headers?.['x-failed-recipients']
}

/** An absence notice or a confirmation of receipt. Exchange calls its notices generated, as other programs do theirs. */
export function isAutomaticAnswer(headers: HeaderRecord | null): boolean {
  const submitted = headers?.['auto-submitted'] ?? ''
  const isNotice = /^auto-generated/i.test(submitted) && !!headers?.['x-auto-response-suppress']
  return /^auto-replied/i.test(submitted) || isNotice || /^yes/i.test(headers?.['x-autoreply'] ?? '')
}

/** People write such subjects too, when they confirm an order or mend what reads a file. */
function isFromProgram(mail: ReportFacts): boolean {
  return (
    /^auto-/i.test(mail.headers?.['auto-submitted']?.trim() ?? '') ||
    /^[ \t]*(?:Disposition|Original-Message-ID):/im.test(reportText(mail))
  )
}

function tellsOfReading(text: string, subject: string | null | undefined): boolean {
  const disposition = extractDisposition(text)
  return disposition ? disposition === 'displayed' : !isUnreadSubject(subject)
}

function isReportOf(reportType: string, contentType: string): boolean {
  const value = contentType.toLowerCase().replaceAll('"', '')
  if (value.includes(`message/${reportType}`)) return true
  return value.includes('multipart/report') && value.includes(`report-type=${reportType}`)
}

/** The mailer daemon alone is enough; of the weaker signs it takes two. */
function looksLikeBounce({ from, subject, headers }: ReportFacts): boolean {
  const senders = extractEmailAddresses(from)
  const signs = [
    senders.some(isDeliverySenderAddress),
    isBounceSubject(subject),
    /auto-replied/i.test(headers?.['auto-submitted'] ?? ''),
  ]
  return senders.some(isMailerDaemonAddress) || signs.filter(Boolean).length >= 2
}

function bounceTypeOf(dsnCode: string | null, text: string): 'hard' | 'soft' {
  if (dsnCode?.startsWith('5')) return 'hard'
  if (dsnCode?.startsWith('4')) return 'soft'
  return !HARD_KEYWORDS.test(text) && SOFT_KEYWORDS.test(text) ? 'soft' : 'hard'
}

/** The text for people, then the machine-readable parts. */
function reportText({ text, html, attachments }: ReportFacts): string {
  const parts = attachments
    .filter(({ contentType }) => isReportType(contentType?.toLowerCase() ?? ''))
    .map(({ content }) =>
      content instanceof Uint8Array
        ? new TextDecoder().decode(content.subarray(0, MAX_REPORT_LENGTH))
        : (content ?? ''),
    )
  const shown = text || replaceUpToLastGt(html?.slice(0, MAX_REPORT_LENGTH) ?? '', /<[^>]*>/g, ' ')
  return [shown.slice(0, MAX_REPORT_LENGTH), parts.join('\n').slice(0, MAX_REPORT_LENGTH)].join('\n')
}
