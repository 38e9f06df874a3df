import type { StatusObject } from 'imapflow'
import { folderAnnouncesNewMail } from './shared/announcingFolders.ts'

export type PolledStatus = Pick<StatusObject, 'messages' | 'uidNext' | 'uidValidity'>

/** The folders whose notifications are on and that no connection watches. */
export function foldersToPoll(folders: readonly { path: string; specialUse?: string | null }[]): string[] {
  return folders
    .filter(
      ({ path, specialUse }) =>
        path.toUpperCase() !== 'INBOX' && folderAnnouncesNewMail(path, specialUse, false),
    )
    .map(({ path }) => path)
}

/** Whether mail arrived between two answers. What came before the first is the batch sync's to fetch. */
export function folderStatusChanged(before: PolledStatus | undefined, now: PolledStatus): boolean {
  if (!before) return false
  if (before.uidValidity && now.uidValidity && before.uidValidity !== now.uidValidity) return true
  if (before.uidNext && now.uidNext) return now.uidNext > before.uidNext
  return (now.messages ?? 0) > (before.messages ?? 0)
}
