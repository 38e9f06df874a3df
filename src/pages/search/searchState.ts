import { Search } from 'lucide'
import { computed, reactive, ref, shallowReactive, shallowRef, watch } from 'vue'
import { guarded } from '#main/foundation/failures.ts'
import type { SearchOrder } from '#main/search/channels.ts'
import type { FirstPage, GlobalSearchResult, SearchCriteria } from '#main/search/query/channels.ts'
import type { SavedSearch } from '#main/search/saved/channels.ts'
import { hasNonTextFilters } from '#main/search/shared/searchExclusions.ts'
import { buildSearchHighlightRegex } from '#pages/composables/searchHighlight.ts'
import { useMailAccounts } from '#pages/composables/useMailAccounts.ts'
import { useToast } from '#pages/composables/useToast.ts'
import { isNotLoaded } from '#pages/folders/folderTree.ts'
import { t } from '#pages/i18n.ts'
import { isSyncing } from '#pages/mainWindow/header/syncState.ts'
import {
  changeQuery,
  hidesReactions,
  listQuery,
  openedView,
  shownQuery,
} from '#pages/mainWindow/list/listState.ts'
import { rememberPlace } from '#pages/mainWindow/list/selection.ts'
import { openView } from '#pages/mainWindow/navigation.ts'
import { combinedView, findView, type MailView } from '#pages/mainWindow/views.ts'
import { formatSearchInput, parseSearchInput } from './searchInput.ts'

const READ_STATES = ['isRead', 'isUnread'] as const

type ResultTab = 'mail' | 'contact' | 'attachment'

interface StartedSearch {
  view: MailView
  input: string
  criteria: SearchCriteria
  saved?: SavedSearch
  tab: ResultTab
  /** The tab that was opened unasked; the next search does not begin there. */
  movedTo?: ResultTab
  /** Missing while they are counted. */
  counts: Partial<GlobalSearchResult['counts']>
  /** Some mail that it could find is still on its way to this computer. */
  isEarly?: boolean
  unknown?: FirstPage['unknown']
  otherEndings?: boolean
  noneAsTyped?: boolean
}

export const typedSearch = ref('')
/** The user's choice for this search, until he leaves it. */
const chosenOrder = ref<SearchOrder>()
export const searchSwitches = reactive({ subjectOnly: false, exactMatch: false, skipExclusions: false })
export const searchHistory = ref<string[]>([])

/** The user's, while those of a saved search are on. */
let ownSwitches: typeof searchSwitches | undefined

const latest = shallowRef<StartedSearch | null>(null)
/** Where the list goes back to. */
let viewBefore: MailView | undefined
let returnToPlace = async () => {}

/** The search that the list shows; null once another view is opened. */
export const openedSearch = computed(() => (latest.value?.view === openedView.value ? latest.value : null))
export const searchOrder = computed(() => orderOf(openedSearch.value?.criteria ?? {}))
export const isSearching = computed(() => openedSearch.value !== null && shownQuery.value !== listQuery.value)

watch(openedSearch, search => {
  if (search) return
  chosenOrder.value = undefined
  Object.assign(searchSwitches, ownSwitches)
  ownSwitches = undefined
})

export const savedSearchViewId = (id: string): string => `saved-search:${id}`

/** Searches for what the field holds. An answer to an earlier search is dropped. */
export function runSearch(): void {
  const { criteria } = parseSearchInput(typedSearch.value)
  if (Object.keys(criteria).length > 0) start({ ...criteria, ...searchSwitches })
  else if (!typedSearch.value.trim()) endSearch()
}

/** By the user, for this search and later ones. */
export function flipSwitch(name: keyof typeof searchSwitches): void {
  searchSwitches[name] = !searchSwitches[name]
  if (ownSwitches) ownSwitches[name] = searchSwitches[name]
  runSearch()
}

/** The way out where nothing was found. The next search goes by the user's switches again. */
export function lookInsideWords(): void {
  start({ ...openedSearch.value!.criteria, exactMatch: true })
}

const orderOf = (criteria: SearchCriteria): SearchOrder =>
  chosenOrder.value ?? (hasNonTextFilters(criteria) ? 'newest' : 'best')

export function orderSearch(order: SearchOrder): void {
  chosenOrder.value = order
  changeQuery({})
}

export function runSavedSearch(saved: SavedSearch): void {
  typedSearch.value = formatSearchInput(saved.criteria)
  ownSwitches ??= { ...searchSwitches }
  Object.assign(searchSwitches, {
    subjectOnly: saved.criteria.subjectOnly ?? false,
    exactMatch: false,
    skipExclusions: false,
  })
  start(criteriaOfSaved(saved), saved)
}

/** From now on, the search that is open is this saved one: the list stays as it is, with the mail that is open. */
export function keepAsSaved(saved: SavedSearch): void {
  const search = openedSearch.value
  const foundBy = ({ subjectOnly, exactMatch, skipExclusions, ...criteria }: SearchCriteria) =>
    [formatSearchInput(criteria), subjectOnly, exactMatch, skipExclusions].map(part => part || null).join()
  if (search && foundBy(search.criteria) === foundBy(saved.criteria)) search.saved = saved
  else runSavedSearch(saved)
}

export function searchSender(address: string): void {
  typedSearch.value = formatSearchInput({ fromEmail: address })
  runSearch()
}

export const criteriaOfSaved = (saved: SavedSearch): SearchCriteria => ({
  ...saved.criteria,
  mailAccountId: saved.mail_account_id,
  excludeReactions: hidesReactions.value,
})

export function endSearch(): void {
  typedSearch.value = ''
  if (!openedSearch.value) return
  // A folder may have been renamed or removed meanwhile.
  const back = viewBefore?.scope?.kind === 'mailbox' ? findView(viewBefore.id) : viewBefore
  openView(back ?? combinedView('inbox'))
  if (back) void returnToPlace()
}

export async function readHistory(searched?: string): Promise<void> {
  searchHistory.value = await window.channelAPI.invoke('search-history', searched)
}

export function rememberSearch(): void {
  const input = typedSearch.value.trim()
  if (input) void readHistory(input)
}

function start(given: SearchCriteria, saved?: SavedSearch): void {
  const { searchMailsFirstPage, searchMailsPaged, searchGlobal } = window.emailAPI
  const criteria = { ...given, excludeReactions: hidesReactions.value }
  const counts = reactive<StartedSearch['counts']>({})
  const view: MailView = {
    get id() {
      return started.saved ? savedSearchViewId(started.saved.id) : 'search'
    },
    get isRanked() {
      return orderOf(criteria) === 'best'
    },
    icon: Search,
    label: () => started.saved?.name ?? t('search.results'),
    criteria,
    highlight: buildSearchHighlightRegex(criteria),
    filtersByReadState: READ_STATES.some(
      state => criteria[state] || criteria.exclude?.some(({ field }) => field === state),
    ),
    async loadPage(offset, limit) {
      const order = orderOf(criteria)
      if (offset > 0) return searchMailsPaged(view.criteria!, offset, limit, order)
      const { mails, total, unknown, otherEndings, noneAsTyped } = await searchMailsFirstPage(
        criteria,
        limit,
        order,
      )
      counts.mail = total
      if (otherEndings !== view.criteria!.otherEndings) {
        view.criteria = { ...criteria, otherEndings }
        view.highlight = buildSearchHighlightRegex(view.criteria)
      }
      const readsTexts = Boolean(criteria.text && !criteria.subjectOnly)
      const looked = (total === 0 ? isMailMissing() : isMuchMissing(readsTexts)).then(
        isEarly => (started.isEarly = isEarly),
      )
      if (total === 0) await looked
      Object.assign(started, { unknown, otherEndings, noneAsTyped })
      if (latest.value === started) showWhatWasFound(started)
      return mails
    },
  }
  const { tab = 'mail', movedTo } = openedSearch.value ?? {}
  if (!openedSearch.value) {
    viewBefore = openedView.value
    returnToPlace = rememberPlace()
  }
  const started: StartedSearch = shallowReactive({
    view,
    input: typedSearch.value.trim(),
    criteria,
    saved,
    counts,
    tab: criteria.text && tab !== movedTo ? tab : 'mail',
  })
  latest.value = started
  openView(view)

  const { text: query = '', skipExclusions } = criteria
  void guarded('Contacts and attachments could not be counted:', async () => {
    const found = await searchGlobal({ query, entities: ['contact', 'attachment'], limit: 0, skipExclusions })
    Object.assign(counts, { contact: found.counts.contact, attachment: found.counts.attachment })
    showWhatWasFound(started)
  })
}

/** A mail whose text is still to come is found although it may hold an excluded word. */
export async function warnOfMissingTexts(): Promise<void> {
  const { exclude, subjectOnly } = openedSearch.value?.criteria ?? {}
  if (!subjectOnly && exclude?.some(({ field }) => field === 'text') && (await isMailMissing()))
    useToast().warning(t('search.nothingYet'))
}

const hasUnloadedFolder = () =>
  useMailAccounts().accounts.value.some(account => account.mailboxes.some(isNotLoaded))

const readTextStatus = () =>
  guarded('The missing texts could not be counted:', () => window.channelAPI.invoke('hydration:get-status'))

/** Folders that no sync has seen, or texts that are fetched after the sync. */
async function isMailMissing(): Promise<boolean> {
  if (hasUnloadedFolder()) return true
  return Boolean((await readTextStatus())?.totalPendingInDB)
}

/** As on the first day, and with Gmail for days. A few texts or folders that never come are no reason for doubt. */
async function isMuchMissing(readsTexts: boolean): Promise<boolean> {
  if (isSyncing.value && hasUnloadedFolder()) return true
  if (!readsTexts) return false
  const { totalPendingInDB = 0, totalMailCount = 0 } = (await readTextStatus()) ?? {}
  return totalPendingInDB > Math.max(100, totalMailCount / 50)
}

/**
 * Nobody looks for files behind a list without mail, or for mail behind one without files, or for a person behind mails
 * with other words than the typed name. Once only: new mail has the list read again, and whoever has gone back reads on.
 */
function showWhatWasFound(search: StartedSearch): void {
  const { counts, criteria, tab, noneAsTyped } = search
  if (search.movedTo || counts.mail === undefined || !criteria.text) return
  if (noneAsTyped && tab === 'mail' && counts.contact) search.tab = search.movedTo = 'contact'
  if (counts[search.tab] !== 0) return
  const found = (['mail', 'contact', 'attachment'] as const).find(kind => counts[kind])
  if (found) search.tab = search.movedTo = found
}
