import type { Mail } from '#main/foundation/records/Mail.ts'

/** What the list and the commands know of a mail: a whole `Mail`, or a row of the list, which holds no more than this. */
export type MailSummary = Pick<
  Mail,
  | 'pid'
  | 'uid'
  | 'message_id'
  | 'mailbox_id'
  | 'mail_account_id'
  | 'thread_id'
  | 'date'
  | 'subject'
  | 'mail_from'
  | 'mb_special_use'
  | 'flag_color'
  | 'pinned_at'
  | 'note'
  | 'tags'
  | 'amount_attachments'
  | 'is_reaction'
  | 'isSeen'
  | 'isFlagged'
  | 'isPinned'
>
