import type { MailComposerAttachment, MailComposerOptions } from 'nodemailer/lib/mail-composer'
import { detectMimeType } from 'nodemailer/lib/mime-funcs'
import { storesForReading } from '#main/attachments/stores/OutgoingStores.ts'
import {
  extractEmailAddress,
  namedRecipient,
  singleLine,
} from '#main/foundation/addresses/outgoingAddresses.ts'
import { t } from '#main/i18n/mainI18n.ts'
import { loadReferenceContext } from '#main/identity/MailIdentityDAO.ts'
import { buildThreadingHeaders } from '#main/mime/content/headerValues.ts'
import type { SendAttachment } from './channels.ts'
import { addHeaderFields } from './crypto/protectedForms.ts'
import type { SendRequest } from './sendRequest.ts'
import { type Envelope, type MessageContent, writeMessage } from './writeMessage.ts'

/** A request with what only the app's own senders set. */
export interface OutgoingMail extends SendRequest {
  /** With angle brackets; without it the send makes one. */
  messageId?: string
  /** Set when others have the mail already, and its copy is in Sent: whom To and Cc name all the same. */
  named?: { to: string[]; cc: string[] }
  /** Hears whom the mail has not reached, as soon as the server has taken it for others. */
  noteUnreached?: (addresses: readonly string[]) => void
  /** Further bodies, after the text and the HTML. */
  alternatives?: { contentType: string; content: string; contentDisposition?: string }[]
  reaction?: { emoji: string; parentMessageId: string }
}

type AddressFields = Pick<SendRequest, 'from' | 'to' | 'cc' | 'bcc' | 'replyTo' | 'recipientNames'>

/** The send sets these itself. */
const RESERVED_HEADER_NAMES = ['disposition-notification-to', 'autocrypt', 'autocrypt-gossip']

export function assembleMessage(mail: OutgoingMail, messageId: string): MessageContent {
  const headers = acceptedCallerHeaders(mail.headers)
  if (mail.requestReadReceipt && mail.from)
    headers['Disposition-Notification-To'] = singleLine(extractEmailAddress(mail.from))
  return {
    ...assembledAddresses({ ...mail, ...mail.named }),
    subject: mail.subject,
    messageId,
    ...threadingHeaders(mail.mail_account_id, mail.inReplyTo, mail.originalAccountId),
    written: { html: mail.mail_body },
    alternatives: mail.alternatives?.map(({ contentType, content, contentDisposition }) => ({
      contentType,
      content,
      headers: contentDisposition ? { 'Content-Disposition': contentDisposition } : undefined,
    })),
    attachments: (mail.attachments ?? []).flatMap(composerAttachment),
    headers,
  }
}

export function assembledAddresses({
  from,
  to,
  cc = [],
  bcc = [],
  replyTo = [],
  recipientNames,
}: AddressFields): MailComposerOptions {
  const named = (list: string[]) => list.map(entry => namedRecipient(entry, recipientNames))
  return {
    from: namedRecipient(from),
    to: to.length + cc.length === 0 && bcc.length > 0 ? 'undisclosed-recipients:;' : named(to),
    cc: named(cc),
    bcc: named(bcc),
    replyTo: named(replyTo),
  }
}

export function threadingHeaders(
  accountId: number,
  inReplyTo: string | null | undefined,
  recordedAccountId?: number | null,
): { inReplyTo?: string; references?: string } {
  if (!inReplyTo) return {}
  const headers = buildThreadingHeaders(
    inReplyTo,
    loadReferenceContext(accountId, inReplyTo, recordedAccountId),
  )
  return { inReplyTo: headers.inReplyToFull || undefined, references: headers.referencesHeader || undefined }
}

export function composerAttachment(attachment: SendAttachment): MailComposerAttachment[] {
  const { filename, content, cid, contentDisposition, encoding } = attachment
  const path = attachment.path || attachment.filePath
  const contentType = attachment.contentType || typeOfSingleFile(filename || path || '')
  if (!path && content === undefined) return []
  const source = path
    ? { path }
    : { content: typeof content === 'string' ? content : Buffer.from(content!), encoding }
  return [{ filename: filename && singleLine(filename), cid, contentType, contentDisposition, ...source }]
}

/** The composer takes a saved web page for a mail, and "a.gzip" for several parts: such a file would arrive in pieces or empty. */
function typeOfSingleFile(name: string): string | undefined {
  const isTakenApart = /^(?:message|multipart)\//.test(detectMimeType(name)) && !/\.eml$/i.test(name)
  return isTakenApart ? 'application/octet-stream' : undefined
}

/**
 * The composer leaves out whom it can't read as one address, and goes on. Returns the text for the
 * user about the first of them, or about a missing sender.
 */
export async function addressRefusal({
  from,
  to,
  cc,
  bcc,
  replyTo,
}: MailComposerOptions): Promise<string | null> {
  const header = await addressHeader({ from, to: [to, cc, bcc, replyTo].flatMap(list => list ?? []) })
  const refused = header.getRefusedAddresses()
  const address = refused.from || refused.to[0]
  if (address) return t('compose.recipients.invalid', { address })
  return header.getEnvelope().from ? null : t('compose.problems.noSender')
}

export async function envelopeOf(mail: AddressFields): Promise<Envelope> {
  const { from, to, cc, bcc } = assembledAddresses(mail)
  const envelope = (await addressHeader({ from, to, cc, bcc })).getEnvelope()
  return { from: envelope.from || '', to: envelope.to }
}

async function addressHeader(fields: Pick<MailComposerOptions, 'from' | 'to' | 'cc' | 'bcc'>) {
  const { default: MimeNode } = await import('nodemailer/lib/mime-node')
  return new MimeNode('text/plain').setHeader(fields)
}

/**
 * Reads the attachments' files. A mail that leaves names everybody in its envelope and nobody in a Bcc field, and
 * throws for an address that can't be used. With `keepBcc` it is the sender's own copy, which may be unfinished.
 */
export async function compileMessage(
  content: MessageContent,
  { keepBcc = false, willBeSigned = false } = {},
): Promise<{ raw: Buffer; envelope: Envelope }> {
  const refusal = keepBcc ? null : await addressRefusal(content)
  if (refusal) throw new Error(refusal)
  return writeMessage(content, { keepBcc, willBeSigned, stores: storesForReading() })
}

/** The folded Bcc field, which only the sender's own copy carries; null without such recipients. */
export async function extractBccHeaderBlock(bcc: MailComposerOptions['bcc']): Promise<string | null> {
  const { raw } = await compileMessage({ from: 'nobody@sender.invalid', bcc, text: '' }, { keepBcc: true })
  return /^bcc:.*(?:\r\n[ \t].*)*/im.exec(raw.toString())?.[0] ?? null
}

export function withBccHeaderForSentCopy(raw: Buffer, block: string | null): Promise<Buffer> {
  return addHeaderFields(raw, block ? [block] : [])
}

function acceptedCallerHeaders(headers: Record<string, string> = {}): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers)
      .map(([name, value]) => [singleLine(name), singleLine(value)] as const)
      .filter(
        ([name, value]) =>
          value && /^[a-z0-9-]+$/i.test(name) && !RESERVED_HEADER_NAMES.includes(name.toLowerCase()),
      ),
  )
}
