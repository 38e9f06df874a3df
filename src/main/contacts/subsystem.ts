/*
 * Binds the contact channels to the functions that answer them. Four tables of handlers, for
 * reads, changes, companies with groups, and blocking, are merged with those for photos, export
 * and import into one subsystem. The handlers stay thin: they tidy what a window sends, call the
 * store or the blocking code, and pass the result back. Many calls that write go through `guarded`
 * with a log label and a fallback value of the kind the caller expects.
 */
import { registerDatabaseUser } from '#main/database/databaseUsers.ts'
import { isValidEmail } from '#main/foundation/addresses/addressHeaders.ts'
import { guarded } from '#main/foundation/failures.ts'
import { positiveIds } from '#main/foundation/positiveIds.ts'
import type { Handlers, Subsystem } from '#main/runtime/requests.ts'
import { broadcast } from '#main/runtime/windowEvents.ts'
import {
  ensureBlockedCacheLoaded,
  invalidateBlockedCache,
  isEmailBlocked,
  ownAddressMatchedBy,
} from './blockedCache.ts'
import {
  addBlockedPattern,
  countBlockedPatternMatches,
  getAllBlockedContacts,
  getAllBlockedPatterns,
  removeBlockedPattern,
  setContactBlocked,
} from './blocking.ts'
import type { ContactRequests } from './channels.ts'
import {
  changeAddresses,
  createContactFromForm,
  deleteAllContacts,
  deleteContacts,
  updateContactFromForm,
} from './contactChanges.ts'
import { exportRequests } from './export/contactExport.ts'
import { importRequests } from './import/importRequests.ts'
import { countContacts, getContactsByIds, listContacts, searchContactsRanked } from './list/contactReads.ts'
import { getRecipientDirectory } from './list/recipientDirectory.ts'
import { suggestRecipients } from './list/recipientSuggestions.ts'
import { updateAllContactEmailCounts } from './mailCounts.ts'
import { photoRequests } from './photos.ts'
import { normalizeEmail } from './shared/contactInput.ts'
import {
  getContactByEmail,
  getContactEmailsWithGroupBySender,
  giveAddress,
  setContactPreference,
} from './store/ContactDAO.ts'
import { companies, contactGroups } from './store/companiesAndGroups.ts'
import { removeEmailFromContact, setPrimaryEmail } from './store/contactAddresses.ts'

const MAX_LOOKUPS = 500
const DEFAULT_ACTIVE_MS = 30 * 24 * 60 * 60_000

const readRequests = {
  'contacts:get-by-ids': (_event, ids) => getContactsByIds(positiveIds(ids)),
  'contacts:get-by-emails': (_event, emails) => {
    // Anything but an array counts as an empty list. The cut comes before normalizing, so unusable
    // entries use up the limit too: of 600 entries the last 100 are never looked at, even if some
    // of the first 500 are dropped.
    const addresses = Array.isArray(emails)
      ? emails.slice(0, MAX_LOOKUPS).flatMap(email => normalizeEmail(email) ?? [])
      : []
    // Keys are the normalized addresses, not the text that was sent, and duplicates fall together
    // into one key. An address without a live contact stays in the answer with null.
    return Object.fromEntries(addresses.map(address => [address, getContactByEmail(address)]))
  },
  'search-contacts': (_event, term, limit, options) => searchContactsRanked(term, limit, options),
  'contacts:recipient-directory': getRecipientDirectory,
  'contacts:suggest-recipients': (_event, query, taken) => suggestRecipients(query, taken),
  'contacts:list-paged': (_event, request) => listContacts(request),
  'contacts:count': (_event, query) => countContacts(query),
  'contacts:count-active': (_event, request) => {
    // Only a real finite number counts, so 0 is kept and means since the beginning, while a
    // missing request, a numeric string or NaN falls back to the last 30 days.
    const activeSince = Number.isFinite(request?.since) ? request.since : Date.now() - DEFAULT_ACTIVE_MS
    return countContacts({ activeSince })
  },
  'contacts:with-group-by-sender': () => getContactEmailsWithGroupBySender(),
} satisfies Handlers

/**
 * The address changes hand `changeAddresses` a callback that returns false when the change is
 * refused: the new address is malformed or belongs to a live contact, or the one to remove is the
 * contact's last.
 */
const changeRequests = {
  'contacts:create': (_event, form) =>
    guarded('contacts:create failed', () => createContactFromForm(form), {
      ok: false,
      reason: 'failed',
    } as const),
  'contacts:update': (_event, form) =>
    guarded('contacts:update failed', () => updateContactFromForm(form), null),
  'contacts:add-email': (_event, { lookup_email, new_email, type }) =>
    changeAddresses(lookup_email, ({ id }) => isValidEmail(new_email) && giveAddress(id, new_email, type)),
  'contacts:remove-email': (_event, { lookup_email, remove_email }) =>
    changeAddresses(lookup_email, owner => removeEmailFromContact(owner, remove_email)),
  'contacts:set-primary-email': (_event, { lookup_email, new_primary }) =>
    changeAddresses(lookup_email, owner => setPrimaryEmail(owner, new_primary)),
  'contacts:delete-many': (_event, emails) =>
    guarded('contacts:delete-many failed', () => deleteContacts(emails), 0),
  'contacts:delete-all-hard': () => deleteAllContacts(),
  'contact:set-preference': (_event, { email, key, value }) => {
    // Without a key nothing is written and the answer is null, as it is when no live contact has
    // the address.
    const contact = key
      ? guarded('contact:set-preference failed', () => setContactPreference(email, key, value), null)
      : null
    // Sent after the write, so that a window which asks for the list again reads the new state. No
    // other preference affects that list.
    if (contact && key === 'groupBySender') broadcast('contact-group-by-sender-changed')
    return contact
  },
  'contacts:update-email-counts': () => {
    // Not awaited: success tells that the recount has been started, not that the counts are up to
    // date.
    void updateAllContactEmailCounts()
    return { success: true } as const
  },
} satisfies Handlers

/**
 * Both lists come from the same factory and behave alike. Creating a name that exists returns the
 * existing entry with its details untouched, and deleting an entry clears it from its contacts but
 * keeps the contacts.
 */
const companyAndGroupRequests = {
  'companies:list': () => companies.list(),
  'companies:create': (_event, company) =>
    guarded('companies:create failed', () => companies.create(company), null),
  'companies:update': (_event, company) =>
    guarded('companies:update failed', () => companies.update(company), null),
  'companies:delete': (_event, company) =>
    guarded('companies:delete failed', () => companies.remove(company.id), false),
  'contact-groups:list': () => contactGroups.list(),
  'contact-groups:create': (_event, group) =>
    guarded('contact-groups:create failed', () => contactGroups.create(group), null),
  'contact-groups:update': (_event, group) =>
    guarded('contact-groups:update failed', () => contactGroups.update(group), null),
  'contact-groups:delete': (_event, group) =>
    guarded('contact-groups:delete failed', () => contactGroups.remove(group.id), false),
} satisfies Handlers

/**
 * A missing `blocked` flag counts as false and therefore unblocks.
 */
const blockRequests = {
  'contacts:set-blocked': (_event, { email, blocked, name }) =>
    guarded('contacts:set-blocked failed', () => setContactBlocked(email, Boolean(blocked), name), null),
  'blocked-contact:unblock': (_event, email) => setContactBlocked(email, false),
  'blocked-contacts:get-all': () => getAllBlockedContacts(),
  'blocked-patterns:get-all': () => getAllBlockedPatterns(),
  'blocked-patterns:add': (_event, rule) =>
    guarded('addBlockedPattern failed:', () => addBlockedPattern(rule), null),
  'blocked-patterns:remove': (_event, id) =>
    guarded('removeBlockedPattern failed:', () => removeBlockedPattern(id), false),
  'blocked-patterns:count-matches': (_event, rule) => countBlockedPatternMatches(rule),
  'blocked-patterns:own-address': (_event, rule) => ownAddressMatchedBy(rule),
  'contact:is-email-blocked': (_event, email) => isEmailBlocked(email),
  'blocked-data:get-for-cache': () => {
    const { emails, patterns } = ensureBlockedCacheLoaded()
    // The addresses are spread into a plain array, while the patterns go out as the cache holds
    // them.
    return { blockedEmails: [...emails], patterns }
  },
} satisfies Handlers

/**
 * In the spreads a later table would silently replace an earlier handler of the same name, so
 * channel names must be unique across all of them.
 */
export const contactsSubsystem: Subsystem<ContactRequests> = {
  requests: {
    ...readRequests,
    ...changeRequests,
    ...companyAndGroupRequests,
    ...blockRequests,
    ...photoRequests,
    ...exportRequests,
    ...importRequests,
  },
  // The blocked cache lives in memory beside the database, so its invalidation is registered here;
  // `ensureBlockedCacheLoaded` is what readers call before they use it.
  join: () => registerDatabaseUser({ forget: invalidateBlockedCache }),
}
