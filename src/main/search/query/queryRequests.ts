import type { Handlers } from '#main/runtime/requests.ts'
import { parkForMainWindow, takeParkedRequest } from '#main/security/parkedRequests.ts'
import type { SenderSearchRequest } from './channels.ts'
import { searchGlobal } from './globalSearch.ts'
import { countSearchMailsAuto, searchMailsFirstPage, searchMailsPaged } from './mailSearch.ts'

const MAX_ADDRESS_LENGTH = 320
const MAX_NAME_LENGTH = 200

export const queryRequests = {
  'search-mails-paged': (_event, criteria, offset, limit) => searchMailsPaged(criteria ?? {}, offset, limit),
  'count-search-mails': (_event, criteria) => countSearchMailsAuto(criteria ?? {}),
  'search-mails-first-page': (_event, criteria, limit) => searchMailsFirstPage(criteria ?? {}, limit),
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
