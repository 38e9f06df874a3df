import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'

/** The rows of `mail_tag_metadata`: one tag on one message of one account, whatever folders hold copies of it. */

export interface MessageRef {
  accountId: number
  identity: string
}

export interface Assignment extends MessageRef {
  tagId: number
}

/** One folder copy of a message. `uid` is 0 while it is not on a server. */
export interface MailCopy extends MessageRef {
  pid: number
  uid: number
  mailboxId: string
}

/** Made-up Message-IDs have no "@"; several mails may share one, so nothing hangs off them. */
export const HAS_USABLE_IDENTITY_SQL = `m.mail_account_id > 0 AND instr(m.mail_identity, '@') > 0`

/** Every copy `m` of the messages that carry a tag; continue with a condition on `tmd`. */
export const TAGGED_MAILS_SQL = `
  mail_tag_metadata tmd
  CROSS JOIN mails m ON m.mail_account_id = tmd.mail_account_id AND m.mail_identity = tmd.identity`

export const INSERT_ASSIGNMENT = `
  INSERT OR IGNORE INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind)
  VALUES (@tagId, @accountId, @identity, 'message-id')`

const ASSIGNMENT = 'tag_id = @tagId AND mail_account_id = @accountId AND identity = @identity'

export const DELETE_ASSIGNMENT = `DELETE FROM mail_tag_metadata WHERE ${ASSIGNMENT}`

const COPIES = `
  SELECT m.pid, m.mail_account_id AS accountId, m.mail_identity AS identity,
    COALESCE(m.uid, 0) AS uid, m.mailbox_id AS mailboxId
  FROM json_each(@pids) wanted CROSS JOIN mails m ON m.pid = wanted.value
  WHERE ${HAS_USABLE_IDENTITY_SQL}`

/** Leaves out the pids that have no row or no usable identity. */
export function copiesOfPids(pids: Iterable<number>): MailCopy[] {
  return prepared<MailCopy>(db, COPIES).all({ pids: JSON.stringify([...pids]) })
}

const ALL_COPIES = `
  SELECT m.pid, m.mail_account_id AS accountId, m.mail_identity AS identity, copy.pid AS copyPid
  FROM json_each(@pids) wanted CROSS JOIN mails m ON m.pid = wanted.value
  CROSS JOIN mails copy ON copy.mail_account_id = m.mail_account_id AND copy.mail_identity = m.mail_identity
  WHERE ${HAS_USABLE_IDENTITY_SQL}`

/** The message of each pid with the pids of all its copies, where it has a usable identity. */
export function messagesOfPids(pids: Iterable<number>): Map<number, MessageRef & { pids: number[] }> {
  const messages = new Map<number, MessageRef & { pids: number[] }>()
  const copies = prepared<MessageRef & { pid: number; copyPid: number }>(db, ALL_COPIES)
  for (const { pid, accountId, identity, copyPid } of copies.all({ pids: JSON.stringify([...pids]) })) {
    const message = messages.get(pid)
    if (message) message.pids.push(copyPid)
    else messages.set(pid, { accountId, identity, pids: [copyPid] })
  }
  return messages
}

export function identityKey(accountId: number, identity: string): string {
  return `${accountId}\0${identity}`
}

/** False when the message carried the tag already. */
export function assignTag(assignment: Assignment): boolean {
  return db.prepare(INSERT_ASSIGNMENT).run(assignment).changes > 0
}

export function unassignTag(assignment: Assignment): boolean {
  return db.prepare(DELETE_ASSIGNMENT).run(assignment).changes > 0
}

export function carriesTag(assignment: Assignment): boolean {
  return db.prepare(`SELECT 1 FROM mail_tag_metadata WHERE ${ASSIGNMENT}`).get(assignment) !== undefined
}
