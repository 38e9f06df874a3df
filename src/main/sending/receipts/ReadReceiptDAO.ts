import type { StoredAuthResults } from '#main/authenticity/shared/bimiEligibility.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { positiveInt } from '#main/foundation/positiveInt.ts'
import { readSetting } from '#main/foundation/settings.ts'
import { getOwnAddressesForAccount } from '#main/localCopy/accounts/OwnAddresses.ts'
import type { ReadStatus, ReceiptRequestState } from '../channels.ts'
import { sendingSettings } from '../settings.ts'
import {
  judgeReceiptRequest,
  normalizeReceiptBehavior,
  type ReceiptBehavior,
  type ReceiptFacts,
  type ReceiptVerdict,
  receiptAction,
} from '../shared/MdnRequestPolicy.ts'

export interface ReceiptRequest extends ReceiptVerdict {
  mailAccountId: number
  messageId: string
  subject: string
  date: number
  behavior: ReceiptBehavior
}

interface ReceiptRow {
  date: number
  original_recipient: string | null
}

/** Also another copy of the mail, and by another device before this one first saw it. */
const IS_ANSWERED = `EXISTS (
  SELECT 1 FROM mails copy WHERE copy.mail_account_id = m.mail_account_id AND copy.mail_identity = m.mail_identity
    AND (copy.mdn_response_sent = 1 OR copy.flags LIKE '%mdnsent"%'))`

/** From Local Folders, nobody can answer a request. */
const REQUEST_OF_MAIL = `
  SELECT m.mail_account_id, m.message_id, m.subject, m.date, m.mail_from AS mailFrom,
    iif(a.account_type = 'local', NULL, m.mdn_requested) AS requested,
    ${IS_ANSWERED} AS responseSent, m.is_bounce AS isBounce, m.is_read_receipt AS isReadReceipt,
    m.is_from_blocked_sender AS isFromBlockedSender, mb.special_use AS folderRole,
    m.auth_spf_result, m.auth_spf_domain, m.auth_dkim_result, m.auth_dkim_domain, m.auth_dmarc_result, m.auth_dmarc_domain
  FROM mails m LEFT JOIN mailboxes mb ON mb.id = m.mailbox_id LEFT JOIN mail_accounts a ON a.id = m.mail_account_id
  WHERE m.pid = ?`

const SENT_MAIL = `
  SELECT m.pid, m.has_read_receipt FROM mails m JOIN mailboxes mb ON mb.id = m.mailbox_id
  WHERE m.mail_account_id = @accountId AND m.message_id IN (@given, @bare, @bracketed) AND mb.special_use LIKE '%sent%'`

/** How a receipt may name its mail, the surest way first. */
const NAMES_THE_MAIL = [
  'original_message_id IN (@given, @bare, @bracketed)',
  'in_reply_to IN (@given, @bare, @bracketed)',
  'instr(mail_references, @bare) > 0',
]

/**
 * The plus signs keep the planner on the small indexes of receipts. By the date or the account
 * alone it would walk every mail of the account to find that there is no receipt.
 */
const RECEIPTS = 'FROM mails WHERE is_read_receipt = 1 AND +mail_account_id = @accountId'

const UNREAD: ReadStatus = { hasBeenRead: false, readAt: null, readBy: null }

/** The first receipt for a mail counts. False when the mail is in no Sent folder; never throws. */
export function markSentMailAsReadByReceipt(
  messageId: string | null | undefined,
  accountId: number,
  readDate?: Date | number | string | null,
  reader?: string | null,
): boolean {
  if (!messageId || !accountId) return false
  const mark = () => {
    const mail = db
      .prepare<object, { pid: number; has_read_receipt: number }>(SENT_MAIL)
      .get({ accountId, ...formsOf(messageId) })
    if (!mail) console.log('[ReadReceipt] No sent mail found with message_id:', messageId)
    if (!mail || mail.has_read_receipt === 1) return mail !== undefined
    const when = readDate ?? new Date()
    db.prepare(
      'UPDATE mails SET has_read_receipt = 1, read_receipt_date = @date, read_receipt_by = @reader WHERE pid = @pid',
    ).run({
      pid: mail.pid,
      date: when instanceof Date ? when.toISOString() : String(when),
      reader: reader || null,
    })
    return true
  }
  return guarded('[ReadReceipt] Failed to mark sent mail as read:', mark, false)
}

/** The request was answered or dismissed, for good. */
export function markMdnResponseSent(pid: number): void {
  db.prepare('UPDATE mails SET mdn_response_sent = 1 WHERE pid = ?').run(pid)
}

/** Judged from what the database holds; null without such a mail. */
export function receiptRequestOfMail(pid: unknown): ReceiptRequest | null {
  type Row = ReceiptFacts &
    StoredAuthResults & {
      mail_account_id: number
      message_id: string | null
      subject: string | null
      date: number
    }
  const row = db.prepare<[number | null], Row>(REQUEST_OF_MAIL).get(positiveInt(pid))
  if (!row) return null
  const ownAddresses = row.requested ? getOwnAddressesForAccount(row.mail_account_id) : []
  return {
    ...judgeReceiptRequest({ ...row, ownAddresses, auth: row }),
    mailAccountId: row.mail_account_id,
    messageId: row.message_id ?? '',
    subject: row.subject ?? '',
    date: row.date,
    behavior: normalizeReceiptBehavior(readSetting(sendingSettings.incomingMdnBehavior)),
  }
}

export function receiptRequestState(pid: unknown): ReceiptRequestState {
  const request = receiptRequestOfMail(pid)
  const action = request ? receiptAction(request.verdict, request.behavior) : 'none'
  if (!request || action === 'none')
    return { action, address: null, sender: null, otherAddress: false, heldBack: false }
  const { address, sender, reason, behavior } = request
  return {
    action,
    address,
    sender,
    otherAddress: reason === 'other-address',
    heldBack: behavior === 'always' && action === 'ask',
  }
}

/** Newest first. */
export function findReadReceiptPids(messageId: string, accountId: number): number[] {
  return db
    .prepare<object, { pid: number }>(
      `SELECT pid ${RECEIPTS} AND original_message_id = @messageId ORDER BY +date DESC`,
    )
    .all({ accountId, messageId })
    .map(({ pid }) => pid)
}

/** By the earliest receipt. */
export function getReadReceiptStatus(messageId: string, accountId: number): ReadStatus {
  const forms = formsOf(messageId)
  for (const condition of forms.bare ? NAMES_THE_MAIL : []) {
    const receipt = db
      .prepare<object, ReceiptRow>(
        `SELECT date, original_recipient ${RECEIPTS} AND ${condition} ORDER BY +date LIMIT 1`,
      )
      .get({ accountId, ...forms })
    if (receipt) return readBy(receipt)
  }
  return UNREAD
}

/** One query for a page of a list; it finds only receipts that report the Message-ID as it is given. */
export function getReadReceiptStatusBatch(
  messageIds: readonly string[],
  accountId: number,
): Record<string, ReadStatus> {
  const receipts = db
    .prepare<object, ReceiptRow & { id: string }>(
      `SELECT original_message_id AS id, MIN(date) AS date, original_recipient ${RECEIPTS}
       AND original_message_id IN (SELECT value FROM json_each(@ids)) GROUP BY original_message_id`,
    )
    .all({ accountId, ids: JSON.stringify(messageIds) })
  return Object.fromEntries([
    ...messageIds.map(id => [id, UNREAD]),
    ...receipts.map(receipt => [receipt.id, readBy(receipt)]),
  ])
}

function readBy({ date, original_recipient }: ReceiptRow): ReadStatus {
  return { hasBeenRead: true, readAt: date ? new Date(date).toJSON() : null, readBy: original_recipient }
}

function formsOf(given: string) {
  const bare = given.replace(/^<|>$/g, '')
  return { given, bare, bracketed: `<${bare}>` }
}
