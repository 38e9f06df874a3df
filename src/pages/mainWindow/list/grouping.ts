import { groupKeyOf, messagesNotShown } from '#main/foundation/mails/groupKeys.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import type { GroupingMode, PinOrder } from '#main/search/settings.ts'

/** One row of the list: a conversation, the mails of a sender, or a single mail. */
export interface MailGroup<M extends Mail = Mail> {
  key: string
  /** The group's rows of the list, newest first. The first one stands for all. */
  mails: readonly M[]
}

export interface GroupedList<M extends Mail = Mail> {
  groups: readonly MailGroup<M>[]
  /** Valid only until the next list is derived from this one, which may take the map over. */
  indexByKey: Map<string, number>
  rows: readonly M[]
  options: GroupingOptions
}

export interface GroupingOptions {
  mode: GroupingMode
  /** The addresses that the mode "hybrid" groups by sender. */
  senders: ReadonlySet<string>
  /** Null while pinned mails do not lead the list. */
  pinOrder: PinOrder | null
}

/**
 * Groups stand where their first row does, so they follow the order of the list. With the list before,
 * a further page costs only its own rows, and no group moves when rows have only gone or changed.
 */
export function groupMails<M extends Mail>(
  rows: readonly M[],
  options: GroupingOptions,
  before?: GroupedList<M>,
): GroupedList<M> {
  const last = before?.options === options ? before : undefined
  if (last && last.rows.length > 0 && beginsWith(rows, last.rows)) {
    if (rows.length === last.rows.length) return last
    const added = rows.slice(last.rows.length)
    if (!options.pinOrder || !added.some(row => row.isPinned)) {
      const list = { ...last, groups: [...last.groups], rows }
      addRows(list, added)
      return list
    }
  }

  const list = { groups: [] as MailGroup<M>[], indexByKey: new Map<string, number>(), rows, options }
  addRows(list, rows)
  const keepsPlaces =
    last && isSubsequence(rows, last.rows) && list.groups.every(({ key }) => last.indexByKey.has(key))
  if (keepsPlaces) list.groups.sort((a, b) => last.indexByKey.get(a.key)! - last.indexByKey.get(b.key)!)
  else if (options.pinOrder) list.groups = pinnedFirst(list.groups, options.pinOrder)
  list.groups.forEach(({ key }, at) => void list.indexByKey.set(key, at))
  return list
}

export function beginsWith<T>(list: readonly T[], start: readonly T[]): boolean {
  for (let at = 0; at < start.length; at++) if (list[at] !== start[at]) return false
  return true
}

function addRows<M extends Mail>(
  list: GroupedList<M> & { groups: MailGroup<M>[] },
  rows: readonly M[],
): void {
  const { groups, indexByKey, options } = list
  for (const [key, added] of Map.groupBy(rows, row => groupKeyOf(row, options.mode, options.senders))) {
    const at = indexByKey.get(key) ?? groups.length
    indexByKey.set(key, at)
    groups[at] = { key, mails: newestFirst([...(groups[at]?.mails ?? []), ...added]) }
  }
}

const newestFirst = <M extends Mail>(mails: M[]) => mails.sort((a, b) => b.date.getTime() - a.date.getTime())

/** A row that was pinned or unpinned counts as another one. */
function isSubsequence(rows: readonly Mail[], of: readonly Mail[]): boolean {
  let found = 0
  for (const { pid, pinned_at } of of)
    if (rows[found]?.pid === pid && rows[found]!.pinned_at === pinned_at) found++
  return found === rows.length
}

/** A pinned member pins its group, which then ranks by the pin time of the mail that it shows. */
function pinnedFirst<M extends Mail>(groups: MailGroup<M>[], pinOrder: PinOrder): MailGroup<M>[] {
  const isPinned = ({ mails }: MailGroup) => mails.some(mail => mail.isPinned)
  const pinned = groups.filter(isPinned)
  if (pinned.length === 0) return groups
  const direction = pinOrder === 'newestPinFirst' ? -1 : Number(pinOrder === 'oldestPinFirst')
  pinned.sort((a, b) => direction * ((a.mails[0]!.pinned_at ?? 0) - (b.mails[0]!.pinned_at ?? 0)))
  return pinned.concat(groups.filter(group => !isPinned(group)))
}

/** A conversation's rows in a folder, with one copy of each message that lies only in other folders. */
export function mergeCachedThreadMails(
  local: readonly Mail[],
  conversation: readonly Mail[],
  mailboxId: string,
): readonly Mail[] {
  const pids = new Set(local.map(mail => mail.pid))
  const elsewhere = conversation.filter(mail => !pids.has(mail.pid) && mail.mailbox_id !== mailboxId)
  const extras = messagesNotShown(elsewhere, local)
  return extras.length > 0 ? newestFirst([...local, ...extras]) : local
}
