import { computed, nextTick, ref, shallowRef, watch } from 'vue'
import { guarded } from '#main/foundation/failures.ts'
import { SENDER_GROUP_KEY_PREFIX, SINGLE_GROUP_KEY_PREFIX } from '#main/foundation/mails/groupKeys.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { paced } from '#pages/composables/paced.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { counted } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { filed, forgetFiled, leavingPids, returningPids } from '#pages/mailCommands/leavingMails.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import type { CommandTarget, WholeView } from '#pages/mailCommands/target.ts'
import {
  chooseMessage,
  chosenMails,
  hasMet,
  messageToAnswer,
  shownConversation,
} from '#pages/reading/chosenMessage.ts'
import type { MailView } from '../views.ts'
import { type GroupedList, type MailGroup, placeOfKey, placesIn } from './grouping.ts'
import type { ListRow } from './ListRow.ts'
import {
  groupedList,
  groupingOptions,
  hasLoadFailed,
  hasMoreRows,
  hidesReactions,
  keepInTab,
  listQuery,
  loadedRows,
  loadRowsUpTo,
  shownQuery,
  takenOutPids,
} from './listState.ts'

const MAX_GROUP_MEMBERS = 50_000
const MAX_SELECTED_ROWS = 5000
/** Up to here, mails are selected one by one: that can be undone, and every command takes them. */
const FEW_ROWS = 250
const RECOUNT_GAP_MS = 500

/** Told by the newest mail that was stored then: what came later has a higher number. */
interface Moment {
  newestPid: number
}

/** A row that the user has sent off, with all rows as they stood when it was chosen. */
interface LeftRow extends MailGroup<ListRow> {
  listThen: readonly MailGroup[]
}

/** Rows are known by their group keys, which outlast every reload. */
export const selectedKeys = shallowRef<ReadonlySet<string>>(new Set())
/** The row that the user has put the keyboard on. */
export const cursorKey = ref<string | null>(null)
/** From here the arrow keys go on when that row has vanished. Commands leave it alone: the user has not chosen it. */
let keyToGoOnFrom: string | null = null
export const wholeView = shallowRef<WholeView | null>(null)
/** Where a range begins. */
let anchorKey: string | null = null
/**
 * The mail that the selected row showed when it was chosen; a newer one in its group does not replace it. Null for a row
 * that is left of several, which nobody has opened.
 */
const openedPid = ref<number | null>(null)
/** When the user chose his rows. */
let chosenAt: Moment = { newestPid: Number.POSITIVE_INFINITY }
/** All rows as they stood then. */
let listThen: readonly MailGroup[] = []
/** The rows that the user has sent off since he last chose one, by their keys. */
let leftRows: ReadonlyMap<string, LeftRow> = new Map()
/** Those of them that an undo is bringing back. They are selected before the list has them again. */
const comingRows = shallowRef<typeof leftRows>(new Map())

export const indexOfKey = (key: string | null): number => placeOfKey(groupedList.value, key)

export function cursorPlace(): number {
  const at = indexOfKey(cursorKey.value)
  // A row that an undo is bringing back will stand before the one that followed it.
  return at >= 0 ? at : indexOfKey(keyToGoOnFrom) - (cursorKey.value === null ? 0 : 1)
}

export const selectedGroups = computed(() => {
  const { groups } = groupedList.value
  const [coming, there] = [true, false].map(isComing =>
    [...selectedKeys.value].filter(key => comingRows.value.has(key) === isComing),
  )
  const places = there!.map(indexOfKey).filter(at => at >= 0)
  return [
    ...coming!.map(key => comingRows.value.get(key)!),
    ...places.sort((a, b) => a - b).map(at => groups[at]!),
  ]
})

export const selectedCount = computed(() => wholeView.value?.count ?? selectedKeys.value.size)

/** What the reading pane shows: nothing unless exactly one row was chosen. */
export const openedMail = computed(() => {
  const [only, second] = selectedGroups.value
  if (!only || second || wholeView.value || openedPid.value === null) return undefined
  return only.mails.find(({ pid }) => pid === openedPid.value) ?? only.mails[0]
})

/** The address, when that row stands for a sender. */
export const openedSender = computed(() => {
  const key = selectedGroups.value[0]?.key
  return key?.startsWith(SENDER_GROUP_KEY_PREFIX) ? key.slice(SENDER_GROUP_KEY_PREFIX.length) : undefined
})

/** What commands act on: the selected rows, or of an opened conversation the message that was clicked. */
const groupsToActOn = computed((): readonly MailGroup[] => {
  const mails = openedMail.value ? chosenMails.value : null
  if (!mails) return selectedGroups.value
  return mails[0] ? [{ key: SINGLE_GROUP_KEY_PREFIX + mails[0].pid, mails }] : []
})

export const selectionTarget = computed(
  (): CommandTarget => ({
    ...targetOf(groupsToActOn.value, chosenAt),
    wholeView: wholeView.value ?? undefined,
  }),
)

/** "extend" selects from the last chosen row to this one; "cursor" only puts the keyboard on it. */
export function selectRow(at: number, how: 'only' | 'toggle' | 'extend' | 'cursor' = 'only'): void {
  const { groups } = groupedList.value
  const key = groups[at]?.key
  if (key === undefined) return
  cursorKey.value = key
  if (how === 'cursor') return forgetFiled()
  const anchor = indexOfKey(anchorKey)
  if (how === 'extend' && anchor >= 0) {
    const range = groups.slice(Math.min(anchor, at), Math.max(anchor, at) + 1)
    return select(range.map(group => group.key))
  }
  anchorKey = key
  select(how === 'toggle' ? selectedKeys.value.symmetricDifference(new Set([key])) : [key])
}

export const selectLoadedRows = (): void => select(groupedList.value.groups.map(group => group.key))

export const clearSelection = (): void => select([])

function select(keys: Iterable<string>, coming: typeof leftRows = new Map()): void {
  selectedKeys.value = new Set(keys)
  wholeView.value = null
  leftRows = new Map()
  comingRows.value = coming
  forgetFiled()
  chosenAt = thisMoment()
  listThen = groupedList.value.groups
  chooseMessage(null)
  openedPid.value = selectedGroups.value[0]?.mails[0]?.pid ?? null
  if (openedMail.value) keepInTab([openedMail.value.pid])
}

function thisMoment(): Moment {
  const moment = { newestPid: Number.POSITIVE_INFINITY }
  void guarded('The newest mail is not known:', async () => {
    moment.newestPid = await window.emailAPI.bulkScopeNewestPid()
  })
  return moment
}

const hasComeUnread = (mail: MailSummary, since: Moment) => mail.pid > since.newestPid && !hasMet(mail)

/** Returns the way back to the selected rows, and to the mail that is open, once their view is opened again. */
export function rememberPlace(): () => Promise<void> {
  const [keys, cursor, pid, count] = [
    selectedKeys.value,
    cursorKey.value,
    openedPid.value,
    loadedRows.value.length,
  ]
  return async () => {
    await loadRowsUpTo(count)
    // The next key or click may have been faster.
    if (selectedKeys.value.size > 0 || indexOfKey(cursor) < 0) return
    cursorKey.value = anchorKey = cursor
    select([...keys].filter(key => indexOfKey(key) >= 0))
    openedPid.value = pid
    await nextTick()
    document.querySelector('.mail-list .cursor')?.scrollIntoView({ block: 'center' })
  }
}

/** The view goes on behind the loaded rows. */
export const canSelectWholeView = computed(() => hasMoreRows.value && !wholeView.value)

export async function selectWholeView(): Promise<void> {
  const query = shownQuery.value!
  const { scope: listed, criteria = {} } = query.view
  const scope = () => ({ ...(listed ?? { kind: 'search', criteria }), excludePids: takenOutPids() })
  const grouping = conversationsInView()
  selectLoadedRows()
  // At once, so that a command that comes before the rows are counted or loaded takes all of them.
  const whole: WholeView = {
    scope,
    filterTab: query.tab,
    grouping,
    folders: query.view.folders?.() ?? [],
    counted: countMails(scope(), query.tab, grouping),
    loadRows: () => loadRows(query),
    deselect: () => wholeView.value?.scope === scope && clearSelection(),
    showsDeleted: () => isSameList(query, listQuery.value) && !query.view.folders,
  }
  wholeView.value = whole
  const { count } = await whole.counted
  if (wholeView.value !== whole) return
  const counted = { ...whole, count }
  wholeView.value = counted
  // What was found is often to be tagged or flagged, which no job does.
  if (count > (listed ? FEW_ROWS : MAX_SELECTED_ROWS)) return
  await loadRowsUpTo(MAX_SELECTED_ROWS)
  if (wholeView.value === counted && !hasMoreRows.value) selectLoadedRows()
}

/** What makes a command take the mails of whole conversations. */
function conversationsInView(): WholeView['grouping'] {
  const { mode, senders } = groupingOptions.value
  return mode === 'thread' || mode === 'hybrid'
    ? { mode, senderEmails: [...senders], excludeReactions: hidesReactions.value }
    : undefined
}

/** A mail that comes in between is counted and not taken: the other way round, nobody would have been asked about it. */
async function countMails(...view: Parameters<typeof window.emailAPI.bulkScopeCount>) {
  const newestPid = await window.emailAPI.bulkScopeNewestPid()
  return { newestPid, count: await window.emailAPI.bulkScopeCount(...view) }
}

/** The same search may have been started once more. */
function isSameList(one: typeof shownQuery.value, other: typeof shownQuery.value): boolean {
  const [criteria, otherCriteria] = [one, other].map(query => JSON.stringify(query?.view.criteria))
  return one?.view.id === other?.view.id && one?.tab === other?.tab && criteria === otherCriteria
}

async function loadRows(query: typeof shownQuery.value): Promise<CommandTarget> {
  await loadRowsUpTo(MAX_SELECTED_ROWS)
  // While the user was asked for a folder, a notification may have opened another one.
  const isStillOpen = [shownQuery, listQuery].every(({ value }) => isSameList(query, value))
  if (!isStillOpen) throw new Error('The list shows other mail by now')
  // The notice stays until it is closed: such a command may take long, and what is left shows only at its end.
  if (hasMoreRows.value || hasLoadFailed.value)
    useToast().add({ type: 'info', message: t('mailList.scopeSelection.onlyFirst'), timeoutMs: 0 })
  return targetOf(groupedList.value.groups)
}

export function targetOf(groups: readonly MailGroup[], chosen = thisMoment()): CommandTarget {
  const view = shownQuery.value?.view.scope
  const openedHere = shownConversation.value?.opened.pid
  const isOpen = groups.length === 1 && groups[0]!.mails.some(({ pid }) => pid === openedHere)
  const loadRest = async () => {
    const { rest, unloadedOfSenders } = await loadGroupRest(groups, view)
    return unloadedOfSenders === 0 || (await mayTakeUnloaded(unloadedOfSenders)) ? rest : null
  }
  return {
    // The opened mail stays the one that is meant when a newer one arrives.
    leads: groups.map(({ mails }) => mails.find(({ pid }) => pid === openedPid.value) ?? mails[0]!),
    toAnswer: isOpen ? messageToAnswer.value : undefined,
    mails: groups.flatMap(group => group.mails),
    conversationPids: groups.flatMap(({ key, mails: [mail] }) => (key === mail!.thread_id ? mail!.pid : [])),
    keepsMovedMails: !shownQuery.value?.view.folders,
    cameUnread: mail => hasComeUnread(mail, chosen),
    mayAsk: groups.some(({ key }) => key.startsWith(SENDER_GROUP_KEY_PREFIX)),
    loadRest,
  }
}

/** The mails of the rows' groups that the list has not loaded. */
export async function loadGroupRest(
  groups: readonly MailGroup[],
  view: MailView['scope'],
): Promise<{ rest: MailSummary[]; unloadedOfSenders: number }> {
  const { mode, senders } = groupingOptions.value
  if (!view || mode === 'none') return { rest: [], unloadedOfSenders: 0 }
  const { rows } = await window.emailAPI.getGroupMembers({
    view,
    mode,
    keys: groups.map(group => group.key),
    senderEmails: [...senders],
    // What is on its way out is in no row any more, but still in the folder.
    excludePids: [...takenOutPids(), ...groups.flatMap(group => group.mails.map(mail => mail.pid))],
    limit: MAX_GROUP_MEMBERS,
  })
  const ofSenders = rows.filter(row => row.gkey.startsWith(SENDER_GROUP_KEY_PREFIX) && !row.is_reaction)
  return { rest: rows.map(row => new Mail(row)), unloadedOfSenders: ofSenders.length }
}

/** A sender's group may hold years of mail that the user has not seen in the list. */
export function mayTakeUnloaded(count: number): Promise<boolean> {
  return useConfirm().confirm({
    title: counted('mailList.unloadedQuestion', count),
    message: t('mailList.unloadedText'),
    confirmLabel: t('mailList.unloadedConfirm'),
  })
}

/** Keeps the selection on its mails while the list changes, for as long as the main window lives. */
export function followSelection(): void {
  const recount = paced(recountWholeView, RECOUNT_GAP_MS)
  watch(returningPids, selectReturning)
  watch([groupedList, shownQuery, leavingPids, returningPids], ([now, query], [before, queryBefore]) => {
    if (query?.view.id !== queryBefore?.view.id || query?.tab !== queryBefore?.tab) {
      cursorKey.value = anchorKey = keyToGoOnFrom = null
      return clearSelection()
    }
    // A selection of the whole view would take mails that the list no longer stands for.
    const isRegrouped = wholeView.value?.grouping?.mode !== conversationsInView()?.mode
    if (wholeView.value && (isRegrouped || !isSameList(query, queryBefore))) return clearSelection()
    forgetReturned()
    const isLost = (key: string | null) => key !== null && !isThere(key)
    if (isLost(cursorKey.value) || [...selectedKeys.value].some(isLost)) findRowsAgain(now, before)
    if (!wholeView.value) return
    selectedKeys.value = new Set(now.groups.map(group => group.key))
    recount()
  })
}

/** Mail that arrives is selected too, and the question before a command names all that it will take. */
async function recountWholeView(): Promise<void> {
  const whole = wholeView.value
  if (!whole) return
  const counted = countMails(whole.scope(), whole.filterTab, whole.grouping)
  const { count } = await counted
  if (wholeView.value === whole && count !== whole.count) wholeView.value = { ...whole, count, counted }
}

/**
 * Also while an undo brings it back; not when all that the user has chosen of it has gone, and only new mail is left or
 * what stays there.
 */
function isThere(key: string | null): boolean {
  const coming = comingRows.value.get(key ?? '')
  const isGone = ({ pid }: MailSummary) =>
    filed.left.has(pid) || (leavingPids.value.has(pid) && !returningPids.value.has(pid))
  if (coming) return !coming.mails.every(isGone)
  const row = groupedList.value.groups[indexOfKey(key)]
  const isSelected = selectedKeys.value.has(key ?? '')
  const isNotMeant = (mail: MailSummary) =>
    filed.left.has(mail.pid) || (isSelected && hasComeUnread(mail, chosenAt))
  return row !== undefined && !row.mails.every(isNotMeant)
}

/** A mail gets another key when its conversation is built or the grouping changes. */
function findRowsAgain(now: GroupedList<ListRow>, before: GroupedList<ListRow>): void {
  const lost = before.groups.filter(({ key }) => placeOfKey(now, key) < 0)
  const newKeys = new Map(placesIn(now, lost).map((place, at) => [lost[at]!.key, now.groups[place]?.key]))
  const newKey = (key: string | null) => (isThere(key) ? key : (newKeys.get(key ?? '') ?? null))

  const selected = selectedKeys.value
  const cursor = cursorKey.value
  const kept = [...selected].flatMap(key => newKey(key) ?? [])
  // Of a row that is still coming, the list may have only what stayed there.
  const gone = [...before.groups, ...comingRows.value.values()].filter(
    ({ key }) => (selected.has(key) || key === cursor) && newKey(key) === null,
  )
  const wasSentOff = gone.some(({ mails }) =>
    mails.some(({ pid }) => leavingPids.value.has(pid) || filed.gone.has(pid)),
  )
  const places = [cursor, keyToGoOnFrom].map(wanted => before.groups.findIndex(({ key }) => key === wanted))
  const place = places.find(at => at >= 0) ?? 0
  const isLeft = ({ key }: MailGroup) => newKey(key) !== null
  const neighbour = rowsFrom(place, before.groups).find(isLeft) ?? before.groups.findLast(isLeft)

  anchorKey = newKey(anchorKey)
  keyToGoOnFrom = newKey(neighbour?.key ?? null)
  // Who files goes on to the next row. Behind one that has vanished by itself none is meant, nor opened and so read.
  cursorKey.value = newKey(cursor) ?? (wasSentOff ? keyToGoOnFrom : null)
  selectedKeys.value = new Set(kept)
  if (selected.size > 1) openedPid.value = null
  if (kept.length > 0) return
  wholeView.value = null
  if (selected.size === 0 || !wasSentOff) return
  const allLeft = new Map([...leftRows, ...gone.map(row => [row.key, { ...row, listThen }] as const)])
  select(cursorKey.value === null ? [] : [cursorKey.value])
  anchorKey = cursorKey.value
  leftRows = allLeft
}

/** What follows a row. Where a newer mail has lifted that one, it is what followed when the user chose it. */
function rowsFrom(place: number, groups: readonly MailGroup[]): readonly MailGroup[] {
  const row = groups[place]
  const placeThen = listThen.findIndex(({ mails }) => row?.mails.some(({ pid }) => pid === mails[0]!.pid))
  const isLifted = placeThen >= 0 && listThen[placeThen]!.mails[0]!.pid !== row!.mails[0]!.pid
  return isLifted ? listThen.slice(placeThen) : groups.slice(place)
}

/**
 * After an undo the next key means the mails that it brings back, as before they left, and not the one that followed them.
 * What was not selected then stays so.
 */
function selectReturning(pids: ReadonlySet<number>): void {
  const isComing = ({ mails }: MailGroup) => mails.some(({ pid }) => pids.has(pid))
  const { coming = [], gone = [] } = Object.groupBy(leftRows, ([, row]) =>
    isComing(row) ? 'coming' : 'gone',
  )
  // Who has clicked into the mail that followed means that one by now.
  if (coming.length === 0 || chosenMails.value) return
  keyToGoOnFrom = cursorKey.value
  cursorKey.value = anchorKey = coming[0]![0]
  select(
    coming.map(([key]) => key),
    new Map(coming),
  )
  listThen = coming[0]![1].listThen
  leftRows = new Map(gone)
}

/** The list has it again, and the undo has ended: until then it may show a row that is still to leave. */
function forgetReturned(): void {
  if (comingRows.value.size === 0 || returningPids.value.size > 0) return
  const isBack = ([key, { mails }]: [string, MailGroup]) =>
    groupedList.value.groups[indexOfKey(key)]?.mails.some(({ pid }) => pid === mails[0]!.pid)
  comingRows.value = new Map([...comingRows.value].filter(row => !isBack(row)))
}
