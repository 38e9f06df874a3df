import { normalizeImapflowValue } from '#main/foundation/flags/flagLists.ts'

/** Folders that only collect mail which lies elsewhere. */
const COLLECTION_FOLDERS = ['all', 'flagged', 'important']

/** Gmail's other folders hold copies of what its INBOX announces. The user's own switch is another matter. */
export function folderAnnouncesNewMail(
  path: string,
  specialUse: string | null | undefined,
  isGmail: boolean,
): boolean {
  if (path.toUpperCase() === 'INBOX') return true
  return !isGmail && !COLLECTION_FOLDERS.includes(normalizeImapflowValue(specialUse ?? '').trim())
}
