import type { StatusObject } from 'imapflow'
import { folderRoleOf } from '#main/localCopy/folders/MailboxDAO.ts'

/** Folders that only collect mail which lies elsewhere. */
const COLLECTION_FOLDERS = ['all', 'flagged', 'important']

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

/** Gmail's other folders hold copies of what its INBOX announces. The user's own switch is another matter. */
export function folderAnnouncesNewMail(
  path: string,
  specialUse: string | null | undefined,
  isGmail: boolean,
): boolean {
  if (path.toUpperCase() === 'INBOX') return true
  return !isGmail && !COLLECTION_FOLDERS.includes(folderRoleOf(specialUse))
}
