import { prepared } from '#main/database/prepared.ts'
import { db } from '#main/database/sqliteDatabase.ts'
import { guarded } from '#main/foundation/failures.ts'
import { inPortions } from '#main/foundation/inPortions.ts'
import { formatMailboxId } from '#main/foundation/mailboxIds.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import { currentPathOf } from '../folders/renamedFolders.ts'
import { uidValidityOf } from '../folders/UidGenerationGuard.ts'
import { pidsWithUnfinishedMoves } from '../queue/movingMails.ts'
import { queuedSourceCopyUids } from '../queue/SourceCopyDeletes.ts'

/** A mail as a caller names it. Only the pid is sure; the rest is where the caller last saw it. */
export interface MoveItem {
  mailPid: number
  /** 0 for a mail without a copy on the server. */
  mailUid: number | null
  message_id?: string | null
  mail_account_id: number
  current_mailbox_path: string
  /** The UIDVALIDITY that the caller read together with the uid. */
  mailUidValidity?: number | null
}

export interface Folder {
  accountId: number
  path: string
}

/** Where a mail's row is now. */
export interface MailPlace extends Folder {
  pid: number
  mailboxId: string
  /** 0 without a copy on the server. Behind a queued move it is still the uid of the folder that the mail left. */
  uid: number
  /** 0 when unknown. */
  uidValidity: number
  /** The Message-ID without the mark of a second copy. */
  messageId: string
  unseen: boolean
}

const PLACES = `
  SELECT pid, mail_account_id AS accountId, mailbox_id AS mailboxId, max(0, ifnull(uid, 0)) AS uid,
    ifnull(uid_validity, 0) AS uidValidity, ifnull(mail_identity, '') AS messageId, is_seen AS seen
  FROM json_each(?) AS wanted CROSS JOIN mails ON pid = wanted.value`

/** The places of those mails that still have a row, each once and in the order given. */
export function readPlaces(pids: Iterable<number>): MailPlace[] {
  return db
    .prepare<[string], Omit<MailPlace, 'path' | 'unseen'> & { seen: number }>(PLACES)
    .all(JSON.stringify([...new Set(pids)]))
    .map(({ seen, ...row }) => ({ ...row, path: currentPathOf(row.mailboxId), unseen: !seen }))
}

/** Rows with a higher pid are newer than now. */
export function newestPid(): number {
  return prepared<{ pid: number | null }>(db, 'SELECT max(pid) AS pid FROM mails').get()?.pid ?? 0
}

/** For any number of mails. By the end the first ones may lie elsewhere. */
export async function readPlacesInPortions(pids: Iterable<number>): Promise<MailPlace[]> {
  return (await inPortions([...new Set(pids)], readPlaces)).flat()
}

/** The same for what a caller names; a UIDVALIDITY that it read with the uid wins over the row's. */
export function placesOf(items: readonly MoveItem[]): MailPlace[] {
  const itemOf = new Map(items.map(item => [item.mailPid, item]))
  return readPlaces(itemOf.keys()).map(place => {
    const item = itemOf.get(place.pid)
    const given =
      item?.mailUid === place.uid && isIn(place, folderOf(item)) ? uidValidityOf(item.mailUidValidity) : 0
    return { ...place, uidValidity: given || place.uidValidity }
  })
}

/** As the moves take it. */
export function itemOf({ pid, uid, uidValidity, accountId, path }: MailPlace): MoveItem {
  return {
    mailPid: pid,
    mailUid: uid,
    mailUidValidity: uidValidity,
    mail_account_id: accountId,
    current_mailbox_path: path,
  }
}

/** The lists that the request channels hand over, parallel by index. */
export function moveItemsOf(
  pids: readonly number[],
  uids: readonly (number | null)[],
  accounts: number | readonly number[],
  paths: string | readonly string[],
): MoveItem[] {
  return pids.map((pid, index) => ({
    mailPid: Number(pid),
    mailUid: Number(uids[index]) || 0,
    mail_account_id: Number(Array.isArray(accounts) ? accounts[index] : accounts),
    current_mailbox_path: String((Array.isArray(paths) ? paths[index] : paths) ?? ''),
  }))
}

export interface LocatedMails {
  /** In the folder that the caller named; server commands may address them. */
  inPlace: MailPlace[]
  /** An earlier move of theirs waits in the queue, and all further server work has to queue up behind it. */
  behind: MailPlace[]
  /** Gone, or no longer where the caller saw them: nothing may be done to them. */
  stalePids: number[]
}

/** Sorts mails that are to leave their folder. The answer holds until the caller's next wait, unless it holds the mails. */
export function locateMails(items: readonly MoveItem[], label: string): LocatedMails {
  const places = new Map(placesOf(items).map(place => [place.pid, place]))
  const queued = pidsBehindQueuedMoves([...places.keys()], label)
  // The copy of such a mail is in its target already, and its row could not follow: one more move would double it.
  const leftBehind = new Map(
    byFolder([...places.values()]).map(({ folder, mails }) => [
      mailboxIdOf(folder),
      queuedSourceCopyUids(db, folder.accountId, folder.path, mails[0]!.uidValidity),
    ]),
  )
  const located: LocatedMails = { inPlace: [], behind: [], stalePids: [] }
  for (const [pid, item] of new Map(items.map(item => [item.mailPid, item]))) {
    const place = places.get(pid)
    if (place?.accountId !== item.mail_account_id) located.stalePids.push(pid)
    else if (queued.has(pid) && place.uid > 0) located.behind.push(place)
    else if (leftBehind.get(mailboxIdOf(place))!.has(place.uid)) located.stalePids.push(pid)
    else if (isIn(place, folderOf(item))) located.inPlace.push(place)
    else located.stalePids.push(pid)
  }
  if (located.stalePids.length > 0) {
    console.warn(`${label}: ${located.stalePids.length} mail(s) are not where the caller says, left alone`)
    broadcast('refresh-all-mail-data-from-db')
  }
  return located
}

/** The same for any number of mails, which the caller holds. */
export async function locateManyMails(items: readonly MoveItem[], label: string): Promise<LocatedMails> {
  const parts = await inPortions(items, portion => locateMails(portion, label))
  return {
    inPlace: parts.flatMap(part => part.inPlace),
    behind: parts.flatMap(part => part.behind),
    stalePids: parts.flatMap(part => part.stalePids),
  }
}

/** A queue that cannot be read names every mail: "could not look" must never pass for "nothing waits". */
export function pidsBehindQueuedMoves(pids: readonly number[], label: string): Set<number> {
  const failure = `${label}: could not check queued moves, queueing these mails:`
  return guarded(failure, () => pidsWithUnfinishedMoves(db, pids), new Set(pids))
}

/** Where the caller saw the mail, by the name that the folder has now. */
export function folderOf({ mail_account_id: accountId, current_mailbox_path: path }: MoveItem): Folder {
  return { accountId, path: currentPathOf(formatMailboxId(path, accountId)) }
}

export function isIn(mail: Folder, folder: Folder): boolean {
  return mail.accountId === folder.accountId && mail.path === folder.path
}

export function mailboxIdOf({ accountId, path }: Folder): string {
  return formatMailboxId(path, accountId)
}

export function pidsOf(mails: readonly { pid: number }[]): number[] {
  return mails.map(mail => mail.pid)
}

export function uidsOf(mails: readonly { uid: number }[]): number[] {
  return mails.map(mail => mail.uid)
}

/** In the order in which the folders first occur. */
export function byFolder<Mail extends Folder>(mails: readonly Mail[]): { folder: Folder; mails: Mail[] }[] {
  return Array.from(Map.groupBy(mails, mailboxIdOf).values(), group => ({
    folder: { accountId: group[0]!.accountId, path: group[0]!.path },
    mails: group,
  }))
}

/** Two lists: the items that pass the test, and the others. */
export function partition<T>(items: readonly T[], test: (item: T) => boolean): [T[], T[]] {
  const { yes = [], no = [] } = Object.groupBy(items, item => (test(item) ? 'yes' : 'no'))
  return [yes, no]
}

/** A payload names its UIDVALIDITY values only when one is known. */
export function uidValiditiesField<Key extends string>(
  key: Key,
  mails: readonly { uidValidity: number }[],
): Partial<Record<Key, number[]>> {
  const values = mails.map(mail => mail.uidValidity)
  return values.some(value => value > 0) ? ({ [key]: values } as Record<Key, number[]>) : {}
}
