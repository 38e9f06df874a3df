import type { Connection } from '#main/database/connection.ts'
import { prepared } from '#main/database/prepared.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { type TraitRow, traitsOf } from '#main/identity/compareMails.ts'
import { noteLeavingMailsSql } from '#main/identity/knownMails.ts'
import { NAMED_MAIL_COLUMNS, namesakeIdOf, storedIdsFor } from '#main/identity/namesakes.ts'
import { isFallbackMessageId } from '#main/identity/storedId.ts'
import type { Folder } from '#main/localCopy/mails/mailPlaces.ts'
import { RENAME_SNOOZED_MAILS_SQL } from '#main/localCopy/mails/snoozeRows.ts'
import { copyMetadataToIdentity, releaseIdentityMetadata } from './IdentityMetadataCarry.ts'
import { freeLocalName } from './MovedRowPlacement.ts'

interface NamedRow extends TraitRow {
  pid: number
  accountId: number
  identity: string | null
}

const NAMED_ROWS = `
  SELECT ${NAMED_MAIL_COLUMNS}, m.pid, m.mail_account_id AS accountId, m.mail_identity AS identity
  FROM mails m`

const RENAME_MAILS = `
  UPDATE mails SET message_id = @name || substr(message_id, length(mail_identity) + 1)
  WHERE pid IN (SELECT value FROM json_each(@pids))`

const RENAME_FOLLOWED_UP_MAILS = `
  UPDATE follow_up_reminders SET identity = @name WHERE mail_pid IN (SELECT value FROM json_each(@pids))`

/**
 * Call it before a mail's row goes into another account, in the same transaction. Where a different mail has its
 * Message-ID there, it takes a name of its own, already in the account that it leaves: both keep their own tags and
 * notes. Returns the identity that the mail has from then on.
 */
export function keepApartInAccount(
  db: Connection,
  pid: number,
  accountId: number,
  mailboxId: string,
): string | null {
  const row = prepared<NamedRow>(db, `${NAMED_ROWS} WHERE m.pid = ?`).get(pid)
  if (!row?.identity || row.accountId === accountId || isFallbackMessageId(row.identity))
    return row?.identity ?? null
  prepared(db, noteLeavingMailsSql('?')).run(pid)
  // What one server calls its mails means nothing on another.
  const arriving = { ...row, message_id: row.identity, server_id: null }
  const [name] = storedIdsFor(accountId, mailboxId, [arriving]) as [string]
  if (name !== row.identity) renameMail(db, row.accountId, row.identity, name)
  return name
}

/** Gives the copies of a mail the name that only it has. A different mail that shares its identity keeps that. */
function renameMail(db: Connection, accountId: number, identity: string, name: string): void {
  const copies = prepared<NamedRow>(db, `${NAMED_ROWS} WHERE m.mail_account_id = ? AND m.mail_identity = ?`)
    .all(accountId, identity)
    .filter(copy => namesakeIdOf(traitsOf(copy)) === name)
  const rows = { pids: JSON.stringify(copies.map(copy => copy.pid)), name }
  copyMetadataToIdentity(db, accountId, identity, name)
  for (const sql of [RENAME_MAILS, RENAME_FOLLOWED_UP_MAILS, RENAME_SNOOZED_MAILS_SQL])
    prepared(db, sql).run(rows)
  releaseIdentityMetadata(db, accountId, [identity])
}

/** The `message_id` of a further copy in a folder of Local Folders; `copy` is what the row of the mail does not tell. */
export function nameOfLocalCopy(
  db: Connection,
  pid: number,
  { accountId, path }: Folder,
  copy: Pick<TraitRow, 'message_id' | 'sha256'>,
): string {
  const mailboxId = formatMailboxId(path, accountId)
  const row = prepared<NamedRow>(db, `${NAMED_ROWS} WHERE m.pid = ?`).get(pid)
  const [identity] = storedIdsFor(accountId, mailboxId, [{ ...row, server_id: null, ...copy }]) as [string]
  return freeLocalName(db, accountId, mailboxId, identity, 0)
}
