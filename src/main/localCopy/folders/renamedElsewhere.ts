import type { ImapFlow } from 'imapflow'
import { withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { identityMatches } from '#main/identity/envelopeIdentity.ts'
import { type Folder, readPlaces } from '../mails/mailPlaces.ts'
import { pidsWithUnfinishedMoves } from '../queue/movingMails.ts'
import { findById } from './MailboxDAO.ts'
import { listMailboxes } from './MailboxListRoles.ts'
import { readMailboxState } from './MailboxState.ts'
import { uidValidityOf } from './UidGenerationGuard.ts'

// Another device may have renamed a folder that changes made here still name. Under its new name it keeps its numbers.

/** A mail with its UID in a folder; without a pid it is one that has no row. */
export interface FolderMail {
  uid: number
  mailPid?: number
}

const NEWEST_MAILS = `
  SELECT pid AS mailPid, uid FROM mails
  WHERE mailbox_id = ? AND uid > 0 AND ifnull(uid_validity, 0) IN (0, ?) ORDER BY uid DESC LIMIT 50`

/** The other folders that have this UIDVALIDITY. On some servers these are many. */
export async function foldersNumberedLike(
  client: ImapFlow,
  path: string,
  uidValidity: number,
): Promise<string[]> {
  const listed = await listMailboxes(client, { statusQuery: { uidValidity: true } })
  return listed.flatMap(folder =>
    folder.path !== path && uidValidityOf(folder.status?.uidValidity) === uidValidity ? folder.path : [],
  )
}

/**
 * The name that another device has given to a folder which the server no longer has; undefined when it was deleted.
 * `leaving` are mails that the server still has in it.
 */
export async function findUnderNewName(
  client: ImapFlow,
  { accountId, path }: Folder,
  leaving: readonly FolderMail[] = [],
): Promise<string | undefined> {
  const mailboxId = formatMailboxId(path, accountId)
  const uidValidity = readMailboxState(mailboxId)?.uid_validity
  if (!uidValidity) return undefined
  const rows = prepared<Required<FolderMail>>(db, NEWEST_MAILS).all(mailboxId, uidValidity)
  const arriving = pidsWithUnfinishedMoves(
    db,
    rows.map(row => row.mailPid),
  )
  const known = [...leaving, ...rows.filter(row => !arriving.has(row.mailPid))]
  const places = readPlaces(known.flatMap(({ mailPid }) => mailPid || []))
  const uidOf = new Map(known.map(({ uid, mailPid }) => [mailPid, uid]))
  const idOfUid = new Map(places.map(({ pid, messageId }) => [uidOf.get(pid)!, messageId]))

  const candidates = await foldersNumberedLike(client, path, uidValidity)
  for (const candidate of candidates)
    if (await withMailboxLock(client, candidate, () => holdsOneOf(client, idOfUid))) return candidate
  // Only that it is new here tells an empty folder from others.
  const [only, ...others] = candidates
  const isNew = only !== undefined && !findById(formatMailboxId(only, accountId))
  return idOfUid.size === 0 && others.length === 0 && isNew ? only : undefined
}

async function holdsOneOf(client: ImapFlow, idOfUid: ReadonlyMap<number, string>): Promise<boolean> {
  if (idOfUid.size === 0) return false
  const found = await client.fetchAll(
    [...idOfUid.keys()].join(),
    { uid: true, envelope: true },
    { uid: true },
  )
  return found.some(({ uid, envelope }) => identityMatches(idOfUid.get(uid), envelope))
}
