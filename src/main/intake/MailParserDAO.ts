import type { FetchMessageObject } from 'imapflow'
import { owedCryptoColumns } from '#main/decryption/owedCryptoWork.ts'
import { maskName } from '#main/foundation/log/logRedaction.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import { mailPreview } from '#main/mime/content/MailPreviewText.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { parseMessage } from '#main/mime/parser/parseMessage.ts'
import { shownBodyOf } from '#main/mime/shownBody.ts'
import { bodyForTextlessSource } from '#main/mime/TextlessMailBody.ts'
import { applyReadReceiptMark, detectMailKinds, hasEnvelope, metadataRow } from './mailColumns.ts'

/**
 * The row of one fetched message for a caller that writes it itself, outside the write pipeline; `uid_validity`
 * and the thread are the caller's to set.
 *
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
  if (!hasEnvelope(message)) {
    console.error(
      `[MailParser] No envelope for uid=${uid}, account=${accountId}, folder=${maskName(mailboxId)}`,
    )
    return null
  }
  const parsed = parsedMessage ?? (await parseMessage(message.source ?? Buffer.alloc(0)))
  const { html, text } = shownBodyOf(parsed)
  const row: MailRow = {
    ...metadataRow(message, { accountId, mailboxId, uid }, parsed),
    mail_body: html || (message.source ? bodyForTextlessSource(message.source) : ''),
    mail_preview: mailPreview({ html, text }),
    ...owedCryptoColumns(message, parsed, true),
  }
  const kinds = detectMailKinds(row, parsed, message.envelope)
  applyReadReceiptMark(kinds.readReceiptMark, accountId)
  return row
}
