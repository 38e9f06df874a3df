import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import type { Mail, MailAddress } from '#main/foundation/records/Mail.ts'
import type { MailSummary } from '#pages/mailCommands/MailSummary.ts'

const NO_TAGS: Mail['tags'] = []

/**
 * What the list and its commands need of a mail. A list may hold hundreds of thousands of rows, and the page stands
 * still while the browser visits all their objects to collect garbage: so a row is made of as few as possible.
 */
export class ListRow implements MailSummary {
  readonly pid: number
  readonly uid: number
  readonly message_id: string
  readonly size: number
  readonly mailbox_id: string
  readonly mail_account_id: number
  readonly thread_id: string | null
  readonly subject: string | null
  readonly mail_preview: string | null
  readonly body_snippet: string | null
  readonly only_quotes: boolean | undefined
  readonly listBodyState: Mail['listBodyState']
  readonly note: string | null
  readonly tags: Mail['tags']
  readonly flag_color: string | null
  readonly pinned_at: number | null
  readonly amount_attachments: number
  readonly thread_attachments_count: number | undefined
  readonly number_of_mails: number
  readonly is_reaction: boolean
  readonly has_read_receipt: boolean
  readonly pgp_status: string | null
  readonly smime_status: string | null
  readonly mb_name: string | undefined
  readonly mb_special_use: string | undefined
  readonly isSeen: boolean
  readonly isFlagged: boolean
  readonly isAnswered: boolean
  readonly isForwarded: boolean
  readonly hasDraftFlag: boolean
  readonly isBounce: boolean
  readonly isSoftBounce: boolean
  /** Whom a bounce concerns. */
  readonly bouncedFrom: string | null
  readonly hasFollowUp: boolean
  readonly time: number
  /** From, To, Cc and Bcc as JSON: of most rows nobody asks for them. */
  readonly people: string
  /** Its mail lies elsewhere by now, and an undo would bring it back. */
  readonly hasLeft: boolean = false

  constructor(mail: Mail & { mb_name?: string; only_quotes?: boolean }) {
    this.pid = mail.pid
    this.uid = mail.uid
    this.message_id = mail.message_id
    this.size = mail.size
    this.mailbox_id = mail.mailbox_id
    this.mail_account_id = mail.mail_account_id
    this.thread_id = mail.thread_id
    this.subject = mail.subject
    this.mail_preview = mail.mail_preview
    this.body_snippet = mail.body_snippet
    this.only_quotes = mail.only_quotes
    this.listBodyState = mail.listBodyState
    this.note = mail.note
    this.tags = mail.tags.length > 0 ? mail.tags : NO_TAGS
    this.flag_color = mail.flag_color
    this.pinned_at = mail.pinned_at
    this.amount_attachments = mail.amount_attachments
    this.thread_attachments_count = mail.thread_attachments_count
    this.number_of_mails = mail.thread.number_of_mails
    this.is_reaction = mail.is_reaction
    this.has_read_receipt = mail.has_read_receipt
    this.pgp_status = mail.pgp_status
    this.smime_status = mail.smime_status
    this.mb_name = mail.mb_name
    this.mb_special_use = mail.mb_special_use
    this.isSeen = mail.isSeen
    this.isFlagged = mail.isFlagged
    this.isAnswered = mail.isAnswered
    this.isForwarded = mail.isForwarded
    this.hasDraftFlag = mail.hasDraftFlag
    this.isBounce = mail.isBounce
    this.isSoftBounce = mail.isSoftBounce
    this.bouncedFrom = mail.isBounce ? mail.original_recipient : null
    this.hasFollowUp = mail.hasFollowUp
    this.time = mail.date.getTime()
    this.people = JSON.stringify([mail.mail_from, mail.mail_to, mail.mail_cc, mail.mail_bcc])
  }

  get date(): Date {
    return new Date(this.time)
  }

  get thread(): { number_of_mails: number } {
    return { number_of_mails: this.number_of_mails }
  }

  get mail_from(): MailAddress[] {
    return JSON.parse(this.people)[0]
  }

  get mail_to(): MailAddress[] {
    return JSON.parse(this.people)[1]
  }

  get mail_cc(): MailAddress[] {
    return JSON.parse(this.people)[2]
  }

  get mail_bcc(): MailAddress[] {
    return JSON.parse(this.people)[3]
  }

  get isPinned(): boolean {
    return this.pinned_at !== null
  }

  /** Rows are never changed in place: a new object is what tells the views. */
  with(change: Partial<ListRow>): ListRow {
    return Object.assign(Object.create(ListRow.prototype), this, change)
  }

  withFlagColor(color: FlagColor | null): ListRow {
    return this.with({ flag_color: color, isFlagged: color !== null })
  }
}
