export interface FileMeta {
  version?: string | null
  exportedAt?: string | null
}

export type Canceled = { success: false; canceled: true; error?: undefined }
/** `error` is ready for display. */
export type Refused = { success: false; canceled?: undefined; error: string; path?: string }
/** `leftOut` counts the files that a full backup could not read. */
export type Saved = { success: true; path: string; meta: FileMeta; leftOut?: number } | Canceled | Refused
/** The token goes to the request that applies the file, once the user has confirmed. */
export type Picked<Meta> = { success: true; token: string; path: string; meta: Meta } | Canceled | Refused

export interface BackupMeta extends FileMeta {
  localMailCount: number | null
  databaseBytes: number
  /** Mails that wait here to be sent, which the restore would take away. */
  unsent: number
  /** False on a computer that has neither accounts nor mail yet. */
  replacesMail: boolean
  /** The mail lies encrypted here, and that of the backup will not. */
  endsEncryption: boolean
}

export interface HeldWork {
  outboxHeld: number
  queueHeld: number
  calendarHeld: number
}

export type RestoreReport =
  | { ok: false; error: string; meta: FileMeta }
  | ({
      ok: true
      meta: FileMeta
      credentialsNotTransferred: boolean
      integrationsNotTransferred: string[]
      /** The recovery key that this installation had until then opens nothing any more. */
      hasOtherKey: boolean
      /** The other computer had a master password, and this one has none. */
      lacksMasterPassword: boolean
      /** The app started there when the user logged in, and does not here. */
      lacksStartAtLogin: boolean
      scriptsSwitchedOff: boolean
      privateKeysUnreadable: { pgp: number; smime: number }
    } & HeldWork)

/** A mail by its pid, or a server mail by its place. */
export interface MailLocator {
  pid?: number
  uid?: number
  mail_account_id?: number
  mailbox_path?: string
}

interface HeaderLine {
  name: string
  value: string
}

export interface MboxExportRequest {
  mailbox_id: string
  mail_account_id: number
  mailbox_path: string
  mailbox_name?: string
}

export interface ExportCounts {
  mailCount: number
  errorCount: number
}

export type MboxExportResult =
  ({ success: true; filePath: string } & ExportCounts) | Canceled | (Refused & Partial<ExportCounts>)

export interface ExportedFolder {
  mailboxId: string
  mailAccountId: number
  mailboxPath: string
  mailboxName: string
  accountName: string
}

export type ExportFormat = 'mbox' | 'eml'

export type FoldersExportResult =
  | { success: boolean; totalMailCount: number; errorCount: number; mailboxCount: number; exportPath: string }
  | Canceled
  | Refused

export interface ExportProgress {
  percent: number
  /** Counted from 0. */
  currentMailbox: number
  totalMailboxes: number
  mailboxName: string
  mailsProcessed: number
  totalMailCount: number
}

export interface MailFile {
  format: 'eml' | 'mbox' | 'emlx'
  filePath?: string
  /** In Base64, for a file that reached the page without a path. */
  fileContent?: string
  /** `filePath` is a folder of Apple Mail. */
  isDirectory?: boolean
}

export interface MailImportRequest extends MailFile {
  mail_account_id: number
  mailbox_path: string
  /** Further files for the same folder. One by one, each would sign in and read the folder again. */
  more?: MailFile[]
  /** Chosen by the page; without it there is neither progress nor a way to cancel. */
  importId?: string
}

/** A success also when the folder held every mail already. Without `error` the two first counts are there. */
export interface MailImportResult {
  success: boolean
  error?: string
  importedCount?: number
  errorCount?: number
  /** The server's answer was lost, and the mail was neither found nor ruled out. */
  uncertainCount?: number
  skippedCount?: number
  deletedCount?: number
  /** Filed as read because the file does not tell. */
  takeoutUnknownCount?: number
  canceled?: boolean
}

export type ImportPosition =
  { filesDone: number; filesTotal: number } | { bytesDone: number; bytesTotal: number }
export type ImportProgress = { importId: string; processed: number } & ImportPosition

export interface ChosenMailFile {
  filePath: string
  filename: string
  size: number
  ext: string
  isDirectory: boolean
}

export interface BackupRequests {
  'backup:export-full': () => Saved
  'backup:import-full-pick': () => Picked<BackupMeta>
  'backup:import-full-cancel': (token: string) => void
  /** After a success the app restarts, and puts the backup in place before it opens its database. */
  'backup:import-full-apply': (
    token: string,
  ) => { success: true; staged: true; path: string; meta: FileMeta } | Canceled | Refused
  /** Handed out once. */
  'backup:take-restore-report': () => RestoreReport | null

  'settings:export': () => Saved
  'settings:import-pick': () => Picked<FileMeta>
  'settings:import-cancel': (token: string) => void
  'settings:import-apply': (token: string) => { success: true; applied: string[] } | Refused
  'feedback:export-diagnostic': () => Saved

  'save-mail-as-eml': (
    mail: MailLocator & { subject?: string | null; message_id?: string | null },
  ) => { success: true; filePath: string } | Canceled | Refused
  'get-raw-eml': (mail: MailLocator) => { success: true; content: string } | Refused
  /** Empty after any failure. */
  'get-mail-headers': (mail: MailLocator) => HeaderLine[]
  'print-current-window': () => boolean

  'export-mailbox-as-mbox': (folder: MboxExportRequest) => MboxExportResult
  'export-mailboxes': (request: { mailboxes: ExportedFolder[]; format: ExportFormat }) => FoldersExportResult

  'import-mails-from-file': (request: MailImportRequest) => MailImportResult
  /** One that the app has not lived to end. What came in by then does not come twice. */
  'unfinished-file-import': () => MailImportRequest | null
  /** The mail in hand is still imported. False when no such import runs. */
  'cancel-import': (importId: string) => boolean
  'choose-emlx-files': () => ChosenMailFile[]
}

export interface BackupEvents {
  'import-progress': (progress: ImportProgress) => void
  'export-progress': (progress: ExportProgress) => void
}
