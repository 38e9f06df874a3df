import type { MailOrigin } from '#main/desktop/channels.ts'
import type { FlagColor } from '#main/foundation/flags/flagColors.ts'

// Pages name mails by pid. The uids, accounts and paths that they send along are claims, checked against the rows.

/** Why an account's mails were left alone. */
export type AccountSkipReason = 'sign-in' | 'reconnect' | 'bridge' | 'missing' | 'unreachable'

export interface UnavailableAccount {
  accountId: number
  accountName: string
  reason: AccountSkipReason
}

/** Lets several requests count as one action of the user, and marks the move back of an undo. */
export interface PageHistory {
  /** A UUID. */
  actionId?: string
  reason?: 'undo'
}

/** The mails that did not go where they were sent; a page gets only the lists that name one. */
export interface StayedMails {
  /** Neither moved nor queued. */
  failedPids?: number[]
  /** Still in their folder, with another try queued. */
  queuedPids?: number[]
  /** Gmail rows that stay by rule, which is no failure. */
  keptInPlacePids?: number[]
}

/** What an undo must know beyond the mails that the page named. */
export interface MovedAlong {
  /** Gone: their Gmail message left with another row. */
  mergedPids?: number[]
  /** Rows of the inbox, as they were before they moved with Gmail messages that were named elsewhere. */
  fromInbox?: MailOrigin[]
}

/** A mail whose row went ahead of a queued server half is in no list: it has moved. */
export interface RoleMoveOutcome extends StayedMails {
  /** No mail has failed or waits for another try. */
  ok: boolean
  /** Marked read on the way, and still read. */
  markedSeenPids?: number[]
  refusal?: MoveOutcome['refusal']
}

/** The bare boolean when no mail has to be named. */
export type RoleMoveAnswer = boolean | (RoleMoveOutcome & MovedAlong)

export type MoveRefusalReason =
  | 'target-sign-in'
  | 'target-reconnect'
  | 'target-bridge'
  | 'target-missing'
  | 'source-local'
  | 'no-archive'
  | 'no-junk'

export interface MoveOutcome extends StayedMails, MovedAlong {
  /** At least one mail moved, or none had to. */
  ok: boolean
  /** The move was refused as a whole. */
  refusal?: { reason: MoveRefusalReason; accountId: number; accountName: string }
  /** A move into Local Folders left mails behind. */
  partial?: { movedCount: number; keptPids: number[]; skipped: LocalTransferSkip[] }
  /** The target was deleted on the server, and the caller did not want it created again. */
  targetGone?: true
  /** Source accounts that cannot be used. */
  skipped?: UnavailableAccount[]
  /** Not started, because the job was cancelled. */
  notRunPids?: number[]
}

export interface LocalTransferSkip {
  reason: 'offline' | 'download' | 'disk' | 'pending-move' | AccountSkipReason
  count: number
  accountName?: string
}

export interface LocalTransferResult {
  /** At least one mail arrived. */
  success: boolean
  copiedCount: number
  keptPids: number[]
  skipped: LocalTransferSkip[]
  error?: string
}

export type EmptyFolderRole = 'trash' | 'junk'

export interface EmptiedFolder {
  accountId: number
  accountName: string
  mailboxId: string
  outcome: 'emptied' | 'sign-in' | 'failed' | 'not-permitted' | 'renumbered' | 'busy'
  /** The mails that the folder held. */
  count: number
}

export type DeletedMarkAnswer = 'cleared' | 'busy' | 'offline' | 'failed'

type SingleMove = (pid: number, uid: number, messageId: string, accountId: number, path: string) => boolean

type RoleMove = (
  pids: number[],
  uids: number[],
  messageIds: string[],
  accountId: number,
  paths: string[],
  markAsReadFirst?: boolean,
  history?: PageHistory,
) => RoleMoveAnswer

export interface ActionRequests {
  'set-flag-color-for-mails': (
    color: string,
    uids: number[],
    pids: number[],
    accountIds: number[],
    paths: string[],
    operation: 'add' | 'remove',
  ) => boolean
  'set-mails-as-seen-or-unseen': (
    state: 'seen' | 'unseen',
    uids: number[],
    accountIds: number | number[],
    paths: string | string[],
    pids: number[],
  ) => boolean
  'mark-all-as-read-in-mailbox': (accountId: number, path: string) => boolean
  'mark-all-as-read-in-all-inboxes': () => { readOnlyMailboxIds: string[] }
  'get-unread-pids': (mailboxIds: string[]) => number[]
  /** Takes back that all mails of a folder were marked as read: `pids` names those that were not. */
  'mark-as-unread-again': (pids: number[]) => boolean
  'move-message-to-trash-mailbox': SingleMove
  'move-messages-to-trash-mailbox': RoleMove
  'move-message-to-archive-mailbox': SingleMove
  'move-messages-to-archive-mailbox': RoleMove
  'move-message-to-junk-mailbox': SingleMove
  'move-messages-to-junk-mailbox': RoleMove
  'move-messages-to-inbox-mailbox': (
    pids: number[],
    uids: number[],
    messageIds: string[],
    accountId: number,
    paths: string[],
  ) => RoleMoveAnswer
  /** The bare `ok` when the outcome names nothing. */
  'move-messages-to-mailbox': (
    pids: number[],
    uids: number[],
    messageIds: string[],
    accountIds: number[],
    paths: string[],
    toAccountId: number,
    toPath: string,
    history?: PageHistory,
  ) => boolean | MoveOutcome
  /** The target is a folder's id, or the account's id for its first folder. */
  'copy-mails-to-local-folder': (
    pids: number[],
    target: string | number,
    deleteFromSource?: boolean,
  ) => LocalTransferResult
  'delete-messages-from-mailbox': (pids: number[], uids: number[], accountId: number, path: string) => boolean
  /** Without a folder, that of every account. */
  'pids-in-special-folders': (role: EmptyFolderRole, mailboxId: string | null) => number[]
  'empty-special-folders': (
    role: EmptyFolderRole,
    mailboxId: string | null,
    agreedPids?: number[],
  ) => { results: EmptiedFolder[] }
  'mail:clear-deleted-mark': (pid: number) => DeletedMarkAnswer
}

export interface MailMove {
  mailPid: number
  /** In the target folder; 0 or null while the server has not moved the mail. */
  mailUid: number | null
  fromMailboxId: string
  toMailboxId: string
  fromAccountId: number
  toAccountId: number
  fromMailboxPath: string | null
  toMailboxPath: string | null
  fromSpecialUse: string | null
  toSpecialUse: string | null
}

/** Absolute counts, which replace whatever a window guessed. */
export interface CounterUpdate {
  mailboxId: string
  mailboxPath: string
  mailAccountId: number
  messages: number
  unseen: number
  specialUse: string | null
}

export interface DeletedMails {
  mailPids: number[]
  mailboxId: string
  mailboxPath: string | null
  mailAccountId: number
  mailboxSpecialUse?: string | null
}

export interface ActionEvents {
  /** To every window but the one that asked, before the server is asked. */
  'mail-moves-pending': (move: {
    mails: { pid: number; accountId: number; path: string; wasUnseen: boolean }[]
    target: { kind: 'mailbox'; accountId: number; path: string }
    markedRead: boolean
  }) => void
  /** Rows to take out of the list before the server is asked. */
  'message-items-removing': (removal: { pids: number[]; force: boolean; removeFromList?: boolean }) => void
  /** The announced mails that stayed where they were. */
  'mail-move-failed': (failure: { pids: number[]; counters?: CounterUpdate[] }) => void
  'mail-moved': (moved: { moves: MailMove[] }) => void
  'mail-deleted': (deleted: DeletedMails) => void
  'special-folders-emptied': (emptied: { mailboxIds: string[] }) => void
  'mailbox-counters-updated': (counters: { updates: CounterUpdate[] }) => void
  /** Each of these mails gets one answer, by one of the next two events. */
  'mail-flags-pending': (mails: { pid: number; flag_color: FlagColor | null }[]) => void
  'mail-flags-updated': (mails: { pid: number; flag_color: FlagColor | null }[]) => void
  'mail-flags-update-failed': (failure: { pids: number[]; flag_color: FlagColor | null }) => void
  'mail-seen-updated': (mails: { pid: number; is_seen: boolean }[]) => void
  'sidebar-counts-changed': () => void
}
