export interface Toast {
  type: 'info' | 'success' | 'warning' | 'error'
  title: string
  message: string
  /** How long it stays; 0 until the user closes it. */
  timeoutMs?: number
  /** While a toast with this key is visible, another one with it is not added. */
  key?: string
  /** It becomes the first line of the visible toast with the same key. */
  isLine?: true
  /** It takes the place of the visible toast with the same key. */
  replaces?: true
}

export interface RuntimeRequests {
  'store-get': (key: string) => unknown
  'store-set': (key: string, value: unknown) => boolean
  'apply-spellcheck-settings': () => boolean
  /** Those of the words that no chosen dictionary knows; none while checking is off. */
  'spelling:misspelled': (words: string[]) => string[]
}

export interface RuntimeEvents {
  'app-settings-updated': (appSettings: Record<string, unknown>) => void
  'refresh-all-mail-data-from-db': (payload?: { reloadMailList?: boolean }) => void
  'show-toast': (toast: Toast) => void
}
