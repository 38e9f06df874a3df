import { hasMailFlag } from '../flags/flagLists.ts'
import {
  type BodyState,
  bodyStateOf,
  isBodyState,
  isPlaceholderBody,
  METADATA_BODY_PLACEHOLDER,
} from '../mails/MailBodyPlaceholders.ts'
import { parsedJson, parseRowFlagsSet, parseRowJsonArray, type Row } from '../rowShaping.ts'
import { Attachment } from './Attachment.ts'
import type { MailAccount } from './MailAccount.ts'
import type { Mailbox } from './Mailbox.ts'
import { MailTag } from './MailTag.ts'
import { Thread } from './Thread.ts'

/** One address as the address columns store it. */
export interface MailAddress {
  address?: string
  name?: string
}

const mailboxes = new WeakMap<object, Mailbox>()
const accounts = new WeakMap<object, MailAccount>()

/**
 * One stored mail: a row of `mails` (one copy of a message in one folder) with
 * what the read joined to it. A damaged JSON column reads as empty, so one bad
 * row never costs the whole list.
 */
export class Mail {
  pid: number
  uid: number
  /** The IMAP client's id of the message. */
  id: string
  date: Date
  subject: string | null
  flag_color: string | null
  /** Stored keywords such as "seen" and "$forwarded". */
  flags: Set<string>
  mail_from: MailAddress[]
  mail_sender: MailAddress[] | string
  mail_to: MailAddress[]
  mail_cc: MailAddress[]
  mail_bcc: MailAddress[]
  mail_replyto: MailAddress[]
  message_id: string
  /** Never a marker: where one stands in the row, this is empty and `bodyState` tells why. */
  mail_body: string | null | undefined
  mail_preview: string | null
  /** The excerpt of a search result. */
  body_snippet: string | null
  body_snippet_truncated: true | undefined
  /** State of the stored body in a list row, which carries no body. Only for refreshing the list's preview. */
  listBodyState: BodyState | null
  note: string | null
  note_created_at: string | null
  note_updated_at: string | null
  mail_references: string | string[] | null
  in_reply_to: string | null
  thread_id: string | null
  thread: Thread
  mailbox_id: string
  mail_account_id: number
  uid_validity: number | null
  is_contact_synced: number
  tags: MailTag[]
  size: number
  amount_attachments: number
  /** Over the whole conversation; only list reads count them. */
  thread_attachments_count: number | undefined
  attachments: Attachment[]
  pgp_status: string | null
  pgp_signed_by: string | null
  pgp_signature_valid: boolean | null
  pgp_error: string | null
  pgp_signature_state: string | null
  smime_status: string | null
  smime_signed_by: string | null
  smime_signature_valid: boolean | null
  smime_error: string | null
  crypto_content_status: string | null
  is_system_message: boolean
  priority: string | null
  bounce_type: string | null
  dsn_status: string | null
  is_bounce: boolean
  is_read_receipt: boolean
  original_recipient: string | null
  original_message_id: string | null
  bounce_reason: string | null
  dsn_code: string | null
  bounce_checked: boolean
  has_read_receipt: boolean
  read_receipt_date: string | null
  read_receipt_by: string | null
  auth_spf_result: string | null
  auth_spf_domain: string | null
  auth_dkim_result: string | null
  auth_dkim_domain: string | null
  auth_dkim_selector: string | null
  auth_dkim_count: number
  auth_dmarc_result: string | null
  auth_dmarc_domain: string | null
  auth_dmarc_policy: string | null
  auth_checked: boolean
  dkim_client_result: string | null
  dkim_client_domain: string | null
  dkim_client_selector: string | null
  dkim_client_detail: string | null
  dkim_client_checked: boolean
  dkim_client_checked_at: number | null
  metadataPending: boolean
  /** Set when a marker stood in the row. It may be older than `mail_body`: ask `mailBodyStateOf`. */
  bodyState: BodyState | null
  /** The folder's role, in list rows. */
  mb_special_use: string | undefined
  is_from_blocked_sender: boolean
  is_newsletter: boolean
  /** "pending" or "reminded" while a follow-up is open. */
  follow_up_status: string | null
  /** Epoch milliseconds. */
  pinned_at: number | null
  mdn_requested: string | null
  forwarded_of: string | null
  original_account_id: number | null
  /** Addresses with blanks between them. */
  delivered_to: string | null
  mdn_response_sent: boolean
  is_redirected: boolean
  is_reaction: boolean
  reaction_emoji: string | null
  reaction_parent_message_id: string | null
  reaction_source: string | null

  constructor(source: object) {
    const row = source as Row
    const unchanged = source as Mail
    const hasMarker = isPlaceholderBody(row.mail_body)

    this.pid = unchanged.pid
    this.uid = unchanged.uid
    this.id = unchanged.id
    this.date = new Date((row.date as Date | number | string | null) ?? 0)
    this.subject = unchanged.subject
    this.flag_color = unchanged.flag_color
    this.flags = row.flags instanceof Set ? row.flags : parseRowFlagsSet(row.flags)
    this.mail_from = listOr(row.mail_from, [])
    this.mail_sender = listOr(row.mail_sender, '')
    this.mail_to = listOr(row.mail_to, [])
    this.mail_cc = listOr(row.mail_cc, [])
    this.mail_bcc = listOr(row.mail_bcc, [])
    this.mail_replyto = listOr(row.mail_replyto, [])
    this.message_id = unchanged.message_id
    this.mail_body = hasMarker ? '' : unchanged.mail_body
    this.mail_preview = unchanged.mail_preview
    this.body_snippet = textOrNull(row.body_snippet)
    this.body_snippet_truncated = row.body_snippet_truncated === true ? true : undefined
    this.listBodyState = isBodyState(row.list_body_state) ? row.list_body_state : null
    this.note = textOrNull(row.note)
    this.note_created_at = textOrNull(row.note_created_at)
    this.note_updated_at = textOrNull(row.note_updated_at)
    this.mail_references = unchanged.mail_references
    this.in_reply_to = unchanged.in_reply_to
    this.thread_id = unchanged.thread_id
    this.thread = unchanged.thread ?? threadOf(row)
    this.mailbox_id = unchanged.mailbox_id
    this.mail_account_id = unchanged.mail_account_id
    this.uid_validity = unchanged.uid_validity
    this.is_contact_synced = unchanged.is_contact_synced
    this.tags = recordsOf(row.tags, MailTag.fromDatabase)
    this.size = unchanged.size
    this.amount_attachments = unchanged.amount_attachments || 0
    this.thread_attachments_count = numberOr(row.thread_attachments_count, undefined)
    this.attachments = recordsOf(row.attachments, attachment => new Attachment(attachment))
    this.pgp_status = textOrNull(row.pgp_status)
    this.pgp_signed_by = textOrNull(row.pgp_signed_by)
    this.pgp_signature_valid = verdictOf(row.pgp_signature_valid)
    this.pgp_error = textOrNull(row.pgp_error)
    this.pgp_signature_state = textOrNull(row.pgp_signature_state)
    this.smime_status = textOrNull(row.smime_status)
    this.smime_signed_by = textOrNull(row.smime_signed_by)
    this.smime_signature_valid = verdictOf(row.smime_signature_valid)
    this.smime_error = textOrNull(row.smime_error)
    this.crypto_content_status = textOrNull(row.crypto_content_status)
    this.is_system_message = isSet(row.is_system_message)
    this.priority = textOrNull(row.priority)
    this.bounce_type = textOrNull(row.bounce_type)
    this.dsn_status = textOrNull(row.dsn_status)
    this.is_bounce = isSet(row.is_bounce)
    this.is_read_receipt = isSet(row.is_read_receipt)
    this.original_recipient = textOrNull(row.original_recipient)
    this.original_message_id = textOrNull(row.original_message_id)
    this.bounce_reason = textOrNull(row.bounce_reason)
    this.dsn_code = textOrNull(row.dsn_code)
    this.bounce_checked = isSet(row.bounce_checked)
    this.has_read_receipt = isSet(row.has_read_receipt)
    this.read_receipt_date = textOrNull(row.read_receipt_date)
    this.read_receipt_by = textOrNull(row.read_receipt_by)
    this.auth_spf_result = textOrNull(row.auth_spf_result)
    this.auth_spf_domain = textOrNull(row.auth_spf_domain)
    this.auth_dkim_result = textOrNull(row.auth_dkim_result)
    this.auth_dkim_domain = textOrNull(row.auth_dkim_domain)
    this.auth_dkim_selector = textOrNull(row.auth_dkim_selector)
    this.auth_dkim_count = numberOr(row.auth_dkim_count, 0)
    this.auth_dmarc_result = textOrNull(row.auth_dmarc_result)
    this.auth_dmarc_domain = textOrNull(row.auth_dmarc_domain)
    this.auth_dmarc_policy = textOrNull(row.auth_dmarc_policy)
    this.auth_checked = isSet(row.auth_checked)
    this.dkim_client_result = textOrNull(row.dkim_client_result)
    this.dkim_client_domain = textOrNull(row.dkim_client_domain)
    this.dkim_client_selector = textOrNull(row.dkim_client_selector)
    this.dkim_client_detail = textOrNull(row.dkim_client_detail)
    this.dkim_client_checked = isSet(row.dkim_client_checked)
    this.dkim_client_checked_at = numberOr(row.dkim_client_checked_at, null)
    this.metadataPending = row.mail_body === METADATA_BODY_PLACEHOLDER
    this.bodyState = hasMarker ? bodyStateOf(row.mail_body) : null
    this.mb_special_use = unchanged.mb_special_use ?? undefined
    this.is_from_blocked_sender = isSet(row.is_from_blocked_sender)
    this.is_newsletter = isSet(row.is_newsletter)
    this.follow_up_status = textOrNull(row.follow_up_status)
    this.pinned_at = numberOr(row.pinned_at, null)
    this.mdn_requested = textOrNull(row.mdn_requested)
    this.forwarded_of = textOrNull(row.forwarded_of)
    this.original_account_id = numberOr(row.original_account_id, null)
    this.delivered_to = textOrNull(row.delivered_to)
    this.mdn_response_sent = isSet(row.mdn_response_sent)
    this.is_redirected = isSet(row.is_redirected)
    this.is_reaction = isSet(row.is_reaction)
    this.reaction_emoji = textOrNull(row.reaction_emoji)
    this.reaction_parent_message_id = textOrNull(row.reaction_parent_message_id)
    this.reaction_source = textOrNull(row.reaction_source)
  }

  get isSeen(): boolean {
    return hasMailFlag(this.flags, 'seen')
  }

  get hasDraftFlag(): boolean {
    return hasMailFlag(this.flags, 'draft')
  }

  get isAnswered(): boolean {
    return hasMailFlag(this.flags, 'answered')
  }

  get isForwarded(): boolean {
    return hasMailFlag(this.flags, 'forwarded')
  }

  /**
   * The column is this app's own mark: every flag sync overwrites `flags`, and a
   * server without custom keywords never returns the one other programs set.
   */
  get isRedirected(): boolean {
    return this.is_redirected === true || hasMailFlag(this.flags, 'redirected')
  }

  get isSystemMessage(): boolean {
    return this.is_system_message === true
  }

  get isPinned(): boolean {
    return this.pinned_at !== null && this.pinned_at !== undefined
  }

  get isFlagged(): boolean {
    return isFlagged(this.flag_color, this.flags)
  }

  get isHighPriority(): boolean {
    return ['high', 'urgent'].includes(String(this.priority).toLowerCase())
  }

  get isLowPriority(): boolean {
    return ['low', 'non-urgent'].includes(String(this.priority).toLowerCase())
  }

  get hasFollowUp(): boolean {
    return this.isFollowUpPending || this.isFollowUpReminded
  }

  get isFollowUpPending(): boolean {
    return this.follow_up_status === 'pending'
  }

  get isFollowUpReminded(): boolean {
    return this.follow_up_status === 'reminded'
  }

  get isBounce(): boolean {
    return this.is_bounce === true
  }

  get isHardBounce(): boolean {
    return this.isBounce && this.bounce_type === 'hard'
  }

  get isSoftBounce(): boolean {
    return this.isBounce && this.bounce_type === 'soft'
  }

  get isReadReceipt(): boolean {
    return this.is_read_receipt === true
  }

  get isAuthVerified(): boolean {
    return authResults(this).every(result => result === 'pass')
  }

  get isAuthPartial(): boolean {
    return authResults(this).includes('pass') && !this.isAuthVerified
  }

  get isAuthFailed(): boolean {
    return authResults(this).includes('fail')
  }

  get hasAuthInfo(): boolean {
    return (
      this.auth_checked === true && authResults(this).some(result => result !== null && result !== undefined)
    )
  }

  get hasDkimClientVerification(): boolean {
    return this.dkim_client_checked === true
  }

  /** A failed check outranks the pass of another one. */
  get authStatus(): 'verified' | 'failed' | 'partial' | 'unknown' {
    if (!this.auth_checked) return 'unknown'
    if (this.isAuthVerified) return 'verified'
    if (this.isAuthFailed) return 'failed'
    return this.isAuthPartial ? 'partial' : 'unknown'
  }

  /** Changes this record alone: whoever changes a mail's flags writes the row. */
  setSeen(): void {
    this.flags = Mail.withSeenFlag(this.flags, true)
  }

  setUnseen(): void {
    this.flags = Mail.withSeenFlag(this.flags, false)
  }

  /** A new set of the flags in any form, with or without "seen". */
  static withSeenFlag(flags: unknown, seen: boolean): Set<string> {
    const changed = parseRowFlagsSet(flags)
    if (seen) changed.add('seen')
    else changed.delete('seen')
    return changed
  }

  /** The folder the mail is shown in. Not serialised with the record, like `mailAccount`. */
  get mailbox(): Mailbox | undefined {
    return mailboxes.get(this)
  }

  set mailbox(mailbox: Mailbox | null | undefined) {
    if (!mailbox) {
      mailboxes.delete(this)
      return
    }
    if (!mailbox.mailAccount && this.mailAccount) mailbox.mailAccount = this.mailAccount
    mailboxes.set(this, mailbox)
  }

  get mailAccount(): MailAccount | undefined {
    return accounts.get(this)
  }

  /** Also sets `mail_account_id`; setting none changes nothing. */
  set mailAccount(account: MailAccount | null | undefined) {
    if (!account) return
    accounts.set(this, account)
    this.mail_account_id = account.id
  }
}

/** A colour alone makes a mail flagged. */
export function isFlagged(color: string | null, flags: unknown): boolean {
  const name = String(color ?? '')
    .trim()
    .toLowerCase()
  return (name !== '' && name !== 'none') || hasMailFlag(flags, 'flagged')
}

function authResults(mail: Mail): (string | null)[] {
  return [mail.auth_spf_result, mail.auth_dkim_result, mail.auth_dmarc_result]
}

function threadOf(row: Row): Thread {
  return new Thread(
    row.thread_id as string,
    row.thread_root_uid as number,
    row.number_of_mails as number,
    row.thread_created_at as number,
    row.updated_at as number,
    row.mail_account_id as number,
  )
}

function textOrNull(value: unknown): string | null {
  return (value as string | null | undefined) ?? null
}

function numberOr<D>(value: unknown, fallback: D): number | D {
  return typeof value === 'number' ? value : fallback
}

function isSet(value: unknown): boolean {
  return value === 1 || value === true
}

function verdictOf(value: unknown): boolean | null {
  return typeof value === 'number' || typeof value === 'boolean' ? isSet(value) : null
}

/** A list as it comes, or the list in a JSON text; the fallback for anything else. */
function listOr<D>(column: unknown, fallback: D): MailAddress[] | D {
  const list = typeof column === 'string' ? parsedJson(column) : column
  return Array.isArray(list) ? list : fallback
}

function recordsOf<T>(column: unknown, build: (row: object) => T): T[] {
  if (Array.isArray(column)) return column
  return parseRowJsonArray(column)
    .filter(entry => typeof entry === 'object' && entry !== null)
    .map(entry => build(entry as object))
}
