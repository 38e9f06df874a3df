import { readFirstReading } from '#main/arrivals/appearance.ts'
import { newRowNotes } from '#main/arrivals/waitingArrivals.ts'
import { saveAttachments } from '#main/attachments/rows/attachmentRows.ts'
import { AUTH_RESULT_COLUMN_NAMES } from '#main/authenticity/AuthenticationResultsParser.ts'
import { draftOwesServer, draftRevision } from '#main/compose/upload/DraftUploadDebt.ts'
import { isDraftOnlyHere } from '#main/compose/upload/draftsOnlyHere.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { shouldPreserveLocalBcc } from '#main/foundation/addresses/addressHeaders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { flagColorForServerFlags } from '#main/foundation/flags/flagColors.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'
import { compareMails, isSurelyAnother, storedTraitsOf, traitsOf } from '#main/identity/compareMails.ts'
import { storedIdsFor } from '#main/identity/namesakes.ts'
import { withDupUidSuffix } from '#main/identity/storedId.ts'
import { findById } from '#main/localCopy/folders/MailboxDAO.ts'
import { inheritBodiesOfCopies } from '#main/localCopy/mails/bodiesOfCopies.ts'
import { withoutLongBody } from '#main/localCopy/mails/longBodies.ts'
import {
  addMailInDB,
  applyDerivedMailColumns,
  updateMailByPidInDB,
} from '#main/localCopy/mails/MailWriteDAO.ts'
import type { MailRow } from '#main/localCopy/mails/MailWriteSql.ts'
import {
  type ExistingRow,
  fetchedMailKey,
  findExistingMailsBatch,
  findRowsOfFetchedMails,
  rowsOnUids,
} from '#main/localCopy/mails/rowLookups.ts'
import { dropQueueOwnedFlagColumns } from '#main/localCopy/queue/PendingFlagActions.ts'
import { isAwaitedByQueuedMove, queuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import { hasOpenDraftAppend } from '#main/queue/PendingAppends.ts'
import { REPORT_COLUMNS } from '../mailKind.ts'
import { marksOfSentMail } from './marksOfSentMail.ts'
import { type FetchedFrom, type NewerHere, newerHere } from './newerHere.ts'
import type { PreparedMailItem } from './prepareMailWrite.ts'

// The second step: which row a prepared mail becomes. It writes `mails`, and a new mail's attachment rows.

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
  /** What the follow-up work has to store before anybody reads the mail. */
  longBody?: MailRow
}

/** Throws on a database error. */
export function writePreparedMail(item: PreparedMailItem, fetchedFrom: FetchedFrom): WriteResult {
  const { mailAccount, mailboxId } = fetchedFrom
  const row = item.tempMessage
  const { existing, target } = findRowOfMail(item, mailAccount.id, mailboxId)
  // It may be the copy that a move which was cut off has left. The queue ties it to its row; stored, it would show twice.
  if (existing && queuedMovePidsForSync(db).has(existing.pid)) {
    return { pid: existing.pid, action: 'ignored', awaitsMove: true }
  }
  if (target) return updateRow(item, target, fetchedFrom)
  // Or it is what an upload without an answer has left of a draft: shown beside the draft, it could be written on.
  const mayBeOwn =
    existing && isDraftOnlyHere(existing.pid) && hasOpenDraftAppend(db, mailAccount.id, item.messageId)
  if (mayBeOwn || isAwaitedByQueuedMove(db, mailboxId, item.messageId))
    return { pid: 0, action: 'ignored', awaitsMove: true }

  const [storedId] = storedIdsFor(mailAccount.id, mailboxId, [row]) as [string]
  const isTaken = findExistingMailsBatch(mailAccount.id, mailboxId, [storedId]).has(storedId)
  row.message_id = isTaken ? withDupUidSuffix(storedId, item.uid) : storedId
  if (!existing) inheritBodiesOfCopies(mailAccount.id, mailboxId, [item])
  const wasThere = readFirstReading(mailboxId)(item)
  const { lastInsertRowid: pid, wasIgnored, longBody } = insertWithAttachments(item, wasThere)
  if (wasIgnored) return { pid, action: 'ignored' }
  return { pid, action: existing ? 'dup-inserted' : 'inserted', wasThere, ...(longBody && { longBody }) }
}

/** The row under the mail's Message-ID, which may be that of another copy, and the mail's own. */
export function findRowOfMail(
  item: PreparedMailItem,
  accountId: number,
  mailboxId: string,
): { existing: ExistingRow | undefined; target: ExistingRow | undefined } {
  const existing = findRowsOfFetchedMails(accountId, mailboxId, [fetchedMailKey(item)]).get(item.messageId)
  const isOther = existing && namesAnotherCopy(existing, item)
  return { existing, target: isOther ? rowOnOwnUid(item, accountId, mailboxId) : existing }
}

/**
 * A draft that has never been uploaded, or lost its copy, is no copy of what the server has under its id: that text is another
 * device's. Nor is a mail that lost its UID when another one with its Message-ID comes: it may be the last copy.
 */
export function namesAnotherCopy(existing: ExistingRow, { uid, message }: PreparedMailItem): boolean {
  if (Number(existing.uid) > 0) return existing.uid !== uid
  if (isDraftOnlyHere(existing.pid)) return true
  const isDraft = () => isDraftsSpecialUse(findById(existing.mailbox_id)?.special_use)
  return isSurelyAnother(traitsOf(existing), storedTraitsOf(message)) && !isDraft()
}

/** In one transaction: after a crash in between, no later pass would store the attachment rows. */
function insertWithAttachments(item: PreparedMailItem, wasThere: boolean) {
  const { tempMessage, message, parsed } = item
  const { row, longBody } = withoutLongBody(applyDerivedMailColumns(tempMessage))
  return db.transaction(() => {
    const added = addMailInDB(row)
    if (!added.wasIgnored) {
      for (const { sql, params = [] } of newRowNotes(item, wasThere)) prepared(db, sql).run(...params)
      guarded('saveAttachments (new) failed:', () => saveAttachments(message, added.lastInsertRowid, parsed))
    }
    return { ...added, longBody }
  })()
}

/** A row that a queued move put into the folder has its uid from another folder, and is another mail. */
function rowOnOwnUid(item: PreparedMailItem, accountId: number, mailboxId: string) {
  return rowsOnUids(accountId, mailboxId, [item.uid]).find(({ pid }) => !queuedMovePidsForSync(db).has(pid))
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
  const row = item.tempMessage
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
  const row = item.tempMessage
  const isRead = !item.metadataOnly && !item.deferredForBackground
  // A row that waited for its UID may have got that of another mail with its Message-ID, which must not show its text.
  const isAnotherMail = compareMails(traitsOf(existing), traitsOf(row)) === 'different'
  return pick(row, [
    // The envelope has no References: a fetch without the header must not wipe them, and the one with it brings them.
    ...(row.mail_references === '[]' ? [] : ['mail_references']),
    ...(row.delivered_to ? ['delivered_to'] : []),
    // Nor does it name everybody.
    ...(row.sender_email ? ['sender_email', 'mail_from', 'mail_sender', 'mail_replyto'] : []),
    ...(row.first_recipient_email ? ['first_recipient_email', 'mail_to', 'mail_cc'] : []),
    ...(!item.metadataOnly || isAnotherMail ? BODY_COLUMNS : []),
    ...(row.auth_checked === 1 ? AUTH_RESULT_COLUMN_NAMES : []),
    ...(!existing.priority && row.priority ? ['priority'] : []),
    ...(isRead && (!existing.bounce_checked || row.is_read_receipt || row.dsn_status) ? REPORT_COLUMNS : []),
    ...(isRead ? [...REACTION_COLUMNS, 'mdn_requested'] : []),
  ])
}

function pick(row: MailRow, columns: readonly string[]): MailRow {
  return Object.fromEntries(columns.flatMap(column => (column in row ? [[column, row[column]]] : [])))
}
