import type { ImapFlow } from 'imapflow'
import { targetMailboxIsMissing } from '#main/connections/imapStoreOps.ts'
import { leaveFolder, withMailboxLock } from '#main/connections/withMailboxLock.ts'
import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { wallAgeMs } from '#main/foundation/wallClock.ts'
import { identityMatches } from '#main/identity/envelopeIdentity.ts'
import { type Folder, readPlaces } from '../mails/mailPlaces.ts'
import { pidsWithUnfinishedMoves } from '../queue/movingMails.ts'
import { findFolder } from './MailboxDAO.ts'
import { listMailboxes } from './MailboxListRoles.ts'
import { readMailboxState } from './MailboxState.ts'
import { uidValidityOf } from './UidGenerationGuard.ts'

// Another device may have renamed a folder that changes made here still name. Under its new name it keeps its numbers.

/** A mail with its UID in a folder; without a pid it is one that has no row. */
export interface FolderMail {
  uid: number
  uidValidity?: number
  mailPid?: number
}

const NEWEST_MAILS = `
  SELECT pid AS mailPid, uid FROM mails
  WHERE mailbox_id = ? AND uid > 0 AND ifnull(uid_validity, 0) IN (0, ?) ORDER BY uid DESC LIMIT 50`

/**
 * With one of these mails under its number, a folder is another one: it was known here before the changes that wait were
 * made. On servers that number all folders alike, a copy of a folder looks the same.
 */
const IS_OLDER_THAN_CHANGES = `
  SELECT 1 FROM mails WHERE mailbox_id = ? AND uid IN (SELECT value FROM json_each(?))
    AND pid <= ifnull((SELECT max(newest_mail_pid) FROM pending_actions), pid)`

/** Hundreds of changes may wait for one folder, and each look may ask the server about every other. */
const LOOK_HOLDS_MS = 60_000
const looks = new Map<string, { at: number; name: string | undefined; hadMails: boolean }>()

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
  const uidValidity = leaving[0]?.uidValidity || readMailboxState(mailboxId)?.uid_validity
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

  const key = `${uidValidity} ${mailboxId}`
  const hadMails = idOfUid.size > 0
  const last = looks.get(key)
  const holds = last && wallAgeMs(last.at) < LOOK_HOLDS_MS && (last.hadMails || !hadMails)
  if (holds) {
    // The folder may have got yet another name since.
    if (last.name) await leaveFolder(client, last.name)
    if (!last.name || !(await targetMailboxIsMissing(client, last.name))) return last.name
  }
  const candidates = await foldersNumberedLike(client, path, uidValidity)
  const name = await chooseRenamed(client, accountId, candidates, idOfUid)
  looks.set(key, { at: Date.now(), name, hadMails })
  return name
}

async function chooseRenamed(
  client: ImapFlow,
  accountId: number,
  candidates: readonly string[],
  idOfUid: ReadonlyMap<number, string>,
): Promise<string | undefined> {
  // Only that it is new here tells an empty folder from others.
  if (idOfUid.size === 0) {
    const [only, ...others] = candidates
    const isNew = only !== undefined && !findFolder(formatMailboxId(only, accountId))
    return isNew && others.length === 0 ? only : undefined
  }
  const uids = JSON.stringify([...idOfUid.keys()])
  const isOlder = prepared(db, IS_OLDER_THAN_CHANGES)
  for (const candidate of candidates) {
    if (isOlder.get(formatMailboxId(candidate, accountId), uids)) continue
    if (await withMailboxLock(client, candidate, () => holdsOneOf(client, idOfUid))) return candidate
  }
  return undefined
}

async function holdsOneOf(client: ImapFlow, idOfUid: ReadonlyMap<number, string>): Promise<boolean> {
  const found = await client.fetchAll(
    [...idOfUid.keys()].join(),
    { uid: true, envelope: true },
    { uid: true },
  )
  return found.some(({ uid, envelope }) => identityMatches(idOfUid.get(uid), envelope))
}
