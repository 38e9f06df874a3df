import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { bodyStateSql } from '#main/foundation/mails/MailBodyPlaceholders.ts'
import { withoutStoredSuffixes } from '#main/foundation/mails/messageIds.ts'
import type { TraitRow } from '#main/identity/compareMails.ts'
import { isFallbackMessageId } from '#main/identity/storedId.ts'
import { WAS_DECRYPTED } from '../columns/decryptedSql.ts'
import { queuedMovePidsForSync } from '../queue/PendingMoveActions.ts'
import type { MailRow } from './MailWriteSql.ts'

// Which row of a folder already holds a fetched mail. Whatever stores fetched mails asks here.
// In each query the JSON list is the outer loop (CROSS JOIN), so that an entry costs one index probe; with an
// IN list the planner reads the whole folder.

interface FetchedMailKey {
  /** As it is stored. */
  messageId: string
  uid: number
  uidValidity: number | null | undefined
}

export interface ExistingRow extends TraitRow {
  pid: number
  uid: number | null
  mailbox_id: string
  priority: string | null
  is_bounce: number | null
  is_read_receipt: number | null
  bounce_checked: number | null
  /** A list, when the column holds one. */
  mail_bcc: unknown
  message_id: string
  flag_color: string | null
  thread_id: string | null
  /** It came encrypted, and shows what was inside. */
  isOpened: 0 | 1
}

const FACTS = `m.pid, m.uid, m.mailbox_id, m.priority, m.is_bounce, m.is_read_receipt, m.bounce_checked,
  m.mail_bcc, m.message_id, m.flag_color, m.thread_id, m.server_id, m.uid_validity, m.date, m.size, m.subject,
  ${WAS_DECRYPTED} AND ${bodyStateSql('m.mail_body')} = 'present' AS isOpened`

export function existingRowOf(pid: number): ExistingRow | undefined {
  return db.prepare<[number], ExistingRow>(`SELECT ${FACTS} FROM mails AS m WHERE m.pid = ?`).get(pid)
}

const ROWS_BY_ID = `
  SELECT ${FACTS} FROM json_each(@ids) AS wanted CROSS JOIN mails AS m
  WHERE m.message_id = wanted.value AND m.mail_account_id = @accountId AND m.mailbox_id = @mailboxId`

const ROWS_ON_UIDS = `
  SELECT ${FACTS} FROM json_each(@uids) AS wanted CROSS JOIN mails AS m
  WHERE m.mailbox_id = @mailboxId AND m.uid = wanted.value AND +m.mail_account_id = @accountId
  ORDER BY m.pid`

export function fetchedMailKey(item: { messageId: string; uid: number; row: MailRow }): FetchedMailKey {
  return { messageId: item.messageId, uid: item.uid, uidValidity: Number(item.row.uid_validity) }
}

/**
 * The rows of fetched mails by their `messageId`. A mail with a Message-ID is the row under that id, else its
 * second copy on its uid. A mail without one is the row on its uid, else the row under the id made up for it:
 * earlier versions made up other ids.
 */
export function findRowsOfFetchedMails(
  accountId: number,
  mailboxId: string,
  keys: readonly FetchedMailKey[],
): Map<string, ExistingRow> {
  const rows = findExistingMailsBatch(
    accountId,
    mailboxId,
    keys.map(key => key.messageId),
  )
  const madeUp = keys.filter(key => isFallbackMessageId(key.messageId))
  const missed = keys.filter(key => !rows.has(key.messageId))
  const take = (asked: FetchedMailKey[], found: Map<number, ExistingRow>) => {
    for (const { messageId, uid } of asked) {
      if (found.has(uid)) rows.set(messageId, found.get(uid)!)
    }
  }
  take(madeUp, findFallbackRowsOnUids(accountId, mailboxId, madeUp))
  take(missed, findDupRowsOnUids(accountId, mailboxId, missed))
  return rows
}

export function findExistingMailsBatch(
  accountId: number,
  mailboxId: string,
  messageIds: readonly string[],
): Map<string, ExistingRow> {
  const rows = prepared(db, ROWS_BY_ID).all({
    accountId,
    mailboxId,
    ids: JSON.stringify(messageIds),
  }) as ExistingRow[]
  return new Map(rows.map(row => [row.message_id, row]))
}

/** By uid, the rows under a made-up id. */
function findFallbackRowsOnUids(
  accountId: number,
  mailboxId: string,
  keys: readonly FetchedMailKey[],
): Map<number, ExistingRow> {
  return findRowsOnUids(accountId, mailboxId, keys, row => isFallbackMessageId(row.message_id))
}

/** By uid, the second copies and the namesakes. A row that a queued move put here still has the uid of its source folder. */
function findDupRowsOnUids(
  accountId: number,
  mailboxId: string,
  keys: readonly FetchedMailKey[],
): Map<number, ExistingRow> {
  const withRealId = keys.filter(key => !isFallbackMessageId(key.messageId))
  return findRowsOnUids(
    accountId,
    mailboxId,
    withRealId,
    (row, { messageId }) =>
      row.message_id !== messageId &&
      withoutStoredSuffixes(row.message_id) === messageId &&
      !queuedMovePidsForSync(db).has(row.pid),
  )
}

/** The oldest fitting row on each uid. In another generation the same uid names another mail. */
function findRowsOnUids(
  accountId: number,
  mailboxId: string,
  keys: readonly FetchedMailKey[],
  fits: (row: ExistingRow, key: FetchedMailKey) => boolean,
): Map<number, ExistingRow> {
  const wanted = new Map(
    keys.filter(key => key.uid > 0 && Number(key.uidValidity) > 0).map(key => [key.uid, key]),
  )
  const found = new Map<number, ExistingRow>()
  if (wanted.size === 0) return found
  for (const row of rowsOnUids(accountId, mailboxId, [...wanted.keys()])) {
    const key = wanted.get(row.uid)!
    if (!found.has(row.uid) && row.uid_validity === Number(key.uidValidity) && fits(row, key))
      found.set(row.uid, row)
  }
  return found
}

/** Whatever rows lie on these uids, the oldest first. */
export function rowsOnUids(accountId: number, mailboxId: string, uids: readonly number[]) {
  const rows = prepared(db, ROWS_ON_UIDS).all({ accountId, mailboxId, uids: JSON.stringify(uids) })
  return rows as (ExistingRow & { uid: number; uid_validity: number | null })[]
}
