/*
 * Turns the code of a refused folder operation into the key of its message.
 */
import type { FolderOpRefusal } from '../channels.ts'

/**
 * `satisfies` makes a refusal without an entry a type error, while `as const` keeps the exact
 * keys.
 */
const FOLDER_OP_MESSAGE_KEYS = {
  'empty-name': 'emptyName',
  'invalid-name': 'invalidName',
  'name-contains-delimiter': 'nameContainsDelimiter',
  'same-name': 'sameName',
  'reserved-name': 'reservedName',
  'not-found': 'notFound',
  protected: 'protected',
  'contains-protected': 'containsProtected',
  'labels-are-tags': 'labelsAreTags',
  offline: 'offline',
  'sign-in-paused': 'signInPaused',
  'queued-actions': 'queuedActions',
  'sync-busy': 'syncBusy',
  'already-exists': 'alreadyExists',
  'no-connection': 'noConnection',
  'server-refused': 'serverRefused',
  'local-failed': 'localFailed',
  partial: 'partial',
  failed: 'failed',
} as const satisfies Record<FolderOpRefusal, string>

/** The text of a refusal stands under this key below `mailboxFolderOps.errors`. */
export function folderOpMessageKey(code: string) {
  // An unknown code gives `failed`. With `in`, a code such as `toString` would be found on the
  // prototype.
  return FOLDER_OP_MESSAGE_KEYS[
    Object.hasOwn(FOLDER_OP_MESSAGE_KEYS, code) ? (code as FolderOpRefusal) : 'failed'
  ]
}
