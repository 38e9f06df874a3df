import type { MessageAddressObject, MessageEnvelopeObject } from 'imapflow'
import { hadRowBefore } from '#main/arrivals/appearance.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { withTransactionLock } from '#main/database/sqliteTransactions.ts'
import { guarded } from '#main/foundation/failures.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { findAccount } from '#main/localCopy/accounts/MailAccountDAO.ts'
import { updateMailOnWorker } from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import type { ParsedMessage } from '#main/mime/parser/parsedMessage.ts'
import { recordNewsletterMail } from './kinds/NewsletterArrival.ts'
import { applyReadReceiptMark } from './mailColumns.ts'
import { type DetectedKinds, readKinds } from './pipeline/prepareMailWrite.ts'

// Whether a stored mail is a report, a receipt or a newsletter, and what follows from it.

export const REPORT_COLUMNS = [
  ...['is_bounce', 'bounce_type', 'dsn_status', 'dsn_code', 'original_recipient', 'bounce_reason'],
  ...['is_read_receipt', 'original_message_id', 'bounce_checked'],
]
const STORED_ENVELOPE = `SELECT mail_account_id, message_id, in_reply_to, subject, date, flags, mail_from, mail_to, mail_cc
  FROM mails WHERE pid = ?`

/** What kind of mail it is may show only once its content is decrypted. `content` comes with the outer header. */
export async function storeKindOfOpened(pid: number, content: ParsedMessage): Promise<void> {
  const mail = storedEnvelopeOf(pid)
  const mailAccount = mail && findAccount(mail.accountId)
  if (!mailAccount || mailAccount.account_type === 'local') return
  const row: MailRow = { ...mail.row }
  const kinds = readKinds(row, content, mail.envelope, mailAccount)
  if (row.is_bounce || row.is_read_receipt) {
    const columns = REPORT_COLUMNS.flatMap(column => (column in row ? [[column, row[column]]] : []))
    await withTransactionLock(() => updateMailOnWorker(pid, Object.fromEntries(columns)))
  }
  await recordDetectedKinds(pid, kinds, mailAccount.id, false)
}

/** The envelope as the row keeps it, for a message that came without a server's. */
export function storedEnvelopeOf(pid: number) {
  const mail = db.prepare<[number], Record<string, unknown>>(STORED_ENVELOPE).get(pid)
  if (!mail) return null
  const { subject, in_reply_to, date, flags } = mail
  const addresses = (column: string) => parseRowJsonArray<MessageAddressObject>(mail[column])
  const envelope: MessageEnvelopeObject = {
    date: new Date(Number(date)),
    subject: String(subject ?? ''),
    messageId: String(mail.message_id ?? ''),
    inReplyTo: String(in_reply_to ?? ''),
    from: addresses('mail_from'),
    to: addresses('mail_to'),
    cc: addresses('mail_cc'),
  }
  const accountId = Number(mail.mail_account_id)
  return { accountId, envelope, row: { mail_account_id: accountId, in_reply_to, date, flags } as MailRow }
}

/** Under the lock, or the main thread would stand still until another folder's batch is written. */
export async function recordDetectedKinds(
  pid: number,
  item: Pick<DetectedKinds, 'readReceiptMark' | 'newsletterUpsert'>,
  accountId: number,
  inserted: boolean,
) {
  const { readReceiptMark, newsletterUpsert } = item
  if (!readReceiptMark && !newsletterUpsert) return
  await guarded('Newsletter upsert failed (non-critical):', () =>
    withTransactionLock(() => {
      applyReadReceiptMark(readReceiptMark, accountId)
      if (newsletterUpsert)
        recordNewsletterMail(pid, newsletterUpsert, { isMarked: inserted, isCounted: hadRowBefore(pid) })
    }),
  )
}
