/*
 * Answers the search requests that pages send. Later pages, counts and global searches go straight
 * to their functions, while a first page runs through `searchForPage`, which lines up the searches
 * of one page and tries other word endings where little was found. A sender search is checked,
 * parked for the main window and later taken under the same name.
 */
import type { Handlers } from '#main/runtime/requests.ts'
import { parkForMainWindow, takeParkedRequest } from '#main/security/parkedRequests.ts'
import type { SearchOrder } from '../channels.ts'
import type { FirstPage, SearchCriteria, SenderSearchRequest } from './channels.ts'
import { searchGlobal } from './globalSearch.ts'
import {
  countSearchMailsAuto,
  mayHaveOtherEndings,
  searchMailsFirstPage,
  searchMailsPaged,
} from './mailSearch.ts'
import { unknownNameIn } from './names.ts'

const MAX_ADDRESS_LENGTH = 320
const MAX_NAME_LENGTH = 200
/** So many leave room for others. By date, these would stand between them. */
const FEW = { ranked: 4, sorted: 0 }
/** More than these behind what was found are mostly other words, such as "been" for "bees". */
const MOST_BEHIND_FOUND = 50

interface LatestSearch {
  search: string
  controller: AbortController
  running: Promise<unknown>
}

/**
 * Held weakly, so an entry does not keep its page in memory.
 */
const latestSearches = new WeakMap<object, LatestSearch>()

/**
 * A page shows one search: whoever types on has given up what the letters before would find. Of those that wait for
 * the one that runs, only the last is ever started.
 */
function searchForPage(page: object, criteria: SearchCriteria, limit?: number, order: SearchOrder = 'best') {
  // The order is part of the search, the limit is not: the same words with another limit abort
  // nothing and share the controller.
  const search = JSON.stringify([criteria, order])
  const earlier = latestSearches.get(page)
  const isSame = earlier?.search === search
  if (!isSame) earlier?.controller.abort()
  const controller = isSame ? earlier.controller : new AbortController()
  const { signal } = controller
  // `allSettled` also goes on after an aborted or failed predecessor, and for a first search,
  // where it waits for undefined.
  const found = Promise.allSettled([earlier?.running]).then(async (): Promise<FirstPage> => {
    const page = await searchMailsFirstPage(criteria, limit, order, signal)
    const isShort = page.total <= (order === 'best' ? FEW.ranked : FEW.sorted)
    if (isShort && mayHaveOtherEndings(criteria)) {
      const wider = await searchMailsFirstPage({ ...criteria, otherEndings: true }, limit, order, signal)
      // With 2 mails as typed and 51 in the wider search, the 2 stay alone. With none as typed,
      // even 500 are shown.
      const isFlood = page.total > 0 && wider.total > MOST_BEHIND_FOUND
      if (wider.total > page.total && !isFlood)
        return { ...wider, otherEndings: true, noneAsTyped: page.total === 0 }
    }
    return page.total > 0 ? page : { ...page, unknown: unknownNameIn(criteria) }
  })
  // Set before the search begins, since `then` runs its callback later: a request that follows at
  // once finds this one to abort.
  latestSearches.set(page, { search, controller, running: found })
  return found
}

export const queryRequests = {
  'search-mails-paged': (_event, criteria, ...page) => searchMailsPaged(criteria ?? {}, ...page),
  'count-search-mails': (_event, criteria) => countSearchMailsAuto(criteria ?? {}),
  'search-mails-first-page': ({ page }, criteria, ...paging) =>
    searchForPage(page, criteria ?? {}, ...paging),
  'search-global': (_event, criteria) => searchGlobal(criteria),
  'sender-search:request'(_event, payload) {
    const request = normalizeSenderSearchRequest(payload)
    return request !== null && parkForMainWindow('sender-search-requested', request)
  },
  'sender-search:take-request': ({ page }) =>
    takeParkedRequest<SenderSearchRequest>('sender-search-requested', page),
} satisfies Handlers

function normalizeSenderSearchRequest(payload: unknown): SenderSearchRequest | null {
  // `Object` turns null into an empty object, whose address then reads as '' and is refused.
  const fields = Object(payload) as Record<string, unknown>
  const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
  const address = textOf(fields.address)
  if (address.length > MAX_ADDRESS_LENGTH || !/^[^\s@]+@[^\s@]+$/.test(address)) return null
  return { address, name: textOf(fields.name).slice(0, MAX_NAME_LENGTH) }
}
