import type { ConnectionTestResult, SubmittedCredentials } from '#main/accounts/channels.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'

/** A file of an outgoing mail, given by `path` (or `filePath`) or by `content`. */
export interface SendAttachment {
  filename?: string
  /** A local file, a file of the app's stores, or an http(s) address. */
  path?: string
  filePath?: string
  content?: string | Uint8Array
  /** How a `content` text is encoded, such as "base64". */
  encoding?: string
  cid?: string
  contentType?: string
  contentDisposition?: string
  /** In bytes; only the size limit reads it. */
  size?: number
}

export type CryptoMethod = 'pgp' | 'smime'

/** How content is protected: by a method, or ('device') by one that is unknown or that the user can't use. */
export type ContentProtection = CryptoMethod | 'device'

export interface SendCryptoOptions {
  encrypt: boolean
  sign: boolean
  /** The OpenPGP key or the S/MIME certificate to sign with. */
  signingKeyId: number | null
  /** Never reaches the database. */
  passphrase: string | null
  /** Further addresses to encrypt to. */
  recipientEmails?: string[]
  method: CryptoMethod
  /** The user accepted a signing certificate that does not name the From address. */
  allowFromMismatch: boolean
}

/** What happens to the answered conversation once the mail is out. */
export type PostSendAction = 'archive' | 'removeFlags'

export interface RejectedRecipient {
  address: string
  /** The server's reply; may be empty. */
  response: string
}

/** The page shows `partialDeliveryToast` for `rejectedRecipients`, and `describeCryptoSendError` for a typed `error`. */
export type SendOutcome =
  | { ok: true; queued?: undefined; messageId: string; rejectedRecipients?: RejectedRecipient[] }
  /** `isSending`: the server is slow, and the outbox tells how it ends. */
  | { ok: true; queued: true; outboxId: number; isSending?: true }
  | { ok: false; error: string; reauth_required?: true }

/** The JSON text of a `T`. */
type JsonText<_T> = string

export interface SendExtras {
  /** The mail whose content this one carries: the one answered, forwarded or sent again. */
  contentSourcePid?: number | null
  /** The outbox deletes this draft after a queued mail went out; after a send at once the page does. */
  draftPid?: number | null
  /**
   * The window began without protected content, so what protected its draft since were the user's own switches:
   * they may be off by now without a question.
   */
  beganPlain?: boolean
  /** The user agreed to send protected content without encryption. */
  plaintextConfirmed?: boolean
  /** The account that holds the mail answered or forwarded. */
  originalAccountId?: number | null
  /** The editor's own content, which comes back when a waiting mail is opened again. */
  composeBody?: string | null
}

/** A mail as the compose window hands it over. Recipients are bare addresses. */
export interface SubmittedMail extends SendExtras {
  mail_account_id: number
  /** HTML; pictures may stand in it as data: addresses. */
  mail_body: string
  subject: string
  /** The From header: `buildFromHeader(name, address)`. */
  from: string
  to: JsonText<string[]>
  cc?: JsonText<string[]> | null
  bcc?: JsonText<string[]> | null
  replyTo?: JsonText<string[]> | null
  /** Message-IDs, with or without angle brackets. */
  inReplyTo?: string | null
  forwardedOf?: string | null
  attachmentsJson?: JsonText<SendAttachment[]> | null
  pgpOptionsJson?: JsonText<Partial<SendCryptoOptions>> | null
  requestReadReceipt?: boolean | null
  /** Display names by address. */
  recipientNamesJson?: JsonText<Record<string, string>> | null
  postSendAction?: PostSendAction | null
}

export type SendArguments = [
  mail_account_id: number,
  mail_body: string,
  subject: string,
  to: SubmittedMail['to'],
  from: string,
  cc: SubmittedMail['cc'],
  bcc: SubmittedMail['bcc'],
  replyTo: SubmittedMail['replyTo'],
  inReplyTo: SubmittedMail['inReplyTo'],
  attachmentsJson: SubmittedMail['attachmentsJson'],
  pgpOptionsJson?: SubmittedMail['pgpOptionsJson'],
  requestReadReceipt?: SubmittedMail['requestReadReceipt'],
  forwardedOf?: SubmittedMail['forwardedOf'],
  recipientNamesJson?: SubmittedMail['recipientNamesJson'],
  postSendAction?: SubmittedMail['postSendAction'],
  extras?: SendExtras | null,
]

/** What a mail takes its content from. */
export interface ContentReferences {
  sourcePid?: number | null
  draftPid?: number | null
  inReplyTo?: string | null
  forwardedOf?: string | null
}

export interface CryptoPreflight
  extends Pick<
    SubmittedMail,
    'mail_account_id' | 'from' | 'to' | 'cc' | 'bcc' | 'pgpOptionsJson' | 'plaintextConfirmed'
  > {
  content?: ContentReferences
}

export type Done = { ok: true } | { ok: false; error: string }

export interface DelayedSend {
  id: string
  /** Epoch milliseconds. */
  delayUntil: number
  totalSeconds: number
  undoable: boolean
}

export interface OutboxCounts {
  pending: number
  failed: number
}

/** A mail that waits to be sent; its JSON columns arrive parsed. */
export interface OutboxItem {
  id: number
  mail_account_id: number
  subject: string | null
  mail_body: string
  from_address: string
  to_addresses: string[]
  cc_addresses: string[] | null
  bcc_addresses: string[] | null
  reply_to: string[] | null
  in_reply_to: string | null
  forwarded_of: string | null
  attachments_json: SendAttachment[] | null
  pgp_options_json: Partial<SendCryptoOptions> | null
  recipient_names_json: Record<string, string> | null
  request_read_receipt: number
  /** An 'editing' item is in no list and no count. */
  status: 'pending' | 'sending' | 'editing' | 'failed'
  created_at: number
  attempts: number
  max_attempts: number
  /** A text for the user, or a marker: "smtp:auth-rejected", "smtp:reauth-required", "backup:restored", "refused:…". */
  last_error: string | null
  delay_until: number | null
  post_send_action: PostSendAction | null
  rsvp_event_id: number | null
  original_account_id: number | null
  /** Set for the answer to a calendar invitation. */
  ics_payload_json: object | null
  draft_pid: number | null
  message_id: string | null
  /** Only in the list. Whoever deletes the mail is told whether its draft stays in Drafts. */
  keepsDraft?: boolean
}

export interface SentSyncStatus {
  unsyncedCount: number
  /** Those of them that wait for the user. */
  parkedCount: number
}

/** A sent mail whose copy has not reached the Sent folder, or whose marks are still owed. */
export interface PendingSentCopy {
  id: number
  mail_account_id: number
  subject: string | null
  status: 'pending' | 'processing' | 'failed'
  attempts: number
  last_error: string | null
  created_at: number
  append_done: number
  append_refusal: 'over-quota' | 'too-big' | 'missing-folder' | 'rejected' | null
  server_reason: string | null
  append_retry_at: number
}

/** "automatic": sent on opening the mail, without a click. */
export type ReceiptMode = 'manual' | 'automatic'

export interface ReceiptRequestState {
  /** "ask": show the banner. "send": the page sends the receipt at once, in mode "automatic". */
  action: 'none' | 'ask' | 'send'
  address: string | null
  sender: string | null
  /** The receipt would go to somebody else than the sender. */
  otherAddress: boolean
  /** The user is asked although the setting says "always". */
  heldBack: boolean
}

export interface ReadStatus {
  hasBeenRead: boolean
  /** ISO 8601. */
  readAt: string | null
  readBy: string | null
}

export interface RedirectRequest {
  /** Only the first mail counts. */
  selection: { pid: number }[]
  to: { name?: string; address: string }[]
  cc?: { name?: string; address: string }[]
  /** "acct:3" or "alias:7". */
  fromSelection: string
}

type RedirectRefusal =
  | 'no_uid'
  | 'invalid_recipient'
  | 'no_recipients'
  | 'stale_target'
  | 'is_draft'
  | 'offline'
  | 'pending_move'
  | 'invalid_identity'
  | 'no_credentials'
  | 'reauth_required'
  | 'send_failed'
  | 'fetch_failed'

export type RedirectResult =
  | { ok: true; recipients: number; rejectedRecipients?: RejectedRecipient[] }
  /** `mayHaveLeft`: the answer of the server was lost, as the error says. */
  | { ok: false; code: RedirectRefusal; error?: string; transient?: boolean; mayHaveLeft?: boolean }

export interface SendingRequests {
  /** Signs in to the outgoing server; no mail is sent. */
  'test-smtp-connection': (credentials: SubmittedCredentials) => ConnectionTestResult
  /** Whether signing and encrypting would work; to be asked while the window is still open. */
  'smtp:preflight-crypto': (mail: CryptoPreflight) => Done
  /** Sends now, or puts the mail into the outbox when the server is out of reach. */
  'send-smtp-mail': (...mail: SendArguments) => SendOutcome
  /** Puts the mail into the outbox, from where it leaves after the delay. */
  'schedule-delayed-send': (
    mail: SubmittedMail & { delaySeconds: number },
  ) => { ok: true; sendId: string } | { ok: false; error: string }
  /** Takes the mail back into a new compose window. */
  'cancel-delayed-send': (sendId: string | number) => Done
  'list-delayed-sends': () => DelayedSend[]

  'outbox:list': () => OutboxItem[]
  'outbox:count': () => OutboxCounts
  'outbox:retry': (id: number) => { ok: true }
  /** The mail's draft stays in Drafts. Not `ok` when the mail is on its way, or has left. */
  'outbox:delete': (id: number) => { ok: boolean }
  'outbox:edit': (id: number) => { ok: true } | { ok: false; error: 'not_found' | 'sending' }

  /** Copies younger than a minute are normal traffic and are neither counted nor listed. */
  'sent-sync:unsynced-count': () => SentSyncStatus
  'sent-sync:list': () => PendingSentCopy[]
  'sent-sync:discard': (id: number) => boolean
  'sent-sync:retry-all': () => { pending: number }

  'get-mdn-request-state': (mailPid: number) => ReceiptRequestState
  'dismiss-mdn-request': (mailPid: number) => void
  'send-mdn-response': (
    mailPid: number,
    mode: ReceiptMode,
  ) => Done | { ok: false; refused: 'already-sent' | 'not-allowed' }
  'get-read-receipts-for-message': (messageId: string, mailAccountId: number) => Mail[]
  'get-read-receipt-status': (messageId: string, mailAccountId: number) => ReadStatus
  'get-read-receipt-status-batch': (messageIds: string[], mailAccountId: number) => Record<string, ReadStatus>

  /** Sends a received mail on unchanged. Never waits in the outbox. */
  'message-context-redirect': (request: RedirectRequest) => RedirectResult
  /** Never waits in the outbox. */
  'send-mail-reaction': (mailPid: number, emoji: string) => Done
}

export interface SendingEvents {
  'outbox:changed': (counts: OutboxCounts) => void
  /** `totalSeconds` comes with a delay that began before this start of the app. */
  'delayed-send-started': (send: { id: string; delaySeconds: number; totalSeconds?: number }) => void
  'delayed-send-cancelled': (send: { id: string }) => void
  /** For every mail that leaves the outbox or fails for good, delayed or not. */
  'delayed-send-completed': (send: { id: string; status: 'sent' | 'failed' }) => void
  'followup-suggest-after-send': (mail: {
    mail_account_id: number
    message_id: string
    thread_id: string
    subject: string
    recipients: string[]
    hasReachedAll: boolean
  }) => void
  'sent-sync:changed': (status: SentSyncStatus) => void
  'mail-reactions-updated': (reaction: { account_id: number; parent_message_id: string }) => void
}
