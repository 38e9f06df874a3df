import { computed, ref, shallowRef, triggerRef, watch } from 'vue'
import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import { parseMailboxId } from '#main/foundation/mailboxIds.ts'
import { Mail } from '#main/foundation/records/Mail.ts'
import type { ListMail, ListOrder, ListTab } from '#main/search/channels.ts'
import { listSettings } from '#main/search/settings.ts'
import { turn } from '#pages/composables/turns.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useSetting } from '#pages/composables/useSetting.ts'
import { answeredPids, leavingPids } from '#pages/mailCommands/leavingMails.ts'
import { roleOf } from '#pages/mailCommands/target.ts'
import type { MailView } from '../views.ts'
import { type GroupedList, type GroupingOptions, groupMails } from './grouping.ts'
import { ListPager } from './ListPager.ts'
import { ListRow } from './ListRow.ts'

/** What the user asked the list for; null until the window has chosen its first view. */
export const listQuery = shallowRef<{ view: MailView; tab: ListTab; order: ListOrder } | null>(null)
export const openedView = computed(() => listQuery.value?.view)
/** Whose folder is open, and so who writes a new mail. */
export const accountInView = computed(() => parseMailboxId(openedView.value?.id)?.accountId)

/** In the order of the main process. The rows of the last query stay until those of the next are there. */
export const loadedRows = shallowRef<readonly ListRow[]>([])
/** The query that the loaded rows belong to. */
export const shownQuery = shallowRef<typeof listQuery.value>(null)
export const hasMoreRows = ref(false)
export const hasLoadFailed = ref(false)

/** Rows that stay in a list of read or of unread mail although their read state has changed. */
export const tabStickyPids = new Set<number>()
/** Colors that are still being written; a page that is read meanwhile holds the old ones. */
export const pendingFlagColors = new Map<number, FlagColor | null>()
/** What was deleted from a list that shows mail wherever it lies, such as search results: there it stays away. */
export const deletedPids = shallowRef<ReadonlySet<number>>(new Set())
export const contactEmailsWithGroupBySender = shallowRef<ReadonlySet<string>>(new Set())

/** From then on, the rows of another view would pass for those of the new one. */
const OTHER_ROWS_STAY_MS = 400

let pager: ListPager<ListRow> | null = null

const reactionsMode = useSetting(listSettings.reactionsMode)
const groupingMode = useSetting(listSettings.groupingMode)
const pinsLead = useSetting(listSettings.pinToTopEnabled)
const pinOrder = useSetting(listSettings.pinOrder)

export const hidesReactions = computed(() => reactionsMode.value === 'both')

/** In Sent and Drafts all mail has one sender, and would be a single row. */
const groupsOwnMail = computed(() => /^(sent|drafts)$/.test(shownQuery.value?.view.role ?? ''))

/**
 * Elsewhere, too, all that the user has written would be a single row; in an inbox he is a sender like others. A text, since
 * that stays the same at a sync: groups keep their places only under the same options.
 */
const ownAddresses = computed(() =>
  groupingMode.value === 'sender' && shownQuery.value?.view.role !== 'inbox'
    ? [...useMailAccounts().ownAddresses.value].join(' ')
    : '',
)

export const groupingOptions = computed(
  (): GroupingOptions => ({
    mode: groupingMode.value === 'sender' && groupsOwnMail.value ? 'thread' : groupingMode.value,
    senders: contactEmailsWithGroupBySender.value,
    own: new Set(ownAddresses.value.split(' ')),
    pinOrder: pinsLead.value ? pinOrder.value : null,
    answered: answeredPids,
  }),
)

const staysAway = computed(() => {
  const [leaving, deleted] = [leavingPids.value, deletedPids.value]
  return (row: ListRow) => leaving.has(row.pid) || (deleted.has(row.pid) && roleOf(row) === 'trash')
})

/** The main process still finds them in the view. */
export const takenOutPids = (): number[] => [...leavingPids.value, ...deletedPids.value]

/** Of the loaded rows, those that the user has just taken out of the list. */
export const takenOutCount = computed(() =>
  deletedPids.value.size + leavingPids.value.size > 0 ? loadedRows.value.filter(staysAway.value).length : 0,
)

const isShown = computed(() => {
  const [hides, isAway] = [hidesReactions.value, staysAway.value]
  return (row: ListRow) => !(hides && row.is_reaction) && !row.hasLeft && !isAway(row)
})

/** A further page costs only its own rows, however long the list is. */
const shownRows = computed((before?: { rows: ListRow[]; from: unknown; taken: number; by: unknown }) => {
  const [from, by] = [loadedRows.value, isShown.value]
  const isLonger = before?.from === from && before.by === by
  const rows = isLonger ? before.rows : from.filter(by)
  if (isLonger) for (const row of from.slice(before.taken).filter(by)) rows.push(row)
  return { rows, from, taken: from.length, by }
})

/** Groups keep their places only under the same options, so each query has its own. */
const optionsOfQuery = computed(() => ({
  ...groupingOptions.value,
  isRanked: shownQuery.value?.view.isRanked,
  query: shownQuery.value,
}))

export const groupedList = computed((before?: GroupedList<ListRow>) =>
  groupMails(shownRows.value.rows, optionsOfQuery.value, before),
)

export function loadView(view: MailView): void {
  load({ view, tab: 'all', order: listQuery.value?.order ?? 'newest' })
}

export function changeQuery(change: { tab?: ListTab; order?: ListOrder }): void {
  if (listQuery.value) load({ ...listQuery.value, ...change })
}

function load(query: NonNullable<typeof listQuery.value>): void {
  const { view, tab, order } = query
  listQuery.value = query
  tabStickyPids.clear()
  deletedPids.value = new Set()
  answeredPids.clear()
  pager?.close()
  const own = new ListPager<ListRow>({
    async fetch(offset, limit) {
      const page = await view.loadPage(offset, limit, order, tab)
      // To take the answer in is one piece of work, to draw it another.
      await turn()
      return page.map(toRow)
    },
    keeps: row => tabStickyPids.has(row.pid),
    changed: () => show(false),
    failed(error) {
      console.error('The mail list could not be loaded:', error)
      show(true)
    },
  })
  const show = (hasFailed: boolean) => {
    shownQuery.value = query
    loadedRows.value = own.rows
    triggerRef(loadedRows)
    hasMoreRows.value = own.hasMore && !hasFailed
    hasLoadFailed.value = hasFailed
  }
  pager = own
  own.refresh()
  if (shownQuery.value?.view === view) return
  setTimeout(() => {
    if (listQuery.value !== query || shownQuery.value === query) return
    shownQuery.value = null
    loadedRows.value = []
    hasMoreRows.value = false
  }, OTHER_ROWS_STAY_MS)
}

function toRow(record: ListMail & { only_quotes?: boolean }): ListRow {
  const { mb_name, listBodyState, only_quotes } = record
  const row = new ListRow(Object.assign(new Mail(record), { mb_name, listBodyState, only_quotes }))
  const color = pendingFlagColors.get(row.pid)
  return color === undefined ? row : row.withFlagColor(color)
}

export const refreshRows = (): void => pager?.refresh()

export const editRows = (change: (row: ListRow) => ListRow | null): void => pager?.edit(change)

/** Tells which rows are in sight, and whether the end of the loaded ones is near. */
export function showRows(visible: readonly ListRow[], wantsMore: boolean): void {
  if (shownQuery.value === listQuery.value) pager?.show(visible, wantsMore)
}

/** Resolves once the rows of the opened view are loaded, at most so many. */
export async function loadRowsUpTo(count: number): Promise<void> {
  const own = pager
  own?.loadUpTo(count)
  const isLoading = () =>
    shownQuery.value !== listQuery.value || (hasMoreRows.value && loadedRows.value.length < count)
  while (pager === own && isLoading())
    await new Promise(resolve => watch([loadedRows, hasMoreRows, listQuery], resolve, { once: true }))
}

export function keepInTab(pids: Iterable<number>): void {
  const { view, tab } = listQuery.value ?? {}
  if (tab === 'read' || tab === 'unread' || view?.filtersByReadState)
    for (const pid of pids) tabStickyPids.add(pid)
}
