import type { Handlers } from '#main/runtime/requests.ts'
import { parkForMainWindow, takeParkedRequest } from '#main/security/parkedRequests.ts'
import type { SearchCriteria, SenderSearchRequest } from './channels.ts'
import { searchGlobal } from './globalSearch.ts'
import { countSearchMailsAuto, searchMailsFirstPage, searchMailsPaged } from './mailSearch.ts'

const MAX_ADDRESS_LENGTH = 320
const MAX_NAME_LENGTH = 200

interface LatestSearch {
  search: string
  controller: AbortController
  running: Promise<unknown>
}

const latestSearches = new WeakMap<object, LatestSearch>()

/**
 * A page shows one search: whoever types on has given up what the letters before would find. Of those that wait for
 * the one that runs, only the last is ever started.
 */
function searchForPage(page: object, criteria: SearchCriteria, limit?: number) {
  const search = JSON.stringify(criteria)
  const earlier = latestSearches.get(page)
  const isSame = earlier?.search === search
  if (!isSame) earlier?.controller.abort()
  const controller = isSame ? earlier.controller : new AbortController()
  const { signal } = controller
  const found = Promise.allSettled([earlier?.running]).then(() =>
    searchMailsFirstPage(criteria, limit, signal),
  )
  latestSearches.set(page, { search, controller, running: found })
  return found
}

export const queryRequests = {
  'search-mails-paged': (_event, criteria, offset, limit) => searchMailsPaged(criteria ?? {}, offset, limit),
  'count-search-mails': (_event, criteria) => countSearchMailsAuto(criteria ?? {}),
  'search-mails-first-page': ({ page }, criteria, limit) => searchForPage(page, criteria ?? {}, limit),
  'search-global': (_event, criteria) => searchGlobal(criteria),
  'sender-search:request'(_event, payload) {
    const request = normalizeSenderSearchRequest(payload)
    return request !== null && parkForMainWindow('sender-search-requested', request)
  },
  'sender-search:take-request': ({ page }) =>
    takeParkedRequest<SenderSearchRequest>('sender-search-requested', page),
} satisfies Handlers

function normalizeSenderSearchRequest(payload: unknown): SenderSearchRequest | null {
  const fields = Object(payload) as Record<string, unknown>
  const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
  const address = textOf(fields.address)
  if (address.length > MAX_ADDRESS_LENGTH || !/^[^\s@]+@[^\s@]+$/.test(address)) return null
  return { address, name: textOf(fields.name).slice(0, MAX_NAME_LENGTH) }
}
