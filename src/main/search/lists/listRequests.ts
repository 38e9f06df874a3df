/*
 * Ties the request names of the mail lists to the functions that answer them. Some handlers pass
 * their arguments straight on, while others fill in defaults, convert values or shape the result
 * first. The event argument is not used by any of them.
 */
import { guarded } from '#main/foundation/failures.ts'
import { getMailsForPidsFull, missingMailPids } from '#main/localCopy/mails/mailsByPid.ts'
import { isFromSharedAlias } from '#main/localCopy/mails/sharedSender.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import { findGroupMemberRows, normalizeGroupMembersRequest } from './groupMembers.ts'
import { findByMailboxPaged, findByVirtualMailboxPaged } from './listPages.ts'
import { readListRows, toListMail } from './listRows.ts'
import { getAllMailsForSenderEmail, readSenderConversation } from './senderMails.ts'
import { getAllSidebarCountsAsync } from './sidebarCounts.ts'
import { countByVirtualMailboxAsync } from './virtualMailboxes.ts'

/**
 * The satisfies clause checks the map against Handlers but keeps its own precise type. In the
 * sidebar counts, missing tag ids become an empty list, and tagUnread is on only for exactly true.
 */
export const listRequests = {
  'get-mails-for-mailboxid-paged': (_event, ...args) => findByMailboxPaged(...args),
  'get-mails-for-virtual-mailbox-paged': (_event, ...args) => findByVirtualMailboxPaged(...args),
  'count-mails-for-virtual-mailbox': (_event, ...args) => countByVirtualMailboxAsync(...args),
  'get-all-sidebar-counts': (_event, tagIds, options) =>
    getAllSidebarCountsAsync(tagIds ?? [], { tagUnread: options?.tagUnread === true }),
  'get-mail-for-mailpid': async (_event, pid) => (await getMailsForPidsFull([pid]))[0],
  'get-mails-for-mailpids': (_event, pids) => getMailsForPidsFull(pids),
  'get-list-mails': async (_event, pids) => (await readListRows(pids, { lane: 'ui' })).map(toListMail),
  'mail:is-from-shared-alias': (_event, pid) => isFromSharedAlias(pid),
  // A list that can't be compared for a moment keeps its rows.
  'mails:missing-pids': (_event, pids) =>
    guarded('[mails:missing-pids] failed:', () => missingMailPids(pids), []),
  'get-all-mails-for-sender-email': (_event, address, limit, offset) =>
    getAllMailsForSenderEmail(address, limit, offset),
  'get-sender-conversation': (_event, pid, address, known) =>
    readSenderConversation(Number(pid), address, known),
  'group-selection:members'(_event, raw) {
    // The raw value must pass the check first, since findGroupMemberRows relies on complete
    // fields. A refused request gets an empty answer, not an error.
    const request = normalizeGroupMembersRequest(raw)
    return request ? findGroupMemberRows(request) : { rows: [], truncated: false }
  },
} satisfies Handlers
