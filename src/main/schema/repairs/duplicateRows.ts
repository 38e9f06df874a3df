import type { Connection } from '#main/database/connection.ts'
import { actionMailPids } from '#main/localCopy/queue/PendingFlagActions.ts'
import { readActions } from '#main/localCopy/queue/queueRows.ts'
import { dropMovedGhostRows } from '#main/queue/MovedRowPlacement.ts'
import { migrationLog, repairRows, tryStep } from '#main/schema/migrationLog.ts'

interface Pair {
  pid: number
  keptPid: number
  accountId: number
  mailboxId: string
  uid: number
  messageId: string
  keptMessageId: string
}

const PAIR_COLUMNS = `twin.pid, kept.pid AS keptPid, twin.mail_account_id AS accountId, twin.mailbox_id AS mailboxId,
  twin.uid, twin.message_id AS messageId, kept.message_id AS keptMessageId`
const IS_ON_THE_SAME_UID = `kept.mail_account_id = twin.mail_account_id AND kept.mailbox_id = twin.mailbox_id
  AND kept.uid = twin.uid AND kept.pid != twin.pid`

/** On the uids of another UIDVALIDITY lie other mails. */
const IS_NOT_RENUMBERED = `ifnull(nullif(twin.uid_validity, 0) = nullif(kept.uid_validity, 0), 1)`

/**
 * Earlier versions made up an id for a copy into a server folder, and the sync then stored the same mail again
 * under its own. Removes the made-up row; tags, notes and all pass to the other one.
 */
export function repairCopyRowDuplicates(db: Connection): void {
  const hasCopyId = (alias: string) =>
    `${alias}.message_id >= 'copy-' AND ${alias}.message_id < 'copy.' AND ${alias}.message_id LIKE '%@local'`
  const query = `
    SELECT ${PAIR_COLUMNS} FROM mails twin JOIN mails kept ON ${IS_ON_THE_SAME_UID}
    WHERE ${hasCopyId('twin')} AND twin.uid > 0 AND ${IS_NOT_RENUMBERED} AND kept.message_id IS NOT NULL AND NOT (${hasCopyId('kept')})
    ORDER BY twin.pid`
  const keepMetadata = (pair: Pair) => {
    const identity = pair.keptMessageId.replace(/__dup_uid\d+$/, '')
    if (identity !== '') moveIdentityMetadata(db, pair.accountId, pair.messageId, identity)
  }
  repairRows(
    'Failed to look for copies stored twice',
    () => removePairs(db, query, 'Failed to merge the copy row', keepMetadata),
    count => `Merged ${count} copied mail(s) the sync had stored a second time`,
  )
}

/** Removes the second row of one message on one uid, left behind when a folder was renumbered. Both share the identity. */
export function repairUidDuplicateRows(db: Connection): void {
  const query = `
    SELECT ${PAIR_COLUMNS} FROM mails twin JOIN mails kept ON ${IS_ON_THE_SAME_UID}
    WHERE twin.uid > 0 AND instr(twin.message_id, '__dup_uid') > 0 AND kept.message_id = twin.mail_identity
    ORDER BY twin.pid`
  const removed = removePairs(db, query, 'Failed to merge row')
  if (removed > 0)
    migrationLog.info(`Removed ${removed} mail(s) stored twice on one uid after a UIDVALIDITY change`)
}

/** Each pair goes by itself: a failed one is undone and logged, and the others stay done. */
function removePairs(
  db: Connection,
  query: string,
  failure: string,
  beforeRemoval?: (pair: Pair) => void,
): number {
  const pairOf = new Map((db.prepare(query).all() as Pair[]).map(pair => [pair.pid, pair]))
  let removed = 0
  for (const pair of pairOf.values()) {
    const { pid, mailboxId, uid, keptPid } = pair
    const remove = db.transaction(() => {
      beforeRemoval?.(pair)
      const ghost = { pid, mailboxId, uid, holderPid: keptPid }
      removed += dropMovedGhostRows(db, pair.accountId, [ghost], pidsInQueue(db)).length
    })
    tryStep(`${failure} ${pid} into ${keptPid}`, remove)
  }
  return removed
}

/** Nothing else is under way yet. */
function pidsInQueue(db: Connection): Set<number> {
  return new Set(readActions(db).flatMap(({ payload }) => actionMailPids(payload)))
}

/** Moves what hangs off one message identity of an account onto another. */
function moveIdentityMetadata(db: Connection, accountId: number, from: string, to: string): void {
  const ofSource = 'WHERE mail_account_id = @accountId AND identity = @from'
  for (const sql of [
    `INSERT OR IGNORE INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind, label_seen)
     SELECT tag_id, mail_account_id, @to, identity_kind, label_seen FROM mail_tag_metadata ${ofSource}`,
    `DELETE FROM mail_tag_metadata ${ofSource}`,
    `INSERT INTO mail_note_metadata (mail_account_id, identity, identity_kind, note, created_at, updated_at)
     SELECT mail_account_id, @to, identity_kind, note, created_at, updated_at FROM mail_note_metadata ${ofSource}
     ON CONFLICT (mail_account_id, identity) DO UPDATE
       SET note = excluded.note, created_at = excluded.created_at, updated_at = excluded.updated_at
       WHERE ifnull(excluded.updated_at, '') > ifnull(mail_note_metadata.updated_at, '')`,
    `DELETE FROM mail_note_metadata ${ofSource}`,
    `INSERT OR IGNORE INTO mail_pin_metadata (mail_account_id, identity, identity_kind, pinned_at)
     SELECT mail_account_id, @to, identity_kind, pinned_at FROM mail_pin_metadata ${ofSource}`,
    `DELETE FROM mail_pin_metadata ${ofSource}`,
    `INSERT OR IGNORE INTO hidden_tag_assignments (hidden_group, mail_account_id, identity, identity_kind)
     SELECT hidden_group, mail_account_id, @to, identity_kind FROM hidden_tag_assignments ${ofSource}`,
    `DELETE FROM hidden_tag_assignments ${ofSource}`,
    // What is left after the update is an open snooze that the other identity has too.
    `UPDATE OR IGNORE snoozed_mails SET identity = @to ${ofSource}`,
    `DELETE FROM snoozed_mails ${ofSource}`,
  ]) {
    db.prepare(sql).run({ accountId, from, to })
  }
}
