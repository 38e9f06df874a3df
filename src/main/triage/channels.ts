import type { LocalTransferSkip, UnavailableAccount } from '#main/actions/channels.ts'
import type { SearchCriteria } from '#main/search/query/channels.ts'

export interface Snooze {
  id: number
  /** Null while the mail's row is being replaced; the identity finds it again. */
  mail_pid: number | null
  mail_account_id: number
  original_mailbox_path: string
  original_flags: unknown
  wake_at: number
  created_at: number
  status: 'pending' | 'repair_failed' | 'unsnooze_failed'
  note: string | null
  notify: number
  /** How far the move into the Snoozed folder got. */
  move_state: 'initializing' | 'queued' | 'confirmed'
  queued_move_action_id: number | null
  identity: string | null
  identity_kind: string | null
  unsnooze_attempts: number
  wake_started_at: number | null
}

export interface ListedSnooze extends Snooze {
  /** Null when the server is in step. */
  syncState: 'queued' | 'failed' | null
}

export interface SnoozeRequest {
  mailPid: number
  wake_at: number
  /** A mail that is snoozed already keeps these two where they are left out. */
  note?: string | null
  notify?: boolean | number
  /** Both only for what the mail's row lacks. */
  mail_account_id?: number
  current_mailbox_path?: string
  message_id?: string | null
}

export interface ManySnoozesRequest extends Pick<SnoozeRequest, 'wake_at' | 'note' | 'notify'> {
  mailPids: readonly number[]
}

export type SnoozeRefusal =
  'invalid-wake-time' | 'mail-not-found' | 'mailbox-needs-connection' | 'move-failed' | 'unknown'

export type SnoozeResult = { ok: true; queuedForSync?: true } | { ok: false; reason: SnoozeRefusal }

export interface ManySnoozesResult {
  /** Of a Gmail message that is in the inbox, always its row there. */
  snoozedPids: number[]
  /** Why the last of the others stayed. */
  refusal?: SnoozeRefusal
}

export type FollowUpStatus = 'pending' | 'reminded' | 'replied' | 'canceled' | 'dismissed'

export interface FollowUp {
  id: number
  mail_pid: number | null
  mail_account_id: number
  thread_id: string
  tracked_message_id: string
  /** The addresses whose answer is awaited; a text is one address. */
  tracked_recipients: string[] | string
  remind_at: number
  created_at: number
  status: FollowUpStatus
  /** The answer that ended it; until then the last one that was there when it was set. */
  replied_mail_pid: number | null
  note: string | null
  notify: number
  identity: string | null
  identity_kind: string | null
}

export interface OpenFollowUp extends FollowUp {
  subject: string | null
  mail_to: unknown
  first_recipient_email: string | null
}

/** Name the mail by `mailPid` or, while its sent copy is not stored yet, by Message-ID and account. */
export interface FollowUpRequest {
  remind_at: number
  mailPid?: number | null
  tracked_message_id?: string | null
  mail_account_id?: number | null
  thread_id?: string | null
  /** Lower-case addresses: a list, or its JSON text. */
  tracked_recipients: string | string[]
  note?: string | null
  notify?: boolean | number
}

export interface FollowUpChange {
  followUpId: number
  mailPid: number | null
  threadId: string
  status: FollowUpStatus
}

export interface FollowUpState {
  pid: number
  /** The whole conversation's status, for the mark in the list. */
  followUpStatus: 'pending' | 'reminded' | null
  /** Whether this very mail has one, for the follow-ups view. */
  hasActiveFollowUpForPid: 0 | 1
}

interface PinState {
  isPinned: boolean
  pinned_at: number | null
}

export interface PinResult extends PinState {
  ok: boolean
  /** Every folder copy of the message. */
  affectedPids: number[]
  reason?: 'no-identity'
}

export interface BulkPinResult extends PinState {
  ok: boolean
  affectedPids: number[]
  /** Mails without a usable Message-ID. */
  skipped: number
}

export interface Reaction {
  parent_message_id: string
  reaction_emoji: string
  date: number
  reaction_source: string | null
  message_id: string
}

type SenderWithin = { kind: 'mailbox'; mailboxId: string } | { kind: 'virtual'; specialUse: string }

/** What a list shows. "Select all" sends this: the page holds only the rows it has loaded. */
export type BulkScope = (
  | SenderWithin
  | { kind: 'smartFolder'; folderId: string }
  | { kind: 'search'; criteria: SearchCriteria }
  | { kind: 'sender'; email: string; within: SenderWithin }
  /** What a job has moved, and still lies where that has put it. */
  | { kind: 'moved'; jobId: string }
) & {
  /** Mails that the view still holds, but the list no longer shows. */
  excludePids?: readonly number[]
}

export type BulkAction = 'inbox' | 'trash' | 'archive' | 'junk' | 'move' | 'seen' | 'unseen'
export type CustomBulkAction = 'applyRule' | 'gmailLabels'
export type BulkOrigin = 'blockedSender' | CustomBulkAction

export interface AccountCount {
  accountId: number
  count: number
}

export interface BulkScopeGrouping {
  mode: 'thread' | 'hybrid'
  /** The senders that a hybrid list shows as one row each. */
  senderEmails: string[]
  excludeReactions: boolean
}

/** Any other mode means an ungrouped list. */
export type ListGrouping = { mode?: string; senderEmails?: string[]; excludeReactions?: boolean } | null

export interface BulkTarget {
  toMailAccountId: number
  toMailboxPath: string
}

export interface BulkScopeRequest {
  /** Chosen by the page, which knows its job's progress by it and may cancel it. */
  jobId: string
  scope: BulkScope
  action: BulkAction
  target?: BulkTarget | null
  filterTab?: string
  grouping?: ListGrouping
  /** Rows above it have come since the user was asked, and are left alone. */
  newestPid?: number
  /** What the user has agreed to lose: of the mails that are in Trash already, a "trash" job deletes only these. */
  deletablePids?: number[]
  markAsReadFirst?: boolean
}

/** An account that a job left out. */
export interface BulkSkip extends UnavailableAccount {
  count: number
}

export interface BulkScopeProgress {
  jobId: string
  action: BulkAction | CustomBulkAction
  total: number
  done: number
  failed: number
  state: 'running' | 'done' | 'cancelled' | 'error'
  /** Absent for "select all". */
  origin?: BulkOrigin
}

/** The optional fields are present only when they have something to say. */
export interface BulkJobResult {
  jobId: string
  total: number
  done: number
  failed: number
  cancelled: boolean
  /** Mails that stayed where they were, with another try queued. */
  queued?: number
  /** Mails that were left to another job, which has them in hand; not in `total`. */
  passedOver?: number
  skipped?: BulkSkip[]
  stoppedOffline?: true
  extra?: Record<string, number>
  /** What did not go into Local Folders. */
  localLeftOut?: { count: number; skipped?: LocalTransferSkip[] }
  /** Mails that Gmail's archive leaves where they are; no failures. */
  keptInPlace?: number
  deleted?: number
  /** Conversations of a grouped list. */
  groups?: number
}

export type BulkJobAnswer =
  BulkJobResult | { jobId: string; error: 'invalid' | 'busy' | 'offline' | 'failed' }

export interface BlockedSenderMoveFinished {
  jobId: string
  action: 'trash' | 'junk'
  result: BulkJobAnswer
  pids: number[]
}

export interface TriageRequests {
  'snooze:schedule': (request: SnoozeRequest) => SnoozeResult
  'snooze:schedule-many': (request: ManySnoozesRequest) => ManySnoozesResult
  /** Leaves the mail where it is; `snooze:unsnooze-now` brings it back. */
  'snooze:cancel': (id: number) => boolean
  'snooze:list': (mailPid?: number | null) => ListedSnooze[]
  'snooze:list-by-thread': (threadId: string) => ListedSnooze[]
  'snooze:unsnooze-now': (id: number, markUnread?: boolean | null) => boolean
  'snooze:unsnooze-many': (
    ids: number[],
    markUnread?: boolean | null,
  ) => { attempted: number; success: number }
  /** Mails in a Snoozed folder that this device has no wake-up time for. */
  'snooze:orphans-by-thread': (threadId: string) => { pid: number; mail_account_id: number }[]
  'snooze:wake-orphan': (mailPid: number) => boolean

  'followup:schedule': (request: FollowUpRequest) => boolean
  'followup:cancel': (id: number) => boolean
  'followup:dismiss': (id: number) => boolean
  'followup:reschedule': (id: number, newRemindAt: number) => boolean
  'followup:list': (mailPid?: number | null) => FollowUp[]
  'followup:list-pending': () => OpenFollowUp[]
  'followup:count-pending': () => number
  'followup:states-for-pids': (pids: number[]) => FollowUpState[]

  'pin:toggle': (mailPid: number) => PinResult
  'pin:set': (mailPid: number, pinned: boolean) => PinResult
  'pin:bulk-set': (mailPids: number[], pinned: boolean) => BulkPinResult

  'get-reactions-for-message-ids': (messageIds: string[], excludeMailboxId?: string | null) => Reaction[]

  /** Mails, or conversations in a grouped list. */
  'bulk-scope-action:count': (scope: BulkScope, filterTab?: string, grouping?: ListGrouping) => number
  /** How many of these mails are whose. */
  'bulk-scope-action:accounts': (scope: BulkScope, filterTab?: string) => AccountCount[]
  'bulk-scope-action:pids-in-trash': (
    scope: BulkScope,
    filterTab?: string,
    grouping?: ListGrouping,
  ) => number[]
  'bulk-scope-action:newest-pid': () => number
  /** Answers when the job has ended. */
  'bulk-scope-action:run': (request: BulkScopeRequest) => BulkJobAnswer
  'bulk-scope-action:cancel': (jobId: string) => { ok: boolean }
}

export interface TriageEvents {
  'snooze-state-changed': () => void
  'follow-up-state-changed': (payload: { changes: FollowUpChange[] }) => void
  'followup-reminder-fired': (reminder: {
    id: number
    mail_pid: number | null
    thread_id: string
    subject: string
    recipients: string
  }) => void
  /** `mailPid` is the mail that the user acted on, absent for a selection. */
  'pin-state-changed': (change: PinState & { pids: number[]; mailPid?: number }) => void
  'bulk-scope-action-progress': (progress: BulkScopeProgress) => void
  'blocked-sender-move-finished': (finished: BlockedSenderMoveFinished) => void
}
