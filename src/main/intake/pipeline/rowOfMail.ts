import { isDraftOnlyHere } from '#main/compose/upload/draftsOnlyHere.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { isDraftsSpecialUse } from '#main/foundation/flags/flagLists.ts'
import { isSurelyAnother, storedTraitsOf, traitsOf } from '#main/identity/compareMails.ts'
import { storedIdsFor } from '#main/identity/namesakes.ts'
import { withDupUidSuffix } from '#main/identity/storedId.ts'
import { findFolder } from '#main/localCopy/folders/MailboxDAO.ts'
import {
  type ExistingRow,
  fetchedMailKey,
  findExistingMailsBatch,
  findRowsOfFetchedMails,
  rowsOnUids,
} from '#main/localCopy/mails/rowLookups.ts'
import { isAwaitedByQueuedMove, queuedMovePidsForSync } from '#main/localCopy/queue/PendingMoveActions.ts'
import { hasOpenDraftAppend } from '#main/queue/PendingAppends.ts'
import type { PreparedMailItem } from './prepareMailWrite.ts'

/** Which row a fetched mail becomes. */
export type RowDecision =
  | { kind: 'insert'; storedId: string; isSecondCopy: boolean }
  | { kind: 'update'; row: ExistingRow }
  /** The queue ties the mail to this row, or to one that is still elsewhere; stored, it would show twice. */
  | { kind: 'wait'; pid: number }

/** For mails of one folder with different Message-IDs. */
export function decideRows(
  items: readonly PreparedMailItem[],
  accountId: number,
  mailboxId: string,
): RowDecision[] {
  const rows = findRowsOfFetchedMails(accountId, mailboxId, items.map(fetchedMailKey))
  const decisions = new Map<PreparedMailItem, RowDecision>()
  for (const item of items) {
    const existing = rows.get(item.messageId)
    const own = existing && ownRow(item, existing, accountId, mailboxId)
    // This row may be the copy that a move which was cut off has left.
    if (existing && queuedMovePidsForSync(db).has(existing.pid))
      decisions.set(item, { kind: 'wait', pid: existing.pid })
    else if (own) decisions.set(item, { kind: 'update', row: own })
    else if (isAwaitedByQueuedMove(db, mailboxId, item.messageId) || isLeftOfDraft(item, existing, accountId))
      decisions.set(item, { kind: 'wait', pid: 0 })
  }

  const newItems = items.filter(item => !decisions.has(item))
  const storedIds = storedIdsFor(
    accountId,
    mailboxId,
    newItems.map(item => item.row),
  )
  const isPlain = (index: number) =>
    !rows.has(newItems[index]!.messageId) && storedIds[index] === newItems[index]!.messageId
  const others = storedIds.filter((_, index) => !isPlain(index))
  const taken = others.length > 0 ? findExistingMailsBatch(accountId, mailboxId, others) : new Map()
  for (const [index, item] of newItems.entries()) {
    const id = storedIds[index]!
    const storedId = taken.has(id) ? withDupUidSuffix(id, item.uid) : id
    decisions.set(item, { kind: 'insert', storedId, isSecondCopy: rows.has(item.messageId) })
  }
  return items.map(item => decisions.get(item)!)
}

/** The row of the mail itself, which may lie beside that of another copy under its Message-ID. */
export function findRowOfMail(item: PreparedMailItem, accountId: number, mailboxId: string) {
  const existing = findRowsOfFetchedMails(accountId, mailboxId, [fetchedMailKey(item)]).get(item.messageId)
  return existing && ownRow(item, existing, accountId, mailboxId)
}

function ownRow(
  item: PreparedMailItem,
  existing: ExistingRow,
  accountId: number,
  mailboxId: string,
): ExistingRow | undefined {
  if (!namesAnotherCopy(existing, item)) return existing
  // A row that a queued move put into the folder has its uid from another folder, and is another mail.
  return rowsOnUids(accountId, mailboxId, [item.uid]).find(({ pid }) => !queuedMovePidsForSync(db).has(pid))
}

/**
 * A draft that has never been uploaded, or lost its copy, is no copy of what the server has under its id: that text is another
 * device's. Nor is a mail that lost its UID when another one with its Message-ID comes: it may be the last copy.
 */
function namesAnotherCopy(existing: ExistingRow, { uid, message }: PreparedMailItem): boolean {
  if (Number(existing.uid) > 0) return existing.uid !== uid
  if (isDraftOnlyHere(existing.pid)) return true
  const isDraft = () => isDraftsSpecialUse(findFolder(existing.mailbox_id)?.special_use)
  return isSurelyAnother(traitsOf(existing), storedTraitsOf(message)) && !isDraft()
}

/** What an upload without an answer has left: shown beside the draft, it could be written on. */
function isLeftOfDraft(
  { messageId }: PreparedMailItem,
  existing: ExistingRow | undefined,
  accountId: number,
): boolean {
  return (
    existing !== undefined && isDraftOnlyHere(existing.pid) && hasOpenDraftAppend(db, accountId, messageId)
  )
}
