import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { guarded } from '#main/foundation/failures.ts'
import { FOLLOW_UP_OPEN_SQL } from '#main/localCopy/columns/FollowUpSql.ts'
import { copyElsewhereSql } from '#main/localCopy/mails/otherAccounts.ts'

// Tags, the note, the pin and hidden tags hang off account and mail identity, so a move into another account must take
// them along, and so must the removal of an account whose mails another one has. They are carried in the transaction that
// moves the row, or before the mail is deleted at its source: what cannot be carried keeps the mail where it is. The account
// that it has left lets go of them once the move is final.

type Identities = Iterable<string | null | undefined>

export interface CarriedTag {
  id: number
  name: string
  /** Its stored primary keyword, if it has one. */
  keyword?: string | null
}

const TABLES = ['mail_tag_metadata', 'mail_note_metadata', 'mail_pin_metadata', 'hidden_tag_assignments']
const AMONG = 'identity IN (SELECT value FROM json_each(@identities))'

const COPY = [
  `INSERT OR IGNORE INTO mail_tag_metadata (tag_id, mail_account_id, identity, identity_kind)
  SELECT tag_id, @to, ifnull(@newIdentity, identity), identity_kind FROM mail_tag_metadata WHERE mail_account_id = @from AND ${AMONG}`,
  `INSERT OR IGNORE INTO hidden_tag_assignments (hidden_group, mail_account_id, identity, identity_kind)
  SELECT hidden_group, @to, ifnull(@newIdentity, identity), identity_kind FROM hidden_tag_assignments WHERE mail_account_id = @from AND ${AMONG}`,
  `INSERT INTO mail_note_metadata (mail_account_id, identity, identity_kind, note, created_at, updated_at)
  SELECT @to, ifnull(@newIdentity, identity), identity_kind, note, created_at, updated_at FROM mail_note_metadata
  WHERE mail_account_id = @from AND ${AMONG}
  ON CONFLICT (mail_account_id, identity) DO UPDATE SET note = excluded.note, updated_at = excluded.updated_at
  WHERE ifnull(excluded.updated_at, '') > ifnull(updated_at, '')`,
  `INSERT OR IGNORE INTO mail_pin_metadata (mail_account_id, identity, identity_kind, pinned_at)
  SELECT @to, ifnull(@newIdentity, identity), identity_kind, pinned_at FROM mail_pin_metadata WHERE mail_account_id = @from AND ${AMONG}`,
]

/** A follow-up whose mail has left the account altogether. Another one finds its mail by the row. */
const SEND_FOLLOW_UPS_AFTER = `
  UPDATE follow_up_reminders SET mail_account_id = @to
  WHERE mail_account_id = @from AND ${AMONG} AND NOT EXISTS (
    SELECT 1 FROM mails WHERE mail_account_id = @from AND mail_identity = follow_up_reminders.identity)`

/** Tags that both accounts have stay, with what is known of their Gmail labels. */
const CLEAR_FOR_REPLACE = [
  `DELETE FROM mail_tag_metadata WHERE mail_account_id = @to AND ${AMONG} AND (tag_id, identity) NOT IN (
    SELECT tag_id, identity FROM mail_tag_metadata WHERE mail_account_id = @from AND ${AMONG}
  )`,
  `DELETE FROM hidden_tag_assignments WHERE mail_account_id = @to AND ${AMONG}`,
  `DELETE FROM mail_note_metadata WHERE mail_account_id = @to AND ${AMONG}`,
  `DELETE FROM mail_pin_metadata WHERE mail_account_id = @to AND ${AMONG}`,
]

const MAILS_WITH_HEIR = `
  SELECT identity, ${copyElsewhereSql('own', 'm.mail_account_id')} AS heir
  FROM (${TABLES.map(table => `SELECT mail_account_id, identity FROM ${table} WHERE mail_account_id = @accountId`).join(' UNION ')}) AS own`

/** Each finds its mail again by the identity. */
const LEAVE_FOLLOW_UPS = `
  UPDATE follow_up_reminders AS fu SET mail_pid = NULL, mail_account_id = ${copyElsewhereSql('fu', 'm.mail_account_id')}
  WHERE mail_account_id = @accountId AND ${FOLLOW_UP_OPEN_SQL} AND ${copyElsewhereSql('fu', 'm.pid')} IS NOT NULL`

const RELEASE = TABLES.map(
  table => `
    DELETE FROM ${table} WHERE mail_account_id = @from AND ${AMONG}
      AND NOT EXISTS (SELECT 1 FROM mails WHERE mail_account_id = @from AND mail_identity = ${table}.identity)`,
)

/** Null when the row is gone or its Message-ID is made up. */
export function identityOfPid(db: Connection, pid: number): string | null {
  const row = prepared<{ id: string | null }>(db, 'SELECT message_id AS id FROM mails WHERE pid = ?').get(pid)
  return identityOfMessageId(row?.id)
}

export function identityOfMessageId(messageId: unknown): string | null {
  const identity = typeof messageId === 'string' ? messageId.split('__dup_uid')[0]! : ''
  return identity.includes('@') ? identity : null
}

/** Adds to what the other account has; safe to repeat. */
export function carryIdentityMetadata(
  db: Connection,
  from: number,
  to: number,
  identities: Identities,
): void {
  runAll(db, [...COPY, SEND_FOLLOW_UPS_AFTER], { from, to, newIdentity: null }, identities)
}

/** Makes `to`, another account, hold exactly what `from` holds: a plain carry back would keep what the user took off meanwhile. */
export function replaceIdentityMetadata(
  db: Connection,
  from: number,
  to: number,
  identities: Identities,
): void {
  runAll(db, [...CLEAR_FOR_REPLACE, ...COPY], { from, to, newIdentity: null }, identities)
}

/** Before an account is removed. */
export function leaveMetadataToOtherAccounts(db: Connection, accountId: number): void {
  const mails = db
    .prepare<object, { identity: string; heir: number | null }>(MAILS_WITH_HEIR)
    .all({ accountId })
  for (const [heir, group] of Map.groupBy(mails, mail => mail.heir)) {
    const identities = group.map(mail => mail.identity)
    if (heir !== null) carryIdentityMetadata(db, accountId, heir, identities)
  }
  db.prepare(LEAVE_FOLLOW_UPS).run({ accountId })
}

/**
 * For a mail that goes on under another Message-ID, and for a copy. The old one keeps what it has: another device may go
 * on with that.
 */
export function copyMetadataToIdentity(
  db: Connection,
  accountId: number,
  identity: string,
  newIdentity: string,
  newAccountId = accountId,
): void {
  runAll(db, COPY, { from: accountId, to: newAccountId, newIdentity }, [identity])
}

/** Drops what the account holds for those identities that none of its rows carries any more. Never throws. */
export function releaseIdentityMetadata(db: Connection, accountId: number, identities: Identities): void {
  guarded(`[identity-carry] could not release tags and notes of account ${accountId}:`, () =>
    runAll(db, RELEASE, { from: accountId }, identities),
  )
}

function runAll(db: Connection, statements: string[], accounts: object, identities: Identities): void {
  const usable = [...new Set(identities)].filter(identity => identity?.includes('@'))
  if (usable.length === 0) return
  db.transaction(() => {
    for (const sql of statements) prepared(db, sql).run({ ...accounts, identities: JSON.stringify(usable) })
  })()
}

/** The tags that the mail has in any of these accounts. Throws when they cannot be read: "none" would take them off the copy. */
export function tagsOfIdentity(
  db: Connection,
  accountIds: readonly number[],
  identity: string | null | undefined,
): CarriedTag[] {
  return prepared<CarriedTag>(
    db,
    `
    SELECT id, name,
      (SELECT value FROM tag_keywords WHERE tag_id = tags.id AND kind = 'keyword' AND is_primary = 1) AS keyword
    FROM tags WHERE name <> '' AND id IN (
      SELECT tag_id FROM mail_tag_metadata WHERE mail_account_id IN (SELECT value FROM json_each(?)) AND identity = ?
    ) ORDER BY id
  `,
  ).all(JSON.stringify(accountIds), identity ?? null)
}

/** The flags for the APPEND of a mail that takes its tags along. */
export function appendFlagsForCarriedTags(flags: readonly string[], tags: readonly CarriedTag[]): string[] {
  const all = [...flags]
  for (const keyword of tags.map(tag => tag.keyword ?? `$${tag.name}`)) {
    if (isImapAtomKeyword(keyword) && !all.some(flag => flag.toLowerCase() === keyword.toLowerCase()))
      all.push(keyword)
  }
  return all
}

/** Anything else would be sent quoted, and a strict server then refuses the whole APPEND. */
function isImapAtomKeyword(keyword: string): boolean {
  return /^[!-~]+$/.test(keyword) && !/[(){%*"\\\]]/.test(keyword)
}

/** The source copy may still carry the keyword of a tag that the user took off; a sync would bring the tag back. */
export function dropKeywordsOfUnassignedTags(
  db: Connection,
  flags: readonly string[],
  keptTagIds: Iterable<number>,
): string[] {
  const kept = new Set(keptTagIds)
  const tagsOf = prepared<{ id: number }>(
    db,
    `
    SELECT tags.id FROM tag_keywords JOIN tags ON tags.id = tag_id WHERE kind = 'keyword' AND value = ? COLLATE NOCASE
  `,
  )
  return flags.filter(flag => {
    const tags = flag.startsWith('\\') ? [] : tagsOf.all(flag)
    return tags.length === 0 || tags.some(tag => kept.has(tag.id))
  })
}
