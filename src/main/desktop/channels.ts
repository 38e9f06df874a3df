import type { FileId } from '#main/attachments/channels.ts'
import type { FlagColor } from '#main/foundation/flags/flagColors.ts'
import type { Toast } from '#main/runtime/channels.ts'
import type { AddressPreset, AddressRole } from '#main/search/shared/rulePresets.ts'
import type { TagsOfMail } from '#main/tags/channels.ts'
import type { SnoozePreset } from '#main/triage/shared/snoozePresets.ts'

export interface ThreadWindowPayload {
  mailPid: number
  subject?: string | null
  contactEmail?: string | null
  /** Whose folder it was opened from: new mail that is written in the window leaves from there. */
  accountInView?: number
  /** Set when a conversation is opened, and not one mail of it: an answer goes to the latest that was read. */
  answersLatest?: boolean
}

export interface FileEntry {
  filePath: string
  filename: string
  size: number
  /** Without the dot. */
  ext: string
}

export interface DroppedFile {
  name: string
  base64Content: string
  size: number
  /** Where the part before this one went: a long file comes in parts. */
  continues?: string | undefined
}

/** What an editor says of a right-click, just before it leaves the click to the menu. */
export interface EditorClick {
  hasLink?: boolean
  linkUrl?: string
  hasSelection?: boolean
}

interface PrintPayload {
  subject?: string
  from?: string
  to?: string
  cc?: string
  bcc?: string
  date?: string
  attachments?: string[]
  /** Cleaned by the page. */
  html: string
  /** "https:", or origins such as "https://*.example.org"; no other remote picture loads. */
  allowedImageSources?: string[]
}

export interface MailTextClick {
  href?: string
  selectedText?: string
  /** The whole mail, for copying. */
  copyHtml?: string
  copyText?: string
  /** In place of these two: writing out a long mail takes a moment, so the page does it when it is to be copied. */
  isLong?: boolean
  image?: { save?: boolean; copy?: boolean; address?: string }
}

export type MailTextChoice =
  | 'open-link'
  | 'image-save-as'
  | 'image-save-downloads'
  | 'image-copy'
  | 'copy-message'
  | 'copy-message-text'
  | 'print'
export type AttachmentChoice = 'quick-look' | 'open' | 'copy' | 'save-as' | 'save-downloads'
export type AddressChoice = 'compose' | 'contact' | `rule:${AddressPreset}`

/** A mail as a page names it to the message menu. Uid and folder are claims, checked against the row. */
export interface SelectionItem {
  pid: number
  uid: number
  messageId: string
  mailAccountId: number
  mailboxId: string
  mailboxPath: string
  mailboxSpecialUse: string
  from: { address: string; name: string }[]
  flagColor: string | null
  pendingSnoozeId: number | null
}

export type MailMark = 'seen' | 'flag' | 'pin'

/** What a mail has after it was marked: a colour, or whether it has the mark at all. */
export type MarkState = FlagColor | boolean | null

export interface MessageMenuRequest {
  /** One mail of the selection for each row, the one that it shows. */
  selectedPids?: number[]
  selectionDetails?: SelectionItem[]
  /** What moving, copying and snoozing take; the selection when it names none. */
  movePids?: number[]
  rowCount?: number
  /** Everything in the view is selected, loaded or not: the menu has only what the page does with all of it. */
  isWholeView?: boolean
  showMarkAsRead?: boolean
  showMarkAsUnread?: boolean
  canBlock?: boolean
  canArchive?: boolean
  canMoveToJunk?: boolean
  canMoveToInbox?: boolean
  /** The pids of each row. */
  unitPids?: number[][]
  /** Stand for their whole conversations when tags change. */
  conversationPids?: readonly number[]
  /** The mails of a sender's group that the list has not loaded. */
  senderExpansion?: { count: number; sender?: string }
}

export interface SelectionTransfer {
  selection: SelectionItem[]
  targetAccountId: number
  targetMailboxPath: string
}

export interface CreateRuleRequest {
  preset: 'sender' | 'domain' | 'subject'
  address: string
  mailAccountId: number
  mailPids: number[]
  /** When all the mails lie in one folder. */
  mailboxId?: string
  subject?: string
}

export interface FolderMenuRequest {
  mailboxId: string
  specialUse?: string | null
  mail_account_id: number
  isLocalFolder?: boolean
  mailboxPath: string
}

export type SoundKind = 'newMail' | 'send' | 'delete'

interface SoundChoice {
  id: string
  name: string
}

export interface ChangelogEntry {
  version: string
  date: string
  sections: {
    title: string
    emoji: string
    items: { text: string; subItems: { text: string; subItems: string[] }[] }[]
  }[]
  images: string[]
  rawMarkdown: string
}

export interface LicensedPackage {
  name: string
  version: string
  license: string
  /** Empty for a package that ships none. */
  text: string
}

/** A mail as it was before a move. */
export interface MailOrigin {
  pid: number
  mail_account_id: number
  mailbox_id: string
  isSeen: boolean
  /** It is still there, as its move was refused for now and waits for another try. */
  isWaiting?: boolean
  /** It lay in Snoozed, and had a time at which it would come back. */
  hadSnooze?: boolean
}

export interface FinishedMove {
  origins: MailOrigin[]
  /** Says what was done. */
  message: string
  /** Tells which mail it was, when it was a single one. */
  mailName?: string
  /** By this, the window in which it was done may ask for the undo. */
  handedOverAs?: string
}

interface FinishedSnooze extends Pick<FinishedMove, 'message' | 'handedOverAs'> {
  snoozedPids: number[]
}

interface KeptDraft extends Pick<FinishedMove, 'message'> {
  draftPid: number
  mailAccountId?: number
  subject: string
  /** Until the user closes the notice. */
  stays?: boolean
}

export interface DesktopRequests {
  /** For a window that closes with what it did. */
  'offer-undo-in-main': (done: FinishedMove | FinishedSnooze | KeptDraft) => void
  /** Nothing while the app is locked. */
  'open-thread-window': (payload: ThreadWindowPayload) => void
  /** Its own pid, unless another device has moved the mail since, which gave it a new row. */
  'get-present-mail-pid': (mail: { pid: number; accountId: number; messageId: string }) => number
  /** Only a folder that a file was saved to in this run. */
  'open-save-folder': (folder: string) => boolean
  'choose-files': () => FileEntry[]
  /** At most one. */
  'choose-image-files': () => FileEntry[]
  'save-dropped-files': (files: DroppedFile[]) => FileEntry[]
  /** Answers when the print dialog has closed. */
  'print-mail': (payload: PrintPayload) => boolean

  'set-editor-context': (click?: EditorClick) => void
  /** These three answer what the page is to do, or null. */
  'show-mail-body-context-menu': (click: MailTextClick) => MailTextChoice | null
  'show-address-context-menu': (request: { address: string; role?: AddressRole }) => AddressChoice | null
  'show-attachment-context-menu': (request: {
    attachmentId: FileId
    busy?: boolean
  }) => AttachmentChoice | null
  /** These answer at once; the choice comes as an event. */
  /** With a `MessageMenuRequest` as JSON: it may name thousands of mails, and a text gets out of the page much quicker. */
  'show-message-context-menu': (request: string) => void
  'show-mailbox-context-menu': (request: FolderMenuRequest) => void
  'show-saved-search-context-menu': (request: { searchId: string; searchName: string }) => void
  'show-smart-folder-context-menu': (request: { folderId: string; folderName: string }) => void
  'show-tag-context-menu': (request: { tagId: number; tagName: string }) => void
  /** True when at least one mail was snoozed. */
  'message-context-apply-snooze': (request: {
    selection: SelectionItem[]
    wakeAt: number
    notify?: boolean
    note?: string
  }) => boolean
  /** True once the move has started. */
  'message-context-move-selection': (request: SelectionTransfer) => boolean
  'message-context-copy-selection': (request: SelectionTransfer) => boolean
  'group-selection:confirm-expansion': (isWanted: boolean, requestId: number) => { handled: boolean }

  'badge:refresh': () => number
  /** Also while the badge is switched off. */
  'badge:count': () => number
  'sound:get-options': () => Record<SoundKind, SoundChoice[]> & { defaults: Record<SoundKind, string> }
  /** Plays what the event itself would: nothing while its switch is off. */
  'sound:preview': (kind: SoundKind) => { success: true }
  'changelog:get-all': () => ChangelogEntry[]
  'changelog:get-since': (version: string) => ChangelogEntry[]
  'changelog:parse': (text: string) => ChangelogEntry[]
  'third-party-licenses:get-all': () => LicensedPackage[] | null

  /** Nothing while the app is locked. */
  'open-settings-window': (page?: string) => void
  /** False while the app is locked or without a main window. */
  'open-mailaccount-setup-window': () => boolean
  /** Web and mail addresses only. */
  'open-url-in-system-browser': (url: string) => void
  /** Shows the toast in every window. */
  'show-toast-in-main': (toast: Toast) => boolean
  /** False when there is nothing to write. */
  'clipboard-write': (content: { text?: string; html?: string }) => boolean
  /** The system's locale, such as "de-AT". */
  'app:get-locale': () => string | null
}

export interface DesktopEvents {
  'init-thread-window-data': (payload: ThreadWindowPayload) => void
  'badge:count-changed': (count: number) => void

  'offer-undo': (done: FinishedMove | FinishedSnooze | KeptDraft) => void
  'print-selected-mail': () => void
  'open-imap-migration-wizard': () => void
  'open-changelog-modal': () => void
  'open-licenses-modal': () => void
  'open-shortcuts-overlay': () => void

  'edit-link-in-editor': (link: { url: string }) => void
  'remove-link-in-editor': () => void
  'clear-formatting-in-editor': () => void
  'attachment-context-menu-closed': (attachmentId: FileId) => void

  'message-context-open-thread': (mail: { pid: number }) => void
  'message-context-compose': (mail: {
    pid: number
    mailAccountId: number
    type: 'reply' | 'replyall' | 'forward'
  }) => void
  'message-context-open-redirect': (mail: SelectionItem & { subject: string }) => void
  'message-context-snooze': (choice: { preset: SnoozePreset }) => void
  'message-context-open-snooze-custom': (items: SelectionItem[]) => void
  'message-context-open-move-to-mailbox': (move: { items: SelectionItem[]; rowPids: number[] }) => void
  'message-context-open-copy-to-mailbox': (items: SelectionItem[]) => void
  'message-context-open-tags-management': () => void
  'message-context-open-note-modal': (mail: { pid: number }) => void
  'message-context-open-create-rule': (request: CreateRuleRequest) => void
  /** The page runs these itself, since it offers their undo. */
  'message-context-run-mail-action': (run: {
    action: 'mark-read' | 'mark-unread' | 'move-to-inbox' | 'move-to-archive' | 'move-to-junk' | 'delete'
    selection: SelectionItem[]
  }) => void
  /** Comes before the menu marks its mails, so that the page can offer to take it back. */
  'message-context-marks': (change: { mark: MailMark; to: MarkState; label: string }) => void
  /** The same for a tag. */
  'message-context-tag': (change: { tagId: number; before: TagsOfMail[] }) => void
  /** What the menu has just done cannot be undone. */
  'message-context-no-way-back': () => void
  'message-context-print': (mail: { pid: number }) => void
  'message-context-menu-closed': (rowPids: number[]) => void
  'group-selection:confirm-expansion-request': (question: {
    requestId: number
    count: number
    sender?: string
  }) => void

  'open-new-mailbox-modal': (near: { mailboxId: string; mail_account_id: number }) => void
  'open-rename-mailbox-modal': (folder: { mailboxId: string; isLocal: boolean }) => void
  'reset-mailbox-order-requested': (account: { mail_account_id: number }) => void
  'context-menu-closed': (mailboxId: string) => void
  /** A deletion has been confirmed already. */
  'saved-search-context-menu-action': (choice: { action: 'edit' | 'delete'; searchId: string }) => void
  'saved-search-context-menu-closed': (searchId: string) => void
  'smart-folder-context-menu-action': (choice: {
    action: 'edit' | 'duplicate' | 'delete'
    folderId: string
  }) => void
  'smart-folder-context-menu-closed': (folderId: string) => void
  'tag-context-menu-action': (choice: { action: 'edit' | 'delete' | 'hide'; tagId: number }) => void
  'tag-context-menu-closed': (tagId: number) => void

  'navigate-settings-page': (page: string) => void
}
