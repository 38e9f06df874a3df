import { hasMailFlag } from '#main/foundation/flags/flagLists.ts'
import { isFlagged, type Mail, type MailAddress } from '#main/foundation/records/Mail.ts'
import { parseRowJsonArray } from '#main/foundation/rowShaping.ts'

/** The order in which a conversation brings the values of each mail. */
export const CONVERSATION_COLUMNS = `
  pid uid message_id mailbox_id mail_account_id thread_id subject time is_seen flags flag_color senders reply_to
  mail_preview amount_attachments is_reaction reaction_emoji reaction_parent_message_id auth_dmarc_result
  auth_dmarc_domain auth_dkim_result auth_dkim_domain auth_spf_result auth_spf_domain mb_special_use note pinned_at
  tag_list marked_read`
  .trim()
  .split(/\s+/)

/**
 * What the reading pane and its commands need of every mail of a conversation. There may be thousands, and a handful is
 * shown: so a text in it is read when somebody asks.
 */
export class ConversationMail {
  declare readonly pid: number
  declare readonly uid: number
  declare readonly message_id: string
  declare readonly mailbox_id: string
  declare readonly mail_account_id: number
  declare readonly thread_id: string | null
  declare readonly subject: string | null
  declare readonly flag_color: string | null
  declare readonly mail_preview: string | null
  declare readonly amount_attachments: number
  declare readonly is_reaction: boolean
  declare readonly reaction_emoji: string | null
  declare readonly reaction_parent_message_id: string | null
  declare readonly auth_dmarc_result: string | null
  declare readonly auth_dmarc_domain: string | null
  declare readonly auth_dkim_result: string | null
  declare readonly auth_dkim_domain: string | null
  declare readonly auth_spf_result: string | null
  declare readonly auth_spf_domain: string | null
  declare readonly mb_special_use: string | undefined
  declare readonly note: string | null
  declare readonly pinned_at: number | null
  /** Of all its values: what changes any of them changes this. */
  readonly digest: string
  declare private readonly time: number | null
  declare private readonly is_seen: number
  declare private readonly flags: string | null
  declare private readonly senders: string | null
  declare private readonly reply_to: string | null
  declare private readonly tag_list: string
  declare private readonly marked_read: number | null

  constructor(values: readonly unknown[]) {
    const fields = this as Record<string, unknown>
    CONVERSATION_COLUMNS.forEach((column, at) => {
      fields[column] = values[at]
    })
    fields.is_reaction = values[CONVERSATION_COLUMNS.indexOf('is_reaction')] === 1
    this.digest = String(values[CONVERSATION_COLUMNS.length])
  }

  get date(): Date {
    return new Date(this.time ?? 0)
  }

  get mail_from(): MailAddress[] {
    return parseRowJsonArray(this.senders)
  }

  /** Empty where it repeats the sender. */
  get mail_replyto(): MailAddress[] {
    return parseRowJsonArray(this.reply_to)
  }

  get tags(): Mail['tags'] {
    return parseRowJsonArray(this.tag_list)
  }

  get isSeen(): boolean {
    return this.is_seen === 1
  }

  /** Nobody has read it, though it may be marked so: a move to the trash does that. */
  get awaitsReading(): boolean {
    return !this.isSeen || this.marked_read === 1
  }

  get isAnswered(): boolean {
    return hasMailFlag(this.flags, 'answered')
  }

  get isForwarded(): boolean {
    return hasMailFlag(this.flags, 'forwarded')
  }

  get hasDraftFlag(): boolean {
    return hasMailFlag(this.flags, 'draft')
  }

  get isFlagged(): boolean {
    return isFlagged(this.flag_color, this.flags)
  }

  get isPinned(): boolean {
    return this.pinned_at !== null
  }
}
