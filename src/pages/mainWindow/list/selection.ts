import { computed, nextTick, ref, shallowRef, watch } from 'vue'
import { SENDER_GROUP_KEY_PREFIX, SINGLE_GROUP_KEY_PREFIX } from '#main/foundation/mails/groupKeys.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import { paced } from '#pages/composables/paced.ts'
import { useConfirm } from '#pages/composables/useConfirm.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { counted } from '#pages/formats.ts'
import { t } from '#pages/i18n.ts'
import { leavingPids, returningPids } from '#pages/mailCommands/leavingMails.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'
import type { CommandTarget, WholeView } from '#pages/mailCommands/target.ts'
import {
  chooseMessage,
  chosenMails,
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
/** So few are selected one by one: that can be undone, and every command takes them. */
const FEW_ROWS = 250
const RECOUNT_GAP_MS = 500

/** Rows are known by their group keys, which outlast every reload. */
export const selectedKeys = shallowRef<ReadonlySet<string>>(new Set())
/** The row that the keyboard is on. */
export const cursorKey = ref<string | null>(null)
export const wholeView = shallowRef<WholeView | null>(null)
/** Where a range begins. */
let anchorKey: string | null = null
/**
 * The mail that the selected row showed when it was chosen; a newer one in its group does not replace it. Null for a row
 * that is left of several, which nobody has opened.
 */
const openedPid = ref<number | null>(null)
/** The mails of selected rows that have left since the user last chose a row. */
let leftPids: ReadonlySet<number> = new Set()

export const indexOfKey = (key: string | null): number => placeOfKey(groupedList.value, key)

export const selectedGroups = computed(() => {
  const { groups } = groupedList.value
  const places = [...selectedKeys.value].map(indexOfKey).filter(at => at >= 0)
  return places.sort((a, b) => a - b).map(at => groups[at]!)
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
  const mails = openedMail.value ? chosenMails.value : []
  return mails[0] ? [{ key: SINGLE_GROUP_KEY_PREFIX + mails[0].pid, mails }] : selectedGroups.value
})

export const selectionTarget = computed(
  (): CommandTarget => ({
    ...targetOf(groupsToActOn.value),
    wholeView: wholeView.value ?? undefined,
  }),
)

/** "extend" selects from the last chosen row to this one; "cursor" only puts the keyboard on it. */
export function selectRow(at: number, how: 'only' | 'toggle' | 'extend' | 'cursor' = 'only'): void {
  const { groups } = groupedList.value
  const key = groups[at]?.key
  if (key === undefined) return
  cursorKey.value = key
  if (how === 'cursor') return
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

function select(keys: Iterable<string>): void {
  selectedKeys.value = new Set(keys)
  wholeView.value = null
  leftPids = new Set()
  chooseMessage(null)
  openedPid.value = selectedGroups.value[0]?.mails[0]?.pid ?? null
  if (openedMail.value) keepInTab([openedMail.value.pid])
}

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
  // It stays until it is closed: such a command may take long, and what is left shows only at its end.
  if (hasMoreRows.value || hasLoadFailed.value)
    useToast().add({ type: 'info', message: t('mailList.scopeSelection.onlyFirst'), timeoutMs: 0 })
  return targetOf(groupedList.value.groups)
}

export function targetOf(groups: readonly MailGroup[]): CommandTarget {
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
  watch(returningPids, returnToUndone)
  watch([groupedList, shownQuery], ([now, query], [before, queryBefore]) => {
    if (query?.view.id !== queryBefore?.view.id || query?.tab !== queryBefore?.tab) {
      cursorKey.value = anchorKey = null
      return clearSelection()
    }
    // It would take mails that the list no longer stands for.
    const isRegrouped = wholeView.value?.grouping?.mode !== conversationsInView()?.mode
    if (wholeView.value && (isRegrouped || !isSameList(query, queryBefore))) return clearSelection()
    const isLost = (key: string | null) => key !== null && placeOfKey(now, key) < 0
    if (isLost(cursorKey.value) || [...selectedKeys.value].some(isLost)) findRowsAgain(now, before)
    returnToUndone()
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

/** A mail gets another key when its conversation is built or the grouping changes. */
function findRowsAgain(now: GroupedList<ListRow>, before: GroupedList<ListRow>): void {
  const lost = before.groups.filter(({ key }) => placeOfKey(now, key) < 0)
  const newKeys = new Map(placesIn(now, lost).map((place, at) => [lost[at]!.key, now.groups[place]?.key]))
  const newKey = (key: string | null) => (placeOfKey(now, key) >= 0 ? key : (newKeys.get(key ?? '') ?? null))

  const selected = selectedKeys.value
  const kept = [...selected].flatMap(key => newKey(key) ?? [])
  const leaving = leavingPids.value
  const wasMovedAway = lost.some(({ key, mails }) => selected.has(key) && leaving.has(mails[0]!.pid))
  const cursor = cursorKey.value
  const place = Math.max(
    before.groups.findIndex(({ key }) => key === cursor),
    0,
  )
  const isLeft = ({ key }: MailGroup) => newKey(key) !== null
  const neighbour = before.groups.slice(place).find(isLeft) ?? before.groups.findLast(isLeft)

  selectedKeys.value = new Set(kept)
  if (selected.size > 1) openedPid.value = null
  anchorKey = newKey(anchorKey)
  cursorKey.value = newKey(neighbour?.key ?? null)
  if (kept.length > 0) return
  wholeView.value = null
  // A mail that vanished by itself opens no other one, which would then count as read.
  if (!wasMovedAway) return
  const gone = lost.filter(({ key }) => selected.has(key)).flatMap(({ mails }) => mails)
  const allLeft = leftPids.union(new Set(gone.map(({ pid }) => pid)))
  selectRow(indexOfKey(cursorKey.value))
  leftPids = allLeft
  returningPids.value = new Set()
}

/**
 * After an undo the next key means the mails that are back, as before they left, and not the one that followed them. What
 * was not selected then stays so, and of several rows the first to come waits for the others: it would open, and count as
 * read.
 */
function returnToUndone(): void {
  const pids = leftPids.intersection(returningPids.value)
  if (pids.size === 0) return
  const isBack = ({ pid }: ListRow) => pids.has(pid)
  const rows = groupedList.value.groups.filter(({ mails }) => mails.some(isBack))
  if (rows.flatMap(({ mails }) => mails.filter(isBack)).length < pids.size) return
  returningPids.value = new Set()
  // Who has clicked into the mail that followed means that one by now.
  if (chosenMails.value.length > 0) return
  const stillGone = leftPids.difference(pids)
  cursorKey.value = anchorKey = rows[0]!.key
  select(rows.map(({ key }) => key))
  leftPids = stillGone
}
