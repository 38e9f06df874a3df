/*
 * Gives the page its calls for loading mails by mailbox, sender, group or pid, and for the counts
 * beside them. No defaults are filled in here, so order, tab, limit and offset go out just as the
 * page passes them.
 */
import type { Calls } from '../calls.ts'

export function searchBridge({ request }: Calls) {
  return {
    emailAPI: {
      getMailsByMailboxIdPaged: request('get-mails-for-mailboxid-paged'),
      getMailsForVirtualMailboxPaged: request('get-mails-for-virtual-mailbox-paged'),
      countMailsForVirtualMailbox: request('count-mails-for-virtual-mailbox'),
      getAllSidebarCounts: request('get-all-sidebar-counts'),
      getMailForMailPid: request('get-mail-for-mailpid'),
      getMailsForPids: request('get-mails-for-mailpids'),
      findMissingMailPids: request('mails:missing-pids'),
      getAllMailsForSenderEmail: request('get-all-mails-for-sender-email'),
      getGroupMembers: request('group-selection:members'),
    },
  }
}
