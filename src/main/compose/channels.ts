import type { OpenResult } from '#main/attachments/channels.ts'
import type { Mail } from '#main/foundation/records/Mail.ts'
import type { Signature } from '#main/foundation/records/Signature.ts'
import type { Snippet } from '#main/foundation/records/Snippet.ts'
import type { Template } from '#main/foundation/records/Template.ts'
import type {
  ContentProtection,
  CryptoMethod,
  PostSendAction,
  SendAttachment,
  SendCryptoOptions,
} from '#main/sending/channels.ts'
import type { KeyPress } from '#platform/types.ts'

/** How a draft reaches the server: encrypted to its sender, or ('device') not at all. */
export type DraftProtection = ContentProtection

export type EncryptChoice = 'auto' | 'on' | 'off'

/** The Encrypt and Sign switches of a compose window. */
export interface DraftCryptoChoice {
  pgp: { encrypt: EncryptChoice; sign: 'follow' | 'on' | 'off'; signingKeyId: number | null }
  smime: { encrypt: EncryptChoice; sign: boolean; signingCertId: number | null }
}

interface PayloadBase {
  /** With `threadSubject` as second choice, it goes into the window's title. */
  subject?: string
  threadSubject?: string
  mailAccountId?: number
  /** Added by the main process when the content is protected. */
  draftProtection?: DraftProtection | null
  /** The window that asked for this one holds under this name what the user has typed since. */
  keysHeldAs?: string
  /** When the click was that asked for this window, for which it may be a double click. */
  clickedAt?: number
}

export interface NewMailPayload extends PayloadBase {
  type: 'new'
  to?: string[]
  cc?: string[]
  bcc?: string[]
}

export interface MailtoPayload extends PayloadBase {
  type: 'mailto'
  to: string[]
  cc: string[]
  bcc: string[]
  subject: string
  /** Plain text from outside the app. */
  body: string
}

export type KnownMail = Pick<
  Mail,
  'mail_account_id' | 'message_id' | 'subject' | 'mail_from' | 'mail_to' | 'mail_cc' | 'mail_replyto'
>

export interface SourceMailPayload extends PayloadBase {
  type: 'reply' | 'replyall' | 'forward' | 'resend'
  mailPid: number
  /** What the user typed into a notification, and why it was not sent from there. */
  prefillMessageText?: string
  prefillReason?: `inline-reply-${'while-locked' | 'encrypted' | 'failed'}`
  /** Holds that text until the window saves over it. */
  draftPid?: number | null
  /** What a notification knows of the mail, which may be gone by now. */
  known?: KnownMail
  /** Added by the main process: somebody else wrote it, from an address that is also the user's. */
  isFromSharedAlias?: boolean
}

export interface EditDraftPayload extends PayloadBase {
  type: 'editdraft'
  mailPid: number
  /** Added by the main process. */
  draftCryptoChoice?: DraftCryptoChoice | null
}

/** A mail taken back from the outbox. Its row is gone once the page has this: save a draft at once. */
export interface EditOutboxPayload extends PayloadBase {
  type: 'editoutbox'
  outboxId: number
  subject: string
  mailAccountId: number
  /** The From header. */
  from: string
  /** HTML. */
  body: string
  to: string[]
  cc: string[]
  bcc: string[]
  replyTo: string[]
  inReplyTo?: string
  forwardedOf?: string
  originalAccountId: number | null
  recipientNames: Record<string, string>
  /** Their files last until the window closes. */
  attachments: SendAttachment[]
  pgpOptions: Omit<Partial<SendCryptoOptions>, 'passphrase'> | null
  /** The switches as the user left them, which the draft knows; `pgpOptions` is what came of them. */
  draftCryptoChoice: DraftCryptoChoice | null
  requestReadReceipt: boolean
  draftPid: number | null
  postSendAction: PostSendAction | null
  /** Its draft has gone while it waited: another device may have sent it. */
  wasTakenUpElsewhere?: boolean
}

/** What a compose window is opened with. */
export type ComposePayload =
  NewMailPayload | MailtoPayload | SourceMailPayload | EditDraftPayload | EditOutboxPayload

export type DraftAddress = string | { address: string; name?: string }

export interface DraftAttachment {
  filePath: string
  filename?: string
  size?: number
  /** The window's own id of the entry; `adopted` names it. */
  clientId?: string
}

export interface DraftSavePayload {
  mail_account_id: number
  /** An address that is neither the account's nor one of its aliases counts as the account's. */
  from?: { name?: string; address?: string }
  to?: DraftAddress[]
  cc?: DraftAddress[]
  bcc?: DraftAddress[]
  reply_to?: DraftAddress[]
  /** In place of these four lists: the four as one JSON text, since thousands of records would hold the window. */
  people?: string
  subject?: string
  /** HTML, with its pictures as data: addresses. A window that is open has names in place of long ones. */
  mail_body?: string
  /** Added by the main process: what those names stand for. */
  pictures?: ReadonlyMap<string, string>
  in_reply_to?: string | null
  /** The Message-ID of the mail that it forwards. */
  forwarded_of?: string | null
  /** The account that holds the mail which it answers or forwards. */
  original_account_id?: number | null
  /** Absent keeps what is stored. */
  requests_receipt?: boolean
  attachments?: DraftAttachment[]
  /** All that the window has ever had: the user may want one back, or the original of a resized picture. */
  used_files?: string[]
  /** Set while Encrypt is on. No save ever takes a protection away. */
  draft_protection?: CryptoMethod | null
  /** Absent keeps the stored choice, null clears it. */
  draft_crypto_choice?: DraftCryptoChoice | null
  /** Uploads now; otherwise a draft goes to the server at most once a minute. */
  forceAppend?: boolean
}

/** A file that a save copied into the draft's store: from now on the window names `filePath`. */
export interface DraftAdoption {
  clientId: string
  sentPath: string
  filePath: string
}

export interface DraftSaveResult {
  ok: boolean
  pid: number | null
  adopted: DraftAdoption[]
  protection?: DraftProtection
  /** The draft is never uploaded. */
  heldOnDevice?: true
  /** The draft was removed elsewhere: the window saves its content as a new draft. */
  gone?: true
}

/** What a window's save would write now; the main process saves it when the page crashes. */
export interface ComposeSnapshot {
  payload: DraftSavePayload
  draftPid: number | null
  /** The window's last save holds this state already. */
  onlyIfLost?: boolean
}

interface StoredDraftAttachment {
  id: number
  filename: string
  filepath: string
  size: number
  mime_type: string | null
}

/** A further address that an account sends from. */
export interface MailAccountAlias {
  id: number
  mail_account_id: number
  email_address: string
  display_name: string | null
  default_signature_id: number | null
  order_number: number
}

export type AliasInput = Pick<MailAccountAlias, 'mail_account_id' | 'email_address'> &
  Partial<MailAccountAlias>
export type SignatureInput = Pick<Signature, 'name'> & Partial<Signature>
export type SnippetInput = Pick<Snippet, 'name'> & Partial<Snippet>
type TemplateInput = Pick<Template, 'name'> & Partial<Template>

/** A short note about a recipient; the page translates the keys. */
export interface RecipientInsight {
  id: string
  email: string
  type: 'pgp_available' | 'domain_auth' | 'no_mx' | 'has_spf'
  severity: 'success' | 'warning'
  messageKey: `recipientIntelBar.insights.${'pgpAvailable' | 'domainAuth' | 'noMx' | 'hasSpf'}`
  messageParams?: Record<string, string | number>
  detailKey?: `recipientIntelBar.insights.${'domainAuthDetail' | 'noMxDetail'}`
  detailParams?: Record<string, string | number>
  dismissible: boolean
}

export type ResizePreset = 'large' | 'medium' | 'small' | 'original'

export interface ResizedImage {
  filePath: string
  filename: string
  size: number
  ext: 'png' | 'jpg'
  sourcePath: string
}

export interface ComposeRequests {
  /**
   * Says whether a new window comes. Nothing opens while the app is locked; a draft that is open already comes to the
   * front.
   */
  'open-compose-mail-window': (payload: ComposePayload) => boolean
  /** The asking window, or that for writing which was opened last. */
  'raise-window': (which: 'own' | 'writing') => void
  /** Presses them in the asking page, one after the other, as if the user did. */
  'compose:press-keys': (keys: KeyPress[]) => void
  /** The identity ("acct:3", "alias:7") that last wrote to the address. */
  'compose:sender-for-recipient': (address: string) => string | null
  /** A picture that cannot be resized has no entry in the answer. */
  'resize-compose-images': (request: {
    files: { filePath: string; filename?: string }[]
    preset: ResizePreset
    sealed?: boolean
  }) => ResizedImage[]
  /** Removes only files that the app made for a compose window and that no draft names. */
  'cleanup-compose-temp-files': (filePaths: string[]) => { deleted: number }

  /** Its program gets a copy of what would leave. */
  'open-compose-file': (file: { filePath: string; filename: string }) => OpenResult

  'save-draft-mail': (draft: DraftSavePayload) => DraftSaveResult
  'update-draft-mail': (draft: DraftSavePayload & { pid: number }) => DraftSaveResult
  /** Answers once the server's copy is gone too, or its deletion is queued. */
  'delete-draft-mail': (mailPid: number) => boolean | 'server-delete-failed'
  /** Answers at once; a toast tells when the server refuses. */
  'discard-draft-mail': (mailPid: number) => true
  /** For a window that closes unchanged. On "lost" it saves its content as a new draft. */
  'flush-draft-upload': (mailPid: number) => boolean | 'lost'
  /** The app ends while the user's "Send" still asks something. */
  'draft:unsent-at-quit': (mailPid: number) => void
  'get-draft-attachments-for-prefill': (mailPid: number) => StoredDraftAttachment[]
  'draft-sync:unsynced-count': () => number
  'draft-sync:retry-all': () => { synced: number; total: number }

  /** Without an account: the aliases of all. */
  'list-aliases': (mailAccountId?: number) => MailAccountAlias[]
  'create-or-update-alias': (alias: AliasInput) => MailAccountAlias
  'delete-alias': (id: number) => boolean

  'list-signatures': () => Signature[]
  'create-or-update-signature': (signature: SignatureInput) => Signature
  'delete-signature': (id: number) => boolean
  'set-default-signature-for-mailaccount': (choice: {
    mail_account_id: number
    signature_id: number | null
  }) => boolean
  'signatures:delete-all': () => { deleted: number }

  'list-snippets': () => Snippet[]
  /** Fails with "SNIPPET_KEYWORD_TAKEN" when another snippet has the keyword. */
  'create-or-update-snippet': (snippet: SnippetInput) => Snippet
  'delete-snippet': (id: number) => boolean
  'toggle-favorite-snippet': (id: number) => Snippet | null
  'find-snippet-by-trigger': (keyword: string) => Snippet | null
  'snippets:delete-all': () => { deleted: number }

  'list-templates': () => Template[]
  'create-or-update-template': (template: TemplateInput) => Template
  'delete-template': (id: number) => boolean
  'toggle-favorite-template': (id: number) => Template | null
  'templates:delete-all': () => { deleted: number }

  'recipient-intel:check': (request: { emails: string[]; skipDns?: boolean }) => {
    insights: RecipientInsight[]
  }
}

export interface ComposeMessages {
  /** A photo and its name, once, ahead of the first draft that names it. */
  'compose:picture': (name: string, data: string) => void
  /** A moment after each change, and again with `onlyIfLost` after each save. */
  'compose:session-end-snapshot': (snapshot: ComposeSnapshot) => void
  /** The window sent its mail, closes, or holds nothing worth keeping. */
  'compose:session-end-snapshot:clear': () => void
  /** The user has pressed Send. What follows goes through even when the app is locked meanwhile. */
  'compose:send-began': () => void
}

export interface ComposeEvents {
  /** Once, when the page of a new compose window has loaded. */
  'init-compose-mail-data': (payload: ComposePayload) => void
  'compose:session-end-snapshot:now': () => void
  'draft-sync:changed': (status: { unsyncedCount: number }) => void
}
