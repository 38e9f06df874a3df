import { comparableAddress, withoutPlusTag } from '#main/foundation/addresses/comparableAddress.ts'
import { groupKeyOf, messagesNotShown, SENDER_GROUP_KEY_PREFIX } from '#main/foundation/mails/groupKeys.ts'
import type { GroupingMode, PinOrder } from '#main/search/settings.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import { compareLists } from './compareLists.ts'

/** One row of the list: a conversation, the mails of a sender, or a single mail. */
export interface MailGroup<M extends MailSummary = MailSummary> {
  key: string
  /** The group's rows of the list, newest first or by their rank. The first one stands for all, so no mere quote does. */
  mails: readonly M[]
}

/** The next list that is derived from this one takes over its index, and its groups if it only goes on. */
export interface GroupedList<M extends MailSummary = MailSummary> {
  groups: MailGroup<M>[]
  rows: readonly M[]
  options: GroupingOptions
  index: GroupIndex<M>
}

/**
 * Each key gets a number, so that ordering a long list reads plain numbers. Visiting
 * its rows and groups, which lie scattered in memory, would take many frames.
 */
interface GroupIndex<M extends MailSummary> {
  idByHash: Map<number, number>
  groupById: MailGroup<M>[]
  /** -1 for a group that is not in the list. */
  placeById: number[]
  /** Runs parallel to the rows. */
  idOfRow: number[]
  pinnedIds: Set<number>
  /** The user's own mails that the list had when it was opened. */
  firstOwn: Set<number>
}

export interface GroupingOptions {
  mode: GroupingMode
  /** The addresses that the mode "hybrid" groups by sender. */
  senders: ReadonlySet<string>
  /** The user's own addresses. In the mode "sender", each mail from them is a row of its own. */
  own: ReadonlySet<string>
  /** Null while pinned mails do not lead the list. */
  pinOrder: PinOrder | null
  /** The list has the best match first, and so has each group. */
  isRanked?: boolean
  /** What was answered from the list. Until that is opened again, the answers do not place their conversation. */
  answered?: ReadonlySet<number>
}

/**
 * Groups stand where their first row does, so they follow the order of the list. With the list before,
 * only the groups of rows that came, went or changed are built, and none moves unless a row came.
 * Rows that were pushed onto the very array of that list cost nothing but themselves.
 */
export function groupMails<M extends MailSummary>(
  rows: readonly M[],
  options: GroupingOptions,
  before?: GroupedList<M>,
): GroupedList<M> {
  const last = before?.options === options ? before : emptyList<M>(options)
  if (rows !== last.rows) return withEditedRows(last, rows) ?? regrouped(last, rows)
  const added = rows.slice(last.index.idOfRow.length)
  if (options.pinOrder && added.some(row => row.isPinned))
    return regrouped({ ...last, rows: rows.slice(0, -added.length) }, rows)
  appendRows(last, added)
  return { ...last }
}

/** -1 for a key that no group has. */
export function placeOfKey({ index }: GroupedList, key: string | null): number {
  return index.placeById[index.idByHash.get(hashOf(index, key ?? '')) ?? -1] ?? -1
}

/** Where groups of an earlier list stand in this one, or -1. One that has got another key is found by its mail. */
export function placesIn(list: GroupedList, groups: readonly MailGroup[]): number[] {
  const { placeById, idOfRow } = list.index
  const places = groups.map(({ key }) => placeOfKey(list, key))
  const lost = new Map(groups.flatMap(({ mails }, at) => (places[at]! < 0 ? [[mails[0]!.pid, at]] : [])))
  if (lost.size === 0) return places
  list.rows.forEach(({ pid }, at) => {
    if (lost.has(pid)) places[lost.get(pid)!] = placeById[idOfRow[at]!]!
  })
  return places
}

function emptyList<M extends MailSummary>(options: GroupingOptions): GroupedList<M> {
  const index = {
    idByHash: new Map(),
    groupById: [],
    placeById: [],
    idOfRow: [],
    pinnedIds: new Set<number>(),
    firstOwn: new Set<number>(),
  }
  return { groups: [], rows: [], options, index }
}

function appendRows<M extends MailSummary>(list: GroupedList<M>, rows: readonly M[]): void {
  const { groups, index } = list
  const { groupById, placeById, idOfRow } = index
  const ids = rows.map(row => idOf(list, row))
  for (const id of ids) idOfRow.push(id)
  noteOwn(list, rows)
  for (const [id, added] of Map.groupBy(rows, (_row, at) => ids[at]!)) {
    setMembers(list, id, groupById[id]!.mails.concat(added))
    if (placeById[id]! < 0) placeById[id] = groups.length
    groups[placeById[id]!] = groupById[id]!
  }
}

/** The commonest change, as by marking or by a refresh that brings nothing new. Null for any other. */
function withEditedRows<M extends MailSummary>(
  last: GroupedList<M>,
  rows: readonly M[],
): GroupedList<M> | null {
  if (rows.length !== last.rows.length) return null
  const { groupById, placeById, idOfRow } = last.index
  const edits = new Map<M, M>()
  for (let at = 0; at < rows.length; at++) {
    if (rows[at] === last.rows[at]) continue
    if (!isSameRow(rows[at], last.rows[at]!) || idOf(last, rows[at]!) !== idOfRow[at]) return null
    edits.set(last.rows[at]!, rows[at]!)
  }
  const groups = last.groups.slice()
  for (const id of new Set(edits.values().map(row => idOf(last, row)))) {
    const members = groupById[id]!.mails.map(mail => edits.get(mail) ?? mail)
    setMembers(last, id, members)
    groups[placeById[id]!] = groupById[id]!
  }
  return { ...last, groups, rows }
}

function regrouped<M extends MailSummary>(last: GroupedList<M>, rows: readonly M[]): GroupedList<M> {
  const { index, options } = last
  const { groupById, placeById } = index
  const { formerPlaces, gonePlaces } = compareLists(last.rows, rows)
  const changed = new Map(gonePlaces.map(at => [index.idOfRow[at]!, [] as M[]]))
  index.idOfRow = formerPlaces.map((was, at) => {
    if (was >= 0) return index.idOfRow[was]!
    const id = idOf(last, rows[at]!)
    changed.set(id, [])
    return id
  })
  index.idOfRow.forEach((id, at) => void changed.get(id)?.push(rows[at]!))
  if (last.rows.length === 0) noteOwn(last, rows)
  // Who answers from the list goes on where he is: his answer lifts no row that shows other mail, too.
  const others = rows.filter((row, at) => !isOwn(row) || groupById[index.idOfRow[at]!]!.mails.every(isOwn))
  for (const [id, members] of changed) setMembers(last, id, members)

  const isAnswer = (row: M, { mails }: MailGroup<M>) =>
    isOwn(row) &&
    !index.firstOwn.has(row.pid) &&
    mails.some(({ pid }) => options.answered?.has(pid)) &&
    !mails.every(isOwn)
  const placing = index.idOfRow.filter((id, at) => !isAnswer(rows[at]!, groupById[id]!))
  let ids = firstOccurrences(placing, groupById.length)
  const keepsPlaces = changed.keys().every(id => placeById[id]! >= 0) && isSubsequence(others, last.rows)
  if (keepsPlaces) ids.sort((a, b) => placeById[a]! - placeById[b]!)
  else if (options.pinOrder) ids = pinnedFirst(ids, index, options.pinOrder)
  placeById.fill(-1)
  const groups = ids.map((id, at) => {
    placeById[id] = at
    return groupById[id]!
  })
  return { ...last, groups, rows }
}

function idOf<M extends MailSummary>({ index, options }: GroupedList<M>, row: M): number {
  const key = keyOf(row, options)
  const hash = hashOf(index, key)
  const known = index.idByHash.get(hash)
  if (known !== undefined) return known
  index.idByHash.set(hash, index.groupById.length)
  index.placeById.push(-1)
  return index.groupById.push({ key, mails: [] }) - 1
}

function keyOf(row: MailSummary, { mode, senders, own }: GroupingOptions): string {
  const key = groupKeyOf(row, mode, senders)
  if (mode !== 'sender') return key
  const sender = comparableAddress(key.slice(SENDER_GROUP_KEY_PREFIX.length))
  // Sent may hold mail from an address that the user no longer has.
  const isAlone = isOwn(row) || own.has(sender) || own.has(withoutPlusTag(sender))
  return isAlone ? groupKeyOf(row, 'none') : key
}

/**
 * Where a key is in the index, or would be. The browser enters each text that is the key of a map in a table of its
 * own, which it reads whole whenever it collects garbage.
 */
function hashOf<M extends MailSummary>({ idByHash, groupById }: GroupIndex<M>, key: string): number {
  let hash = 0
  for (let at = 0; at < key.length; at++) hash = (Math.imul(hash, 31) + key.charCodeAt(at)) & 0x3fffffff
  const isTaken = (id?: number) => id !== undefined && groupById[id]!.key !== key
  while (isTaken(idByHash.get(hash))) hash++
  return hash
}

function setMembers<M extends MailSummary>(
  { index: { groupById, pinnedIds }, options }: GroupedList<M>,
  id: number,
  members: M[],
): void {
  groupById[id] = { key: groupById[id]!.key, mails: inOrder(members, options.isRanked) }
  if (members.some(mail => mail.isPinned)) pinnedIds.add(id)
  else pinnedIds.delete(id)
}

/** Mails that a server received in one second, as from a queue, count in the order in which they came. */
const inOrder = <M extends MailSummary>(mails: readonly M[], isRanked = false) =>
  mails.toSorted(
    (a, b) =>
      Number(a.only_quotes ?? false) - Number(b.only_quotes ?? false) ||
      (isRanked ? 0 : b.date.getTime() - a.date.getTime() || b.pid - a.pid),
  )

function firstOccurrences(ids: readonly number[], idCount: number): number[] {
  const counts = new Uint32Array(idCount)
  return ids.filter(id => ++counts[id]! === 1)
}

function noteOwn({ index }: GroupedList, rows: readonly MailSummary[]): void {
  for (const row of rows) if (isOwn(row)) index.firstOwn.add(row.pid)
}

const isOwn = (mail: MailSummary) => /^(sent|drafts)$/.test(mail.mb_special_use ?? '')

/** A row that was pinned or unpinned counts as another one. */
function isSameRow(row: MailSummary | undefined, old: MailSummary): boolean {
  return row === old || (row?.pid === old.pid && row.pinned_at === old.pinned_at)
}

function isSubsequence(rows: readonly MailSummary[], of: readonly MailSummary[]): boolean {
  let found = 0
  for (const old of of) if (isSameRow(rows[found], old)) found++
  return found === rows.length
}

/** A pinned member pins its group, which then ranks by the pin time of the mail that it shows. */
function pinnedFirst(
  ids: number[],
  { groupById, pinnedIds }: GroupIndex<MailSummary>,
  pinOrder: PinOrder,
): number[] {
  if (pinnedIds.size === 0) return ids
  const direction = pinOrder === 'newestPinFirst' ? -1 : Number(pinOrder === 'oldestPinFirst')
  const timeOf = (id: number) => groupById[id]!.mails[0]!.pinned_at ?? 0
  const pinned = ids.filter(id => pinnedIds.has(id)).sort((a, b) => direction * (timeOf(a) - timeOf(b)))
  return pinned.concat(ids.filter(id => !pinnedIds.has(id)))
}

/** A conversation's rows in a folder, with one copy of each message that lies only in other folders. */
export function mergeCachedThreadMails(
  local: readonly MailSummary[],
  conversation: readonly MailSummary[],
  mailboxId: string,
): readonly MailSummary[] {
  const pids = new Set(local.map(mail => mail.pid))
  const elsewhere = conversation.filter(mail => !pids.has(mail.pid) && mail.mailbox_id !== mailboxId)
  const extras = messagesNotShown(elsewhere, local)
  return extras.length > 0 ? inOrder([...local, ...extras]) : local
}
