import type { FetchMessageObject } from 'imapflow'
import { mailPreview } from '#main/bodies/content/MailPreviewText.ts'
import { maskName } from '#main/foundation/logRedaction.ts'
import type { MailRow } from '#main/intake/rows/MailWriteSql.ts'
import { owedCryptoColumns } from './crypto/owedCryptoWork.ts'
import {
  applyReadReceiptMark,
  detectMailKinds,
  hasEnvelope,
  type MailKinds,
  metadataRow,
  type RowPlace,
  shownBodyOf,
} from './mailColumns.ts'
import { type ParsedMessage, parseWithSimpleParser } from './parser/parsedMessage.ts'
import { bodyForTextlessSource } from './TextlessMailBody.ts'

// The row of one fetched message, for the roads that handle a mail at a time: live sync, single-mail sync and
// the read-back of an uploaded draft. The caller sets `uid_validity` and the thread, and writes the row.

/** What was found besides the columns; it goes with the row when nobody takes it. */
const kindsOfRow = new WeakMap<MailRow, MailKinds>()

/**
 * Null without an envelope. Without `parsedMessage` the source is parsed on the main thread, and a failure of that
 * is thrown. A winmail.dat among the attachments of `parsedMessage` is replaced by the files it holds.
 */
export async function getPendravellMessageForImapflowMessage(
  message: FetchMessageObject,
  accountId: number,
  mailboxId: string,
  uid: number,
  parsedMessage?: ParsedMessage | null,
): Promise<MailRow | null> {
  if (!hasEnvelope(message)) return withoutEnvelope({ accountId, mailboxId, uid })
  const parsed = parsedMessage ?? (await parseWithSimpleParser(message.source ?? ''))
  const { html, text } = shownBodyOf(parsed)
  const row: MailRow = {
    ...metadataRow(message, { accountId, mailboxId, uid }, parsed),
    mail_body: html || (message.source ? bodyForTextlessSource(message.source) : ''),
    mail_preview: mailPreview({ html, text }),
    ...owedCryptoColumns(message, parsed, true),
  }
  const kinds = detectMailKinds(row, parsed, message.envelope)
  kindsOfRow.set(row, kinds)
  applyReadReceiptMark(kinds.readReceiptMark, accountId)
  return row
}

/** For a mail that is too large to fetch now. It counts as unchecked, so its first full fetch detects its kind. */
export async function getPendravellMessageMetadataOnly(
  message: FetchMessageObject,
  accountId: number,
  mailboxId: string,
  uid: number,
): Promise<MailRow | null> {
  const place = { accountId, mailboxId, uid }
  return hasEnvelope(message) ? metadataRow(message, place, null) : withoutEnvelope(place)
}

function withoutEnvelope({ accountId, mailboxId, uid }: RowPlace): null {
  console.error(
    `[MailParser] No envelope for uid=${uid}, account=${accountId}, folder=${maskName(mailboxId)}`,
  )
  return null
}

export function isStructuralBounce(row: MailRow): boolean {
  return kindsOfRow.get(row)?.structuralBounce ?? false
}

/** What `newsletterEntryOf` takes, once; null for a mail that is no newsletter. */
export function takeNewsletterMail(row: MailRow): MailKinds['newsletter'] {
  const kinds = kindsOfRow.get(row)
  if (kinds) kindsOfRow.set(row, { ...kinds, newsletter: null })
  return kinds?.newsletter ?? null
}
