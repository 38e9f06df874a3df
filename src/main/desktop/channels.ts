import type { FolderOpResult } from '#main/folders/channels.ts'
import type { Toast } from '#main/runtime/channels.ts'

export interface NewFolder {
  mail_account_id?: number
  /** In Local Folders, which need not exist yet. */
  local?: boolean
  parent_path?: string
  delimiter?: string
  name: string
}

export interface DesktopRequests {
  'create-new-mailbox': (folder: NewFolder) => FolderOpResult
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
  'navigate-settings-page': (page: string) => void
}
