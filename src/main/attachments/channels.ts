import type { Attachment } from '#main/foundation/records/Attachment.ts'
import type { MailAddress } from '#main/foundation/records/Mail.ts'
import type { RiskKind } from '#main/mime/shared/AttachmentRisk.ts'

/** A file of a mail, or with `is_inline` 1 a picture of its text. */
export interface MailAttachment extends Attachment {
  part_id: string | null
}

/** That of its row. A file inside an attached mail has none: its id is that of the mail, a slash and its part there. */
export type FileId = number | string

export interface AttachmentPageRow extends Omit<MailAttachment, 'cid' | 'disposition' | 'is_inline'> {
  subject: string | null
  mail_date: number
  mail_from: MailAddress[]
  mail_account_id: number
  mailbox_id: string
}

export interface AttachmentFilter {
  field:
    | 'filename'
    | 'mime_type'
    | 'subject'
    | 'mail_from'
    | 'mailbox_id'
    | 'mail_account_id'
    | 'size'
    | 'created_at'
  /** "equals" unless given. A filter whose operator does not suit its field is ignored. */
  op?:
    | 'equals'
    | 'not_equals'
    | 'contains'
    | 'not_contains'
    | 'is_empty'
    | 'is_not_empty'
    | 'greater_than'
    | 'less_than'
    | 'greater_or_equal'
    | 'less_or_equal'
  /** Of several texts, one is enough. */
  value?: string | number | readonly string[]
}

export interface AttachmentConditions {
  q?: string
  /** Epoch milliseconds, compared with the mail's date. */
  createdAfter?: number
  filters?: AttachmentFilter[]
}

export interface AttachmentPageRequest extends AttachmentConditions {
  offset?: number
  limit?: number
  sortBy?: 'created_at' | 'size' | 'mime_type' | 'filename' | 'subject'
  sortDir?: 'asc' | 'desc'
}

export interface AttachmentText {
  mime: string
  text: string
}

/** As it was attached. Its pictures are in its text. */
export interface AttachedMail {
  subject: string
  date: number | null
  from: MailAddress[]
  to: MailAddress[]
  cc: MailAddress[]
  html: string
  files: { id: FileId; filename: string; mime_type: string; size: number }[]
}

export type AttachmentPreview =
  | { kind: 'image' | 'pdf'; mime: string; dataUrl: string }
  | ({ kind: 'text' } & AttachmentText)
  | { kind: 'mail'; mail: AttachedMail }
  /** `unavailable`: the file cannot be had now, and may well have a preview later. */
  | { kind: 'none'; reason?: 'unavailable' | 'too-large' }

/** A page never names a folder: the user picks one, or it is the system's Downloads folder. */
export type SaveMode = 'ask' | 'downloads'

/** `missingIds` are attachments that no longer exist. */
export type NotDone = { status: 'canceled' } | { status: 'error'; missingIds?: FileId[] }

export type OpenResult = { status: 'ok'; filePath: string } | NotDone
export type CopiedAs = 'file' | 'image' | 'text' | 'path'
export type CopyResult = { status: 'ok'; filePath: string; copiedAs: CopiedAs } | NotDone
export type SaveResult =
  { status: 'ok'; dir: string; savedCount: 1; filePath: string; savedName: string } | NotDone
export type BulkSaveResult =
  | {
      status: 'ok'
      dir: string
      savedCount: number
      savedName?: string
      failedIds: FileId[]
      missingIds: FileId[]
    }
  | NotDone

export interface AttachmentExport {
  status: 'ok' | 'partial' | 'failed' | 'none'
  files: { filename: string; filePath: string; size: number; cid: string | null }[]
  expected: number
  saved: number
}

export interface OpenQuestion {
  requestId: number
  filename: string
  ext: string
  kind: RiskKind
  /** The document type that a double extension hides behind. */
  maskedAs?: string
}

export interface CacheStats {
  totalSize: number
  itemCount: number
  maxSize: number
}

/** A portion of the pictures that a mail's text shows. */
export interface InlinePictures {
  /** Data URLs by Content-ID. */
  pictures: Record<string, string>
  /** Where the next portion begins; null after the last one. */
  next: number | null
}

/** In bytes as they travel, of files that come from the server together. */
export interface TransferProgress {
  ids: readonly number[]
  received: number
  /** 0 until the server has told. */
  total: number
  /** The line broke, and the rest waits for another one. */
  isCutOff: boolean
}

export type TnefExpandAnswer =
  | { ok: true; alreadyExpanded: true }
  | { ok: true; bodyReplaced: boolean; attachmentCount: number }
  | { ok: false; error: string }

export interface AttachmentRequests {
  'get-attachments-for-mailpid': (mailPid: number) => MailAttachment[]
  'attachments:list-paged': (request?: AttachmentPageRequest) => AttachmentPageRow[]
  'attachments:count': (conditions?: AttachmentConditions) => number
  'attachments:missing': (attachmentIds: number[]) => number[]
  'calendar:get-first-ics-text': (mailPid: number) => AttachmentText | null
  /** Answers the path of the file that was handed to the system. */
  'calendar:open-ics-text': (text: string, title?: string, mailPid?: number) => string | null
  'get-attachment-preview': (attachmentId: FileId) => AttachmentPreview | null
  'get-attachment-text': (attachmentId: number) => AttachmentText | null
  /** Data URLs by Content-ID. */
  'get-inline-images-for-mail': (mailPid: number, from?: number) => InlinePictures
  'open-attachment-with-default-app': (attachmentId: FileId) => OpenResult
  'open-attachment-with-quick-look': (attachmentId: FileId) => OpenResult
  'attachment:open-confirm': (accepted: boolean, requestId: number) => { handled: boolean }
  'copy-attachment-to-clipboard': (attachmentId: FileId) => CopyResult
  'save-attachment-to-path': (attachmentId: FileId, mode: SaveMode) => SaveResult
  'save-attachments-to-path-bulk': (attachmentIds: FileId[], mode: SaveMode) => BulkSaveResult
  'save-mail-body-image': (dataUrl: string, mode: SaveMode) => SaveResult
  'copy-mail-body-image': (pngDataUrl: string) => { status: 'ok' | 'error' }
  /** Answers how many files it cached. */
  'prefetch-attachments-to-cache': (attachmentIds: number[]) => number
  /** Whoever waits for one of these files is told that it cannot be had. */
  'attachment:stop-transfers': (attachmentIds: number[]) => void
  'export-mail-attachments-to-temp': (mailPid: number) => AttachmentExport
  /** Unpacks the winmail.dat of a stored mail. */
  'tnef:expand-mail': (request: { mailPid: number }) => TnefExpandAnswer
  'attachment-cache:stats': () => CacheStats
  'attachment-cache:clear': () => { ok: true }
  'attachment-cache:evict': () => { ok: true }
}

export interface AttachmentEvents {
  /** To one window, which answers with `attachment:open-confirm`. */
  'attachment:open-confirm-request': (question: OpenQuestion) => void
  'attachment:progress': (progress: TransferProgress) => void
  'mail-attachments-changed': (change: { pids: number[] }) => void
}
