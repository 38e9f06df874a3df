import type { Handlers } from '#main/runtime/requests.ts'
import { parkForMainWindow, takeParkedRequest } from '#main/security/parkedRequests.ts'
import type { SenderSearchRequest } from './channels.ts'
import { searchGlobal } from './globalSearch.ts'
import { countSearchMailsAuto, searchMailsFirstPage, searchMailsPaged } from './mailSearch.ts'

const MAX_ADDRESS_LENGTH = 320
const MAX_NAME_LENGTH = 200

const latestSearches = new WeakMap<object, { search: string; controller: AbortController }>()

/** A page shows one search: whoever types on has given up what the letters before would find. */
function abandonOthers(page: object, search: string): AbortSignal {
  const latest = latestSearches.get(page)
  if (latest?.search === search) return latest.controller.signal
  latest?.controller.abort()
  const controller = new AbortController()
  latestSearches.set(page, { search, controller })
  return controller.signal
}

export const queryRequests = {
  'search-mails-paged': (_event, criteria, offset, limit) => searchMailsPaged(criteria ?? {}, offset, limit),
  'count-search-mails': (_event, criteria) => countSearchMailsAuto(criteria ?? {}),
  'search-mails-first-page': ({ page }, criteria, limit) =>
    searchMailsFirstPage(criteria ?? {}, limit, abandonOthers(page, JSON.stringify(criteria))),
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
