/*
 * Answers the requests that count, prepare, run and cancel a bulk action over a scope. A scope is
 * checked for its shape before any query uses it: the counting and listing requests then fall back
 * to 0 or an empty list, while a run answers 'invalid'. runBulkScopeAction turns a valid request
 * into a job and hands runBulkRefsJob a collect function, so the mails are looked up when the job
 * asks for them.
 */
import { positiveIds } from '#main/foundation/positiveIds.ts'
import { newestPid } from '#main/localCopy/mails/mailPlaces.ts'
import type { Handlers } from '#main/runtime/requests.ts'
import type {
  BulkJobAnswer,
  BulkScope,
  BulkScopeGrouping,
  BulkScopeRequest,
  BulkTarget,
  ListGrouping,
} from '#main/triage/channels.ts'
import { cancelBulkScopeAction, runBulkRefsJob } from './bulkJob.ts'
import {
  collectScopeMailRefs,
  countScopeAccounts,
  countScopeGroups,
  countScopeMails,
  isInTrash,
  leaveStayingMails,
  scopePidsInTrash,
  withRowsInInbox,
} from './scopeCollection.ts'

/**
 * For other actions runBulkScopeAction ignores markAsReadFirst.
 */
const MOVES_MARKING_READ = ['trash', 'archive', 'junk']
const ACTIONS = [...MOVES_MARKING_READ, 'inbox', 'move', 'seen', 'unseen']
const SENDER_SCOPE_ROLES = ['inbox', 'sent', 'archive', 'junk', 'drafts', 'trash']
const MAX_ADDRESS_LENGTH = 320
const MAX_GROUPED_SENDERS = 10_000

export const bulkRequests = {
  'bulk-scope-action:count': (_event, scope, filterTab = 'all', listGrouping) => {
    if (!isValidBulkScope(scope)) return 0
    const grouping = normalizeBulkScopeGrouping(listGrouping)
    return grouping ? countScopeGroups(scope, filterTab, grouping) : countScopeMails(scope, filterTab)
  },
  'bulk-scope-action:accounts': (_event, scope, filterTab) =>
    isValidBulkScope(scope) ? countScopeAccounts(scope, filterTab) : [],
  'bulk-scope-action:pids-in-trash': (_event, scope, filterTab, listGrouping) =>
    isValidBulkScope(scope)
      ? scopePidsInTrash(scope, filterTab, normalizeBulkScopeGrouping(listGrouping))
      : [],
  'bulk-scope-action:newest-pid': newestPid,
  'bulk-scope-action:run': (_event, request) => runBulkScopeAction(request),
  'bulk-scope-action:cancel': (_event, jobId) => cancelBulkScopeAction(String(jobId ?? '')),
} satisfies Handlers

export async function runBulkScopeAction(request: BulkScopeRequest): Promise<BulkJobAnswer> {
  const jobId = String(request?.jobId ?? '')
  if (!isValidBulkScope(request?.scope) || !ACTIONS.includes(request.action))
    return { jobId, error: 'invalid' }
  const { scope, action, filterTab } = request
  const target = action === 'move' ? validTarget(request.target) : null
  if (action === 'move' && !target) return { jobId, error: 'invalid' }

  const grouping = normalizeBulkScopeGrouping(request.grouping)
  // A list sent with another action is ignored. An empty set leaves deleteInTrash false.
  const deletable = new Set(action === 'trash' ? positiveIds(request.deletablePids) : [])
  return runBulkRefsJob({
    jobId,
    action,
    target,
    deleteInTrash: deletable.size > 0,
    isUndo: scope.kind === 'moved',
    markAsReadFirst: MOVES_MARKING_READ.includes(action) && request.markAsReadFirst === true,
    async collect() {
      const found = await collectScopeMailRefs(scope, filterTab, action, grouping, request.newestPid)
      // A change of read state moves nothing, so the rules below for Trash and conversations do
      // not apply.
      if (action === 'seen' || action === 'unseen') return found
      // With mails 7 and 9 in Trash and deletablePids [7], 7 goes on to be deleted and 9 is
      // dropped.
      const refs = action === 'trash' ? found.filter(ref => !isInTrash(ref) || deletable.has(ref.pid)) : found
      return withRowsInInbox(grouping ? leaveStayingMails(refs, action) : refs)
    },
  })
}

function isValidBulkScope(scope: BulkScope | null | undefined): scope is BulkScope {
  switch (scope?.kind) {
    case 'mailbox':
      return isText(scope.mailboxId)
    case 'virtual':
      return isText(scope.specialUse)
    case 'smartFolder':
      return isText(scope.folderId)
    case 'moved':
      return isText(scope.jobId)
    case 'search':
      // Object() returns its argument unchanged only for objects, so null, undefined and
      // primitives fail here, while an empty object passes.
      return Object(scope.criteria) === scope.criteria
    case 'sender': {
      const { email, within } = scope
      // Checking the inner scope first guarantees that its specialUse is a string before it is
      // lowercased below.
      if (!isText(email) || !isValidBulkScope(within)) return false
      return (
        within.kind === 'mailbox' ||
        (within.kind === 'virtual' && SENDER_SCOPE_ROLES.includes(within.specialUse.toLowerCase()))
      )
    }
    default:
      return false
  }
}

function validTarget(target: BulkTarget | null | undefined): BulkTarget | null {
  // Numeric strings are accepted, so '3' becomes 3. A missing target gives NaN and is refused.
  const toMailAccountId = Number(target?.toMailAccountId)
  if (!isText(target?.toMailboxPath) || !Number.isFinite(toMailAccountId)) return null
  return { toMailAccountId, toMailboxPath: target.toMailboxPath }
}

/**
 * Null stands for a flat list, where the count request counts mails instead of rows.
 */
function normalizeBulkScopeGrouping(grouping: ListGrouping | undefined): BulkScopeGrouping | null {
  const { mode, senderEmails, excludeReactions } = grouping ?? {}
  if (mode !== 'thread' && mode !== 'hybrid') return null
  const senders = Array.isArray(senderEmails)
    ? senderEmails.filter(email => isText(email) && email.length <= MAX_ADDRESS_LENGTH)
    : []
  // Senders beyond the limit are cut off without an error, after unusable addresses have been
  // filtered out.
  return {
    mode,
    senderEmails: senders.slice(0, MAX_GROUPED_SENDERS),
    excludeReactions: excludeReactions === true,
  }
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}
