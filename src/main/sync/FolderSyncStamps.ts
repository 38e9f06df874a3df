import { wallAgeMs } from '#main/foundation/wallClock.ts'

/** An opened folder is synced at most this often. */
const FOLDER_RESYNC_MIN_INTERVAL_MS = 60_000

const syncedAt = new Map<string, number>()

export function noteFolderSynced(mailboxId: string): void {
  if (mailboxId) syncedAt.set(mailboxId, Date.now())
}

/** After the app itself appended to the folder: the next sync that names it does not pass it over. */
export function forgetFolderSynced(mailboxId: string): void {
  syncedAt.delete(mailboxId)
}

export function folderSyncedRecently(
  mailboxId: string,
  withinMs: number = FOLDER_RESYNC_MIN_INTERVAL_MS,
): boolean {
  const moment = syncedAt.get(mailboxId)
  return moment !== undefined && wallAgeMs(moment) < withinMs
}
