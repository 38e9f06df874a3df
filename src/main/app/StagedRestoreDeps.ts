import type { Connection } from '#main/database/connection.ts'
import { restoreDatabaseKeyState, snapshotDatabaseKeyState } from '#main/database/encryption/databaseKey.ts'
import { adoptDatabaseFileKey, findDatabaseFileKey } from '#main/database/encryption/foreignFileKey.ts'
import { decryptFromBase64, isSealedValueUnreadable } from '#main/database/encryption/SecureStorage.ts'
import {
  ATTACHMENT_CACHE_DIR_NAME,
  DRAFT_ATTACHMENTS_DIR_NAME,
  LOCAL_MAIL_DIR_NAME,
  OUTBOX_ATTACHMENTS_DIR_NAME,
  PROFILE_IMAGES_DIR_NAME,
  SENT_PENDING_DIR_NAME,
} from '#main/database/storeFolders.ts'
import { store } from '#main/runtime/Store.ts'
import { countUnreadablePrivateKeys } from '#main/security/UnreadablePrivateKeys.ts'
import { app } from '#platform/app.ts'

type FileKey = Parameters<typeof adoptDatabaseFileKey>[0]

/** What putting a full backup back in place needs of the app, before the database is open. */
export function stagedRestoreDeps() {
  return {
    userData: app.getPath('userData'),
    store,
    /** Makes the next opening of the database use the restored file as it was found to open. */
    adoptFileKey: adoptDatabaseFileKey,
    /** Makes the next opening read the key from the settings again. */
    forgetCachedKey: () => restoreDatabaseKeyState({ ...snapshotDatabaseKeyState(), cachedKey: null }),
    unseal(sealed: string): string | null {
      try {
        return decryptFromBase64(sealed)
      } catch {
        return null
      }
    },
    opensWithKey(file: string, fileKey: FileKey): boolean {
      const found = findDatabaseFileKey(file, fileKey.encrypted ? [fileKey.key] : [])
      return found?.encrypted === fileKey.encrypted
    },
    /** Folders that an import stages copies of. */
    stagingNames: [
      LOCAL_MAIL_DIR_NAME,
      ATTACHMENT_CACHE_DIR_NAME,
      DRAFT_ATTACHMENTS_DIR_NAME,
      OUTBOX_ATTACHMENTS_DIR_NAME,
      SENT_PENDING_DIR_NAME,
      PROFILE_IMAGES_DIR_NAME,
    ],
    unreadablePrivateKeys: (conn: Connection) => countUnreadablePrivateKeys(conn, isSealedValueUnreadable),
    log: console,
  }
}
