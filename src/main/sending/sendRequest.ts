/*
 * Turns a mail submitted by a page into a typed request, or into the reason why it must not leave.
 * Lists, names and crypto options arrive as JSON text and are read here, and missing or blank
 * values become empty strings, empty lists or null. Damaged lists and names fall back to empty,
 * whereas unreadable crypto options stop the mail. The recipients are counted first, then the
 * options are read, and last comes the check whether the mail may leave as plain text.
 */
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { parsedJson, parseRowJsonObject } from '#main/foundation/rowShaping.ts'
import { t } from '#main/i18n/mainI18n.ts'
import type { PostSendAction, SendAttachment, SendCryptoOptions, SubmittedMail } from './channels.ts'
import { normalizeSendCryptoOptions } from './crypto/sendCryptoOptions.ts'
import { plaintextRefusal } from './protection/confidential.ts'
import { isPostSendActionKind } from './sendChecks.ts'

/** One mail to be sent; `SubmittedMail` explains the fields. */
export interface SendRequest {
  mail_account_id: number
  mail_body: string
  subject: string
  from: string
  to: string[]
  cc?: string[]
  bcc?: string[]
  replyTo?: string[]
  inReplyTo?: string | null
  forwardedOf?: string | null
  attachments?: SendAttachment[]
  pgpOptions?: SendCryptoOptions | null
  requestReadReceipt?: boolean
  /** By lower-case address. */
  recipientNames?: Record<string, string> | null
  postSendAction?: PostSendAction | null
  /**
   * The account that holds the answered or forwarded mail, which may differ from the sending one.
   */
  originalAccountId?: number | null
  /**
   * The Message-ID is derived from this draft when the mail is made ready for the outbox.
   */
  draftPid?: number | null
  composeBody?: string | null
  /** Further header fields. A mail that has to wait in the outbox leaves without them. */
  headers?: Record<string, string>
}

/** A page's mail as a request, or the reason why it must not leave. */
export function readSubmittedMail(mail: SubmittedMail): { request: SendRequest } | { error: string } {
  const request = {
    mail_account_id: Number(mail.mail_account_id),
    mail_body: String(mail.mail_body ?? ''),
    subject: String(mail.subject ?? ''),
    from: String(mail.from ?? ''),
    to: addressList(mail.to, 'to'),
    cc: addressList(mail.cc, 'cc'),
    bcc: addressList(mail.bcc, 'bcc'),
    replyTo: addressList(mail.replyTo, 'replyTo'),
    inReplyTo: mail.inReplyTo || null,
    forwardedOf: mail.forwardedOf || null,
    attachments: safeParseJsonArray<SendAttachment>(mail.attachmentsJson, 'attachmentsJson'),
    requestReadReceipt: Boolean(mail.requestReadReceipt),
    recipientNames: safeParseNameMap(mail.recipientNamesJson),
    postSendAction: isPostSendActionKind(mail.postSendAction) ? mail.postSendAction : null,
    originalAccountId: positiveInt(mail.originalAccountId),
    draftPid: positiveInt(mail.draftPid),
    composeBody: typeof mail.composeBody === 'string' ? mail.composeBody : null,
  }
  // Blank entries are already gone, so a `to` of `["", " "]` with no cc or bcc counts as 0 and is
  // refused.
  if (request.to.length + request.cc.length + request.bcc.length === 0) {
    console.error('send-smtp-mail: No valid recipients provided')
    return { error: 'No valid recipients provided' }
  }
  const pgpOptions = parseCryptoOptions(mail.pgpOptionsJson)
  if (pgpOptions === 'unreadable') return { error: t('compose.cryptoError.optionsUnreadable') }
  // Only this check sees the draft removed when the mail began plain; the returned request keeps
  // its `draftPid`.
  const content = {
    ...request,
    sourcePid: mail.contentSourcePid,
    draftPid: mail.beganPlain === true ? null : request.draftPid,
  }
  const error = plaintextRefusal(content, pgpOptions, mail.plaintextConfirmed)
  return error ? { error } : { request: { ...request, pgpOptions } }
}

/** Options that cannot be read may have asked for encryption, so they never count as none. */
export function parseCryptoOptions(json: string | null | undefined): SendCryptoOptions | null | 'unreadable' {
  if (!json) return null
  const parsed = parsedJson(json)
  // Text that parses is normalized even when it is the JSON value `null`; only a failed parse
  // counts as unreadable.
  if (parsed !== undefined) return normalizeSendCryptoOptions(parsed)
  console.error('Failed to parse pgpOptionsJson')
  return 'unreadable'
}

/**
 * Drops entries that are not strings or are blank, but leaves the kept ones untrimmed. `field`
 * serves only the log.
 */
export function addressList(json: string | null | undefined, field: string): string[] {
  return safeParseJsonArray(json, field).filter(
    (entry): entry is string => typeof entry === 'string' && entry.trim() !== '',
  )
}

function safeParseJsonArray<T = unknown>(json: string | null | undefined, field: string): T[] {
  // The text `undefined` is what a missing value becomes when turned into a string, so it is no
  // parse failure.
  if (!json || json === 'undefined') return []
  const parsed = parsedJson(json)
  if (parsed === undefined) console.error(`Failed to parse ${field} JSON:`, String(json).slice(0, 100))
  // Valid JSON that is no array, such as `{}`, also gives an empty list, without a log line.
  return Array.isArray(parsed) ? parsed : []
}

/**
 * Keys are trimmed and put in lower case for lookup by address. Pairs without an address or a name
 * drop out, and of two keys that differ only in case the later one wins.
 */
function safeParseNameMap(json: string | null | undefined): Record<string, string> | null {
  const entries = Object.entries(parseRowJsonObject(json))
    .map(([address, name]) => [address.trim().toLowerCase(), String(name ?? '').trim()])
    .filter(([address, name]) => address && name)
  return entries.length > 0 ? Object.fromEntries(entries) : null
}
