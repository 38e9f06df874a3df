/*
 * Builds the data that pages get in a test: account records with their folders, and a table that
 * maps the name of a request to the function answering it. A test makes accounts first, each from
 * a map of folder paths to unread counts, and then hands the list to the table, whose answers
 * about accounts come from that same list. The remaining answers report nothing found, nothing
 * waiting and no error.
 */
import type { AccountRecord, FolderRecord } from '#main/accounts/channels.ts'
import type { SidebarCounts } from '#main/search/channels.ts'
import type { Answers } from './openPages.ts'

/** An account as pages get it; `folders` maps paths to their unread mails. */
export function accountRecord(
  id: number,
  name: string,
  folders: Record<string, number> = {},
  settings: Partial<AccountRecord> = {},
): AccountRecord {
  return {
    id,
    name: 'Mara Lindqvist',
    internal_name: name,
    email_address: `mara@${name.toLowerCase()}.example`,
    account_type: 'imap',
    order_number: id,
    color: '#3b82f6',
    autocrypt_prefer_encrypt: 'nopreference',
    provider: 'imap',
    mailboxes: Object.entries(folders).map(([path, unread]) => folderRecord(id, path, unread)),
    ...settings,
  }
}

/**
 * Derives a folder's fields from its path, with "/" as delimiter. For account 3 and "Work/Reports"
 * the id is "3-Work/Reports", the name "Reports" and the parent path "Work". A special use needs
 * the whole path to match: "Sent" gives "sent", but "Work/Sent" gives an empty string. Each mail
 * counts as unread, since both amounts get the same number.
 */
function folderRecord(accountId: number, path: string, unread: number): FolderRecord {
  const parents = path.split('/').slice(0, -1)
  return {
    id: `${accountId}-${path}`,
    path,
    name: path.split('/').pop()!,
    delimiter: '/',
    flags: [],
    permanentFlags: [],
    specialUse: /^(inbox|sent|drafts|archive|junk|trash)$/i.test(path) ? path.toLowerCase() : '',
    isExists: true,
    mail_account_id: accountId,
    amountMessages: unread,
    amountUnseen: unread,
    parent_path: parents.join('/'),
    parents,
    orderNumber: 0,
    uid_validity: 1,
    notifications_enabled: 0,
    server_confirmed: 1,
    special_use_override: 0,
    is_of_others: 0,
  }
}

/**
 * Every call of the sidebar answer returns this one object, so code that changed it in place would
 * change later answers too.
 */
const NO_COUNTS: SidebarCounts = {
  flaggedTotal: 0,
  flaggedByColor: { red: 0, orange: 0, yellow: 0, green: 0, blue: 0, purple: 0, gray: 0 },
  tagsTotal: 0,
  tagCountsById: {},
  tagUnreadById: {},
  snoozedCount: 0,
  followUpCount: 0,
  notesCount: 0,
}

/** What the main process answers when nothing is the matter. */
export function calmAnswers(accounts: AccountRecord[]): Answers {
  // The functions read the accounts when they are called, so a change to the passed list shows in
  // later answers. An empty list also makes the answer about needed account setup true.
  return {
    'load-mailaccounts-from-db': () => accounts,
    // Another version each time, so that the accounts are always read again.
    'mail-account:folder-counts': () => ({ counts: [], version: `${performance.now()}` }),
    'mail-account:sign-in-pauses': () => [],
    'get-mail-accounts-without-credentials': () => [],
    'get-mails-for-virtual-mailbox-paged': () => [],
    'get-mails-for-mailboxid-paged': () => [],
    'get-earlier-texts': () => null,
    'get-all-sidebar-counts': () => NO_COUNTS,
    'get-all-mailtags': () => [],
    'contacts:update-email-counts': () => ({ success: true }),
    'contacts:with-group-by-sender': () => [],
    'contact:is-email-blocked': () => false,
    'contacts:suggest-recipients': () => [],
    'saved-searches:list': () => [],
    'search-history': () => [],
    'smart-folders:list': () => [],
    'sender-search:take-request': () => null,
    'get-reactions-for-message-ids': () => [],
    'fetch-mail-bodies-batch': () => [],
    'get-list-body-states-for-pids': () => [],
    'prefetch-attachments-to-cache': () => 0,
    'mails:missing-pids': () => [],
    'bulk-scope-action:newest-pid': () => Number.MAX_SAFE_INTEGER,
    'mail:folder-opened': () => 0,
    'outbox:count': () => ({ pending: 0, failed: 0 }),
    'outbox:list': () => [],
    'sent-sync:unsynced-count': () => ({ unsyncedCount: 0, parkedCount: 0 }),
    'sent-sync:list': () => [],
    'draft-sync:unsynced-count': () => 0,
    'list-delayed-sends': () => [],
    'list-aliases': () => [],
    'list-signatures': () => [],
    'list-snippets': () => [],
    'list-templates': () => [],
    'offline-queue:status': () => ({ pendingCount: 0, failedCount: 0, items: [] }),
    'live-sync:get-connection-statuses': () => [],
    'backoff:get-state': () => null,
    'hydration:get-status': () => ({
      isRunning: false,
      totalMailCount: 0,
      totalPendingInDB: 0,
      accountDetails: [],
      largeEmailPhases: [],
    }),
    'quota:get-all-statuses': () => [],
    'quota:fetch-for-account': () => null,
    'network:status': () => ({ isOnline: true, lastCheck: 0 }),
    'setup:check-account-setup-needed': () => accounts.length === 0,
    'open-mailaccount-setup-window': () => true,
    'updates:get-state': () => ({
      state: { phase: 'idle', info: null, progress: null, error: null, installProblem: null },
      reveal: false,
    }),
  }
}
