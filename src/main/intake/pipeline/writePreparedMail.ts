import { readFirstReading } from '#main/arrivals/appearance.ts'
import { newRowNotes } from '#main/arrivals/waitingArrivals.ts'
import { saveAttachments } from '#main/attachments/rows/attachmentRows.ts'
import { AUTH_RESULT_COLUMN_NAMES } from '#main/authenticity/AuthenticationResultsParser.ts'
import { draftOwesServer, draftRevision } from '#main/compose/upload/DraftUploadDebt.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { shouldPreserveLocalBcc } from '#main/foundation/addresses/addressHeaders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { flagColorForServerFlags } from '#main/foundation/flags/flagColors.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { compareMails, traitsOf } from '#main/identity/compareMails.ts'
import { inheritBodiesOfCopies } from '#main/localCopy/mails/bodiesOfCopies.ts'
import { withoutLongBody } from '#main/localCopy/mails/longBodies.ts'
import {
  addMailInDB,
  applyDerivedMailColumns,
  updateMailByPidInDB,
} from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import type { ExistingRow } from '#main/localCopy/mails/rowLookups.ts'
import { dropQueueOwnedFlagColumns } from '#main/localCopy/queue/PendingFlagActions.ts'
import { REPORT_COLUMNS } from '../mailKind.ts'
import { awaitsSentCopy, marksOfSentMail } from './marksOfSentMail.ts'
import { type FetchedFrom, type NewerHere, newerHere } from './newerHere.ts'
import type { PreparedMailItem } from './prepareMailWrite.ts'
import { decideRows, type RowDecision } from './rowOfMail.ts'

// The second step, for one mail: its row in `mails`, and those of a new mail's files.

const ENVELOPE_COLUMNS = [
  ...['uid', 'mailbox_id', 'uid_validity', 'size', 'flags', 'date', 'subject', 'mail_to', 'mail_from'],
  ...['mail_sender', 'mail_cc', 'mail_bcc', 'mail_replyto', 'in_reply_to'],
]
const BODY_COLUMNS = ['mail_body', 'body_search_text', 'mail_preview', 'crypto_content_status']
const DRAFT_CONTENT_COLUMNS = [
  ...[
    'subject',
    'mail_to',
    'mail_from',
    'mail_sender',
    'mail_cc',
    'mail_bcc',
    'mail_replyto',
    'in_reply_to',
    'date',
    'mdn_requested',
  ],
  ...BODY_COLUMNS,
]
const REACTION_COLUMNS = ['is_reaction', 'reaction_emoji', 'reaction_parent_message_id', 'reaction_source']

export interface WriteResult {
  pid: number
  /** "dup-inserted": a second copy in the folder. "ignored": a uniqueness rule swallowed the insert. */
  action: 'inserted' | 'dup-inserted' | 'updated' | 'ignored'
  /** For "ignored": a queued move may tie the mail to its row. If it does not, the mail has to be fetched again. */
  awaitsMove?: boolean
  /** The mail was in its folder when that was first read: nobody acts on it. */
  wasThere?: boolean
  /** For "updated": the draft's local revision at the write, and whether its content was left alone. */
  draftRevision?: number
  draftContentKept?: boolean
  /** What `postWriteWork.ts` has to store before anybody reads the mail. */
  longBody?: MailRow
}

/** Throws on a database error. */
export function writePreparedMail(item: PreparedMailItem, fetchedFrom: FetchedFrom): WriteResult {
  const { mailAccount, mailboxId } = fetchedFrom
  const [decision] = decideRows([item], mailAccount.id, mailboxId) as [RowDecision]
  if (decision.kind === 'wait') return { pid: decision.pid, action: 'ignored', awaitsMove: true }
  if (decision.kind === 'update') return updateRow(item, decision.row, fetchedFrom)

  item.row.message_id = decision.storedId
  if (!decision.isSecondCopy) inheritBodiesOfCopies(mailAccount.id, mailboxId, [item])
  const wasThere = readFirstReading(mailboxId)(item)
  const { pid, inserted, longBody } = insertWithAttachments(item, wasThere)
  if (!inserted) return { pid, action: 'ignored' }
  const action = decision.isSecondCopy ? 'dup-inserted' : 'inserted'
  return { pid, action, wasThere, ...(longBody && { longBody }) }
}

/** In one transaction: after a crash in between, no later pass would store the attachment rows. */
function insertWithAttachments(item: PreparedMailItem, wasThere: boolean) {
  const { message, parsed } = item
  const { row, longBody } = withoutLongBody(applyDerivedMailColumns(item.row))
  return db.transaction(() => {
    const added = addMailInDB(row)
    if (added.inserted) {
      for (const { sql, params = [] } of newRowNotes(item, wasThere)) prepared(db, sql).run(...params)
      guarded('saveAttachments (new) failed:', () => saveAttachments(message, added.pid, parsed))
    }
    return { ...added, longBody }
  })()
}

function updateRow(item: PreparedMailItem, row: ExistingRow, fetchedFrom: FetchedFrom): WriteResult {
  const { pid } = row
  const newer = newerHere([pid], fetchedFrom)(pid)
  const queueMarks = marksOfSentMail(row, fetchedFrom.mailAccount.id)
  const payload = buildUpdatePayloadForExisting(item, row, queueMarks ? { ...newer, flags: true } : newer)
  const revision = draftRevision(pid)
  const isDraft = revision > 0 || draftOwesServer(pid)
  const { row: updates, longBody } = isDraft ? { row: payload } : withoutLongBody(payload)
  db.transaction(() => {
    updateMailByPidInDB(pid, updates)
    queueMarks?.()
  })()
  return {
    pid,
    action: 'updated',
    draftRevision: revision,
    draftContentKept: newer.draftContent,
    ...(longBody && { longBody }),
  }
}

/** What a fetched mail changes in its row. Its id, thread and crypto verdicts are never among it. */
export function buildUpdatePayloadForExisting(
  item: PreparedMailItem,
  existing: ExistingRow,
  newer: NewerHere,
): MailRow {
  const row = item.row
  const payload: MailRow = {
    ...pick(row, ENVELOPE_COLUMNS),
    flag_color: flagColorForServerFlags(parseRowJsonArray(row.flags), existing.flag_color, !newer.color),
    ...buildContentPayload(item, existing),
  }
  const storedBcc = JSON.stringify(parseRowJsonArray(existing.mail_bcc))
  if (shouldPreserveLocalBcc(storedBcc, String(row.mail_bcc))) delete payload.mail_bcc
  if (newer.flags) dropQueueOwnedFlagColumns(payload)
  if (newer.draftContent) {
    for (const column of DRAFT_CONTENT_COLUMNS) delete payload[column]
  }
  return payload
}

/** The part of it that a body brings, also one that is fetched later. */
export function buildContentPayload(item: PreparedMailItem, existing: ExistingRow): MailRow {
  const row = item.row
  const isRead = !item.metadataOnly && !item.deferredForBackground
  // A row that waited for its UID may have got that of another mail with its Message-ID, which must not show its text.
  const likeness = compareMails(traitsOf(existing), traitsOf(row))
  const isAnotherMail = likeness === 'different'
  // Without the passphrase, nothing would open what the server has. What is readable of it stays, as that of a mail just sent.
  const isItsClosedForm =
    existing.isOpened === 1 &&
    ['pending', 'unfetched'].includes(String(row.crypto_content_status)) &&
    (likeness === 'same' || (!isAnotherMail && awaitsSentCopy(existing)))
  const bodyColumns = isItsClosedForm ? ['crypto_content_status'] : BODY_COLUMNS
  return pick(row, [
    // The envelope has no References: a fetch without the header must not wipe them, and the one with it brings them.
    ...(row.mail_references === '[]' ? [] : ['mail_references']),
    ...(row.delivered_to ? ['delivered_to'] : []),
    // Nor does it name everybody.
    ...(row.sender_email ? ['sender_email', 'mail_from', 'mail_sender', 'mail_replyto'] : []),
    ...(row.first_recipient_email ? ['first_recipient_email', 'mail_to', 'mail_cc'] : []),
    ...(!item.metadataOnly || isAnotherMail ? bodyColumns : []),
    ...(row.auth_checked === 1 ? AUTH_RESULT_COLUMN_NAMES : []),
    ...(!existing.priority && row.priority ? ['priority'] : []),
    ...(isRead && (!existing.bounce_checked || row.is_read_receipt || row.dsn_status) ? REPORT_COLUMNS : []),
    ...(isRead ? [...REACTION_COLUMNS, 'mdn_requested'] : []),
  ])
}

function pick(row: MailRow, columns: readonly string[]): MailRow {
  return Object.fromEntries(columns.flatMap(column => (column in row ? [[column, row[column]]] : [])))
}
