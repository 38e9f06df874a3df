// A row of `pending_actions` is what the server still has to be told of a change that was made locally.

export const QUEUED_MOVE_TYPES = [
  'move_to_trash',
  'move_to_archive',
  'move_to_junk',
  'move_to_mailbox',
] as const

/** Finds out by Message-ID whether the move of a snoozed mail reached the server. */
export const SNOOZE_RECONCILIATION_ACTION = 'snooze_reconciliation'

/** Actions that give their mails new uids. */
export const UID_REWRITING_ACTION_TYPES = [...QUEUED_MOVE_TYPES, SNOOZE_RECONCILIATION_ACTION] as const

/** The types for a single mail have no writer any more; rows of earlier versions are still replayed. */
export const SEEN_ADD_ACTION_TYPES = ['set_seen', 'set_seen_bulk', 'mark_all_read'] as const
export const SEEN_REMOVE_ACTION_TYPES = ['set_unseen', 'set_unseen_bulk'] as const
export const FLAG_SET_ACTION_TYPES = ['set_flag_color', 'set_flag_color_bulk'] as const
export const FLAG_REMOVE_ACTION_TYPES = ['remove_flag_color', 'remove_flag_color_bulk'] as const
export const SEEN_AND_FLAG_ACTION_TYPES = [
  ...SEEN_ADD_ACTION_TYPES,
  ...SEEN_REMOVE_ACTION_TYPES,
  ...FLAG_SET_ACTION_TYPES,
  ...FLAG_REMOVE_ACTION_TYPES,
] as const
export const BULK_UID_ACTION_TYPES = [
  'set_seen_bulk',
  'set_unseen_bulk',
  'mark_all_read',
  'set_flag_color_bulk',
  'remove_flag_color_bulk',
] as const

export const TAG_ACTION_TYPES = ['add_tag', 'remove_tag'] as const

/** Actions that own the flags of their mails, and follow a mail that was moved online. */
export const FLAG_WRITING_ACTION_TYPES = [...SEEN_AND_FLAG_ACTION_TYPES, ...TAG_ACTION_TYPES] as const

/** Gmail labels. They name no mails, and run strictly in the order of their ids within an account. */
export const LABEL_ACTION_TYPES = ['rename_label', 'delete_label'] as const

export type ActionType =
  | (typeof UID_REWRITING_ACTION_TYPES)[number]
  | (typeof FLAG_WRITING_ACTION_TYPES)[number]
  | (typeof LABEL_ACTION_TYPES)[number]
  | 'delete'
  /** Takes back what a discarded delete or move may have left: its \Deleted, and with a target also its copies there. */
  | 'undelete'

export function isOneOf(types: readonly ActionType[], type: string): boolean {
  return (types as readonly string[]).includes(type)
}

/** For `action_type IN (…)`. */
export function sqlListOf(types: readonly ActionType[]): string {
  return types.map(type => `'${type}'`).join(', ')
}

/** Duplicates are found by comparing payloads as text: all writers of a type write its keys in the same order. */
export type Payload = Record<string, unknown>

export interface QueuedAction {
  id: number
  action_type: ActionType
  /** For a move into another account the source account. */
  mail_account_id: number
  payload: Payload
  status: 'pending' | 'processing' | 'failed'
  /** The queue's order is `created_at`, then `id`. */
  created_at: number
  /** When it failed; of a pending one, since when its server refuses it. */
  processed_at: number | null
  attempts: number
  max_attempts: number
  last_error: string | null
  /** Rises with every change of the content. */
  revision: number
  /** Mail rows up to this pid were there before the action, so none of them is a copy that it made. */
  newest_mail_pid: number | null
}
