/*
 * Builds the bridge functions for contacts, companies, contact groups and blocked senders. Three
 * helpers each return a part, and contactsBridge spreads the parts into one flat contactAPI, while
 * the search and the blocked-status subscription go into emailAPI. Many wrappers turn positional
 * arguments into the single object that the channel takes. Building the bridge also has an effect
 * of its own: it subscribes to list refreshes and repeats them as window events.
 */
import type { ContactExportRequest, ContactSearchOptions, EmailType } from '#main/contacts/channels.ts'
import type { Calls } from '../../calls.ts'

export function contactsBridge(calls: Calls) {
  const search = calls.request('search-contacts')
  calls.allow('contact-group-by-sender-changed')
  // Subscribes at once, while the bridge is built, and not when a page asks for it. Each call of
  // contactsBridge subscribes again, so a second call in the same window would register the relay
  // a second time.
  calls.subscription('contact:list-refresh')(relayListRefresh)
  return {
    contactAPI: { ...contactMethods(calls), ...fileMethods(calls), ...listMethods(calls) },
    emailAPI: {
      // The default applies only when limit is undefined: searchContacts('ann') sends ('ann', 10,
      // undefined). Unlike most wrappers here, this one keeps its arguments positional.
      searchContacts: (term: string, limit = 10, options?: ContactSearchOptions) =>
        search(term, limit, options),
      onContactBlockedStatusChanged: calls.subscription('contact-blocked-status-changed'),
    },
  }
}

/** A page hears of changed contacts as an event of its own window. */
function relayListRefresh(detail?: { emails: string[] }): void {
  // When the message carries no detail, listeners read null from event.detail, since that is what
  // CustomEvent makes of undefined; they have to check before reading emails.
  window.dispatchEvent(new CustomEvent('contact:list-refresh', { detail }))
}

/**
 * Its keys are spread into contactAPI ahead of those of fileMethods and listMethods. A key
 * repeated in a later part would silently replace the one from here, so names must stay unique
 * over all three.
 */
function contactMethods({ request }: Calls) {
  const countActive = request('contacts:count-active')
  const setBlocked = request('contacts:set-blocked')
  const addEmail = request('contacts:add-email')
  const removeEmail = request('contacts:remove-email')
  const setPrimaryEmail = request('contacts:set-primary-email')
  const setPreference = request('contact:set-preference')
  return {
    getRecipientDirectory: request('contacts:recipient-directory'),
    suggestRecipients: request('contacts:suggest-recipients'),
    listPaged: request('contacts:list-paged'),
    count: request('contacts:count'),
    // Without an argument the request still carries an object, { since: undefined }, and not
    // nothing.
    countActiveSince: (since?: number) => countActive({ since }),
    getByIds: request('contacts:get-by-ids'),
    getByEmails: request('contacts:get-by-emails'),
    getEmailsWithGroupBySender: request('contacts:with-group-by-sender'),
    create: request('contacts:create'),
    update: request('contacts:update'),
    // The name is optional and travels as undefined when left out; blocked chooses the direction,
    // so one method serves for both blocking and unblocking.
    setBlocked: (email: string, blocked: boolean, name?: string) => setBlocked({ email, blocked, name }),
    // Both addresses are plain strings, so the compiler does not notice if a caller swaps them.
    // The first is sent as lookup_email, the second as new_email.
    addEmail: (lookup_email: string, new_email: string, type?: EmailType) =>
      addEmail({ lookup_email, new_email, type }),
    // The order matters here too: the first address goes out as lookup_email, the second as
    // remove_email.
    removeEmail: (lookup_email: string, remove_email: string) => removeEmail({ lookup_email, remove_email }),
    setPrimaryEmail: (lookup_email: string, new_primary: string) =>
      setPrimaryEmail({ lookup_email, new_primary }),
    // The value is typed unknown and is sent as it comes, so nothing on this side checks that it
    // suits the key.
    setPreference: (email: string, key: string, value: unknown) => setPreference({ email, key, value }),
    deleteMany: request('contacts:delete-many'),
    deleteAllHard: request('contacts:delete-all-hard'),
    updateEmailCounts: request('contacts:update-email-counts'),
    readPickedImage: request('contacts:read-picked-image'),
    storeProfileImage: request('contacts:store-profile-image'),
    releaseProfileImages: request('contacts:release-profile-images'),
    imageDataUrl: request('contacts:image-dataurl'),
  }
}

function fileMethods({ request, subscription }: Calls) {
  // Builds the export method for one of the two channels, so that CSV and vCard exports accept the
  // same request. The sender is bound once, when exportTo runs.
  const exportTo = (channel: 'contacts:export-csv' | 'contacts:export-vcf') => {
    const send = request(channel)
    // Picks five known fields and leaves out whatever else the object holds. Called with no
    // argument it sends all five as undefined; null would throw, because the default covers only
    // undefined.
    return ({ q, fields, createdAfter, activeSince, filters }: ContactExportRequest = {}) =>
      send({ q, fields, createdAfter, activeSince, filters })
  }
  const parse = request('contacts:parse-import-file')
  const abort = request('contacts:abort-import')
  const fetchGoogle = request('contacts:cloud:fetch-google')
  const fetchMicrosoft = request('contacts:cloud:fetch-microsoft')
  const fetchIcloud = request('contacts:cloud:fetch-icloud')
  return {
    exportCsv: exportTo('contacts:export-csv'),
    exportVcf: exportTo('contacts:export-vcf'),
    chooseImportFile: request('contacts:choose-import-file'),
    // The optional sessionId goes along with the path; abortImport takes an id of the same kind,
    // so a caller that wants to be able to abort should pass one here and keep it.
    parseImportFile: (filePath: string, sessionId?: string) => parse({ filePath, sessionId }),
    commitImport: request('contacts:commit-import'),
    abortImport: (sessionId: string) => abort({ sessionId }),
    onImportProgress: subscription('contacts:import-progress'),
    fetchGoogleContacts: (accessToken: string) => fetchGoogle({ accessToken }),
    fetchMicrosoftContacts: (accessToken: string) => fetchMicrosoft({ accessToken }),
    // Takes two strings, unlike the other two cloud fetches, which take one access token; their
    // order decides which key each is sent under.
    fetchIcloudContacts: (appleId: string, appPassword: string) => fetchIcloud({ appleId, appPassword }),
  }
}

/**
 * The two delete methods wrap a bare id in an object, while the create and update requests take
 * their argument in the channel's own form.
 */
function listMethods({ request }: Calls) {
  const deleteCompany = request('companies:delete')
  const deleteGroup = request('contact-groups:delete')
  return {
    listCompanies: request('companies:list'),
    createCompany: request('companies:create'),
    updateCompany: request('companies:update'),
    deleteCompany: (id: number) => deleteCompany({ id }),
    listContactGroups: request('contact-groups:list'),
    createContactGroup: request('contact-groups:create'),
    updateContactGroup: request('contact-groups:update'),
    deleteContactGroup: (id: number) => deleteGroup({ id }),
    getAllBlockedPatterns: request('blocked-patterns:get-all'),
    getAllBlockedContacts: request('blocked-contacts:get-all'),
    addBlockedPattern: request('blocked-patterns:add'),
    countBlockedPatternMatches: request('blocked-patterns:count-matches'),
    findOwnAddressMatchedBy: request('blocked-patterns:own-address'),
    removeBlockedPattern: request('blocked-patterns:remove'),
    unblockContact: request('blocked-contact:unblock'),
    isEmailBlocked: request('contact:is-email-blocked'),
    getBlockedDataForCache: request('blocked-data:get-for-cache'),
  }
}
